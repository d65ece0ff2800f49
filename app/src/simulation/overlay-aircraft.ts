// Helpers for the models and cards of both observed and simulated aircraft.

import { MathUtils, type Mesh, type Object3D } from 'three';
import { attitudeProfileFor } from '../aircraft/motion/track/attitude-profiles';
import { followButton, locateButton } from '../scene/selection/detail-card';

/** Height at which wheels and feet are drawn, just above Taichung's pavement. */
export const PAVEMENT_HEIGHT_M = 0.055;
export const TAXIES_ABOVE_KMH = 4;

/** Markup of the buttons on an aircraft's card. `name` becomes part of their ids and data attributes. */
export const aircraftButtons = (name: string): string => `<div class="actions">
  ${followButton(`${name}-follow`, '跟隨航機', { attribute: `data-${name}-follow`, whileUnseen: '位置待更新' })}
  ${locateButton(`${name}-focus`, '定位', { attribute: `data-${name}-focus` })}</div>`;

/** Stores `value` in the userData of a model and its meshes, so that a tap on any of them identifies the aircraft. */
export function markAsPickableOverlay(model: Object3D, key: string, value: unknown): void {
  model.userData['runtimeOverlay'] = true;
  model.traverse((part) => {
    if (part === model || (part as Mesh).isMesh) part.userData[key] = value;
  });
}

/** Sets a model's yaw, and turns its nose towards `pitch` as fast as its type can. A new model is pitched at once. */
export function setModelAttitude(model: Object3D, yaw: number, pitch: number, dt: number): void {
  const { userData, rotation } = model;
  const maxTurn = userData['poseReady']
    ? MathUtils.degToRad(attitudeProfileFor(userData['model']).rate) * dt
    : Infinity;
  userData['poseReady'] = true;
  rotation.set(0, yaw, rotation.z + MathUtils.clamp(pitch - rotation.z, -maxTurn, maxTurn), 'YZX');
}
