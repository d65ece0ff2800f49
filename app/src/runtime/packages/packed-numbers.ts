/**
 * Format of the vertex data in the vehicle package. Each number is rounded to a multiple of 1 / `stepsPerUnit`, and
 * stored as the difference from the previous vertex. The lowest bytes of all differences come first, then the second
 * ones, then the third. Most of the higher bytes are zero, so the compressed download is less than half as large.
 */
export type Packing = {
  /** Bytes per difference: 2 for at most 32767 steps, 3 for 8388607. 16-bit integers need 2, because overflow wraps. */
  width: 2 | 3;
  stepsPerUnit: number;
  /** Numbers per vertex. */
  itemSize: number;
};

type Numbers = { readonly length: number; [index: number]: number };

export function packNumbers(numbers: Numbers, { width, stepsPerUnit, itemSize }: Packing): Uint8Array {
  const count = numbers.length;
  const packed = new Uint8Array(count * width);
  const signShift = 32 - 8 * width;
  let writeIndex = 0;
  for (let component = 0; component < itemSize; component++) {
    let previous = 0;
    for (let index = component; index < count; index += itemSize, writeIndex++) {
      const value = Math.round(numbers[index]! * stepsPerUnit);
      const difference = ((value - previous) << signShift) >> signShift;
      // Zigzag coding: small differences have zero high bytes, even if they are negative.
      const zigzag = (difference << 1) ^ (difference >> 31);
      for (let byte = 0; byte < width; byte++) packed[byte * count + writeIndex] = zigzag >>> (8 * byte);
      previous = value;
    }
  }
  return packed;
}

export function unpackNumbers(packed: Uint8Array, { width, stepsPerUnit, itemSize }: Packing, output: Numbers): void {
  const count = output.length;
  const lowBytes = packed.subarray(0, count);
  const middleBytes = packed.subarray(count, 2 * count);
  const highBytes = packed.subarray(2 * count);
  const unit = 1 / stepsPerUnit;
  let readIndex = 0;
  for (let component = 0; component < itemSize; component++) {
    let value = 0;
    for (let index = component; index < count; index += itemSize, readIndex++) {
      const zigzag =
        lowBytes[readIndex]! | (middleBytes[readIndex]! << 8) | (width === 3 ? highBytes[readIndex]! << 16 : 0);
      value += (zigzag >>> 1) ^ -(zigzag & 1);
      output[index] = value * unit;
    }
  }
}
