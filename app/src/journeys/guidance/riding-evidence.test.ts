/*
 * Replays positions along a planned metro leg and checks whether they count as boarding. The plan
 * handler's answer is validated once for the module, and the tests share its leg and track.
 * Distances along the track become fixes 6 s apart, which pass in order through one guidance
 * state. The tests then read the candidate, direction and status left in it, and what an action
 * clears.
 */
import { expect, test } from 'vitest';
import { handleApiRequest } from '../../../../host/world/responses/responses';
import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset } from '../../flights/geo-helpers';
import { networkSegmentForLeg, offlineMetroNetwork } from '../transit/offline-network';
import { fixAt, NOW, offsetGeoPoint } from '../transit/transit.fixture';
import { validateTransitPayload } from '../transit/validate';
import { observeRidingEvidence, verifiedLegTrack } from './riding-evidence';
import { applyGuidanceAction, createGuidanceState } from './state';

const trip = { airport: 'RCTP', mode: 'from', origin: 'TYMC:A13', destination: 'TYMC:A1' };
const { json } = await handleApiRequest({
  method: 'GET',
  path: '/api/transit/plan',
  query: new URLSearchParams(trip),
  body: undefined,
  headers: {},
  now: NOW,
  weather: 'clear',
});
const leg = validateTransitPayload(json, 'RCTP', 'plan', trip).itineraries[0]!.legs[0]!;
const track = verifiedLegTrack(leg, trip, NOW)!;

/** A position at a distance in metres along the track and to the left of it. */
function beside(metres: number, left: number): GeoPoint {
  // `metres` is used up segment by segment. Turning (east, north) by 90° gives (-north, east), the
  // left side: on a segment due north, `left` = 40 moves the point 40 m west.
  for (const [index, from] of track.coordinates.entries()) {
    const [east, north] = flatOffset(track.coordinates[index + 1]!, from);
    const length = Math.hypot(east, north);
    if (metres < length)
      return offsetGeoPoint((east * metres - north * left) / length, (north * metres + east * left) / length, from);
    metres -= length;
  }
  throw new Error('beyond the track');
}

/** Sends a fix every 6 s while the traveller waits. */
function replay(metres: number[], { left = 0, accuracy = 10 } = {}) {
  // Fixes are ignored unless `automatic` is set and the phase is `waiting` or `riding`.
  const state = { ...createGuidanceState(trip), automatic: true };
  applyGuidanceAction(state, 'wait');
  for (const [index, along] of metres.entries()) {
    const now = NOW + index * 6000;
    observeRidingEvidence(state, fixAt(beside(along, left), { accuracy }, now), track, now);
  }
  return state;
}

const train = [0, 40, 80, 120, 160, 200];

// Six fixes give five movements, stamped 6 s to 30 s: 24 s and 160 m, enough for the required 20 s
// and 120 m. Five fixes span only 18 s. After the step back only three forward movements follow,
// one short of four. The jump, about 83 m/s, clears the candidate but not the direction.
test.each([
  ['a train', train, {}, 'true forward available'],
  ['not yet long enough', train.slice(0, 5), {}, 'false unknown available'],
  ['the other way', train.toReversed(), {}, 'false reverse available'],
  ['a walk', Array.from({ length: 30 }, (_, step) => step * 8), {}, 'false unknown available'],
  ['standing', [5, 9, 4, 6, 8, 5, 7], {}, 'false unknown available'],
  ['a step back', [0, 40, 80, 60, 100, 140, 180], {}, 'false unknown available'],
  ['a jump', [...train, 700], {}, 'false forward weak'],
  ['a street beside the line', train, { left: 40 }, 'false unknown off-route'],
  ['a vague position', train, { accuracy: 40.5 }, 'false unknown weak'],
])('observes a ride: %s', (_name, metres, options, expected) => {
  const { candidate, direction, locationStatus } = replay(metres, options);
  expect(`${candidate} ${direction} ${locationStatus}`).toBe(expected);
});

test('keeps the previous position after a jump, and clears the evidence only with an applied action', () => {
  expect(replay([0, 40, 700]).lastPosition!.progress).toBeCloseTo(40, 0);
  const state = replay(train);
  expect([applyGuidanceAction(state, 'finish'), state.candidate]).toEqual([false, true]);
  expect([applyGuidanceAction(state, 'board'), state]).toMatchObject([
    true,
    { phase: 'riding', candidate: false, evidence: [], lastPosition: null },
  ]);
});

test('refuses an expired track and one with other stations, and finds the ride in the offline network', () => {
  // Expiry is checked before the cache, so the track already cached for `leg` does not help.
  expect(verifiedLegTrack(leg, trip, leg.geometry!.valid_until * 1000)).toBeNull();
  // The copy is a new object, so the cache misses and its stations are compared with the stop
  // distances again.
  expect(verifiedLegTrack({ ...leg, stations: leg.stations!.toSpliced(1, 1) }, trip, NOW)).toBeNull();
  expect(networkSegmentForLeg(leg, offlineMetroNetwork.fetched_at * 1000)?.stops.map(({ id }) => id)).toEqual(
    leg.stations,
  );
});
