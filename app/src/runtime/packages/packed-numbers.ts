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
  const unused = 32 - 8 * width;
  let to = 0;
  for (let part = 0; part < itemSize; part++) {
    let before = 0;
    for (let at = part; at < count; at += itemSize, to++) {
      const value = Math.round(numbers[at]! * stepsPerUnit);
      const difference = ((value - before) << unused) >> unused;
      const folded = (difference << 1) ^ (difference >> 31); // small ones of either sign have zeros above
      for (let byte = 0; byte < width; byte++) packed[byte * count + to] = folded >>> (8 * byte);
      before = value;
    }
  }
  return packed;
}

export function unpackNumbers(packed: Uint8Array, { width, stepsPerUnit, itemSize }: Packing, into: Numbers): void {
  const count = into.length;
  const low = packed.subarray(0, count);
  const middle = packed.subarray(count, 2 * count);
  const high = packed.subarray(2 * count);
  const unit = 1 / stepsPerUnit;
  let from = 0;
  for (let part = 0; part < itemSize; part++) {
    let value = 0;
    for (let at = part; at < count; at += itemSize, from++) {
      const folded = low[from]! | (middle[from]! << 8) | (width === 3 ? high[from]! << 16 : 0);
      value += (folded >>> 1) ^ -(folded & 1);
      into[at] = value * unit;
    }
  }
}
