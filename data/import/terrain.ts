/*
 * Repacks height grids from the source folder into one record per grid name. Each grid consists of
 * a JSON header and a compressed file of 16-bit cells, which are checked against each other before
 * use. Rows run from north to south and cells within a row from west to east, and both reading and
 * cropping rely on this order.
 */
import { packGrid } from '../lib/packing';
import type { RecordSource } from '../lib/records';
import type { GridName, HeightGrid } from '../lib/terrain';
import type { Subject } from './importer';
import { SEA_FLOOR, TERRAIN_MODEL } from './origins';
import type { SourceFolder } from './source-folder';

/**
 * The corner is in degrees, but the size is in cells of the source grid.
 */
type Window = { west: number; north: number; rows: number; columns: number };
type GridSource = { file: string; sources?: RecordSource[]; window?: Window };

const GRID_SOURCES: Record<GridName, GridSource> = {
  'rctp-30m': { file: 'terrain/rctp-dtm-30m' },
  'rcss-30m': { file: 'terrain/rcss-dtm-30m' },
  'rcss-60m': { file: 'terrain/rcss-dtm-60m' },
  'rckh-60m': { file: 'terrain/rckh-dtm-60m' },
  'rckh-300m': { file: 'terrain/rckh-dtm-300m', sources: [TERRAIN_MODEL, SEA_FLOOR] },
  'rcmq-60m': { file: 'terrain/rcmq-dtm-60m' },
  'rcmq-300m': { file: 'terrain/rcmq-dtm-300m' },
  'north-180m': { file: 'island/dtm-taiwan-180m', window: { west: 120.6, north: 25.35, rows: 540, columns: 810 } },
  'sea-floor-450m': { file: 'island/relief-15s', sources: [SEA_FLOOR] },
};

/**
 * Imports the height grids unchanged, in longitude and latitude. Each data step then samples them at its own
 * resolution, so that heights are interpolated only once.
 */
export const terrainSubject: Subject = {
  name: 'terrain',
  run(files, write) {
    for (const [name, { file, sources = [TERRAIN_MODEL], window }] of Object.entries(GRID_SOURCES)) {
      const fullGrid = readGrid(files, file);
      // The frame is all that describes the grid except its cells. After a crop it holds the
      // window's size, so packGrid gets the right row width.
      const { cells, ...frame } = window ? cropGrid(fullGrid, window) : fullGrid;
      write.packed(name, { about: 'heights of the bare ground', sources }, frame, packGrid(cells, frame.columns));
    }
  },
};

function readGrid(files: SourceFolder, file: string): HeightGrid {
  type Header = { rows: number; cols: number; west: number; north: number; cell_deg: number; unit?: string };
  const { rows, cols: columns, west, north, cell_deg: cellDeg, unit } = files.readJson<Header>(`${file}.json`);
  files.checkPosition(`${file}.json`, [west, north]);
  const bytes = files.readBytes(`${file}.i16.gz`);
  // Each cell takes two bytes, so a grid of 540 by 810 must have 874,800.
  if (bytes.length !== rows * columns * 2) throw files.createFileError(`${file}.i16.gz`, 'is cut off');
  const cells = Int16Array.from({ length: rows * columns }, (_, index) => bytes.readInt16LE(index * 2));
  // Cells stay whole numbers and unitM gives their scale: 123 in decimetres means 12.3 m.
  return { rows, columns, west, north, cellDeg, unitM: unit === 'decimetre' ? 0.1 : 1, cells };
}

function cropGrid(grid: HeightGrid, window: Window): HeightGrid {
  // Rounding absorbs floating-point error: from 25.4 to 25.35 in cells of 0.002 degrees gives
  // slightly less than 25. The window must lie within the grid, because a row that ran past the
  // east edge would go on with cells of the next row.
  const firstRow = Math.round((grid.north - window.north) / grid.cellDeg);
  const firstColumn = Math.round((window.west - grid.west) / grid.cellDeg);
  const cells = new Int16Array(window.rows * window.columns);
  for (let row = 0; row < window.rows; row++) {
    const start = (firstRow + row) * grid.columns + firstColumn;
    cells.set(grid.cells.subarray(start, start + window.columns), row * window.columns);
  }
  return { ...grid, ...window, cells };
}
