/*
 * Runs readNetwork on a small source folder in the temporary directory and checks the track that
 * it builds and the errors that it throws. networkOf writes the files, and the tests vary only the
 * mapped pieces of one metro line and the station list of its pattern. Places are hundredths of a
 * degree east of 121, so the expected lengths can be worked out by hand.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { openSourceFolder } from '../source-folder';
import { readNetwork } from './network';

const feature = (properties: object, type: string, coordinates: unknown) => ({
  properties,
  geometry: { type, coordinates },
});
const east = (hundredths: number) => [121 + hundredths / 100, 25];
const station = (id: string, place: number) =>
  feature({ operator: 'TYMC', id, name_zh: id, lines: [['A', 1]] }, 'Point', east(place));

/** Imports a line of 2 km, mapped in the given pieces, with a station at each end. */
function networkOf(pieces: number[][], stations = ['A1', 'A2']) {
  const folder = mkdtempSync(join(tmpdir(), 'rail-'));
  mkdirSync(join(folder, 'rail'));
  // The maps that the tests do not look at still hold one feature, because readMap throws on an
  // empty list.
  const files = {
    'metro-hsr-lines.geojson.gz': {
      features: [
        feature(
          { operator: 'TYMC', line: 'A' },
          'MultiLineString',
          pieces.map((piece) => piece.map(east)),
        ),
      ],
    },
    'metro-hsr-stations.geojson': { features: [station('A1', 0), station('A2', 2)] },
    'tra-osm.geojson.gz': { features: [feature({ station: '桃園' }, 'Point', east(9))] },
    'taipei-metro-exits.geojson': { features: [feature({ stations: [] }, 'Point', east(9))] },
    'transfers.json': [],
    'metro-patterns.json': [{ id: 'TYMC:A', operator: 'TYMC', line: 'A', stations, hops: [[120, 0, 'reverse']] }],
  };
  for (const [name, content] of Object.entries(files)) {
    const text = JSON.stringify(content);
    writeFileSync(join(folder, 'rail', name), name.endsWith('.gz') ? gzipSync(text) : text);
  }
  return readNetwork(openSourceFolder(folder));
}

// The first piece runs west from 3 to 1 and the second east from -1 to 1, so they meet only if one
// is turned round. Together they reach beyond both stations, which stand at 0 and 2.
test("joins the mapped pieces of a line into a pattern's track, from its first station to its last", () => {
  const [{ shape, metres, hops }] = networkOf([
    [3, 1],
    [-1, 1],
  ]).patterns;
  expect(shape.map(([longitude]) => longitude)).toEqual([expect.closeTo(121, 3), expect.closeTo(121.02, 3)]);
  // At 25 degrees north, 0.02 degrees of longitude are about 2016 m.
  expect(Math.abs(metres[1] - 2016)).toBeLessThan(20);
  expect(hops[0].basis).toBe('reversed');
});

// The pieces end at 0.9 and start again at 1.1, which leaves about 200 m unmapped.
test('rejects a line with a gap and a pattern with an unknown station, and names the file', () => {
  expect(() =>
    networkOf([
      [0, 0.9],
      [1.1, 2],
    ]),
  ).toThrow(/metro-hsr-lines\.geojson\.gz has a gap in the line of TYMC:A/);
  expect(() => networkOf([[0, 2]], ['A1', 'A3'])).toThrow(/metro-patterns\.json names the unknown station TYMC:A3/);
});
