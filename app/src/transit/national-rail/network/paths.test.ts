import { expect, test } from 'vitest';
import type { Polyline } from '../../../core/plan';
import type { NationalTrack } from '../rail-data';
import { createPathBuilder } from './paths';

test('tracks meet at the same height where a tunnel or a viaduct ends', () => {
  const track = (level: NationalTrack['level'], ...points: Polyline): NationalTrack => ({
    system: 'TRA',
    level,
    points,
  });
  const tracks = [
    track('tunnel', [0, 0], [2000, 0]),
    track('surface', [2000, 0], [2500, 0]),
    track('tunnel', [2500, 0], [2600, 0]),
    track('surface', [2600, 0], [3000, 0]),
    track('bridge', [3000, 0], [5000, 0]),
  ];
  const { buildPath } = createPathBuilder({ airport: 'RCKH', tracks, stations: [] }, () => 20);
  const paths = tracks.map((each) => buildPath(each));
  for (const [index, path] of paths.slice(1).entries())
    expect(path.points[0]![1]).toBeCloseTo(paths[index]!.points.at(-1)![1]);
  expect(paths[0]!.sample(0)[1]).toBe(20 - 13);
  expect(paths[4]!.sample(2000)[1]).toBe(20 + 9);
});

test('a surface track runs over a ridge between its sample points', () => {
  const track: NationalTrack = { system: 'TRA', level: 'surface', points: [[0, 0], [30, 0]] }; // biome-ignore format: short
  const ridge = (x: number) => Math.max(0, 4 - Math.abs(x - 11));
  const { buildPath } = createPathBuilder({ airport: 'RCKH', tracks: [track], stations: [] }, ridge);
  const path = buildPath(track);
  for (let x = 0; x <= 30; x++) expect(path.sample(x)[1], `at ${x}`).toBeGreaterThan(ridge(x));
});
