/** Compares a row of numbers with the same row at the time before, without allocating anything. */
export function createNumberWatch(length: number) {
  const values = new Float64Array(length).fill(Number.NaN);
  let next = 0;
  let differs = false;

  return {
    values: values as ArrayLike<number>,
    note(value: number): void {
      if (values[next] !== value) {
        values[next] = value;
        differs = true;
      }
      next += 1;
    },
    /** Ends the row: whether it differed anywhere from the one before. */
    changed(): boolean {
      const answer = differs;
      next = 0;
      differs = false;
      return answer;
    },
  };
}
