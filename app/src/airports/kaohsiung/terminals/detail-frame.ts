import type { PlanPoint } from '../../../scene/blocks/geometry/surface-geometry';
import type { DetailFrame } from './records';

export function frameToScene({ origin, u_axis, v_axis }: DetailFrame, u: number, v: number): [x: number, z: number] {
  return [origin[0] + u * u_axis[0] + v * v_axis[0], origin[1] + u * u_axis[1] + v * v_axis[1]];
}

export function sceneToFrame({ origin, u_axis, v_axis }: DetailFrame, [x, z]: PlanPoint): [u: number, v: number] {
  const [dx, dz] = [x - origin[0], z - origin[1]];
  return [dx * u_axis[0] + dz * u_axis[1], dx * v_axis[0] + dz * v_axis[1]];
}
