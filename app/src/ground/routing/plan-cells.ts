import type { PlanBounds } from '../../core/plan';
import { halfExtentAlong, type OrientedBox } from './boxes';

const MAX_COLUMNS = 1 << 15;

/** Combines the column and row of a cell into one 32-bit integer, which is a faster key than a text. */
const keyOf = (column: number, row: number): number => (row * MAX_COLUMNS + column) | 0;

/** Creates a grid of square cells on the plan. Cells are created when they are first needed. */
export function createPlanCells<Cell>(sizeM: number, createCell: (middleX: number, middleZ: number) => Cell) {
  const cells = new Map<number, Cell>();
  const sharedResult: Cell[] = []; // overwritten in each call of `existingCellsIn`
  const indexOf = (metres: number) => Math.floor(metres / sizeM);
  let lastKey = 0;
  let lastCell: Cell | undefined;

  /** Returns a cell, if it exists. The last one is cached, because successive calls often ask for the same cell. */
  function findCell(column: number, row: number): Cell | undefined {
    const key = keyOf(column, row);
    const isCached = key === lastKey && lastCell !== undefined;
    if (isCached) return lastCell;
    lastKey = key;
    lastCell = cells.get(key);
    return lastCell;
  }

  function addCell(column: number, row: number): Cell {
    const cell = createCell((column + 0.5) * sizeM, (row + 0.5) * sizeM);
    cells.set(keyOf(column, row), cell);
    return cell;
  }

  /** Returns the existing cells that overlap a rectangle. Allocates nothing: the next call overwrites the list. */
  function existingCellsIn(minX: number, maxX: number, minZ: number, maxZ: number): readonly Cell[] {
    let count = 0;
    for (let row = indexOf(minZ); row <= indexOf(maxZ); row++) {
      for (let column = indexOf(minX); column <= indexOf(maxX); column++) {
        const cell = findCell(column, row);
        if (!cell) continue;
        sharedResult[count] = cell;
        count++;
      }
    }
    // The length is only changed here. If the list were emptied first, its memory would be freed and allocated again.
    if (sharedResult.length !== count) sharedResult.length = count;
    return sharedResult;
  }

  return {
    at: (x: number, z: number) => findCell(indexOf(x), indexOf(z)),
    /** Returns all cells that overlap the bounds. Creates them if necessary. */
    overlapping([minX, maxX, minZ, maxZ]: PlanBounds): Cell[] {
      const found: Cell[] = [];
      for (let row = indexOf(minZ); row <= indexOf(maxZ); row++) {
        for (let column = indexOf(minX); column <= indexOf(maxX); column++) {
          found.push(findCell(column, row) ?? addCell(column, row));
        }
      }
      return found;
    },
    existingCellsIn,
    /** Returns the cells that exist under a box. The next call overwrites the list. */
    under(box: OrientedBox): readonly Cell[] {
      const x = box.center[0];
      const z = box.center[1];
      const halfExtentX = halfExtentAlong(box, 1, 0);
      const halfExtentZ = halfExtentAlong(box, 0, 1);
      return existingCellsIn(x - halfExtentX, x + halfExtentX, z - halfExtentZ, z + halfExtentZ);
    },
  };
}

export const boundsContain = (bounds: PlanBounds, x: number, z: number): boolean => boundsOverlapBox(bounds, x, z, 0);

/**
 * Whether bounds overlap a rectangle around a point. The rectangle reaches `halfExtentX` and `halfExtentZ` metres to
 * each side.
 */
export const boundsOverlapBox = (
  bounds: PlanBounds,
  x: number,
  z: number,
  halfExtentX: number,
  halfExtentZ = halfExtentX,
): boolean =>
  x + halfExtentX >= bounds[0] &&
  x - halfExtentX <= bounds[1] &&
  z + halfExtentZ >= bounds[2] &&
  z - halfExtentZ <= bounds[3];
