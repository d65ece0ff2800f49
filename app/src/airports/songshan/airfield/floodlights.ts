import type { Group, Material, Object3D } from 'three';
import { distance, nearestPointOnPolyline, type PlanPoint } from '../../../core/plan';
import {
  type ApronFloodlightPool,
  applyApronIllumination,
  buildApronMasts,
  findApronMastSpot,
} from '../../../scene/blocks/lights/apron-floodlight-pools';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';

type Apron = Pick<AirportSceneData, 'features' | 'bridges'>;

/** The stands far from the terminals share five masts in one row. */
const FRONT_MASTS = { z: 245, heightM: 30, west: [-440, -280, -130], east: [70, 220], partedAtX: -70, toZ: 400 };
const TERMINAL_MAST_M = 28;
const POOL_M = { length: 65, width: 36 };

/** One pool for each stand. Throws when a stand by the terminals finds no free place for its mast. */
export function planSongshanFloodlightPools(data: Apron): ApronFloodlightPool[] {
  const terminals = data.features.filter(({ kind, points }) => kind === 'terminal' && points?.length);
  return data.features.flatMap(({ kind, id, center }): ApronFloodlightPool[] => {
    if (kind !== 'stand') return [];
    const [x, z] = center;
    const isFront = z < FRONT_MASTS.toZ;
    const places = isFront
      ? FRONT_MASTS[x < FRONT_MASTS.partedAtX ? 'west' : 'east'].map((mastX): PlanPoint => [mastX, FRONT_MASTS.z])
      : terminals.map(({ points = [] }) => nearestPointOnPolyline([...points, points[0]], center).point);
    const origin = places.reduce((best, place) => (distance(place, center) <= distance(best, center) ? place : best));
    const throwM = distance(origin, center) || 1;
    const [dx, dz] = [(x - origin[0]) / throwM, (z - origin[1]) / throwM];
    const mast = isFront ? origin : findApronMastSpot(data, [origin[0], origin[1]], dx, dz);
    return [{ gate: id, x, z, dx, dz, source: [mast[0], isFront ? FRONT_MASTS.heightM : TERMINAL_MAST_M, mast[1]] }];
  });
}

export function buildSongshanFloodlights(
  parent: Object3D,
  apronMaterial: Material,
  data: Apron,
): { root: Group; night(on: boolean): void } {
  const pools = planSongshanFloodlightPools(data);
  const masts = buildApronMasts(parent, pools);
  masts.root.name = 'Songshan apron high-mast fixtures';
  const switchPools = applyApronIllumination(apronMaterial, pools, POOL_M);
  return {
    root: masts.root,
    night(on) {
      masts.night(on);
      switchPools(on);
    },
  };
}
