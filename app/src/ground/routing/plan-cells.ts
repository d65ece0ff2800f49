import type { PlanBounds } from '../../core/plan';

// maximum number of columns; column and row are combined into one number, which is a faster key than a text
const COLUMNS = 1 << 15;

/** Creates a grid of square cells on the plan. Cells are created when they are first needed. */
export function createPlanCells<Cell>(sizeM: number, createCell: (middleX: number, middleZ: number) => Cell) {
  const cells = new Map<number, Cell>();
  const indexOf = (metres: number) => Math.floor(metres / sizeM);
  let lastKey = 0;
  let last: Cell | undefined;
  /** Returns a cell, if it exists. The last one is cached, because successive calls often ask for the same cell. */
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
    /** Returns all cells that overlap the bounds. Creates them if necessary. */
    overlapping([minX, maxX, minZ, maxZ]: PlanBounds): Cell[] {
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

/**
 * Whether bounds overlap a rectangle around a point. The rectangle reaches `reachX` and `reachZ` metres to each side.
 */
export const boundsOverlapBox = (bounds: PlanBounds, x: number, z: number, reachX = 0, reachZ = reachX): boolean =>
  x + reachX >= bounds[0] && x - reachX <= bounds[1] && z + reachZ >= bounds[2] && z - reachZ <= bounds[3];
