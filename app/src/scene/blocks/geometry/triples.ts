/**
 * Numbers of corners or triangles, as many as come, in their final type from the first: a plain array of a hundred
 * thousand takes longer to turn into one than to write.
 */
export function createTriples<Kind extends Float32Array | Uint32Array>(Kind: new (length: number) => Kind) {
  let numbers = new Kind(1 << 15);
  let used = 0;
  return {
    add(a: number, b: number, c: number): void {
      if (used + 3 > numbers.length) {
        const before = numbers;
        numbers = new Kind(before.length * 2);
        numbers.set(before);
      }
      numbers[used++] = a;
      numbers[used++] = b;
      numbers[used++] = c;
    },
    all: () => numbers.slice(0, used) as Kind,
  };
}
