import { expect, test } from 'vitest';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { advanceRoundTrip, canCrossAircraftPaths, newRoundTrip } from './round-trip';
import type { ApronShuttleRoute } from './shuttle-routes';

const straight: ApronShuttleRoute = {
  points: [
    [0, 0],
    [400, 0],
  ],
  yaws: [0, 0],
  cumulative: [0, 400],
  length: 400,
  remoteDistance: 300,
  source: 'apron-model-simulation',
};

test.each([
  ['is far off', 30, Infinity, true],
  ['is close', 5, Infinity, false],
  ['is far off, but a person stands on the other side', 30, 240, false],
])('a bus may cross the path of an aircraft that %s', (_, comesInS, obstacleAt, crosses) => {
  const trip = { ...newRoundTrip(), distance: 200, speed: 5.5 };
  const isInPath = ({ point: [x] }: GroundPose, inS = Infinity) => x > 210 && x < 240 && inS >= comesInS;
  expect(canCrossAircraftPaths(trip, straight, ({ point: [x] }) => x < obstacleAt, isInPath)).toBe(crosses);
});

test('a bus can drive on past a person close to its tail', () => {
  const trip = { ...newRoundTrip(), dwell: 0, distance: 100 };
  for (let time = 0; time < 3; time += 0.1)
    advanceRoundTrip(trip, straight, 0.1, ({ point: [x] }) => x <= 100 || x > 102);
  expect(trip.distance).toBeGreaterThan(104);
});

test.each([
  ['at its stop', Infinity, 300],
  ['for a person in its way', 150, 145],
])('a bus brakes %s, and does not stop dead', (_, obstacleAt, standsAt) => {
  const trip = { ...newRoundTrip(), dwell: 0 };
  let speed = 0;
  for (let time = 0; time < 70 && !trip.remoteStopped; time += 0.1) {
    const before = trip.distance;
    advanceRoundTrip(trip, straight, 0.1, ({ point: [x] }) => x < obstacleAt);
    expect(speed - (trip.distance - before) / 0.1).toBeLessThan(0.5);
    speed = (trip.distance - before) / 0.1;
  }
  expect(Math.abs(trip.distance - standsAt)).toBeLessThan(3);
});
