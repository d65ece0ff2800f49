// Not built yet: moving, settling and releasing aircraft models. A footprint is worked out anew each time.
import { type Object3D, Vector3 } from 'three';
import { aircraftFootprint, type Footprint } from './footprints';

const nose = new Vector3();

/** Where a placed model stands on the ground. */
export function aircraftFootprintOf(object: Object3D, model: string = object.userData['model']): Footprint {
  nose.set(1, 0, 0).applyQuaternion(object.quaternion);
  return aircraftFootprint(model, [object.position.x, object.position.z], [nose.x, nose.z]);
}

export function settleAircraftOnGround(_model: Object3D, _floor?: number): void {}

export function disposeAircraftModel(_model: Object3D): void {}
