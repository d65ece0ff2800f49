/*
 * Plans a light source and a direction for each stand, then uses that one plan twice: for the
 * masts and for the light on the apron material. A stand with z below 400 takes the nearer of the
 * fixed masts on its side. One farther on gets a mast near the closest terminal wall. The returned
 * `night` switches fixtures and pools together, so both must come from the same plan.
 */
import type { Group, Material, Object3D } from 'three';
import { distance, nearestPointOnPolyline, type PlanPoint, planLine } from '../../../core/plan';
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
const LIGHT_POOL_SIZE_M = { length: 65, width: 36 };

/**
 * Plans one pool of light for each stand. Throws if there is no free spot for the mast of a stand beside a terminal.
 */
export function planSongshanFloodlightPools(data: Apron): ApronFloodlightPool[] {
  const stands = data.features.filter(({ kind }) => kind === 'stand');
  return stands.map(({ id, center: stand }) => {
    const [x, z] = stand;
    // A stand at [-200, 300] lies west of -70; the mast at x -130 is about 89 m away and the one
    // at -280 about 97 m, so its source is [-130, 30, 245].
    if (z < SHARED_MASTS.maxStandZ) {
      const mast = findSharedMast(stand);
      const { ux: dx, uz: dz } = planLine(mast, stand);
      return { gate: id, x, z, dx, dz, source: [mast[0], SHARED_MASTS.heightM, mast[1]] };
    }
    const wallPoint = findNearestTerminalWall(stand, data);
    const { ux: dx, uz: dz } = planLine(wallPoint, stand);
    // The pool keeps the direction from the wall to the stand, even where the free spot for the
    // mast lies elsewhere.
    const mast = findApronMastSpot(data, wallPoint, dx, dz);
    return { gate: id, x, z, dx, dz, source: [mast[0], TERMINAL_MAST_M, mast[1]] };
  });
}

function findSharedMast(stand: PlanPoint): PlanPoint {
  const mastsX = stand[0] < SHARED_MASTS.splitX ? SHARED_MASTS.west : SHARED_MASTS.east;
  const masts = mastsX.map((x): PlanPoint => [x, SHARED_MASTS.z]);
  return findNearest(masts, stand);
}

function findNearestTerminalWall(stand: PlanPoint, { features }: Apron): PlanPoint {
  const terminals = features.filter(({ kind, points }) => kind === 'terminal' && points?.length);
  // Repeating the first point closes the outline, so that the wall between the last and the first
  // corner counts too. The filter above ensures that there is a first point.
  const wallPoints = terminals.map(({ points = [] }) => nearestPointOnPolyline([...points, points[0]], stand).point);
  return findNearest(wallPoints, stand);
}

/**
 * Needs at least one candidate, since `reduce` without a start value throws on an empty array. Of
 * equally near candidates, the last wins.
 */
const findNearest = (candidates: PlanPoint[], target: PlanPoint): PlanPoint =>
  candidates.reduce((best, candidate) => (distance(candidate, target) <= distance(best, target) ? candidate : best));

export function buildSongshanFloodlights(
  parent: Object3D,
  apronMaterial: Material,
  data: Apron,
): { root: Group; night(on: boolean): void } {
  const pools = planSongshanFloodlightPools(data);
  const masts = buildApronMasts(parent, pools);
  masts.root.name = 'Songshan apron high-mast fixtures';
  const switchPools = applyApronIllumination(apronMaterial, pools, LIGHT_POOL_SIZE_M);
  function setNight(isNight: boolean): void {
    masts.night(isNight);
    switchPools(isNight);
  }
  return { root: masts.root, night: setNight };
}
