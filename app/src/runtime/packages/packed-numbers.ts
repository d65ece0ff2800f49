/**
 * How stored shapes travel: each number in whole steps, as its difference from the same number of the corner before.
 * The lowest bytes of all differences come first, then the next ones. Most of the higher bytes are zero, so the file
 * that a phone downloads is less than half as large as one of plain numbers.
 */
export type Packing = {
  /** Bytes of a difference: two reach 32767 steps, three 8388607. Whole numbers of 16 bits need two: they may run over. */
  width: 2 | 3;
  stepsPerUnit: number;
  /** Numbers of a corner. */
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
      const zigzag = (difference << 1) ^ (difference >> 31); // small ones of either sign have zeros above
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
