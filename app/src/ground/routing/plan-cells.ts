import type { PlanBounds } from '../../core/plan';
import { halfExtentAlong, type OrientedBox } from './boxes';

const MAX_COLUMNS = 1 << 15;

/** Combines the column and row of a cell into one number, which is a faster key than a text. */
const keyOf = (column: number, row: number): number => (row * MAX_COLUMNS + column) | 0;

/** Creates a grid of square cells on the plan. Cells are created when they are first needed. */
export function createPlanCells<Cell>(sizeM: number, createCell: (middleX: number, middleZ: number) => Cell) {
  const cells = new Map<number, Cell>();
  const cellsUnderBox: Cell[] = [];
  const indexOf = (metres: number) => Math.floor(metres / sizeM);
  let lastKey = 0;
  let last: Cell | undefined;
  /** Returns a cell, if it exists. The last one is cached, because successive calls often ask for the same cell. */
  function get(column: number, row: number): Cell | undefined {
    const key = keyOf(column, row);
    if (key !== lastKey || !last) last = cells.get(key);
    lastKey = key;
    return last;
  }
  function addCell(column: number, row: number): Cell {
    const cell = createCell((column + 0.5) * sizeM, (row + 0.5) * sizeM);
    cells.set(keyOf(column, row), cell);
    return cell;
  }
  return {
    indexOf,
    get,
    at: (x: number, z: number) => get(indexOf(x), indexOf(z)),
    /** Returns all cells that overlap the bounds. Creates them if necessary. */
    overlapping([minX, maxX, minZ, maxZ]: PlanBounds): Cell[] {
      const found: Cell[] = [];
      for (let row = indexOf(minZ); row <= indexOf(maxZ); row++) {
        for (let column = indexOf(minX); column <= indexOf(maxX); column++) {
          found.push(get(column, row) ?? addCell(column, row));
        }
      }
      return found;
    },
    /** Returns the existing cells under a box. Allocates nothing: the next call overwrites the list. */
    under(box: OrientedBox): readonly Cell[] {
      const x = box.center[0];
      const z = box.center[1];
      const halfExtentX = halfExtentAlong(box, 1, 0);
      const halfExtentZ = halfExtentAlong(box, 0, 1);
      cellsUnderBox.length = 0;
      for (let row = indexOf(z - halfExtentZ); row <= indexOf(z + halfExtentZ); row++) {
        for (let column = indexOf(x - halfExtentX); column <= indexOf(x + halfExtentX); column++) {
          const cell = get(column, row);
          if (cell) cellsUnderBox.push(cell);
        }
      }
      return cellsUnderBox;
    },
  };
}

/**
 * Whether bounds overlap a rectangle around a point. The rectangle reaches `halfExtentX` and `halfExtentZ` metres to each side.
 */
export const boundsOverlapBox = (
  bounds: PlanBounds,
  x: number,
  z: number,
  halfExtentX = 0,
  halfExtentZ = halfExtentX,
): boolean =>
  x + halfExtentX >= bounds[0] &&
  x - halfExtentX <= bounds[1] &&
  z + halfExtentZ >= bounds[2] &&
  z - halfExtentZ <= bounds[3];
