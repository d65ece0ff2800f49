import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Object3D } from 'three';
import { createStandPlacer } from '../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../aircraft/types/families';
import { aircraftProfileFor } from '../aircraft/types/profiles';
import type { AirportSceneData, SceneFeature } from '../scene/contracts/scene-data';
import { planFleetSites } from './fleet/sites';
import { createPavementMap } from './routing/pavement-map';

/** Creates an aircraft for tests. It has a position and a profile, but no shape. */
export function createTestAircraft(type: string, [x, z]: readonly [number, number], yaw = 0): Object3D {
  const object = new Object3D();
  object.userData = { model: type, family: aircraftFamilyOf(type), profile: aircraftProfileFor(type) };
  object.position.set(x, 5, z);
  object.rotation.y = yaw;
  return object;
}

/** Loads the data of Taoyuan's apron for tests. */
export function openTaoyuanApron() {
  const file = join(import.meta.dirname, '../../../build/packages/RCTP/airport.json');
  const data: AirportSceneData = JSON.parse(readFileSync(file, 'utf8'));
  const pavement = createPavementMap(data);
  const standLayout = createStandPlacer(data);
  const gates = data.features.filter(({ kind, stand, status }) => kind === 'gate' && stand && status !== 'planned');
  function parkAt(gate: SceneFeature, type = gate.max_aircraft!): Object3D {
    const { center, yaw } = standLayout.place(type, gate)!;
    return createTestAircraft(type, center, yaw);
  }
  return { data, pavement, standLayout, gates, sites: planFleetSites(data, pavement)!, parkAt };
}
