import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createAircraftPose, POSE_GROUND_Y } from '../app/src/aircraft/motion/aircraft-pose';
import { createGroundOccupancy, inflateFootprint } from '../app/src/aircraft/motion/ground/occupancy';
import { createGroundPlanner } from '../app/src/aircraft/motion/ground/planner';
import { createRouteBlockScanner } from '../app/src/aircraft/motion/ground/route-block-scanner';
import { createTaxiMotion, type TaxiMotionRoute } from '../app/src/aircraft/motion/ground/taxi-motion';
import { runwaysOf } from '../app/src/aircraft/motion/runway/runways';
import { aircraftFootprint, type Footprint } from '../app/src/aircraft/placement/footprints';
import { createStandPlacer } from '../app/src/aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../app/src/aircraft/types/profiles';
import type { AirportCode } from '../app/src/core/capabilities';
import type { PlanPoint } from '../app/src/core/plan';
import type { AirportSceneData } from '../app/src/scene/contracts/scene-data';

const LANDING_ROLL = { fromRunwayStartM: 600, speedKmh: 216 };
const MAX_TAXIING_AIRCRAFT = 40;
const FRAMES = 300;
const FRAME_S = 1 / 60;
const HEAD_START_S = 20; // each taxiing aircraft starts this many seconds farther along its route than the previous one

type GroundTimes = {
  /**
   * Slowest search for a route to a stand, milliseconds. The first run is not measured, because it also compiles the
   * code.
   */
  slowestArrivalRouteMs: number;
  /** Slowest search for a route from a stand to the runway, milliseconds. */
  slowestDepartureRouteMs: number;
  /**
   * `median` and `p95` are milliseconds of script per frame, to find what blocks each taxiing aircraft and to move it.
   * `aircraft` is the number of aircraft that were taxiing.
   */
  frameMs: { aircraft: number; median: number; p95: number };
};

/** Measures, without a browser, how long the movement of aircraft on an airport's ground takes to compute. */
export function measureGround(icao: AirportCode): GroundTimes {
  const file = join(import.meta.dirname, '../build/packages', icao, 'airport.json');
  const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
  const standLayout = createStandPlacer(data);
  const planner = createGroundPlanner({ data, standLayout, modelFor: () => '', staticPreparation: true });
  const stands = data.features.flatMap((feature) => {
    const model = feature.max_aircraft;
    const placement = model && standLayout.place(model, feature);
    return placement ? [{ model, placement }] : [];
  });
  const landings = runwaysOf(data).flatMap(({ points: [oneEnd, otherEnd] }) => [
    createLandingRollPose(oneEnd, otherEnd),
    createLandingRollPose(otherEnd, oneEnd),
  ]);
  const findArrivalRoute = ({ model, placement }: (typeof stands)[number], index: number) =>
    planner.estimatedRoute(model, landings[index % landings.length], placement);

  const measureRouteSearches = () => ({
    arrivalRoutesMs: measureEachAndSort(stands, findArrivalRoute),
    departureRoutesMs: measureEachAndSort(stands, ({ model, placement }) => planner.departureRoute(placement, model)),
  });
  measureRouteSearches();
  const { arrivalRoutesMs, departureRoutesMs } = measureRouteSearches();

  const taxiingAircraft = stands.slice(0, MAX_TAXIING_AIRCRAFT).flatMap((stand, index) => {
    const { model } = stand;
    const route = findArrivalRoute(stand, index);
    if (!route) return [];
    const motion = createPlannedTaxiMotion(planner, { ...route, model });
    let pose = motion.sample(0);
    for (let elapsedS = 0; elapsedS < index * HEAD_START_S; elapsedS += 0.1) pose = motion.sample(0.1);
    return [{ owner: `flight:${index}`, model, motion, layout: footprintAt(model, pose) }];
  });
  const occupancy = createGroundOccupancy({ clear: standLayout.clear, protect: inflateFootprint });
  occupancy.track('taxiing', () => taxiingAircraft);
  const frameTimesMs = measureEachAndSort(Array.from({ length: FRAMES }), () => {
    for (const aircraft of taxiingAircraft) {
      const pose = aircraft.motion.sample(FRAME_S, occupancy.blockers(aircraft.owner));
      if (pose.speed) aircraft.layout = footprintAt(aircraft.model, pose);
    }
  });

  const maxOf = (times: readonly number[]) => roundToHundredths(times[times.length - 1]);
  const percentile = (share: number) => roundToHundredths(frameTimesMs[Math.floor((frameTimesMs.length - 1) * share)]);
  const frameMs = { aircraft: taxiingAircraft.length, median: percentile(0.5), p95: percentile(0.95) };
  return { slowestArrivalRouteMs: maxOf(arrivalRoutesMs), slowestDepartureRouteMs: maxOf(departureRoutesMs), frameMs };
}

export const describeGroundTimes = ({
  slowestArrivalRouteMs,
  slowestDepartureRouteMs,
  frameMs,
}: GroundTimes): [title: string, value: string][] => [
  [`${frameMs.aircraft} taxiing aircraft`, `${frameMs.median} ms per frame (median), ${frameMs.p95} ms (p95)`],
  ['slowest route search', `${slowestArrivalRouteMs} ms to a stand, ${slowestDepartureRouteMs} ms from a stand`],
];

/** Creates the movement of an aircraft along a route. It stops before other aircraft. */
function createPlannedTaxiMotion(
  planner: ReturnType<typeof createGroundPlanner>,
  route: TaxiMotionRoute & { model: string },
) {
  const { length, span } = aircraftProfileFor(route.model);
  const routeFunctions = { locate: planner.locate, clear: planner.clearLanding };
  const radius = Math.hypot(length, span) / 2 + 2;
  const findBlockedPlace = createRouteBlockScanner(route, { ...routeFunctions, radius });
  return createTaxiMotion(route, { ...routeFunctions, blockedAt: findBlockedPlace });
}

const footprintAt = (model: string, { point: [x, z], yaw }: { point: PlanPoint; yaw: number }): Footprint =>
  aircraftFootprint(model, [x, z], [Math.cos(yaw), -Math.sin(yaw)]);

const roundToHundredths = (milliseconds: number): number => Math.round(milliseconds * 100) / 100;

/** Returns the pose of an aircraft that has landed, and still rolls along the runway. */
function createLandingRollPose([startX, startZ]: PlanPoint, [endX, endZ]: PlanPoint) {
  const runwayLengthM = Math.hypot(endX - startX, endZ - startZ);
  const directionX = (endX - startX) / runwayLengthM;
  const directionZ = (endZ - startZ) / runwayLengthM;
  const x = startX + directionX * LANDING_ROLL.fromRunwayStartM;
  const z = startZ + directionZ * LANDING_ROLL.fromRunwayStartM;
  return Object.assign(createAircraftPose(), {
    position: [x, POSE_GROUND_Y, z],
    yaw: Math.atan2(-directionZ, directionX),
    speed: LANDING_ROLL.speedKmh,
    ground: true,
  });
}

function measureEachAndSort<Entry>(entries: readonly Entry[], run: (entry: Entry, index: number) => unknown): number[] {
  const times = entries.map((entry, index) => {
    const start = performance.now();
    run(entry, index);
    return performance.now() - start;
  });
  return times.sort((left, right) => left - right);
}
