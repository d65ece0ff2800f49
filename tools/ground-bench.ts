import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createAircraftPose, POSE_GROUND_Y } from '../app/src/aircraft/motion/aircraft-pose';
import { createGroundOccupancy, inflateFootprint } from '../app/src/aircraft/motion/ground/occupancy';
import { createGroundPlanner } from '../app/src/aircraft/motion/ground/planner';
import { createRouteBlockScanner } from '../app/src/aircraft/motion/ground/route-block-scanner';
import { createTaxiMotion } from '../app/src/aircraft/motion/ground/taxi-motion';
import { runwaysOf } from '../app/src/aircraft/motion/runway/runways';
import { aircraftFootprint, type Footprint } from '../app/src/aircraft/placement/footprints';
import { createStandPlacer } from '../app/src/aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../app/src/aircraft/types/profiles';
import type { AirportCode } from '../app/src/core/capabilities';
import type { PlanPoint } from '../app/src/core/plan';
import type { AirportSceneData } from '../app/src/scene/contracts/scene-data';

const LANDED = { alongM: 600, speedKmh: 216 };
const MAX_TAXIING = 40;
const FRAMES = 300;
const FRAME_S = 1 / 60;
const APART_S = 20; // how much further along its route each taxiing aircraft begins than the previous one

type GroundTimes = {
  /** Slowest search for a route to a stand, milliseconds. Measured when the code has been compiled. */
  wayIn: number;
  /** Slowest search for a route from a stand to the runway, milliseconds. */
  wayOut: number;
  /**
   * Script time per frame for all taxiing aircraft together, milliseconds: finding what blocks each one, and moving it.
   */
  frame: { aircraft: number; median: number; p95: number };
};

/** Measures, without a browser, how long the movement of aircraft on an airport's ground takes to compute. */
export function measureGround(icao: AirportCode): GroundTimes {
  const file = join(import.meta.dirname, '../build/packages', icao, 'airport.json');
  const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
  const standLayout = createStandPlacer(data);
  const planner = createGroundPlanner({ data, standLayout, modelFor: () => '', staticPreparation: true });
  const stands = data.features.flatMap((feature) => {
    const model = feature.max_aircraft;
    const fit = model && standLayout.place(model, feature);
    return fit ? [{ model, fit }] : [];
  });
  const landings = runwaysOf(data).flatMap(({ points: [a, b] }) => [landing(a, b), landing(b, a)]);

  const findAll = () => {
    const inwards = timesOf(stands, ({ model, fit }, index) =>
      planner.estimatedRoute(model, landings[index % landings.length], fit),
    );
    const outwards = timesOf(stands, ({ model, fit }) => planner.departureRoute(fit, model));
    return { inwards, outwards };
  };
  findAll();
  const { inwards, outwards } = findAll();

  const clear = (model: string, [x, z]: PlanPoint, yaw: number, occupants?: readonly Footprint[]) =>
    planner.clearLanding(model, [x, z], yaw, occupants);
  const taxiing = stands.slice(0, MAX_TAXIING).flatMap(({ model, fit }, index) => {
    const found = planner.estimatedRoute(model, landings[index % landings.length], fit);
    if (!found) return [];
    const route = { ...found, model };
    const { length, span } = aircraftProfileFor(model);
    const { locate } = planner;
    const blockedAt = createRouteBlockScanner(route, { locate, clear, radius: Math.hypot(length, span) / 2 + 2 });
    const motion = createTaxiMotion(route, { locate, clear, blockedAt });
    let { point, yaw } = motion.sample(0);
    for (let ahead = 0; ahead < index * APART_S; ahead += 0.1) ({ point, yaw } = motion.sample(0.1));
    return [{ owner: `flight:${index}`, model, motion, layout: aircraftFootprint(model, point, forward(yaw)) }];
  });
  const occupancy = createGroundOccupancy({ clear: standLayout.clear, protect: inflateFootprint });
  occupancy.track('taxiing', () => taxiing);
  const frames = timesOf(Array.from({ length: FRAMES }), () => {
    for (const entry of taxiing) {
      const { point, yaw, speed } = entry.motion.sample(FRAME_S, occupancy.blockers(entry.owner));
      if (speed) entry.layout = aircraftFootprint(entry.model, [...point], forward(yaw));
    }
  });

  const slowest = (times: readonly number[]) => round(times[times.length - 1]);
  const share = (part: number) => round(frames[Math.floor((frames.length - 1) * part)]);
  const frame = { aircraft: taxiing.length, median: share(0.5), p95: share(0.95) };
  return { wayIn: slowest(inwards), wayOut: slowest(outwards), frame };
}

export const groundRows = ({ wayIn, wayOut, frame }: GroundTimes): [title: string, value: string][] => [
  [`${frame.aircraft} taxiing aircraft`, `${frame.median} ms a frame median, ${frame.p95} ms p95`],
  ['slowest way found', `${wayIn} ms to a stand, ${wayOut} ms from one`],
];

const forward = (yaw: number): PlanPoint => [Math.cos(yaw), -Math.sin(yaw)];
const round = (milliseconds: number): number => Math.round(milliseconds * 100) / 100;

function landing([ax, az]: PlanPoint, [bx, bz]: PlanPoint) {
  const length = Math.hypot(bx - ax, bz - az);
  const [ux, uz] = [(bx - ax) / length, (bz - az) / length];
  const pose = createAircraftPose();
  pose.position = [ax + ux * LANDED.alongM, POSE_GROUND_Y, az + uz * LANDED.alongM];
  return Object.assign(pose, { yaw: Math.atan2(-uz, ux), speed: LANDED.speedKmh, ground: true });
}

function timesOf<Entry>(entries: readonly Entry[], run: (entry: Entry, index: number) => unknown): number[] {
  const times = entries.map((entry, index) => {
    const start = performance.now();
    run(entry, index);
    return performance.now() - start;
  });
  return times.sort((left, right) => left - right);
}
