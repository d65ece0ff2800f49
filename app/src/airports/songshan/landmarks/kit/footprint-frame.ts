import type { Group, Object3D } from 'three';
import { boundsOf, type PlanPoint } from '../../../../core/plan';
import { addGroup } from '../../../../scene/blocks/geometry/scene-objects';
import { dot, maxBy, type Ring, wallsOf } from './rings';

/** A rectangle in the plan. Its width runs along its x axis, which is (cos angle, sin angle). */
export type PlanFrame = { angle: number; width: number; depth: number; center: PlanPoint };

/**
 * The rectangle around a site. Its +z is the side that the site faces. `ring` and `holes` are in its own coordinates.
 */
export type FootprintFrame = PlanFrame & { ring: Ring; holes: readonly Ring[]; score: number };

const MIN_EDGE_M = 1;
const QUARTER_TURNS = [0, Math.PI / 2, Math.PI, -Math.PI / 2];
/** How much the direction of a rectangle counts, compared with its area. */
const FACING_WEIGHT = 0.025;

/** Converts a direction from world coordinates to those of the frame. */
export function rotateIntoFrame({ angle }: Pick<PlanFrame, 'angle'>, [x, z]: PlanPoint): PlanPoint {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos + z * sin, z * cos - x * sin];
}

export const ringToFrame = (frame: PlanFrame, ring: Ring): Ring =>
  ring.map(([x, z]) => rotateIntoFrame(frame, [x - frame.center[0], z - frame.center[1]]));

export function pointToWorld({ angle, center }: PlanFrame, point: PlanPoint): PlanPoint {
  const [x, z] = rotateIntoFrame({ angle: -angle }, point);
  return [center[0] + x, center[1] + z];
}

/** Returns the smallest rectangle at this angle that contains the ring. */
export function boundsAtAngle(ring: Ring, angle: number): PlanFrame {
  const [minX, maxX, minZ, maxZ] = boundsOf(ring.map((point) => rotateIntoFrame({ angle }, point)));
  const center = rotateIntoFrame({ angle: -angle }, [(minX + maxX) / 2, (minZ + maxZ) / 2]);
  return { angle, width: maxX - minX, depth: maxZ - minZ, center };
}

export const edgeAngles = (ring: Ring, minLength = 0): number[] =>
  wallsOf(ring, minLength).map(({ from, to }) => Math.atan2(to[1] - from[1], to[0] - from[0]));

/**
 * Returns the smallest rectangle that lies along an edge of the outline and whose front faces the same way as the site.
 */
export function fitFootprintFrame(ring: Ring, facing: PlanPoint = [0, 1]): FootprintFrame {
  const candidates = edgeAngles(ring, MIN_EDGE_M).flatMap((angle) =>
    QUARTER_TURNS.map((turn) => boundsAtAngle(ring, angle + turn)),
  );
  const penalizedArea = ({ angle, width, depth }: PlanFrame) => {
    const agreement = dot(facing, [-Math.sin(angle), Math.cos(angle)]);
    const wrongFacingPenalty = FACING_WEIGHT * (1 - agreement);
    return width * depth * (1 + wrongFacingPenalty);
  };
  const best = maxBy(candidates, (frame) => -penalizedArea(frame));
  return { ...best, score: penalizedArea(best), ring: ringToFrame(best, ring), holes: [] };
}

/** Adds a group whose coordinates are those of the frame. */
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
