/**
 * Compares a series of numbers with the previous series, without allocating memory. Pass each number to `compareNext`, then
 * call `endRound`.
 */
export function createNumberWatch(length: number) {
  const values = new Float64Array(length).fill(Number.NaN);
  let next = 0;
  let differs = false;

  return {
    values: values as ArrayLike<number>,
    compareNext(value: number): void {
      if (values[next] !== value) {
        values[next] = value;
        differs = true;
      }
      next += 1;
    },
    /** Ends the series. Returns whether it differs from the previous one. */
    endRound(): boolean {
      const hasChanged = differs;
      next = 0;
      differs = false;
      return hasChanged;
    },
  };
}
