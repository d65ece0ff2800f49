export const addBuildingCount = (statistics: HTMLElement, additionalCount: number, unit?: string) =>
  replaceCount(statistics, '棟周邊白模', (currentCount) => currentCount + additionalCount, unit);

/** Replaces the number before a unit in the element's text, and with `newUnit` the unit, too. */
export function replaceCount(
  statistics: HTMLElement,
  unit: string,
  getNewCount: (currentCount: number) => number,
  newUnit = unit,
): void {
  statistics.textContent = statistics.textContent.replace(
    new RegExp(`(\\d+) ${unit}`),
    (_, currentCount) => `${getNewCount(Number(currentCount))} ${newUnit}`,
  );
}
