import { type Camera, Matrix4, type Object3D, Vector3 } from 'three';
import { xrayCarOf } from './car-poses';
import { createFarCars } from './far-cars';
import type { TrainModel } from './train-model';

/** A train's model and its copy for the underground view (`ghost`). Each is drawn only while its `visible` is true. */
export type DisplayedTrain = { model?: TrainModel; ghost?: Object3D; cabinLit?: boolean };

type TrainDisplayOptions = {
  /** Parent of the models in the main scene. Must stay at the origin. */
  parent: Object3D;
  /** Parent of their copies in the underground view. Must stay at the origin. */
  xrayParent?: Object3D;
  camera: Camera;
  /** Maximum number of trains that are drawn with their full models, each of which takes some sixty draw calls. */
  maxFullModels?: number;
};

const NEAR_M = 600; // at this distance, a car is some 45 px long on a phone
// Factor for the distance of trains that are already drawn in full, so that they do not switch back and forth
const HYSTERESIS = 0.85;

/**
 * Draws the nearest trains with their full models, and all others simplified, in two draw calls. Adds a full model to
 * the scene only while its train is near, so that the other models cost the renderer nothing.
 */
export function createTrainDisplay({ parent, xrayParent, camera, maxFullModels = 3 }: TrainDisplayOptions) {
  const farCars = createFarCars();
  const farXrayCars = createFarCars({ unlit: true });
  parent.add(farCars.mesh);
  xrayParent?.add(farXrayCars.mesh);
  const trainsToDraw: DisplayedTrain[] = [];
  const cameraDistances: number[] = [];
  let count = 0;
  const carMatrix = new Matrix4();
  const point = new Vector3();

  function distanceToNearestCar({ root, cars }: TrainModel): number {
    let nearest = Infinity;
    for (let i = 0; i < cars.length; i++) {
      if (!cars[i].visible) continue;
      const carInScene = point.copy(cars[i].position).applyMatrix4(root.matrix);
      nearest = Math.min(nearest, carInScene.distanceTo(camera.position));
    }
    return nearest;
  }

  /** Returns the distance that decides whether a train is drawn in full. */
  function cameraDistanceWithHysteresis(model: TrainModel): number {
    const wasDrawnInFull = model.root.parent !== null;
    const distance = distanceToNearestCar(model);
    return wasDrawnInFull ? distance * HYSTERESIS : distance;
  }

  /** Removes a train from the scene. Call it before you discard the train. */
  function remove({ model, ghost: xrayModel }: DisplayedTrain): void {
    model?.root.removeFromParent();
    xrayModel?.removeFromParent();
  }

  /**
   * Call it in each frame for every train, after its visibility is final. Then call `drawQueuedTrains`. A train that is
   * not visible is removed from the scene.
   */
  function queueTrain(train: DisplayedTrain): void {
    if (!train.model?.root.visible) {
      remove(train);
      return;
    }
    train.model.root.updateMatrix();
    cameraDistances[count] = cameraDistanceWithHysteresis(train.model);
    trainsToDraw[count++] = train;
  }

  function isDrawnInFull(index: number): boolean {
    if (cameraDistances[index] > NEAR_M) return false;
    let nearerCount = 0;
    for (let i = 0; i < count; i++) if (cameraDistances[i] < cameraDistances[index]) nearerCount++;
    return nearerCount < maxFullModels;
  }

  function drawSimplified(model: TrainModel, { ghost: xrayModel, cabinLit = false }: DisplayedTrain): void {
    const { root, cars } = model;
    const isXrayCabinLit = true;
    for (let i = 0; i < cars.length; i++) {
      const car = cars[i];
      if (!car.visible) continue;
      car.updateMatrix();
      farCars.add(carMatrix.multiplyMatrices(root.matrix, car.matrix), model, i, cabinLit);
      if (!xrayModel?.visible || !xrayCarOf(model, xrayModel, car).visible) continue;
      farXrayCars.add(carMatrix.multiplyMatrices(root.matrix, car.matrix), model, i, isXrayCabinLit);
    }
  }

  function drawQueuedTrains(): void {
    for (let i = 0; i < count; i++) {
      const train = trainsToDraw[i];
      const model = train.model!;
      if (!isDrawnInFull(i)) {
        remove(train);
        drawSimplified(model, train);
      } else if (!model.root.parent) {
        parent.add(model.root);
        if (train.ghost) xrayParent?.add(train.ghost);
      }
    }
    count = 0;
    farCars.commit();
    farXrayCars.commit();
  }

  /** Returns the objects that a tap can hit: all full models and, with `xray`, their copies in the underground view. */
  function preparePickables(trains: Iterable<DisplayedTrain>, xray: boolean): Object3D[] {
    const objects = [...trains].flatMap(({ model, ghost: xrayModel }) => [model?.root, xray ? xrayModel : undefined]);
    const present = objects.filter((object) => object !== undefined);
    for (const object of present) if (object.visible) object.updateMatrixWorld(true);
    return present;
  }

  function dispose(): void {
    farCars.dispose();
    farXrayCars.dispose();
  }

  return { queueTrain, drawQueuedTrains, remove, preparePickables, dispose };
}
