import type { PlanPoint } from '../../../core/plan';

const CELL_M = 50;
const NOTHING: readonly never[] = [];

export type PlanGrid<T> = ReturnType<typeof createPlanGrid<T>>;

/**
 * Finds entries near a point. The plan is divided into square cells, and each cell lists the entries whose boxes
 * overlap it.
 */
export function createPlanGrid<T>() {
  const cells = new Map<number, T[]>();
  const cell = (metres: number) => Math.floor(metres / CELL_M);
  const keyOf = (column: number, row: number) => column * 100_003 + row;
  const visitCells = (a: PlanPoint, b: PlanPoint, margin: number, visit: (key: number) => void) => {
    const lastColumn = cell(Math.max(a[0], b[0]) + margin);
    const lastRow = cell(Math.max(a[1], b[1]) + margin);
    for (let column = cell(Math.min(a[0], b[0]) - margin); column <= lastColumn; column++) {
      for (let row = cell(Math.min(a[1], b[1]) - margin); row <= lastRow; row++) visit(keyOf(column, row));
    }
  };
  return {
    addBox(a: PlanPoint, b: PlanPoint, margin: number, entry: T): void {
      visitCells(a, b, margin, (key) => {
        const listed = cells.get(key);
        if (listed) listed.push(entry);
        else cells.set(key, [entry]);
      });
    },
    /** May visit an entry several times. */
    visitBox(a: PlanPoint, b: PlanPoint, margin: number, visit: (entry: T) => void): void {
      visitCells(a, b, margin, (key) => cells.get(key)?.forEach(visit));
    },
    entriesAt: (x: number, z: number): readonly T[] => cells.get(keyOf(cell(x), cell(z))) ?? NOTHING,
  };
}
