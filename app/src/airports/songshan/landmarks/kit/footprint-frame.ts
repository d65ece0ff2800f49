import type { Group, Object3D } from 'three';
import { boundsOf, type PlanPoint } from '../../../../core/plan';
import { addGroup } from '../../../../scene/blocks/geometry/scene-objects';
import { dot, minBy, type Ring, wallsLongerThan } from './rings';

/** A rectangle in the plan. Its width runs along its x axis, which is (cos angle, sin angle). */
export type PlanFrame = { angle: number; width: number; depth: number; center: PlanPoint };

/**
 * The rectangle fitted around a site's outline, with +z pointing out of the site's front. `ring` and `holes` are in the
 * rectangle's coordinates. `score` is its area, increased if it faces another way than the site.
 */
export type FootprintFrame = PlanFrame & { ring: Ring; holes: readonly Ring[]; score: number };

const MIN_EDGE_M = 1;
const QUARTER_TURNS = [0, Math.PI / 2, Math.PI, -Math.PI / 2];
/** When the best rectangle around an outline is chosen: weight of its direction in comparison with its area. */
const FACING_WEIGHT = 0.025;

// Convert a direction, or a point relative to the frame's origin, between the axes of the scene and those of the frame.
export function rotateIntoFrame({ angle }: Pick<PlanFrame, 'angle'>, [x, z]: PlanPoint): PlanPoint {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos + z * sin, z * cos - x * sin];
}
const rotateOutOfFrame = ({ angle }: Pick<PlanFrame, 'angle'>, point: PlanPoint): PlanPoint =>
  rotateIntoFrame({ angle: -angle }, point);

export const ringToFrame = (frame: PlanFrame, ring: Ring): Ring =>
  ring.map(([x, z]) => rotateIntoFrame(frame, [x - frame.center[0], z - frame.center[1]]));

export function pointToWorld(frame: PlanFrame, point: PlanPoint): PlanPoint {
  const { center } = frame;
  const [x, z] = rotateOutOfFrame(frame, point);
  return [center[0] + x, center[1] + z];
}

/** Returns the smallest rectangle at this angle that contains the ring. */
export function boundsAtAngle(ring: Ring, angle: number): PlanFrame {
  const [minX, maxX, minZ, maxZ] = boundsOf(ring.map((point) => rotateIntoFrame({ angle }, point)));
  const center = rotateOutOfFrame({ angle }, [(minX + maxX) / 2, (minZ + maxZ) / 2]);
  return { angle, width: maxX - minX, depth: maxZ - minZ, center };
}

export const edgeAngles = (ring: Ring, minLength = 0): number[] =>
  wallsLongerThan(ring, minLength).map(({ from, to }) => Math.atan2(to[1] - from[1], to[0] - from[0]));

/**
 * Returns the smallest rectangle around the outline that is parallel to one of its edges. It prefers one whose front
 * looks towards `facing`.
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
  const best = minBy(candidates, penalizedArea);
  return { ...best, score: penalizedArea(best), ring: ringToFrame(best, ring), holes: [] };
}

/**
 * Adds a group at the frame's centre and turned like the frame, so that its children can use the frame's coordinates.
 */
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
