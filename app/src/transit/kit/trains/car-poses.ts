import { type Object3D, Quaternion } from 'three';
import { distanceSign, type TrackPoint } from '../network-data';
import type { SampledPath, TrackPath } from '../track-path';
import type { TrainModel, TrainSpec } from './train-model';

const COUPLING_M = 0.2;
/** Distance from a car's end to the centre of its bogie. */
export const BOGIE_INSET_M = 3.1;
const BOGIE_TOLERANCE_M = 0.01;

/** A bogie's pose in the scene. `angle` is its yaw, `local` its x in the car's frame. */
type BogiePose = { local: number; position: TrackPoint; angle: number };
type CarPose = { position: TrackPoint; angle: number; pitch: number; bogies: [BogiePose, BogiePose] };

const createBogiePose = (): BogiePose => ({ local: 0, position: [0, 0, 0], angle: 0 });
const createCarPose = (): CarPose => ({
  position: [0, 0, 0],
  angle: 0,
  pitch: 0,
  bogies: [createBogiePose(), createBogiePose()],
});

/** Returns the distance along the track to the centre of each car, front car first. */
function carCentreDistances(
  { cars, gap = COUPLING_M }: Pick<TrainSpec, 'cars' | 'gap'>,
  frontDistance: number,
  direction: string,
  into: number[] = [],
): number[] {
  const sign = distanceSign(direction);
  let offset = 0;
  for (let i = 0; i < cars.length; i++) {
    into[i] = frontDistance - sign * (offset + cars[i] / 2);
    offset += cars[i] + gap;
  }
  return into;
}

/** Returns the x of each car's centre in a train's model, front car first. The train's middle is at 0. */
export const carCentresInModel = (spec: TrainSpec): number[] => carCentreDistances(spec, spec.length / 2, 'S');

const BOGIE_YAW_REACH_M = 1;
const behind: TrackPoint = [0, 0, 0];
const ahead: TrackPoint = [0, 0, 0];

/** Computes a car's pose from the two points of the path under its bogies. The last car faces backwards. */
function carPose(
  path: SampledPath,
  centre: number,
  carLength: number,
  direction: string,
  isLastCar = false,
  into: CarPose = createCarPose(),
): CarPose {
  const sign = distanceSign(direction);
  const facing = isLastCar ? -sign : sign;
  const bogieOffset = carLength / 2 - BOGIE_INSET_M;
  for (let i = 0; i < 2; i++) {
    const bogie = into.bogies[i];
    bogie.local = i === 0 ? -bogieOffset : bogieOffset;
    // One call of `sample` in a loop for all three points, so that the JavaScript engine inlines it. Separate calls
    // would allocate memory for each number.
    for (let side = -1; side <= 1; side++) {
      let point = bogie.position;
      if (side < 0) point = behind;
      if (side > 0) point = ahead;
      path.sample(centre + bogie.local * facing + side * BOGIE_YAW_REACH_M, point);
    }
    bogie.angle = -Math.atan2(ahead[2] - behind[2], ahead[0] - behind[0]);
  }
  const nearStart = into.bogies[facing > 0 ? 0 : 1].position;
  const nearEnd = into.bogies[facing > 0 ? 1 : 0].position;
  for (let axis = 0; axis < 3; axis++) into.position[axis] = (nearStart[axis] + nearEnd[axis]) / 2;
  const dx = nearEnd[0] - nearStart[0];
  const dz = nearEnd[2] - nearStart[2];
  into.angle = -Math.atan2(dz, dx) + (isLastCar ? Math.PI : 0) + (sign < 0 ? Math.PI : 0);
  into.pitch = Math.atan2(nearEnd[1] - nearStart[1], Math.sqrt(dx * dx + dz * dz)) * facing;
  return into;
}

const inverseRotation = new Quaternion();

/** Moves a car and its bogies. Bogies are the children with `userData.bogie`, which is their x in the car's frame. */
function applyCarPose(car: Object3D, { position, angle: yaw, pitch, bogies }: CarPose): void {
  car.position.fromArray(position);
  car.rotation.set(0, yaw, pitch, 'XYZ');
  inverseRotation.copy(car.quaternion).invert();
  for (let i = 0; i < car.children.length; i++) {
    const part = car.children[i];
    if (!('bogie' in part.userData)) continue;
    const bogieX: number = part.userData['bogie'];
    const bogiePose = bogies[bogieX < 0 ? 0 : 1];
    const isPoseOfThisBogie = Math.abs(bogiePose.local - bogieX) <= BOGIE_TOLERANCE_M;
    if (!isPoseOfThisBogie) continue;
    part.position.fromArray(bogiePose.position).sub(car.position).applyQuaternion(inverseRotation);
    part.rotation.set(0, bogiePose.angle - yaw, 0);
  }
}

/** Returns the copy of a car in the underground view. */
export const xrayCarOf = (model: TrainModel, xrayModel: Object3D, car: Object3D): Object3D =>
  xrayModel.children[model.root.children.indexOf(car)];

/** Copies the pose of a car and of its bogies to the car's copy in the underground view. */
function copyCarPose(xrayCar: Object3D, car: Object3D): void {
  xrayCar.position.copy(car.position);
  xrayCar.rotation.copy(car.rotation);
  for (let i = 0; i < car.children.length; i++) {
    const part = car.children[i];
    if (part.userData['bogie'] === undefined) continue;
    xrayCar.children[i].position.copy(part.position);
    xrayCar.children[i].rotation.copy(part.rotation);
  }
}

/** Whether any car is on the visible section of the track, and whether any of these cars is underground. */
type TrainVisibility = { inScene: boolean; underground: boolean };

export type RunningPath = SampledPath & Pick<TrackPath, 'visible_range' | 'isUnderground'>;

const centres: number[] = [];
const pose = createCarPose();

/** Places all cars of a train whose middle is at `centre`. The underground view shows only those below the ground. */
export function placeTrainCars(
  model: TrainModel,
  xrayModel: Object3D | undefined,
  path: RunningPath,
  centre: number,
  direction: string,
  into: TrainVisibility,
): TrainVisibility {
  const { cars, spec } = model;
  const range = path.visible_range;
  carCentreDistances(spec, centre + (distanceSign(direction) * spec.length) / 2, direction, centres);
  into.inScene = into.underground = false;
  for (let i = 0; i < cars.length; i++) {
    const car = cars[i];
    const centreDistance = centres[i];
    car.visible = range
      ? centreDistance >= range[0] && centreDistance <= range[1]
      : centreDistance >= 0 && centreDistance <= path.length;
    const isTurned = i === cars.length - 1 && !spec.isLastCarBuiltReversed;
    if (car.visible) applyCarPose(car, carPose(path, centreDistance, spec.cars[i], direction, isTurned, pose));
    const isUnderground = car.visible && path.isUnderground(centreDistance);
    into.inScene ||= car.visible;
    into.underground ||= isUnderground;
    if (!xrayModel) continue;
    const xrayCar = xrayCarOf(model, xrayModel, car);
    xrayCar.visible = isUnderground;
    if (isUnderground) copyCarPose(xrayCar, car);
  }
  return into;
}
