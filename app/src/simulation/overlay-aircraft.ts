// Helpers for the models and cards of both observed and simulated aircraft.

import { MathUtils, type Mesh, type Object3D } from 'three';
import { attitudeProfileFor } from '../aircraft/motion/track/attitude-profiles';
import { followButton, locateButton } from '../scene/selection/detail-card';

/** Height at which wheels and feet are drawn, just above Taichung's pavement. */
export const PAVEMENT_HEIGHT_M = 0.055;
export const TAXIES_ABOVE_KMH = 4;

/** Distances of the camera from an aircraft that it follows, and from one that the user locates. */
export const CAMERA_DISTANCES = { viewDistanceM: 350, locateDistanceM: 500 };

/** Markup of the buttons on an aircraft's card. `idPrefix` also begins the names of their data attributes. */
export const aircraftButtons = (idPrefix: string): string => `<div class="actions">
  ${followButton(`${idPrefix}-follow`, '跟隨航機', { attribute: `data-${idPrefix}-follow`, whileUnseen: '位置待更新' })}
  ${locateButton(`${idPrefix}-focus`, '定位', { attribute: `data-${idPrefix}-focus` })}</div>`;

/**
 * Marks a model as an overlay, that is, as added at run time and not a part of the static scene. Stores `value` in the
 * userData of the model and its meshes, so that a tap on any of them identifies the aircraft.
 */
export function markAsPickableOverlay(model: Object3D, key: string, value: unknown): void {
  model.userData['runtimeOverlay'] = true;
  model.traverse((part) => {
    if (part === model || (part as Mesh).isMesh) part.userData[key] = value;
  });
}

/** Sets a model's yaw, and turns its nose towards `pitch` as fast as its type can. A new model is pitched at once. */
export function setModelAttitude(model: Object3D, yaw: number, pitch: number, dt: number): void {
  const { userData, rotation } = model;
  const { poseReady: hasAttitude, model: type } = userData;
  const maxPitchChange = hasAttitude ? MathUtils.degToRad(attitudeProfileFor(type).rate) * dt : Infinity;
  const pitchChange = MathUtils.clamp(pitch - rotation.z, -maxPitchChange, maxPitchChange);
  rotation.set(0, yaw, rotation.z + pitchChange, 'YZX');
  userData['poseReady'] = true;
}
