/*
 * Runs the data steps of the airports, then tests each airport's built `airport.json` with the
 * app's own stand placer and ground planner. For each bridge gate it places the largest aircraft
 * allowed there, and asks for a route out and for a route in from both ends of each runway.
 * Problems are collected and compared at the end, so one failure shows all the gates concerned.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { createAircraftPose, POSE_GROUND_Y } from '../../app/src/aircraft/motion/aircraft-pose';
import { createGroundPlanner } from '../../app/src/aircraft/motion/ground/planner';
import { runwaysOf } from '../../app/src/aircraft/motion/runway/runways';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/core/plan';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { steps } from '../steps';
import { airportStepNames } from './airports-step';

beforeAll(() => runSteps(steps, { only: airportStepNames(...AIRPORT_CODES) }));

/**
 * 60 m/s, written in km/h: 60 * 3.6 = 216.
 */
const LANDED = { alongM: 600, speedKmh: 60 * 3.6 };

test.each(AIRPORT_CODES)(
  '%s: aircraft get from every contact gate to a runway, and from every runway to it',
  (icao) => {
    const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
    const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
    const standLayout = createStandPlacer(data);
    const planner = createGroundPlanner({ data, standLayout, modelFor: () => '', staticPreparation: true });
    // Taoyuan's gates have positions of their own. At the other airports aircraft park at the gates' stands.
    const kind = icao === 'RCTP' ? 'gate' : 'stand';
    const gates = data.features.filter((feature) => feature.kind === kind && feature.boarding_type === 'bridge');
    const landings = runwaysOf(data).flatMap(({ points: [a, b] }) => [landing(a, b), landing(b, a)]);

    const faults: string[] = [];
    // Each gate adds at most one fault, the first one found. The count in the log relies on this.
    // The fit comes first because both route searches need it.
    for (const gate of gates) {
      const model = gate.max_aircraft!;
      const fit = standLayout.place(model, gate);
      if (!fit) faults.push(`${gate.ref} has no place for its ${model}`);
      else if (!planner.departureRoute(fit, model)) faults.push(`${gate.ref} has no way out`);
      else if (!landings.every((pose) => planner.estimatedRoute(model, pose, fit)))
        faults.push(`${gate.ref} has no way in`);
    }
    console.log(`${icao}: ${gates.length - faults.length} of ${gates.length} contact gates have ways in and out`);
    // Without gates, the list of faults would be empty too, and the test would pass without
    // checking anything.
    expect(gates.length).toBeGreaterThan(0);
    expect(faults).toEqual([]);
  },
);

/**
 * Returns the pose of an aircraft that has rolled 600 m from the first point towards the second.
 * Yaw is 0 along +x and -π/2 along +z, hence the minus sign: [0, 1] gives atan2(-1, 0).
 */
function landing([ax, az]: PlanPoint, [bx, bz]: PlanPoint) {
  const length = Math.hypot(bx - ax, bz - az);
  const [ux, uz] = [(bx - ax) / length, (bz - az) / length];
  const pose = createAircraftPose();
  pose.position = [ax + ux * LANDED.alongM, POSE_GROUND_Y, az + uz * LANDED.alongM];
  return Object.assign(pose, { yaw: Math.atan2(-uz, ux), speed: LANDED.speedKmh, ground: true });
}
