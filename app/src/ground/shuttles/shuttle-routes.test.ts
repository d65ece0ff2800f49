import { expect, test } from 'vitest';
import { aircraftFootprint } from '../../aircraft/placement/footprints';
import type { PlanPoint } from '../../core/plan';
import { createRouteJobScheduler } from '../routing/route-jobs';
import { apronShuttleRouteSteps, type ShuttleRouteResult } from './shuttle-routes';

const BUS_BEND_M = 5; // nine metres of bus turn no tighter
const road = (...points: PlanPoint[]) => ({ highway: 'service', width: 6, points });

test('a bus keeps to bends that it can drive, also where service roads cross its way and run beside it', () => {
  const corners: PlanPoint[] = [
    [-60, -90],
    [460, -90],
    [460, 90],
    [-60, 90],
  ];
  const data = {
    aprons: [{ points: corners }],
    roads: [road([150, -80], [150, 80]), road([120, 9], [260, 9]), road([300, -80], [240, 80])],
  } as unknown as Parameters<typeof apronShuttleRouteSteps>[0]['data'];
  const jobs = createRouteJobScheduler<ShuttleRouteResult>({ maxMillis: 1e9, maxSteps: 1e9 });
  const job = jobs.request(
    'bus',
    apronShuttleRouteSteps({
      data,
      standLayout: { clear: () => true },
      lounge: { center: [0, 0] },
      target: [400, 0],
      owner: aircraftFootprint('A320', [400, 60], [1, 0]),
    }),
  );
  jobs.advance();

  expect(job.value).toHaveProperty('points');
  const { yaws, cumulative } = job.value as Extract<ShuttleRouteResult, { points: unknown }>;
  const bends = yaws.slice(1).map((yaw, index) => {
    const turn = Math.abs(Math.atan2(Math.sin(yaw - yaws[index]), Math.cos(yaw - yaws[index])));
    return (cumulative[index + 1] - cumulative[index]) / turn;
  });
  expect(Math.min(...bends)).toBeGreaterThan(BUS_BEND_M - 0.1);
});
