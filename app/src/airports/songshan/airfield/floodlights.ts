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

/** The stands far from the terminals (z below `maxStandZ`) share five masts, which stand in one row. */
const SHARED_MASTS = { z: 245, heightM: 30, west: [-440, -280, -130], east: [70, 220], splitX: -70, maxStandZ: 400 };
const TERMINAL_MAST_M = 28;
const POOL_M = { length: 65, width: 36 };

/**
 * Plans one pool of light for each stand. Throws if there is no free spot for the mast of a stand beside a terminal.
 */
export function planSongshanFloodlightPools(data: Apron): ApronFloodlightPool[] {
  const terminals = data.features.filter(({ kind, points }) => kind === 'terminal' && points?.length);
  return data.features.flatMap(({ kind, id, center }): ApronFloodlightPool[] => {
    if (kind !== 'stand') return [];
    const [x, z] = center;
    const usesSharedMast = z < SHARED_MASTS.maxStandZ;
    const mastCandidates = usesSharedMast
      ? SHARED_MASTS[x < SHARED_MASTS.splitX ? 'west' : 'east'].map((mastX): PlanPoint => [mastX, SHARED_MASTS.z])
      : terminals.map(({ points = [] }) => nearestPointOnPolyline([...points, points[0]], center).point);
    const nearestMast = mastCandidates.reduce((best, candidate) =>
      distance(candidate, center) <= distance(best, center) ? candidate : best,
    );
    const distanceM = distance(nearestMast, center) || 1;
    const [dx, dz] = [(x - nearestMast[0]) / distanceM, (z - nearestMast[1]) / distanceM];
    const mast = usesSharedMast ? nearestMast : findApronMastSpot(data, [nearestMast[0], nearestMast[1]], dx, dz);
    return [
      { gate: id, x, z, dx, dz, source: [mast[0], usesSharedMast ? SHARED_MASTS.heightM : TERMINAL_MAST_M, mast[1]] },
    ];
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
