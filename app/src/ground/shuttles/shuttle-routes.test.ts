/*
 * Checks that the planner yields loops that a bus can steer along, on a small made-up apron and on
 * the data of two airports. Each case runs the sliced planner in one go and reduces its result to
 * one number, the radius of the tightest bend. A missing route counts as radius 0, so a single
 * comparison with the minimum radius catches both kinds of failure.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { buildKaohsiungWithRoutes } from '../../../../data/airports/kaohsiung/apron';
import { aircraftFootprint } from '../../aircraft/placement/footprints';
import { createStandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { distance, type PlanPoint } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { createRouteJobScheduler } from '../routing/route-jobs';
import { apronShuttleRouteSteps, busStopsAt, type ShuttleRouteResult } from './shuttle-routes';

const BUS_BEND_M = 5; // minimum turning radius of a bus that is nine metres long
const NEAR_M = 70; // no bus serves stands that are nearer to the lounge
const road = (...points: PlanPoint[]) => ({ highway: 'service', width: 6, points });

function planned(options: Parameters<typeof apronShuttleRouteSteps>[0]): ShuttleRouteResult {
  // The limits are this high so that the single `advance` below can finish the whole plan before
  // `value` is read.
  const jobs = createRouteJobScheduler<ShuttleRouteResult>({ maxMillis: 1e9, maxSteps: 1e9 });
  const job = jobs.request('bus', apronShuttleRouteSteps(options));
  jobs.advance();
  return job.value!;
}

/** Returns the radius of the tightest bend in metres, or 0 without a route. */
function tightestBendOf(route: ShuttleRouteResult): number {
  if (!('points' in route)) return 0;
  const { yaws, cumulative } = route;
  const bends = yaws.slice(1).map((yaw, index) => {
    // Wraps the difference to at most half a turn: from 179 to -179 degrees counts as 2 degrees,
    // not 358.
    const turn = Math.abs(Math.atan2(Math.sin(yaw - yaws[index]), Math.cos(yaw - yaws[index])));
    // Distance divided by angle gives the radius: 0.75 m with 0.15 rad is 5 m. A step without any
    // turn gives Infinity, which cannot hide a tighter bend.
    return (cumulative[index + 1] - cumulative[index]) / turn;
  });
  return Math.min(...bends);
}

test("a bus's route has only bends that it can drive, also where service roads cross it or run beside it", () => {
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
  const route = planned({
    data,
    standLayout: { clear: () => true },
    lounge: { center: [0, 0] },
    target: [400, 0],
    owner: aircraftFootprint('A320', [400, 60], [1, 0]),
  });
  // The planner allows 0.15 rad per sample, but samples can be slightly less than 0.75 m apart:
  // 0.74 m gives 4.93 m.
  expect(tightestBendOf(route)).toBeGreaterThan(BUS_BEND_M - 0.1);
});

test.each([
  { icao: 'RCTP' }, // taxiways and terminals cut off the others
  // stands of domestic flights, because all bus lounges there are for those
  { icao: 'RCKH', stands: /^(\d|1\d|D\d|51\d)$/ },
])('from every bus lounge of $icao a bus can drive to every stand that it serves', ({ icao, stands }) => {
  const data: AirportSceneData = JSON.parse(readFileSync(`build/packages/${icao}/airport.json`, 'utf8'));
  const standLayout = icao === 'RCKH' ? buildKaohsiungWithRoutes(data).layout : createStandPlacer(data);
  const lounges = data.features.filter(({ kind, boarding_type }) => kind === 'gate' && boarding_type === 'bus');
  const parked = data.features.flatMap((stand) => {
    const fit = stand.kind === 'stand' && (stands?.test(stand.ref!) ?? true) && standLayout.place('A320', stand);
    return fit ? [{ ref: stand.ref, fit }] : [];
  });
  // With a `stands` pattern, each lounge is paired with all matching stands, and its own
  // `candidate_stands` are not read.
  const ways = lounges.flatMap((lounge) =>
    parked
      .filter(({ ref }) => stands || lounge.candidate_stands!.includes(ref!))
      .filter(({ fit }) => distance(fit.center, lounge.center) >= NEAR_M)
      .map(({ ref, fit }) => {
        const targets = busStopsAt({ point: fit.center, yaw: fit.yaw }, aircraftProfileFor('A320'));
        const bend = tightestBendOf(planned({ data, standLayout, lounge, targets, owner: fit }));
        return { way: `${lounge.ref} to ${ref}`, bend };
      }),
  );
  // Without this check, an empty list would pass the next one.
  expect(ways.length).toBeGreaterThan(20);
  // Comparing the failing ways with an empty list makes a failure name each lounge and stand.
  expect(ways.filter(({ bend }) => bend < BUS_BEND_M - 0.1)).toEqual([]);
});
