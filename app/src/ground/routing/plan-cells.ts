import type { PlanBounds } from '../../core/plan';

const COLUMNS = 1 << 15; // a key stays a small integer, which a map finds without making a text

/** Square cells of the plan, made where something is listed. */
export function createPlanCells<Cell>(sizeM: number, createCell: (middleX: number, middleZ: number) => Cell) {
  const cells = new Map<number, Cell>();
  const indexOf = (metres: number) => Math.floor(metres / sizeM);
  let lastKey = 0;
  let last: Cell | undefined;
  /** Questions come in runs about one place. */
  function get(column: number, row: number): Cell | undefined {
    const key = (row * COLUMNS + column) | 0;
    if (key !== lastKey || !last) last = cells.get(key);
    lastKey = key;
    return last;
  }
  return {
    indexOf,
    get,
    at: (x: number, z: number) => get(indexOf(x), indexOf(z)),
    /** Every cell that the bounds meet. */
    under([minX, maxX, minZ, maxZ]: PlanBounds): Cell[] {
      const met: Cell[] = [];
      for (let row = indexOf(minZ); row <= indexOf(maxZ); row++) {
        for (let column = indexOf(minX); column <= indexOf(maxX); column++) {
          let cell = get(column, row);
          if (!cell)
            cells.set(row * COLUMNS + column, (cell = createCell((column + 0.5) * sizeM, (row + 0.5) * sizeM)));
          met.push(cell);
        }
      }
      return met;
    },
  };
}

/** Whether bounds meet the rectangle that reaches so far to each side of a point. */
export const boundsOverlapBox = (bounds: PlanBounds, x: number, z: number, reachX = 0, reachZ = reachX): boolean =>
  x + reachX >= bounds[0] && x - reachX <= bounds[1] && z + reachZ >= bounds[2] && z - reachZ <= bounds[3];
