import { MathUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import type { BridgeLine } from '../../../scene/contracts/scene-data';
import type { KaohsiungSceneData } from '../scene-data';
import { frameToScene, sceneToFrame } from './detail-frame';
import type { ConcourseDetail } from './records';

/** The size of a lounge in metres. Its centre lies `outM` outside the wing's side wall. */
export const LOUNGE = { acrossM: 9, heightM: 10, alongM: 18, outM: 4.4 };

/** `sideU` is the u of the wing's side wall, `sign` points away from the wing, and (u, v) is the lounge's centre. */
export type LoungeSite = { bridgeId: string; sideU: number; sign: -1 | 1; u: number; v: number };

const ROOT_M = { maxSideDistance: 0.6, beforeStart: 1, beyondEnd: 6 };

/** Plans a lounge wherever a boarding bridge starts at the side of a wing. */
export function planLounges({ frame, wings }: ConcourseDetail, bridges: readonly BridgeLine[]): LoungeSite[] {
  const roots = bridges.map(({ id, points }) => ({ id, root: sceneToFrame(frame, points[0]) }));
  const half = LOUNGE.alongM / 2;
  return wings.flatMap(({ u_min, u_max, v_min, v_max }) =>
    ([-1, 1] as const).flatMap((sign) => {
      const sideU = sign < 0 ? u_min : u_max;
      return roots
        .filter(({ root: [u] }) => Math.abs(u - sideU) < ROOT_M.maxSideDistance)
        .filter(({ root: [, v] }) => v >= v_min - ROOT_M.beforeStart && v <= v_max + ROOT_M.beyondEnd)
        .map(({ id, root: [, v] }) => ({
          bridgeId: id,
          sideU,
          sign,
          u: sideU + sign * LOUNGE.outM,
          v: MathUtils.clamp(v, v_min + half, v_max - half),
        }));
    }),
  );
}

/** Returns the outlines of all lounges in scene metres. */
export function loungeOutlines({ features, bridges }: KaohsiungSceneData): { bridgeId: string; points: Polyline }[] {
  const [across, along] = [LOUNGE.acrossM / 2, LOUNGE.alongM / 2];
  return features.flatMap(({ concourse_detail: detail }) => {
    if (!detail) return [];
    return planLounges(detail, bridges).map(({ bridgeId, u, v }) => {
      const corner = (du: number, dv: number) => frameToScene(detail.frame, u + du, v + dv);
      return {
        bridgeId,
        points: [corner(-across, -along), corner(across, -along), corner(across, along), corner(-across, along)],
      };
    });
  });
}
