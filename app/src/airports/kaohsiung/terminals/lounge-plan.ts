import { MathUtils } from 'three';
import { boundsRing, type Polyline } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import type { KaohsiungSceneData } from '../scene-data';
import { frameToScene, sceneToFrame } from './detail-frame';
import type { ConcourseDetail } from './records';

/** The size of a lounge in metres, and the distance of its centre from the wing's side wall. */
export const LOUNGE = { acrossM: 9, heightM: 10, alongM: 18, fromWallM: 4.4 };

/**
 * Where a lounge stands, in the terminal's coordinates. Its centre is (x, z). The side wall of its wing lies at
 * `wallX`, and faces towards +x (`outwardSign` 1) or −x (−1).
 */
export type LoungeSite = { bridgeId: string; wallX: number; outwardSign: -1 | 1; x: number; z: number };

/**
 * A bridge belongs to a wing if it starts this close to the wing's side wall, and at most this far beyond the wall's
 * northern or southern end.
 */
const MAX_BRIDGE_DISTANCE_M = { fromWall: 0.6, beyondNorthEnd: 1, beyondSouthEnd: 6 };

/** Plans a lounge wherever a boarding bridge starts at the side of a wing. */
export function planLounges({ frame, wings }: ConcourseDetail, bridges: readonly BridgeLine[]): LoungeSite[] {
  const bridgeStarts = bridges.map(({ id, points }) => ({ bridgeId: id, start: sceneToFrame(frame, points[0]) }));
  const sites: LoungeSite[] = [];
  const { fromWall, beyondNorthEnd, beyondSouthEnd } = MAX_BRIDGE_DISTANCE_M;
  for (const { u_min: west, u_max: east, v_min: north, v_max: south } of wings) {
    for (const outwardSign of BOTH_SIDES) {
      const wallX = outwardSign < 0 ? west : east;
      for (const { bridgeId, start } of bridgeStarts) {
        const [startX, startZ] = start;
        const isAtWall = Math.abs(startX - wallX) < fromWall;
        const isAlongWall = startZ >= north - beyondNorthEnd && startZ <= south + beyondSouthEnd;
        if (!isAtWall || !isAlongWall) continue;
        const z = MathUtils.clamp(startZ, north + LOUNGE.alongM / 2, south - LOUNGE.alongM / 2);
        sites.push({ bridgeId, wallX, outwardSign, x: wallX + outwardSign * LOUNGE.fromWallM, z });
      }
    }
  }
  return sites;
}

/** Returns the outlines of all lounges in scene metres. */
export function loungeOutlines({ features, bridges }: KaohsiungSceneData): { bridgeId: string; points: Polyline }[] {
  const [halfAcross, halfAlong] = [LOUNGE.acrossM / 2, LOUNGE.alongM / 2];
  return features.flatMap(({ concourse_detail: detail }) => {
    if (!detail) return [];
    return planLounges(detail, bridges).map(({ bridgeId, x, z }) => {
      const corners = boundsRing([x - halfAcross, x + halfAcross, z - halfAlong, z + halfAlong]);
      return { bridgeId, points: corners.map((corner) => frameToScene(detail.frame, ...corner)) };
    });
  });
}
