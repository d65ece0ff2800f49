import type { Group, Object3D } from 'three';
import { boundsOf, type PlanPoint } from '../../../../core/plan';
import { addGroup } from '../../build-tools';
import { bestOf, dot, type Ring, wallsOf } from './rings';

/** A rectangle in the plan. Its x axis is (cos angle, sin angle), and its width lies along that. */
export type PlanFrame = { angle: number; width: number; depth: number; center: PlanPoint };

/** +z is the side that the site faces. `ring` and `holes` are in the frame's own coordinates. */
export type FootprintFrame = PlanFrame & { ring: Ring; holes: readonly Ring[]; score: number };

const MIN_EDGE_M = 1;
const QUARTER_TURNS = [0, Math.PI / 2, Math.PI, -Math.PI / 2];
/** How much larger a rectangle may be for facing the right way. */
const FACING_WEIGHT = 0.025;

/** A direction of the world as the frame sees it. */
export function turnInto({ angle }: Pick<PlanFrame, 'angle'>, [x, z]: PlanPoint): PlanPoint {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos + z * sin, z * cos - x * sin];
}

export const carryInto = (frame: PlanFrame, ring: Ring): Ring =>
  ring.map(([x, z]) => turnInto(frame, [x - frame.center[0], z - frame.center[1]]));

export function carryOut({ angle, center }: PlanFrame, point: PlanPoint): PlanPoint {
  const [x, z] = turnInto({ angle: -angle }, point);
  return [center[0] + x, center[1] + z];
}

/** The rectangle at this angle that just holds the ring. */
export function enclose(ring: Ring, angle: number): PlanFrame {
  const [minX, maxX, minZ, maxZ] = boundsOf(ring.map((point) => turnInto({ angle }, point)));
  const center = turnInto({ angle: -angle }, [(minX + maxX) / 2, (minZ + maxZ) / 2]);
  return { angle, width: maxX - minX, depth: maxZ - minZ, center };
}

export const edgeAngles = (ring: Ring, shortest = 0): number[] =>
  wallsOf(ring, shortest).map(({ a, b }) => Math.atan2(b[1] - a[1], b[0] - a[0]));

/** The smallest rectangle along an edge of the outline, turned so that its front looks where the site does. */
export function fitFootprintFrame(ring: Ring, facing: PlanPoint = [0, 1]): FootprintFrame {
  const candidates = edgeAngles(ring, MIN_EDGE_M)
    .flatMap((angle) => QUARTER_TURNS.map((turn) => enclose(ring, angle + turn)))
    .map((frame) => {
      const agreement = dot(facing, [-Math.sin(frame.angle), Math.cos(frame.angle)]);
      return { ...frame, score: frame.width * frame.depth * (1 + FACING_WEIGHT * (1 - agreement)) };
    });
  const best = bestOf(candidates, ({ score }) => -score);
  return { ...best, ring: carryInto(best, ring), holes: [] };
}

/** A group whose own coordinates are those of the frame. */
export function addFrameGroup(
  parent: Object3D,
  { center, angle }: Pick<PlanFrame, 'center' | 'angle'>,
  y: number,
  name = '',
): Group {
  const group = addGroup(parent, name);
  group.position.set(center[0], y, center[1]);
  group.rotation.y = -angle;
  return group;
}
