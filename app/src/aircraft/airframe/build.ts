import { type BufferGeometry, Euler, type Group, Matrix4, Quaternion, Vector3 } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { AircraftFamily } from '../types/families';
import type { AircraftPlanform } from '../types/planforms';
import type { AircraftProfile } from '../types/profiles';
import type { FuselageStation } from './fuselage-loft';
import type { AirframeMaterials } from './materials';
import type { WingPlan } from './wings';

/**
 * Everything that the build steps of one aircraft model share. Model frame: +x to the nose, +y up, +z to the right
 * wing.
 */
export type AirframeBuild = {
  model: Group;
  designator: string;
  family: AircraftFamily;
  profile: AircraftProfile;
  planform: AircraftPlanform;
  wingPlan: WingPlan;
  fuselageSections: readonly FuselageStation[]; // cross-sections of the fuselage, tail tip first
  materials: AirframeMaterials;
  parts: AirframeParts;
  castsShadow: boolean;
};

export type Triple = readonly [x: number, y: number, z: number];
/** Where a part stands in the model frame. Rotation in radians about x, y and z, in this order. */
type Placement = { position?: Triple; rotation?: Triple; scale?: Triple };
export type MaterialRole = keyof AirframeMaterials;

/**
 * Collects the parts of the airframe that never move. `create` is not called when the type's geometry is cached
 * already.
 */
export type AirframeParts = { add(role: MaterialRole, create: () => BufferGeometry, placement?: Placement): void };

/** Collects the fixed parts of a model in one list per material, so that one mesh can draw each material. */
export function createAirframeParts() {
  const partsByRole = new Map<MaterialRole, BufferGeometry[]>();

  const add: AirframeParts['add'] = (role, create, placement) => {
    const geometry = create();
    const part = geometry.index ? geometry.toNonIndexed() : geometry;
    part.deleteAttribute('uv');
    part.clearGroups();
    if (placement) part.applyMatrix4(placementMatrix(placement));
    const roleParts = partsByRole.get(role);
    if (roleParts) roleParts.push(part);
    else partsByRole.set(role, [part]);
  };

  /** Returns one geometry per material, in the order in which the materials received their first part. */
  function merge(): [MaterialRole, BufferGeometry][] {
    return [...partsByRole].map(([role, roleParts]) => [
      role,
      roleParts.length > 1 ? mergeGeometries(roleParts) : roleParts[0],
    ]);
  }

  return { add, merge };
}

function placementMatrix({ position = [0, 0, 0], rotation = [0, 0, 0], scale = [1, 1, 1] }: Placement): Matrix4 {
  const quaternion = new Quaternion().setFromEuler(new Euler(...rotation));
  return new Matrix4().compose(new Vector3(...position), quaternion, new Vector3(...scale));
}
