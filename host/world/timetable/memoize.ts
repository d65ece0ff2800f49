/**
 * Returns a function that calls `calculate` only once for the same arguments, and then returns the stored result. It
 * stores at most `maxResults`, and forgets the oldest first.
 */
export function memoize<Arguments extends readonly string[], Result>(
  maxResults: number,
  calculate: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  const results = new Map<string, Result>();
  return (...values) => {
    const key = values.join(' ');
    const stored = results.get(key);
    if (stored !== undefined) return stored;

    const result = calculate(...values);
    results.set(key, result);
    const [oldestKey] = results.keys();
    if (results.size > maxResults) results.delete(oldestKey);
    return result;
  };
}
