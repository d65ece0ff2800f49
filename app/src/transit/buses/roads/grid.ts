const CELL_M = 40;
const COLUMNS = 4096; // in each direction; far more than any scene has
const NOTHING: readonly never[] = [];

const cellOf = (metres: number) => Math.floor(metres / CELL_M);
const keyOf = (column: number, row: number) => (column + COLUMNS) * 2 * COLUMNS + row + COLUMNS;

/** Finds what may lie at a point of the plan. */
export function createPlanGrid<Item>() {
  const cells = new Map<number, Item[]>();
  return {
    add(item: Item, minX: number, maxX: number, minZ: number, maxZ: number): void {
      for (let column = cellOf(minX); column <= cellOf(maxX); column++) {
        for (let row = cellOf(minZ); row <= cellOf(maxZ); row++) {
          const cell = cells.get(keyOf(column, row));
          if (cell) cell.push(item);
          else cells.set(keyOf(column, row), [item]);
        }
      }
    },
    at: (x: number, z: number): readonly Item[] => cells.get(keyOf(cellOf(x), cellOf(z))) ?? NOTHING,
  };
}
