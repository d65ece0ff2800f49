/*
 * Runs the boarding bridges against real aircraft models and collects every misfit as a line of
 * text. The first test parks one aircraft at a time, steps the bridge simulation until it should
 * have docked, then moves the door and the outlying points into the bridge's own frames to measure
 * there. The second compares the height of Songshan's movable ends with the floors of the fixed
 * parts. Both read airport data that the build steps must have written first.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Group, type InstancedMesh, Matrix4, Mesh, Vector3 } from 'three';
import { beforeAll, expect, test } from 'vitest';
import { type AircraftModel, buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { aircraftDoorsFor } from '../../app/src/aircraft/airframe/doors-windows';
import { settleAircraftOnGround } from '../../app/src/aircraft/placement/model-placement';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import type { AircraftFamily } from '../../app/src/aircraft/types/families';
import { aircraftProfiles } from '../../app/src/aircraft/types/profiles';
import { buildSongshanBoardingBridges } from '../../app/src/airports/songshan/airfield/boarding-bridges';
import type { SongshanMaterials } from '../../app/src/airports/songshan/palette';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import {
  bridgeDockPose,
  createBoardingBridges,
  type DockableAircraft,
} from '../../app/src/scene/blocks/airfield/boarding-bridges';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { REPOSITORY } from '../lib/sources';
import { runSteps } from '../lib/steps';
import { steps } from '../steps';
import { airportStepNames } from './airports-step';

beforeAll(() => runSteps(steps, { only: airportStepNames(...AIRPORT_CODES) }));

const CLEARANCE_M = 2;
const SKIN_M = 0.3; // points farther out than the fuselage belong to a wing, an engine or the tail

/** The model's wings, engines and tail, reduced to one point a metre. In the model's frame. */
function outlyingPoints(model: AircraftModel): Vector3[] {
  const points = new Map<string, Vector3>();
  const { width } = model.userData.profile;
  const vertex = new Vector3();
  model.updateMatrixWorld(true);
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    const { position } = part.geometry.attributes;
    for (let i = 0; i < position.count; i++) {
      // Call this before the model is placed at a gate: world coordinates match the model's frame
      // only until then.
      vertex.fromBufferAttribute(position, i).applyMatrix4(part.matrixWorld);
      // Vertices that round to the same metre share a key, so (10.2, 3.4, 8.1) and (9.8, 3.3, 7.9)
      // leave one point, the later one, unrounded. The clone is needed because `vertex` is reused.
      if (Math.abs(vertex.z) > width / 2 + SKIN_M) points.set(vertex.toArray().map(Math.round).join(), vertex.clone());
    }
  });
  return [...points.values()];
}

test('at every gate of Taoyuan the boarding bridge reaches the front left door, clear of wing and engines', () => {
  const data: AirportSceneData = JSON.parse(readFileSync(join(REPOSITORY, 'build/packages/RCTP/airport.json'), 'utf8'));
  // The bridges read this variable through `getAircraft`, so assigning a new array parks or
  // removes an aircraft.
  let aircraft: DockableAircraft[] = [];
  const bridges = createBoardingBridges({ data, group: new Group(), getAircraft: () => aircraft });
  const cabins = bridges.root.getObjectByName('Boarding bridge cabins') as InstancedMesh;
  const tunnels = bridges.root.getObjectByName('Boarding bridge tunnels') as InstancedMesh;
  const run = (seconds: number) => {
    for (let t = 0; t < seconds; t += 0.1) bridges.update(0.1);
  };
  const placer = createStandPlacer(data);
  const gates = data.features.filter(({ kind, status }) => kind === 'gate' && status !== 'planned');
  const faults: string[] = [];
  let docked = 0;

  for (const family of Object.keys(aircraftProfiles) as AircraftFamily[]) {
    const object = buildAircraftModel(family);
    if (!bridgeDockPose(object, family)) continue; // a freighter, or boarded by stairs
    const { profile } = object.userData;
    const door = aircraftDoorsFor(profile, family)[0];
    // The middle of the door's lower edge, on the left side, which is negative z.
    const sill = new Vector3(door.x, door.y - door.height / 2, -profile.width / 2);
    const outlying = outlyingPoints(object);
    for (const gate of gates) {
      const fit = placer.place(family, gate);
      if (!fit) continue;
      const name = `${family} at ${gate.ref}`;
      object.position.set(fit.center[0], 0, fit.center[1]);
      object.rotation.y = fit.yaw;
      settleAircraftOnGround(object);
      // The bridge measurements below use `matrixWorld`, which must include the new position and
      // rotation.
      object.updateMatrixWorld(true);
      aircraft = [{ object, model: family, gateId: gate.id, ground: true, speed: 0 }];
      run(7); // time for its delay, its rotation and its drive
      const index = bridges.records.findIndex(({ owner }) => owner === object);
      if (index < 0 || bridges.records[index].motion.state !== 'docked') {
        faults.push(`${name} has no bridge`);
      } else {
        docked++;
        const intoAircraft = (mesh: InstancedMesh) => {
          const matrix = new Matrix4();
          mesh.getMatrixAt(index, matrix);
          // Takes a point from the aircraft's frame to that of the bridge part. The record's index
          // also selects the instance in both meshes.
          return matrix.invert().multiply(object.matrixWorld);
        };
        const toCabin = intoAircraft(cabins);
        const toTunnel = intoAircraft(tunnels);
        // The tunnel is one unit long in its own frame and stretched by its matrix, so this is one
        // metre in tunnel units: 0.05 for a 20 m tunnel.
        const length = 1 / new Vector3().setFromMatrixColumn(toTunnel.clone().invert(), 2).length();
        const atDoor = sill.clone().applyMatrix4(toCabin);
        // A docked cabin has the sill 2.2 m from its origin along negative z, within 5 cm.
        if (Math.hypot(atDoor.x, atDoor.y, atDoor.z + 2.2) > 0.05) faults.push(`${name}: the cabin misses the door`);
        const hit = outlying.some((point) => {
          const inCabin = point.clone().applyMatrix4(toCabin);
          const inTunnel = point.clone().applyMatrix4(toTunnel);
          // Metres past the tunnel's end, zero alongside it. With 20 m, z = 0.6 gives 0.1 / 0.05 =
          // 2 m.
          const beyond = Math.max(0, Math.abs(inTunnel.z) - 0.5) / length;
          return (
            (Math.hypot(inCabin.x, inCabin.z) < 2.6 + CLEARANCE_M && Math.abs(inCabin.y - 1.45) < 1.5) ||
            (Math.hypot(Math.max(0, Math.abs(inTunnel.x) - 1.7), beyond) < CLEARANCE_M && Math.abs(inTunnel.y) < 1.5)
          );
        });
        if (hit) faults.push(`${name}: the bridge comes too near to wing or engine`);
      }
      // Without an aircraft the bridge gets time to retract before the next one arrives.
      aircraft = [];
      run(5);
    }
  }
  expect(faults).toEqual([]);
  // Aircraft that don't fit are skipped silently, so this keeps the test from passing with hardly
  // any dockings.
  expect(docked).toBeGreaterThan(10 * gates.length);
});

test("Songshan's boarding bridges have a movable end that continues the fixed part", () => {
  const data: AirportSceneData = JSON.parse(readFileSync(join(REPOSITORY, 'build/packages/RCSS/airport.json'), 'utf8'));
  const gates = new Group();
  buildSongshanBoardingBridges(gates, data.bridges, { mats: {} as SongshanMaterials });
  // Read before the same group goes to `createBoardingBridges`, so that it holds only the fixed
  // parts.
  const fixedFloors = Object.fromEntries(
    gates.children.map(({ userData }) => [userData.bridgeId, userData.floorHeight]),
  );
  const { records } = createBoardingBridges({ data, group: gates });
  // An empty list would satisfy the height check below.
  expect(records).not.toHaveLength(0);
  expect(records.filter(({ id, pivot }) => Math.abs(pivot[1] - fixedFloors[id]) > 0.2)).toEqual([]);
});
