/**
 * Format of the vertex data in the vehicle package. Each number is rounded to a multiple of 1 / `stepsPerUnit`, and
 * stored as the difference from the previous vertex. The lowest bytes of all differences come first, then the second
 * ones, then the third. Most of the higher bytes are zero, so the compressed download is less than half as large.
 */
export type Packing = {
  /**
   * Bytes per stored difference. 2 bytes hold up to 32767 steps of 1 / `stepsPerUnit`, 3 hold up to 8388607. For 16-bit
   * integers, 2 are always enough: larger differences wrap around when packed, and back when unpacked.
   */
  width: 2 | 3;
  stepsPerUnit: number;
  /** Numbers per vertex. */
  itemSize: number;
};

type Numbers = { readonly length: number; [index: number]: number };

export function packNumbers(numbers: Numbers, packing: Packing): Uint8Array {
  const { width: bytesPerNumber } = packing;
  const differences = differencesByComponent(numbers, packing);
  const packed = new Uint8Array(differences.length * bytesPerNumber);
  differences.forEach((difference, i) => {
    const encoded = encodeZigzag(wrapToSignedRange(difference, bytesPerNumber));
    for (let byte = 0; byte < bytesPerNumber; byte++) {
      const sectionStart = byte * differences.length; // the lowest bytes of all numbers are the first section
      packed[sectionStart + i] = encoded >>> (8 * byte);
    }
  });
  return packed;
}

/**
 * Returns by how many steps each vertex differs from the previous one. The result lists the x differences of all
 * vertices, then the y differences, and so on.
 */
function differencesByComponent(numbers: Numbers, { stepsPerUnit, itemSize }: Packing): number[] {
  const differences: number[] = [];
  for (let component = 0; component < itemSize; component++) {
    let previous = 0;
    for (let index = component; index < numbers.length; index += itemSize) {
      const value = Math.round(numbers[index]! * stepsPerUnit);
      differences.push(value - previous);
      previous = value;
    }
  }
  return differences;
}

/** Lets a signed integer overflow as if it had only this number of bytes. */
function wrapToSignedRange(value: number, byteCount: number): number {
  const unusedBits = 32 - 8 * byteCount;
  return (value << unusedBits) >> unusedBits;
}

/** Maps 0, -1, 1, -2, 2 … to 0, 1, 2, 3, 4 …, so that the high bytes of small numbers are zero even if negative. */
const encodeZigzag = (value: number): number => (value << 1) ^ (value >> 31);
const decodeZigzag = (encoded: number): number => (encoded >>> 1) ^ -(encoded & 1);

export function unpackNumbers(
  packed: Uint8Array,
  { width: bytesPerNumber, stepsPerUnit, itemSize }: Packing,
  output: Numbers,
): void {
  const count = output.length;
  const lowBytes = packed.subarray(0, count);
  const middleBytes = packed.subarray(count, 2 * count);
  const highBytes = packed.subarray(2 * count);
  const stepSize = 1 / stepsPerUnit;
  let readIndex = 0;
  for (let component = 0; component < itemSize; component++) {
    let value = 0; // in steps of 1 / `stepsPerUnit`
    for (let index = component; index < count; index += itemSize, readIndex++) {
      const encoded =
        lowBytes[readIndex]! |
        (middleBytes[readIndex]! << 8) |
        (bytesPerNumber === 3 ? highBytes[readIndex]! << 16 : 0);
      const difference = decodeZigzag(encoded);
      value += difference;
      output[index] = value * stepSize;
    }
  }
}
