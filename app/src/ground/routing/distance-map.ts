import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import { boundsOf, type PlanPoint } from '../../core/plan';
import { boundsContain } from './plan-cells';
import { type Clock, createSmoothlyGrowingMap, latticeKey, NEIGHBOURS } from './search';

/** The approximate distance from each point to the nearest goal, around all obstacles. Guides a path search. */
export type DistanceMap = {
  /** Continues the computation of the distances. Returns true when they are ready. */
  prepare(): boolean;
  distanceFrom(point: PlanPoint): number;
};

/** A cell of the map. `metres` is its distance to the nearest goal. */
type Cell = { column: number; row: number; metres: number };

const CELL_M = 4;
/** Maximum amount of work in one call of `prepare`. */
const WORK_PER_CALL = { cells: 40, ms: 0.5 };
/** The map reaches this far around the start and the goals. */
const AROUND_M = 120;
/** The map is computed from the goals outwards, until it reaches this much farther than the start. */
const BEYOND_START_M = 60;
/**
 * By how much each metre in a cell counts. Metres in a blocked cell, or beside one, count as longer. Blocked cells can
 * still be crossed, because part of the cell may be free.
 */
const COST_PER_METRE = { free: 1, besideBlocked: 2, blocked: 25 };

/**
 * Computes how far each point is from the nearest goal. Begins at the goals, and ends some distance beyond `start`, the
 * point at which the path search begins.
 */
export function createDistanceMap(
  start: PlanPoint,
  goals: readonly PlanPoint[],
  isPointFree: (point: PlanPoint) => boolean,
  clock: Clock,
): DistanceMap {
  const [originX, originZ] = goals[0]; // the middle of the cell in column 0 and row 0
  const bounds = boundsOf([start, ...goals], AROUND_M);
  const open = createCostQueue<Cell>();
  const distances = createSmoothlyGrowingMap<number>();
  const freeCells = createSmoothlyGrowingMap<boolean>();
  const cellCenter: [number, number] = [0, 0];
  const startKey = latticeKey((start[0] - originX) / CELL_M, (start[1] - originZ) / CELL_M);
  /** All distances up to this one are known. */
  let knownUpToM = 0;
  for (const [x, z] of goals) queue(Math.round((x - originX) / CELL_M), Math.round((z - originZ) / CELL_M), 0);

  function queue(column: number, row: number, metres: number): void {
    distances.set(latticeKey(column, row), metres);
    open.add(metres, { column, row, metres });
  }

  function isCellFree(column: number, row: number): boolean {
    const key = latticeKey(column, row);
    const knownResult = freeCells.get(key);
    if (knownResult !== undefined) return knownResult;
    cellCenter[0] = originX + column * CELL_M;
    cellCenter[1] = originZ + row * CELL_M;
    const isFree = isPointFree(cellCenter);
    freeCells.set(key, isFree);
    return isFree;
  }

  function costPerMetreIn(column: number, row: number): number {
    if (!isCellFree(column, row)) return COST_PER_METRE.blocked;
    const areNeighboursFree = NEIGHBOURS.every(([right, down]) => isCellFree(column + right, row + down));
    return areNeighboursFree ? COST_PER_METRE.free : COST_PER_METRE.besideBlocked;
  }

  function queueNeighbours({ column, row, metres }: Cell): void {
    const costPerMetre = costPerMetreIn(column, row);
    for (const [right, down] of NEIGHBOURS) {
      const nextColumn = column + right;
      const nextRow = row + down;
      const nextMetres = metres + costPerMetre * CELL_M * Math.hypot(right, down);
      const isShorter = nextMetres < (distances.get(latticeKey(nextColumn, nextRow)) ?? Infinity);
      const isInside = boundsContain(bounds, originX + nextColumn * CELL_M, originZ + nextRow * CELL_M);
      if (isShorter && isInside) queue(nextColumn, nextRow, nextMetres);
    }
  }

  /** Whether a shorter distance for the same cell has been found since this one was queued. */
  const isOutdated = ({ column, row, metres }: Cell) => metres !== distances.get(latticeKey(column, row));

  function takeNearestCell(): Cell | undefined {
    let cell = open.take();
    while (cell && isOutdated(cell)) cell = open.take();
    return cell;
  }

  function isKnownBeyondStart(): boolean {
    const metresFromStart = distances.get(startKey) ?? Infinity;
    return knownUpToM >= metresFromStart + BEYOND_START_M;
  }

  return {
    prepare() {
      const calledAt = clock();
      let cellCount = 0;
      do {
        if (isKnownBeyondStart()) return true;
        const cell = takeNearestCell();
        if (!cell) return true; // the whole map is known
        knownUpToM = cell.metres;
        queueNeighbours(cell);
        cellCount++;
      } while (cellCount < WORK_PER_CALL.cells && clock() - calledAt < WORK_PER_CALL.ms);
      return false;
    },
    distanceFrom(point) {
      const column = (point[0] - originX) / CELL_M;
      const row = (point[1] - originZ) / CELL_M;
      const firstColumn = Math.floor(column);
      const firstRow = Math.floor(row);
      let minMetres = knownUpToM + AROUND_M; // the result if no distance is known nearby
      // The point lies between the middles of four cells.
      for (let nearColumn = firstColumn; nearColumn <= firstColumn + 1; nearColumn++) {
        for (let nearRow = firstRow; nearRow <= firstRow + 1; nearRow++) {
          const metresFromCell = distances.get(latticeKey(nearColumn, nearRow)) ?? Infinity;
          const metresToCell = CELL_M * Math.hypot(nearColumn - column, nearRow - row);
          minMetres = Math.min(minMetres, metresToCell + metresFromCell);
        }
      }
      return minMetres;
    },
  };
}
