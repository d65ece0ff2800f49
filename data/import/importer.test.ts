/*
 * Runs the import on small made-up source files in a temporary folder, and checks the records that
 * reach the disk. One subject passes through `importSubjects`, and its packed record is opened
 * again with `parseRecord` and `unpackShapes`. The failure cases first import sound files, then
 * damage one, and compare the records before and after. The last two tests stand apart: one packs
 * a grid in memory, the other reads the records stored in the repository.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { projectorOf } from '../frames';
import { packGrid, unpackGrid, unpackShapes } from '../lib/packing';
import { parseRecord, RECORDS, readRecord } from '../lib/records';
import { REPOSITORY } from '../lib/sources';
import { importSubjects, type Subject } from './importer';
import { importAreas, STEPS_FOR_PRECISION, writeShapes } from './map-shapes';
import { OPEN_STREET_MAP } from './origins';

const ponds: Subject = {
  name: 'ponds',
  run(files, write) {
    const head = { about: 'ponds', sources: [OPEN_STREET_MAP] };
    write.text('names', head, files.readTable('names.csv', ['name']));
    const areas = importAreas(
      files.readMap<{ name?: string }>('ponds.geojson.gz'),
      projectorOf('RCTP'),
      ({ name }) => ({
        name,
      }),
    );
    writeShapes(write, 'outlines', head, areas, STEPS_FOR_PRECISION.centimetre);
  },
};

/**
 * Returns a closed ring of five positions: the first corner is repeated at the end, and the import
 * has to remove it again.
 */
const square = (east: number, north: number, size: number) =>
  [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
    [0, 0],
  ].map(([x, y]) => [east + x * size, north + y * size]);
/**
 * Only the first polygon gets a name. The others have empty properties, which shows how a missing
 * field is stored.
 */
const mapOf = (...polygons: number[][][][]) =>
  gzipSync(
    JSON.stringify({
      features: polygons.map((coordinates, index) => ({
        properties: index ? {} : { name: '大埤' },
        geometry: { type: 'Polygon', coordinates },
      })),
    }),
  );
/**
 * The second ring is a hole. It spans 121.2325 to 121.2335 degrees east, inside the outline's
 * 121.232 to 121.234.
 */
const POND = [square(121.232, 25.077, 0.002), square(121.2325, 25.0775, 0.001)];
const SOUND = {
  'names.csv': 'name,use\n大埤,"fish, geese"\n',
  'ponds.geojson.gz': mapOf(POND, [square(121.2, 25, 0.001)]),
};

/**
 * The returned function can run repeatedly on the same two folders. Files from an earlier run stay
 * in `from` unless a later run overwrites them, so a test passes only what it changes. `fault` is
 * undefined when the import succeeds. The records are read after a failure too, so a successful
 * run has to come first.
 */
function openFolders() {
  const root = mkdtempSync(join(tmpdir(), 'import-'));
  const [from, to] = [join(root, 'open'), join(root, 'records')];
  mkdirSync(from);
  return async (files: Record<string, string | Buffer>) => {
    for (const [name, content] of Object.entries(files)) writeFileSync(join(from, name), content);
    const fault = await importSubjects([ponds], { from, to }).catch((error: Error) => error.message);
    return { fault, written: ['names.json', 'outlines.pack'].map((name) => readFileSync(join(to, 'ponds', name))) };
  };
}

test('an import keeps the shapes with their holes and fields, and is reproducible byte for byte', async () => {
  const run = openFolders();
  const { written } = await run(SOUND);
  expect((await run(SOUND)).written).toEqual(written);

  const { content, body, sources } = parseRecord<Parameters<typeof unpackShapes>[0]>('outlines.pack', written[1]);
  const [pond, plain] = unpackShapes(content, body);
  // `closeTo` with 2 digits accepts differences below 0.005 m, which leaves room for storage in
  // steps of a centimetre.
  const expected = POND.map((ring) =>
    ring.slice(0, -1).map((position) => projectorOf('RCTP')(position).map((metres) => expect.closeTo(metres, 2))),
  );
  expect(pond).toEqual({ name: '大埤', points: expected[0], holes: [expected[1]] });
  // `toEqual` ignores fields that are undefined, so the keys are compared to prove that `name` and
  // `holes` are absent.
  expect(Object.keys(plain)).toEqual(['points']);
  expect(sources[0].licence).toBe('ODbL 1.0');
});

test.each<[string, Record<string, string | Buffer>]>([
  ['ponds.geojson.gz is cut off', { 'ponds.geojson.gz': SOUND['ponds.geojson.gz'].subarray(0, 60) }],
  ['ponds.geojson.gz is empty', { 'ponds.geojson.gz': '' }],
  ['ponds.geojson.gz holds no map features', { 'ponds.geojson.gz': mapOf() }],
  [
    'ponds.geojson.gz is not in longitude and latitude',
    { 'ponds.geojson.gz': mapOf([square(274_000, 2_774_000, 50)]) },
  ],
  ['names.csv is cut off', { 'names.csv': 'name,use\n大埤,fi' }],
  ['names.csv lacks the column "name"', { 'names.csv': 'title\n大埤\n' }],
])('a source file that "%s" stops the import and leaves the records unchanged', async (sentence, broken) => {
  const run = openFolders();
  const before = await run(SOUND);
  // The new name would change `names.json` if anything were written. When a map file is the broken
  // one, this table has already been converted by the time the import stops.
  const { fault, written } = await run({ 'names.csv': 'name\n新埤\n', ...broken });
  expect(fault).toContain(sentence);
  expect(written).toEqual(before.written);
});

test('a grid is unchanged after packing and unpacking, for the lowest and highest values', () => {
  // The step from -7000 to 32 000 is 39 000, more than a signed 16-bit number can hold.
  const cells = Int16Array.from([0, -7000, 32_000, 5, -32_000, 3952]);
  expect(unpackGrid(packGrid(cells, 3), 2, 3)).toEqual(cells);
});

test('all records name their sources completely, and their total size is below 25 MB', () => {
  const folder = join(REPOSITORY, RECORDS);
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /\.(json|pack)$/.test(name),
  );
  for (const name of names) {
    const { sources } = readRecord(name);
    const isWhole = sources.length > 0 && sources.every((one) => one.source && one.date && one.licence && one.credit);
    // The second argument shows the record's name when the check fails.
    expect(isWhole, name).toBe(true);
  }
  expect(names.reduce((sum, name) => sum + readFileSync(join(folder, name)).length, 0)).toBeLessThan(25e6);
});
