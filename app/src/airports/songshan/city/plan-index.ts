import type { PlanPoint } from '../../../core/plan';

const CELL_ROW = 2 ** 14; // more cells than the map is wide

/** Finds things by place: each is listed in every cell that its box, grown by `reachM`, touches. */
export function createPlanIndex<Item>(cellM: number, reachM: number) {
  const cells = new Map<number, Item[]>();
  const cellOf = (metres: number) => Math.floor(metres / cellM);

  function add(item: Item, from: PlanPoint, to: PlanPoint = from): void {
    const [firstColumn, firstRow] = [0, 1].map((axis) => cellOf(Math.min(from[axis], to[axis]) - reachM));
    const [lastColumn, lastRow] = [0, 1].map((axis) => cellOf(Math.max(from[axis], to[axis]) + reachM));
    for (let column = firstColumn; column <= lastColumn; column++) {
      for (let row = firstRow; row <= lastRow; row++) {
        const listed = cells.get(column * CELL_ROW + row);
        if (listed) listed.push(item);
        else cells.set(column * CELL_ROW + row, [item]);
      }
    }
  }

  return { add, at: (x: number, z: number): readonly Item[] => cells.get(cellOf(x) * CELL_ROW + cellOf(z)) ?? [] };
}

/** Tells whether one of its points lies within `reachM` of a place. */
export function createProximity(reachM: number, points: Iterable<PlanPoint> = []) {
  const index = createPlanIndex<PlanPoint>(Math.max(reachM, 50), reachM);
  const add = (point: PlanPoint) => index.add(point, point);
  for (const point of points) add(point);
  const isNear = (x: number, z: number) =>
    index.at(x, z).some((point) => Math.hypot(point[0] - x, point[1] - z) < reachM);
  return { add, isNear };
}
