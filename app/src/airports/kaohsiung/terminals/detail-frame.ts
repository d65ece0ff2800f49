import type { Group, Material, Mesh, Object3D } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { addBox } from '../kit/meshes';
import type { DetailFrame } from './records';

/** Converts a position in the international terminal's coordinates to the scene's. */
export function frameToScene({ origin, u_axis, v_axis }: DetailFrame, u: number, v: number): [x: number, z: number] {
  return [origin[0] + u * u_axis[0] + v * v_axis[0], origin[1] + u * u_axis[1] + v * v_axis[1]];
}

export function sceneToFrame({ origin, u_axis, v_axis }: DetailFrame, [x, z]: PlanPoint): [u: number, v: number] {
  const [dx, dz] = [x - origin[0], z - origin[1]];
  return [dx * u_axis[0] + dz * u_axis[1], dx * v_axis[0] + dz * v_axis[1]];
}

/**
 * Adds a group with the terminal's coordinates: x runs east along its front, z towards the road. Its parent must have
 * the scene's coordinates.
 */
export function addFrameGroup(
  parent: Object3D,
  name: string,
  { origin, u_axis }: DetailFrame,
  userData?: Record<string, unknown>,
): Group {
  const group = addGroup(parent, name, userData);
  group.position.set(origin[0], 0, origin[1]);
  group.rotation.y = Math.atan2(-u_axis[1], u_axis[0]);
  return group;
}

/** Adds a box whose width lies along x and whose depth lies along z. */
export const addAlignedBox = (group: Object3D, name: string, size: Point, centre: Point, material: Material): Mesh =>
  addBox(group, name, size, centre, 0, material);

/** A rectangle in the terminal's coordinates. `u_min` and `u_max` are x, `v_min` and `v_max` are z. */
export type FrameRectangle = { u_min: number; u_max: number; v_min: number; v_max: number };

/** Adds a box that is given by its plan and the heights of its bottom and top. */
export function addBlock(
  group: Object3D,
  name: string,
  { u_min: minX, u_max: maxX, v_min: minZ, v_max: maxZ }: FrameRectangle,
  bottom: number,
  top: number,
  material: Material,
): Mesh {
  const centre: Point = [(minX + maxX) / 2, (bottom + top) / 2, (minZ + maxZ) / 2];
  return addAlignedBox(group, name, [maxX - minX, top - bottom, maxZ - minZ], centre, material);
}
