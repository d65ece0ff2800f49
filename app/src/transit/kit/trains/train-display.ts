import { type Camera, Matrix4, type Object3D, Vector3 } from 'three';
import { ghostCarOf } from './car-poses';
import { createFarCars } from './far-cars';
import type { TrainModel } from './train-model';

/** A placed train. The `visible` of its root, its ghost and their cars say what is to be seen. */
export type DisplayedTrain = { model?: TrainModel; ghost?: Object3D; cabinLit?: boolean };

type TrainDisplayOptions = {
  /** In the main scene and in the underground view; both unmoved. */
  parent: Object3D;
  ghostParent?: Object3D;
  camera: Camera;
  /** So many trains at most are drawn in full, the nearest first: each takes some sixty draws. */
  maxNear?: number;
};

const NEAR_M = 600; // a car is then some 45 px long on a phone
const STAYS_NEAR = 0.85; // a train at the limit must not flicker

/**
 * Draws trains: the few nearest with their own models, all others in two draws together. It alone adds models and
 * ghosts to the scene, and only while they are near, so that the others cost the renderer nothing.
 */
export function createTrainDisplay({ parent, ghostParent, camera, maxNear = 3 }: TrainDisplayOptions) {
  const farCars = createFarCars();
  const farGhosts = createFarCars({ unlit: true });
  parent.add(farCars.mesh);
  ghostParent?.add(farGhosts.mesh);
  const shown: DisplayedTrain[] = [];
  const distances: number[] = [];
  let count = 0;
  const place = new Matrix4();
  const point = new Vector3();

  function distanceOf({ root, cars }: TrainModel): number {
    let nearest = Infinity;
    for (let i = 0; i < cars.length; i++) {
      if (!cars[i].visible) continue;
      nearest = Math.min(nearest, point.copy(cars[i].position).applyMatrix4(root.matrix).distanceTo(camera.position));
    }
    return root.parent ? nearest * STAYS_NEAR : nearest;
  }

  /** Takes a train out of the scene; call it before one is dropped. */
  function remove({ model, ghost }: DisplayedTrain): void {
    model?.root.removeFromParent();
    ghost?.removeFromParent();
  }

  /** Every train, each frame, once its visibility is final; then `commit`. */
  function show(train: DisplayedTrain): void {
    if (!train.model?.root.visible) {
      remove(train);
      return;
    }
    train.model.root.updateMatrix();
    distances[count] = distanceOf(train.model);
    shown[count++] = train;
  }

  function isNear(index: number): boolean {
    if (distances[index] > NEAR_M) return false;
    let nearer = 0;
    for (let i = 0; i < count; i++) if (distances[i] < distances[index]) nearer++;
    return nearer < maxNear;
  }

  function drawFar(model: TrainModel, { ghost, cabinLit = false }: DisplayedTrain): void {
    const { root, cars } = model;
    for (let i = 0; i < cars.length; i++) {
      const car = cars[i];
      if (!car.visible) continue;
      car.updateMatrix();
      farCars.add(place.multiplyMatrices(root.matrix, car.matrix), model, i, cabinLit);
      if (!ghost?.visible || !ghostCarOf(model, ghost, car).visible) continue;
      farGhosts.add(place.multiplyMatrices(root.matrix, car.matrix), model, i, true);
    }
  }

  function commit(): void {
    for (let i = 0; i < count; i++) {
      const train = shown[i];
      const model = train.model!;
      if (!isNear(i)) {
        remove(train);
        drawFar(model, train);
      } else if (!model.root.parent) {
        parent.add(model.root);
        if (train.ghost) ghostParent?.add(train.ghost);
      }
    }
    count = 0;
    farCars.commit();
    farGhosts.commit();
  }

  /** For a tap: the full models, wherever they are drawn from, and their ghosts when those can be seen. */
  function pickablesOf(trains: Iterable<DisplayedTrain>, xray: boolean): Object3D[] {
    const objects = [...trains].flatMap(({ model, ghost }) => [model?.root, xray ? ghost : undefined]);
    const present = objects.filter((object) => object !== undefined);
    for (const object of present) if (object.visible) object.updateMatrixWorld(true);
    return present;
  }

  function dispose(): void {
    farCars.dispose();
    farGhosts.dispose();
  }

  return { show, commit, remove, pickablesOf, dispose };
}
