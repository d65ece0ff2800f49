export const countBuildings = (statistics: HTMLElement, more: number, unit?: string) =>
  recount(statistics, '棟周邊白模', (known) => known + more, unit);

/** Replaces the number before a unit. */
export function recount(statistics: HTMLElement, unit: string, count: (known: number) => number, newUnit = unit): void {
  statistics.textContent = statistics.textContent.replace(
    new RegExp(`(\\d+) ${unit}`),
    (_, known) => `${count(Number(known))} ${newUnit}`,
  );
}
