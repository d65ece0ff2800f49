import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/core/plan';
import { unprojectorOf } from '../frames';
import { unpackGrid } from './packing';
import { readRecord } from './records';

/**
 * Rows start at the north-west cell. `west` and `north` are the grid's edges, half a cell outside the centres of the
 * first cells. Heights are in steps of `unitM` metres.
 */
export type GridFrame = { rows: number; columns: number; west: number; north: number; cellDeg: number; unitM: number };
export type HeightGrid = GridFrame & { cells: Int16Array };

/** Height grids of each airport, the finest first. */
const GRIDS = {
  RCTP: ['rctp-30m', 'north-180m'],
  RCSS: ['rcss-30m', 'rcss-60m', 'north-180m'],
  RCKH: ['rckh-60m', 'rckh-300m'],
  RCMQ: ['rcmq-60m', 'rcmq-300m'],
} as const satisfies Record<AirportCode, readonly string[]>;

export type GridName = (typeof GRIDS)[AirportCode][number] | 'sea-floor-450m';

export function readHeightGrid(name: GridName): HeightGrid {
  const { content, body } = readRecord<GridFrame>(`terrain/${name}.pack`);
  return { ...content, cells: unpackGrid(body, content.rows, content.columns) };
}

/**
 * Returns a function for the height above sea level in metres at a point of an airport's scene. It uses the first grid
 * that contains the point, and returns 0 outside all of them. Low land can be at or below 0, so a height does not
 * reveal the sea.
 */
export function createHeightLookup(
  icao: AirportCode,
  names: readonly GridName[] = GRIDS[icao],
): (point: PlanPoint) => number {
  const grids = names.map(readHeightGrid);
  const unproject = unprojectorOf(icao);
  return (point) => {
    const [longitude, latitude] = unproject(point);
    for (const grid of grids) {
      const height = interpolateHeight(grid, longitude, latitude);
      if (height !== null) return height;
    }
    return 0;
  };
}

function interpolateHeight(grid: HeightGrid, longitude: number, latitude: number): number | null {
  const { rows, columns, cells, unitM } = grid;
  const column = (longitude - grid.west) / grid.cellDeg - 0.5;
  const row = (grid.north - latitude) / grid.cellDeg - 0.5;
  if (column < 0 || row < 0 || column >= columns - 1 || row >= rows - 1) return null;
  const corner = Math.floor(row) * columns + Math.floor(column);
  const columnShare = column % 1;
  const rowShare = row % 1;
  const interpolateRow = (first: number) =>
    cells[first] * unitM * (1 - columnShare) + cells[first + 1] * unitM * columnShare;
  return interpolateRow(corner) * (1 - rowShare) + interpolateRow(corner + columns) * rowShare;
}
