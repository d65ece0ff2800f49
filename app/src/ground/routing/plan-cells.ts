import type { PlanBox } from '../../aircraft/placement/footprints';
import type { Polyline } from '../../core/plan';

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
    under({ minX, maxX, minZ, maxZ }: PlanBox): Cell[] {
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

export function boundsOf(points: Polyline, margin = 0): PlanBox {
  const bounds = { minX: Infinity, maxX: -Infinity, minZ: Infinity, maxZ: -Infinity };
  for (const [x, z] of points) {
    bounds.minX = Math.min(bounds.minX, x - margin);
    bounds.maxX = Math.max(bounds.maxX, x + margin);
    bounds.minZ = Math.min(bounds.minZ, z - margin);
    bounds.maxZ = Math.max(bounds.maxZ, z + margin);
  }
  return bounds;
}

/** Whether bounds meet the rectangle that reaches so far to each side of a point. */
export const boundsMeet = (bounds: Readonly<PlanBox>, x: number, z: number, reachX = 0, reachZ = reachX): boolean =>
  x + reachX >= bounds.minX && x - reachX <= bounds.maxX && z + reachZ >= bounds.minZ && z - reachZ <= bounds.maxZ;
