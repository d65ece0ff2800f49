import { MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import type { KaohsiungSceneData } from '../scene-data';
import { frameToScene, sceneToFrame } from './detail-frame';
import type { ConcourseDetail } from './records';

/** The size of a lounge in metres. Its centre lies `outM` outside the wing's side wall. */
export const LOUNGE = { acrossM: 9, heightM: 10, alongM: 18, outM: 4.4 };

/** `sideU` is the u of the wing's side wall, `sign` points away from the wing, and (u, v) is the lounge's centre. */
export type LoungeSite = { bridgeId: string; sideU: number; sign: -1 | 1; u: number; v: number };

/** A bridge belongs to a wing if it starts within these distances of the wing's side wall and of that wall's ends. */
const BRIDGE_START_M = { maxSideDistance: 0.6, beforeWall: 1, beyondWall: 6 };

/** Plans a lounge wherever a boarding bridge starts at the side of a wing. */
export function planLounges({ frame, wings }: ConcourseDetail, bridges: readonly BridgeLine[]): LoungeSite[] {
  const bridgeStarts = bridges.map(({ id, points }) => ({ bridgeId: id, start: sceneToFrame(frame, points[0]) }));
  const sites: LoungeSite[] = [];
  for (const { u_min, u_max, v_min, v_max } of wings) {
    for (const sign of BOTH_SIDES) {
      const sideU = sign < 0 ? u_min : u_max;
      for (const { bridgeId, start } of bridgeStarts) {
        const [startU, startV] = start;
        const isAtWall = Math.abs(startU - sideU) < BRIDGE_START_M.maxSideDistance;
        const isAlongWall = startV >= v_min - BRIDGE_START_M.beforeWall && startV <= v_max + BRIDGE_START_M.beyondWall;
        if (!isAtWall || !isAlongWall) continue;
        const v = MathUtils.clamp(startV, v_min + LOUNGE.alongM / 2, v_max - LOUNGE.alongM / 2);
        sites.push({ bridgeId, sideU, sign, u: sideU + sign * LOUNGE.outM, v });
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
    return planLounges(detail, bridges).map(({ bridgeId, u, v }) => {
      const corners = [
        [u - halfAcross, v - halfAlong],
        [u + halfAcross, v - halfAlong],
        [u + halfAcross, v + halfAlong],
        [u - halfAcross, v + halfAlong],
      ] as const;
      return { bridgeId, points: corners.map((corner) => frameToScene(detail.frame, ...corner)) };
    });
  });
}
