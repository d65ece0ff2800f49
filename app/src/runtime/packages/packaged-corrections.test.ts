/*
 * Checks that the corrections of packaged map data change only the outdated data they target. The
 * builders make minimal data whose `meta.icao` must agree with the airport of the context passed
 * along, because a correction compares both, and the renderer contract, before it acts. Where
 * nothing applies, `toBe` demands the very same object back, so even an equal copy would fail.
 * Metro networks are only recognized by digest, not changed.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  isKnownOutdatedMetroNetwork,
  patchKaohsiungGroundCapability,
  patchPackagedAirport,
} from './packaged-corrections';
import { CONCOURSE_A, NONEXISTENT_BUILDING, OLD_CONCOURSE_A } from './packaged-corrections-data';

const kaohsiung = { airport: 'RCKH', rendererContract: 'airport-scene-v2' };
const songshan = { airport: 'RCSS', rendererContract: 'airport-scene-v2' };
const taoyuan = { airport: 'RCTP', rendererContract: 'airport-scene-v3' };

const observed = ['scene', 'schedule', 'traffic', 'observed-ground'];
const groundData = (capabilities: object = {}) => ({
  meta: { icao: 'RCKH' },
  capabilities: {
    airport: 'RCKH',
    scene_builder: 'kaohsiung',
    schedule_provider: 'kaohsiung',
    ready: observed,
    observed_only: true,
    ...capabilities,
  },
});

// In the second case `ground` is already listed, but `observed_only` is still true, so the
// correction must run and must not list `ground` twice.
test.each([[observed], [[...observed, 'ground']]])("enables Kaohsiung's modelled ground traffic: ready %s", (ready) => {
  const data = groundData({ ready });
  const before = structuredClone(data);
  const { capabilities } = patchKaohsiungGroundCapability(data, kaohsiung);
  expect(capabilities).toMatchObject({
    ready: [...observed, 'ground'],
    observed_only: false,
    retain_last_seen: true,
  });
  expect(data).toEqual(before);
  const corrected = { ...data, capabilities };
  // A second run must change nothing: `ground` and both flags now match, so the input itself comes
  // back.
  expect(patchKaohsiungGroundCapability(corrected, kaohsiung)).toBe(corrected);
});

// Each row breaks one precondition and keeps the others valid, so a failing row names the check
// that was lost.
test.each([
  ['a preview', { preview: true }, kaohsiung],
  ['another contract', {}, { ...kaohsiung, rendererContract: 'airport-scene-v3' }],
  ['no observed ground', { ready: ['scene', 'schedule', 'traffic'] }, kaohsiung],
  ['another time basis', { schedule_time_basis: 'weekly' }, kaohsiung],
])("returns Kaohsiung's data unchanged: %s", (_name, capabilities, context) => {
  const data = groundData(capabilities);
  expect(patchKaohsiungGroundCapability(data, context)).toBe(data);
});

const buildings = (building: object, counts: object) => ({
  meta: { icao: 'RCSS' },
  context: [{ id: 'other' }, { ...structuredClone(NONEXISTENT_BUILDING), ...building }],
  context_meta: counts,
});

// `count` becomes the number of buildings left, here 1. The nested count drops by one, but 0 stays
// 0 instead of becoming -1, and the string '5' is kept because it is not an integer.
test.each([
  [
    { count: 2, beimen_ximen_fill: { count: 5, note: 'x' } },
    { count: 1, beimen_ximen_fill: { count: 4, note: 'x' } },
  ],
  [
    { count: 2, beimen_ximen_fill: { count: 0 } },
    { count: 1, beimen_ximen_fill: { count: 0 } },
  ],
  [
    { count: 2, beimen_ximen_fill: { count: '5' } },
    { count: 1, beimen_ximen_fill: { count: '5' } },
  ],
  [{ count: 2 }, { count: 1 }],
])("removes Songshan's non-existent building and updates the counts: %j", (counts, expected) => {
  // The extra field must not prevent the match, since only the fields of `NONEXISTENT_BUILDING`
  // are compared.
  const data = patchPackagedAirport(buildings({ extra: true }, counts), songshan);
  expect([data.context, data.context_meta]).toEqual([[{ id: 'other' }], expected]);
});

test('keeps a building in Songshan that differs in any value', () => {
  const data = buildings({ height: 10.3 }, {});
  expect(patchPackagedAirport(data, songshan)).toBe(data);
});

test('replaces the outline of concourse A only if it is exactly the outdated one', () => {
  const concourse = (points: unknown) => ({
    meta: { icao: 'RCTP' },
    features: [{ id: 'B' }, { id: 'A', kind: 'concourse', name: 'A', center: OLD_CONCOURSE_A.center, points }],
  });
  const [other, corrected] = patchPackagedAirport(concourse(OLD_CONCOURSE_A.points), taoyuan).features;
  expect([other, corrected]).toEqual([{ id: 'B' }, { id: 'A', kind: 'concourse', name: 'A', ...CONCOURSE_A }]);
  expect([OLD_CONCOURSE_A.points.length, CONCOURSE_A.points.length]).toEqual([59, 52]);
  // One changed point at equal length, one point fewer, and no list at all.
  for (const points of [OLD_CONCOURSE_A.points.with(7, [0, 0]), OLD_CONCOURSE_A.points.slice(1), undefined]) {
    const data = concourse(points);
    expect(patchPackagedAirport(data, taoyuan)).toBe(data);
  }
});

test('recognizes an outdated metro network whatever the order of its keys', async () => {
  // Keys are sorted as strings, so "10" precedes "2", although JavaScript enumerates integer keys
  // as 2, 10. Plain `JSON.stringify` would therefore give another digest.
  const digest = createHash('sha256').update('{"10":[{"a":"站","b":null}],"2":1.5}').digest('hex');
  const known = new Set([digest]);
  expect(await isKnownOutdatedMetroNetwork({ 2: 1.5, 10: [{ b: null, a: '站' }] }, known)).toBe(true);
  expect(await isKnownOutdatedMetroNetwork({ 2: 1.5, 10: [] }, known)).toBe(false);
});
