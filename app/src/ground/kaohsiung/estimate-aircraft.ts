// Models and labels of the simulated aircraft at Kaohsiung.

import type { Object3D } from 'three';
import { type AircraftModel, buildAircraftModel } from '../../aircraft/aircraft-model';
import { disposeAircraftModel, settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import type { PlanPoint } from '../../core/plan';

const FIN_COLOR = 0x64879c;
/** Approximate height of Kaohsiung's apron. */
export const FLOOR_M = 0.05;

/**
 * Builds the model of a simulated aircraft. `tags` are copied into its userData, so that a tap on the model selects the
 * aircraft.
 */
export function buildEstimatedAircraft(model: string, tags: object, finColor = FIN_COLOR): AircraftModel {
  const object = buildAircraftModel(model, finColor, { inferred: true });
  Object.assign(object.userData, { positionKind: 'model_estimated', ...tags });
  return object;
}

/** Returns the userData for all models that belong to a simulated aircraft, such as its service vehicles. */
export const estimatedAircraftUserData = (aircraftKey: string) => ({
  khhAircraftEstimate: aircraftKey, // a tap on the model selects the aircraft with this key
  runtimeOverlay: true,
  observed_at: null, // no receiver has reported the aircraft
  registration: null,
});

export function placeAircraft(object: Object3D, point: Readonly<PlanPoint>, yaw: number, floor = FLOOR_M): void {
  object.position.set(point[0], 0, point[1]);
  object.rotation.y = yaw;
  settleAircraftOnGround(object, floor);
}

export function createEstimateLabel(text: string, onPress: () => void): HTMLButtonElement {
  const label = document.createElement('button');
  label.type = 'button';
  label.className = 'map-label flight inferred-arrival';
  label.tabIndex = -1;
  label.textContent = text;
  label.style.display = 'none'; // hidden until the first frame has given it a position
  label.addEventListener('click', onPress);
  document.getElementById('labels')?.append(label);
  return label;
}

export function removeEstimatedAircraft({ object, label }: { object: Object3D; label?: HTMLElement }): void {
  label?.remove();
  object.removeFromParent();
  disposeAircraftModel(object);
}

/** Whether a stand suits a flight: stands whose names begin with D are for domestic flights. */
export const isStandFor = ({ ref = '' }: { ref?: string }, domestic: boolean): boolean =>
  ref.startsWith('D') === domestic;
