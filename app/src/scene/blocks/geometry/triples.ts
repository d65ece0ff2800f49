/**
 * A list of number triples (vertices or triangles) in a typed array. Collecting them in a plain array and converting it
 * at the end would take more than twice as long.
 */
export function createGrowingTripleList<Kind extends Float32Array | Uint32Array>(Kind: new (length: number) => Kind) {
  let numbers = new Kind(1 << 15);
  let length = 0;
  return {
    add(a: number, b: number, c: number): void {
      if (length + 3 > numbers.length) {
        const previous = numbers;
        numbers = new Kind(previous.length * 2);
        numbers.set(previous);
      }
      numbers[length++] = a;
      numbers[length++] = b;
      numbers[length++] = c;
    },
    toArray: () => numbers.slice(0, length) as Kind,
  };
}
