import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createMovingFootprint, type Footprint } from '../app/src/aircraft/footprints';
import { createPose, POSE_GROUND_Y } from '../app/src/aircraft/motion/aircraft-pose';
import { createGroundOccupancy, inflateFootprint } from '../app/src/aircraft/motion/ground-occupancy';
import { createGroundPlanner } from '../app/src/aircraft/motion/ground-planner';
import { runwaysOf } from '../app/src/aircraft/motion/runways';
import { createStandPlacer, type StandFit } from '../app/src/aircraft/stand-placement';
import type { AirportSceneData } from '../app/src/scene/scene-data';

// npx tsx tools/ground-bench.ts [airport]
// Script time of the searches for ways over an airport's ground, and of asking who is in the way.
const icao = process.argv[2] ?? 'RCTP';
const FRAMES = 120;
const AIRCRAFT = 40; // on the ground; a quarter of them asks for its blockers in every frame
const data: AirportSceneData = JSON.parse(
  readFileSync(join(import.meta.dirname, '../build/packages', icao, 'airport.json'), 'utf8'),
);

function timesOf(runs: readonly (() => unknown)[]): string {
  const times = runs.map((run) => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  times.sort((a, b) => a - b);
  return `${times[times.length >> 1].toFixed(2)} ms median, ${times[times.length - 1].toFixed(2)} ms slowest`;
}

const standLayout = createStandPlacer(data);
const createPlanner = () => createGroundPlanner({ data, standLayout, modelFor: () => '', staticPreparation: true });
const parked: { model: string; fit: StandFit }[] = [];
for (const feature of data.features) {
  const model = feature.max_aircraft;
  const fit = model && standLayout.place(model, feature);
  if (fit) parked.push({ model, fit });
}
const [runway] = runwaysOf(data);
const [[ax, az], [bx, bz]] = runway.points;
const length = Math.hypot(bx - ax, bz - az);
const landed = createPose();
landed.position = [ax + ((bx - ax) * 600) / length, POSE_GROUND_Y, az + ((bz - az) * 600) / length];
Object.assign(landed, { yaw: Math.atan2(az - bz, bx - ax), speed: 216, ground: true });

const planner = createPlanner();
for (const round of ['first', 'again']) {
  const ways = {
    out: parked.map(
      ({ model, fit }) =>
        () =>
          planner.departureRoute(fit, model),
    ),
    in: parked.map(
      ({ model, fit }) =>
        () =>
          planner.estimatedRoute(model, landed, fit),
    ),
  };
  for (const [name, runs] of Object.entries(ways)) console.log(`way ${name}, ${round}: ${timesOf(runs)}`);
}

const occupancy = createGroundOccupancy({ clear: standLayout.clear, protect: inflateFootprint });
const standing = parked.slice(0, AIRCRAFT).map(({ model, fit }, index) => {
  const moves = index % 4 === 0;
  const place = createMovingFootprint(model);
  const [x, z] = fit.center;
  const copy = (frame: number): Footprint => structuredClone(place(x - frame * 0.1, z, fit.u[0], fit.u[1]));
  return { owner: `flight:${index}`, moves, layouts: Array.from({ length: moves ? FRAMES : 1 }, (_, at) => copy(at)) };
});
let frame = 0;
occupancy.track('bench', () =>
  standing.map(({ owner, layouts }) => ({ owner, layout: layouts[frame % layouts.length] })),
);
const frames = Array.from({ length: FRAMES }, (_, at) => () => {
  frame = at;
  for (const { owner, moves } of standing) if (moves) occupancy.blockers(owner);
});
console.log(`blockers of ${standing.length} aircraft, a frame: ${timesOf(frames)}`);
