import { type BufferGeometry, Euler, type Group, type Material, Matrix4, Quaternion, Vector3 } from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { AirframeMaterials } from './airframe-materials';
import type { AircraftFamily } from './families';
import type { FuselageStation } from './fuselage-loft';
import type { AircraftPlanform } from './planforms';
import type { AircraftProfile } from './profiles';
import type { WingPlan } from './wings';

/** What the stages of one aircraft's build share. Model frame: +x to the nose, +y up, +z to the right wing. */
export type AirframeBuild = {
  model: Group;
  designator: string;
  family: AircraftFamily;
  profile: AircraftProfile;
  planform: AircraftPlanform;
  wingPlan: WingPlan;
  stations: readonly FuselageStation[]; // tail tip first
  materials: AirframeMaterials;
  parts: AirframeParts;
  inferred: boolean;
};

export type Triple = readonly [x: number, y: number, z: number];
/** Rotation in radians about x, y and z, in this order. */
export type Placement = { position?: Triple; rotation?: Triple; scale?: Triple };
export type AirframeParts = ReturnType<typeof createAirframeParts>;

/** The fixed parts of a model, a list for each material, so that each material is drawn by one mesh. */
export function createAirframeParts() {
  const lists = new Map<Material, BufferGeometry[]>();

  /** Takes over the geometry. */
  function add(material: Material, geometry: BufferGeometry, placement?: Placement): void {
    const part = geometry.index ? geometry.toNonIndexed() : geometry;
    part.deleteAttribute('uv');
    part.clearGroups();
    if (placement) part.applyMatrix4(placementMatrix(placement));
    const list = lists.get(material);
    if (list) list.push(part);
    else lists.set(material, [part]);
  }

  /** In the order in which each material received its first part. */
  function merge(): [Material, BufferGeometry][] {
    return [...lists].map(([material, list]) => [material, list.length > 1 ? mergeGeometries(list) : list[0]]);
  }

  return { add, merge };
}

function placementMatrix({ position = [0, 0, 0], rotation = [0, 0, 0], scale = [1, 1, 1] }: Placement): Matrix4 {
  const turn = new Quaternion().setFromEuler(new Euler(...rotation));
  return new Matrix4().compose(new Vector3(...position), turn, new Vector3(...scale));
}
