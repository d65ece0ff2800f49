import { createCostQueue } from '../../aircraft/motion/ground/cost-queue';
import { boundsOf, type PlanPoint } from '../../core/plan';
import { boundsOverlapBox } from './plan-cells';
import { type Clock, createLargeMap, latticeKey, NEIGHBOURS } from './search';

/**
 * Guides a path search around obstacles. It knows the approximate distance from each point to the nearest goal, around
 * all obstacles.
 */
export type RouteGuide = {
  /** Continues the computation of the distances. Returns true when they are ready. */
  prepare(): boolean;
  distanceFrom(point: PlanPoint): number;
};

type Cell = { column: number; row: number; cost: number };

const CELL_M = 4;
/** Maximum amount of work in one call of `prepare`. */
const WORK_PER_CALL = { cells: 40, ms: 0.5 };
const AROUND_M = 120;
const BEYOND_ORIGIN_M = 60;
/**
 * Factors by which it costs more to cross a blocked cell, or a cell beside a blocked one. Blocked cells can still be
 * crossed, because part of the cell may be free.
 */
const TOLL = { blocked: 25, besideBlocked: 2 };

/** Works out the distances from the goals outwards, until they are known some way beyond `origin`. */
export function createRouteGuide(
  origin: PlanPoint,
  goals: readonly PlanPoint[],
  isPointFree: (point: PlanPoint) => boolean,
  clock: Clock,
): RouteGuide {
  const [goal] = goals;
  const bounds = boundsOf([origin, ...goals], AROUND_M);
  const open = createCostQueue<Cell>();
  const costs = createLargeMap<number>();
  const freeCells = createLargeMap<boolean>();
  const cellPoint: [number, number] = [0, 0];
  const originKey = latticeKey((origin[0] - goal[0]) / CELL_M, (origin[1] - goal[1]) / CELL_M);
  /** All distances up to this one are known. */
  let knownCost = 0;
  for (const [x, z] of goals) queue(Math.round((x - goal[0]) / CELL_M), Math.round((z - goal[1]) / CELL_M), 0);

  function queue(column: number, row: number, cost: number): void {
    costs.set(latticeKey(column, row), cost);
    open.add(cost, { column, row, cost });
  }

  function isFree(column: number, row: number): boolean {
    const key = latticeKey(column, row);
    const knownResult = freeCells.get(key);
    if (knownResult !== undefined) return knownResult;
    cellPoint[0] = goal[0] + column * CELL_M;
    cellPoint[1] = goal[1] + row * CELL_M;
    const isCellFree = isPointFree(cellPoint);
    freeCells.set(key, isCellFree);
    return isCellFree;
  }

  /** Returns the factor by which it costs more to cross a cell. */
  function tollOf(column: number, row: number): number {
    if (!isFree(column, row)) return TOLL.blocked;
    const areNeighboursFree = NEIGHBOURS.every(([right, down]) => isFree(column + right, row + down));
    return areNeighboursFree ? 1 : TOLL.besideBlocked;
  }

  function expandCell({ column, row, cost }: Cell): void {
    const toll = tollOf(column, row);
    for (const [right, down] of NEIGHBOURS) {
      const nextColumn = column + right;
      const nextRow = row + down;
      const nextCost = cost + toll * CELL_M * Math.hypot(right, down);
      const isCheaper = nextCost < (costs.get(latticeKey(nextColumn, nextRow)) ?? Infinity);
      const isInside = boundsOverlapBox(bounds, goal[0] + nextColumn * CELL_M, goal[1] + nextRow * CELL_M);
      if (isCheaper && isInside) queue(nextColumn, nextRow, nextCost);
    }
  }

  const isOutdated = ({ column, row, cost }: Cell) => cost !== costs.get(latticeKey(column, row));

  /** Returns the cheapest cell that is not expanded yet. Returns undefined when all needed distances are known. */
  function takeNextCell(): Cell | undefined {
    const costOfOrigin = costs.get(originKey) ?? Infinity;
    const isFarBeyondOrigin = knownCost >= costOfOrigin + BEYOND_ORIGIN_M;
    if (isFarBeyondOrigin) return undefined;
    let cell = open.take();
    while (cell && isOutdated(cell)) cell = open.take();
    return cell;
  }

  return {
    prepare() {
      const start = clock();
      let expandedCount = 0;
      do {
        const cell = takeNextCell();
        if (!cell) return true;
        knownCost = cell.cost;
        expandCell(cell);
        expandedCount++;
      } while (expandedCount < WORK_PER_CALL.cells && clock() - start < WORK_PER_CALL.ms);
      return false;
    },
    distanceFrom(point) {
      const column = (point[0] - goal[0]) / CELL_M;
      const row = (point[1] - goal[1]) / CELL_M;
      const firstColumn = Math.floor(column);
      const firstRow = Math.floor(row);
      let min = knownCost + AROUND_M;
      // the four cells around the point
      for (let x = firstColumn; x <= firstColumn + 1; x++) {
        for (let z = firstRow; z <= firstRow + 1; z++) {
          const cost = costs.get(latticeKey(x, z)) ?? Infinity;
          min = Math.min(min, cost + CELL_M * Math.hypot(x - column, z - row));
        }
      }
      return min;
    },
  };
}
