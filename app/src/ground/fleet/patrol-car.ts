import { type Camera, Group, type Object3D } from 'three';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { PavementMap } from '../routing/pavement-map';
import { flashServiceBeacons } from '../vehicles/beacons';
import { APRON_HEIGHT_M, SERVICE_KINDS, SERVICES_VISIBLE_WITHIN_M, type ServiceModelName } from '../vehicles/kinds';
import { applyGroundPose } from '../vehicles/motion';
import { findPatrolParkingPose, type RoadSpot } from './sites';

export type PatrolCar = {
  root: Group;
  /** Null until the car's parking place is free for the first time. */
  car: Object3D | null;
  pose: RoadSpot | null;
  update(time: number, aircraft?: readonly { object: Object3D }[]): void;
  dispose(): void;
};

type PatrolCarOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera?: Camera;
  createModel(name: ServiceModelName): Object3D;
  pavement: PavementMap;
  isLightingEnabled?(): boolean;
};

/** Wing span of aircraft for which none is known. */
const USUAL_SPAN_M = 60;
const FROM_WING_TIP_M = 20;

/** Shows a parked patrol car with flashing beacons, at airports without a vehicle fleet. */
export function createPatrolCar({
  data,
  group,
  camera,
  createModel,
  pavement,
  isLightingEnabled = () => true,
}: PatrolCarOptions): PatrolCar {
  const root = new Group();
  root.name = '巡場／引導車 · 地圖示意';
  group.add(root);
  const pose = findPatrolParkingPose(data, pavement);
  const beacons = { enabled: true };
  // Built in advance, because building a model during the animation would delay a frame.
  const model = pose && createModel(SERVICE_KINDS.patrol.model);
  if (model) model.visible = false;

  /** Whether an aircraft stands so close to the parking place that the car cannot appear there. */
  const coversParkingPose = ({ object: aircraft }: { object: Object3D }) => {
    const { visible, position, userData } = aircraft;
    const wingSpanM = userData.profile?.span ?? USUAL_SPAN_M;
    const distanceM = Math.hypot(position.x - pose!.point[0], position.z - pose!.point[1]);
    return visible && distanceM < wingSpanM / 2 + FROM_WING_TIP_M;
  };

  function placeCar(car: Object3D, parkingPose: RoadSpot): void {
    car.visible = true;
    applyGroundPose(car, parkingPose);
    car.position.y = APRON_HEIGHT_M;
    root.add(car);
    patrol.car = car;
  }

  const patrol: PatrolCar = {
    root,
    car: null,
    pose,
    update(time, aircraft = []) {
      if (!patrol.car && model && pose && !aircraft.some(coversParkingPose)) placeCar(model, pose);
      if (!patrol.car) return;
      root.visible = !camera || camera.position.distanceTo(patrol.car.position) < SERVICES_VISIBLE_WITHIN_M;
      beacons.enabled = isLightingEnabled();
      flashServiceBeacons(patrol.car, time, beacons);
    },
    dispose() {
      root.removeFromParent();
    },
  };
  return patrol;
}
