import type { PlanPoint } from '../../../core/plan';

const COLUMN_FACTOR = 2 ** 14; // a cell's key is column × COLUMN_FACTOR + row, and the map has fewer rows than that

/**
 * Creates an index of items by position. An item is listed in every cell that its bounds, enlarged by `reachM`, touch.
 */
export function createSpatialIndex<Item>(cellM: number, reachM: number) {
  const cells = new Map<number, Item[]>();
  const cellIndexAt = (metres: number) => Math.floor(metres / cellM);

  function add({ item, from, to }: { item: Item; from: PlanPoint; to: PlanPoint }): void {
    const firstColumn = cellIndexAt(Math.min(from[0], to[0]) - reachM);
    const lastColumn = cellIndexAt(Math.max(from[0], to[0]) + reachM);
    const firstRow = cellIndexAt(Math.min(from[1], to[1]) - reachM);
    const lastRow = cellIndexAt(Math.max(from[1], to[1]) + reachM);
    for (let column = firstColumn; column <= lastColumn; column++) {
      for (let row = firstRow; row <= lastRow; row++) {
        const listed = cells.get(column * COLUMN_FACTOR + row);
        if (listed) listed.push(item);
        else cells.set(column * COLUMN_FACTOR + row, [item]);
      }
    }
  }

  return {
    add,
    at: (x: number, z: number): readonly Item[] => cells.get(cellIndexAt(x) * COLUMN_FACTOR + cellIndexAt(z)) ?? [],
  };
}

/** Creates a test for whether any of the points lies within `reachM` of a position. */
export function createProximity(reachM: number, points: Iterable<PlanPoint> = []) {
  const index = createSpatialIndex<PlanPoint>(Math.max(reachM, 50), reachM);
  const add = (point: PlanPoint) => index.add({ item: point, from: point, to: point });
  for (const point of points) add(point);
  const isNear = (x: number, z: number) =>
    index.at(x, z).some((point) => Math.hypot(point[0] - x, point[1] - z) < reachM);
  return { add, isNear };
}
