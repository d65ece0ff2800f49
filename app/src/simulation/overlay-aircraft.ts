import { MathUtils, type Mesh, type Object3D } from 'three';
import { attitudeProfileFor } from '../aircraft/motion/track/attitude-profiles';
import { followButton, locateButton } from '../scene/selection/detail-card';

// What the observed aircraft and the simulated one have in common.

/** Wheels and feet stand this high: just above Taichung's paving. */
export const PAVING_M = 0.055;
/** A follow candidate that is no faster stands. */
export const TAXIES_ABOVE_KMH = 4;

/** The buttons of an aircraft's card; `name` goes into their ids and data attributes. */
export const aircraftButtons = (name: string): string => `<div class="actions">
  ${followButton(`${name}-follow`, '跟隨航機', { mark: `data-${name}-follow`, whileUnseen: '位置待更新' })}
  ${locateButton(`${name}-focus`, '定位', { mark: `data-${name}-focus` })}</div>`;

/** Lets a tap on any part find the aircraft. */
export function markForPicking(model: Object3D, key: string, value: unknown): void {
  model.userData['runtimeOverlay'] = true;
  model.traverse((part) => {
    if (part === model || (part as Mesh).isMesh) part.userData[key] = value;
  });
}

/** Turns a model to a yaw, and its nose towards a pitch as fast as its type can; a new model has it at once. */
export function turnModel(model: Object3D, yaw: number, pitch: number, dt: number): void {
  const { userData, rotation } = model;
  const max = userData['poseReady'] ? MathUtils.degToRad(attitudeProfileFor(userData['model']).rate) * dt : Infinity;
  userData['poseReady'] = true;
  rotation.set(0, yaw, rotation.z + MathUtils.clamp(pitch - rotation.z, -max, max), 'YZX');
}
