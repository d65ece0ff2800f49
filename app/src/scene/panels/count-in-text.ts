/** Increases the number of buildings in the element's text. */
export const addBuildingCount = (statistics: HTMLElement, additionalCount: number, newUnit?: string) =>
  replaceCount(statistics, '棟周邊白模', (currentCount) => currentCount + additionalCount, newUnit);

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
