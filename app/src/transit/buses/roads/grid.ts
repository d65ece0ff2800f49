const CELL_M = 40;
const MAX_COLUMNS = 4096; // in each direction, far more than any scene needs
const EMPTY_CELL: readonly never[] = [];

const cellOf = (metres: number) => Math.floor(metres / CELL_M);
const keyOf = (column: number, row: number) => (column + MAX_COLUMNS) * 2 * MAX_COLUMNS + row + MAX_COLUMNS;

/** Creates an index that quickly finds the items whose bounds may contain a point (x, z). */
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
    at: (x: number, z: number): readonly Item[] => cells.get(keyOf(cellOf(x), cellOf(z))) ?? EMPTY_CELL,
  };
}
