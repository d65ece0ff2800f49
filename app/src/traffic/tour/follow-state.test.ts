// @vitest-environment happy-dom
import { Group } from 'three';
import { expect, test } from 'vitest';
import { NOON, testAircraft, testAirport } from '../panels/flight-page.fixture';
import { followStateOf, isFollowable } from './follow-state';

type Change = Parameters<typeof testAircraft>[0];
const onRunway: Change = { position: [1000, 5.2, 20] };

test.each<[string, Change, string]>([
  ['descends at 600 ft/min without a schedule match', { on_ground: false, vertical_rate: -600 }, 'arrival'],
  ['flies level as a scheduled departure', { on_ground: false, matchedService: { kind: 'departure' } }, 'departure'],
  ['flies level, and nobody knows it', { on_ground: false, vertical_rate: 50 }, 'airborne'],
  ['stopped on a runway soon after it flew', { ...onRunway, lastAirborne: NOON - 100 }, 'arrival'],
  ['rolls on a runway', { ...onRunway, speed_kmh: 90 }, 'departure'],
  ['stopped on a taxiway soon after it flew', { lastAirborne: NOON - 100 }, 'stationary'],
  ['rolls on a taxiway', { speed_kmh: 30 }, 'taxi'],
  ['climbs away from a runway', { on_ground: false, goAround: { phase: 'climbing' } as never }, 'goaround'],
  ['is modelled on its way off a runway', { renderState: { runwayControlled: true, runwayPhase: 'exit' } }, 'taxi'],
  ['is modelled in its take-off run', { renderState: { runwayControlled: true, modelTakeoff: true } }, 'departure'],
  ['is thought to stand', { renderState: { inferredArrival: true, phase: '停靠推定' } }, 'parked'],
])('state of an aircraft that %s', (_case, change, state) => {
  expect(followStateOf(testAircraft(change), testAirport(), NOON)).toBe(state);
});

test.each([
  ['departure', { holding: true, tug: true }],
  ['pushback', { push: 0.2 }],
  ['taxi', { speed: 12 }],
  ['parked', { phase: '加油' }],
])('state "%s" of a parked aircraft', (state, groundPlan) => {
  const parked = { object: new Group(), flight: { key: 'K' }, groundPlan } as never;
  expect(followStateOf(parked, testAirport(), NOON)).toBe(state);
  expect(isFollowable(parked, NOON)).toBe(true);
});

test.each<[string, Change, boolean]>([
  ['moves and was heard 45 s ago', { speed_kmh: 50, observed_at: NOON - 45 }, true],
  ['moves and was heard 46 s ago', { speed_kmh: 50, observed_at: NOON - 46 }, false],
  ['stands and was heard 59 s ago', { observed_at: NOON - 59 }, true],
  ['waits for a report', { renderState: { waiting: true } }, false],
  ['is held where it was observed', { renderState: { waiting: true, observedGroundHold: true } }, true],
  ['lands in a model that has run out', { renderState: { modelLanding: true }, observed_at: NOON }, false],
])('whether the camera can follow an aircraft that %s', (_case, change, expected) => {
  const aircraft = testAircraft(change);
  expect(isFollowable(aircraft, NOON)).toBe(expected);
  const hidden = new Group();
  hidden.visible = false;
  hidden.add(aircraft.object);
  expect(isFollowable(aircraft, NOON)).toBe(false);
});
