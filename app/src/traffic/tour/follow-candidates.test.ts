// @vitest-environment happy-dom
import { Group } from 'three';
import { expect, test } from 'vitest';
import { openFlightPage, testAircraft } from '../panels/flight-page.fixture';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { createTrafficFollowing } from './follow-candidates';

const parked = {
  object: new Group(),
  flight: { key: 'K', code: 'BR10' },
  groundPlan: { phase: '後推推估', push: 0.5, speed: 5 },
} as never as ParkedAircraft;

test('reported and parked aircraft are candidates, but unavailable if shown as a marker or far away', () => {
  const near = testAircraft({ position: [3000, 5.2, 400], renderState: { phase: '滑行', speed: 20 } });
  const marked = testAircraft({ id: 'b', position: [1500, 5.2, 0] });
  marked.object.userData = { modelOccluded: true } as never;
  const far = testAircraft({ id: 'c', position: [12_000, 900, 12_000] });
  const traffic = openFlightPage({ aircraft: [near, marked, far], parked: [parked] });
  const { followCandidates, presentationForTarget } = createTrafficFollowing(traffic);
  expect(followCandidates()).toMatchObject([
    { kind: 'flight', id: '899001', label: 'CI100', state: 'taxi', available: true, order: 400, phase: '滑行' },
    { kind: 'flight', id: 'b', available: false, order: 1500 },
    { kind: 'flight', id: 'c', available: false },
    { kind: 'parked', id: 'K', label: 'BR10 · 推估模型', state: 'pushback', available: true, speed: 5, ground: true },
  ]);
  expect(presentationForTarget({ kind: 'parked', id: 'K' })).toMatchObject({ kind: 'model', phase: '模擬 · 後推推估' });
  expect(presentationForTarget({ kind: 'observation', id: '899001' })).toBeNull();

  traffic.data.features = [];
  expect(followCandidates().map(({ order }) => order)).toEqual([Infinity, Infinity, Infinity, Infinity]);
});
