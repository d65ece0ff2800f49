/**
 * Compares some numbers with those of the previous round, without allocating memory. In each round, pass all numbers to
 * `compareWithPrevious` in the same order, then call `endRoundAndCheckForChange`.
 */
export function createNumberWatch(length: number) {
  const values = new Float64Array(length).fill(Number.NaN);
  let next = 0;
  let differs = false;

  return {
    values: values as ArrayLike<number>,
    compareWithPrevious(value: number): void {
      if (values[next] !== value) {
        values[next] = value;
        differs = true;
      }
      next += 1;
    },
    /** Returns whether any number differs from the previous round. */
    endRoundAndCheckForChange(): boolean {
      const hasChanged = differs;
      next = 0;
      differs = false;
      return hasChanged;
    },
  };
}
