/*
 * Checks which runway an approaching pose is matched to and how far a low approach is raised. The
 * poses fly towards +x, so their `along` counts from the second runway point at x = -2000. The
 * runways differ in z only, 160 m apart.
 */
import { expect, test } from 'vitest';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, createAircraftPose } from '../aircraft-pose';
import { correctApproachHeight, matchApproachRunway } from './approach-alignment';

type Airport = Pick<AirportSceneData, 'features'> & { meta: { icao: 'RCTP' | 'RCSS' } };
const runway = (name: string, z: number, displaced?: [number, number]) => ({
  id: name,
  kind: 'runway',
  name,
  center: [0, z] as [number, number],
  points: [
    [2000, z],
    [-2000, z],
  ] as [number, number][],
  width: 60,
  displaced,
});
const airport = (icao: 'RCTP' | 'RCSS'): Airport => ({
  meta: { icao },
  features: [runway('05R/23L', 0, [106, 356]), runway('05L/23R', 160)],
});
/** Flying towards +x, over the second point of the runways. */
const pose = (along: number, height = 30, z = 0, yawDeg = 0): AircraftPose => ({
  ...createAircraftPose(),
  position: [along - 2000, height, z],
  yaw: (yawDeg * Math.PI) / 180,
});

// Each case breaks one limit of an approach that otherwise matches: 7000 m is beyond the 6000 m
// range, 900 m past the 800 m limit, 13° over the 12° limit.
test.each([
  ['7 km out', pose(-7000), {}],
  ['900 m past the threshold', pose(900), {}],
  ['13° off', pose(-2000, 30, 0, 13), {}],
  ['climbing', pose(-2000), { vertical_rate: 150 }],
  ['going around', pose(-2000), { goAround: { phase: 'pending' } }],
  ['a departure', pose(-2000), { matchedService: { kind: 'departure' } }],
  ['on the ground', { ...pose(-2000), ground: true }, {}],
])('no approach: %s', (_name, at, aircraft) => {
  expect(matchApproachRunway(airport('RCTP'), at, aircraft as never)).toBeNull();
});

// Both centre lines are within the 140 m limit: at z = 70 they are 70 m and 90 m away, at z = 90
// the order is reversed.
test('of two runways in range the nearer centre line counts, and its own threshold', () => {
  const at = (z: number, yaw = 0) => matchApproachRunway(airport('RCTP'), pose(-2000, 30, z, yaw), {})!;
  expect(at(70)).toMatchObject({ runway: { name: '05R/23L' }, displaced: 106, touchdownDistance: 406, lateral: 70 });
  expect(at(90)).toMatchObject({ runway: { name: '05L/23R' }, displaced: 0, lateral: 70 });
  const fromEast = matchApproachRunway(airport('RCTP'), pose(5000, 30, 0, 180), {});
  expect(fromEast).toMatchObject({ threshold: [2000, 0], along: -1000, displaced: 356 });
});

test('at Taoyuan, and nowhere else, a low approach is lifted onto the glide path', () => {
  const height = (icao: 'RCTP' | 'RCSS', along: number, y: number) =>
    correctApproachHeight(airport(icao), pose(along, y), {}).position[1];
  // The glide path is above 60 m here, so the cap applies: 60 + 5.2 = 65.2.
  expect(height('RCTP', 106 - 1000, 30)).toBeCloseTo(65.2);
  expect(height('RCTP', 106 + 200, 6)).toBeCloseTo(5.2 + 15.24 / 3);
  expect(height('RCTP', 106 - 1000, 70)).toBe(70);
  expect(height('RCSS', -1000, 30)).toBe(30);
  // Without this ground report the pose, 100 m past the threshold, would be raised to 5.2 + 10.16.
  const rolling = { history: [{ position: [0, 5.2, 0], observed_at: 0, on_ground: true }] } as never;
  expect(correctApproachHeight(airport('RCTP'), pose(106 + 100, 5.2), rolling).position[1]).toBe(5.2);
});
