import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { KMH_PER_MS } from '../../aircraft/motion/motion-units';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint } from '../../core/plan';
import { serviceClearOfAircraft } from '../routing/aircraft-clearance';
import { newBox, serviceFootprint } from '../routing/boxes';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { newPose, poseOf } from '../vehicles/motion';
import { groundSpeedOf, type ServicedAircraft } from './serviced-aircraft';

// A reported aircraft waits for no one: nobody begins to cross its way, and who is caught there gets out of it.

/** How fast a vehicle gets across a way, which it seldom crosses squarely, and how long it is. */
const CROSSES = { speedMs: 2, vehicleM: 10 };
const MOST_M = 250;
const NOTICED_M = 0.3; // more than it settles by when it stops

type Seen = { x: number; z: number; backs: boolean };
const seen = new WeakMap<Object3D, Seen>();

/** Reports have a speed without a direction, and a pushed aircraft moves against its nose. */
function movesBack(object: Object3D): boolean {
  const { x, z } = object.position;
  const last = seen.get(object);
  if (!last) {
    seen.set(object, { x, z, backs: false });
    return false;
  }
  const dx = x - last.x;
  const dz = z - last.z;
  if (Math.abs(dx) + Math.abs(dz) > NOTICED_M) {
    const yaw = object.rotation.y;
    last.backs = dx * Math.cos(yaw) - dz * Math.sin(yaw) < 0;
    last.x = x;
    last.z = z;
  }
  return last.backs;
}

/**
 * How far an aircraft comes while a vehicle crosses its way: before its nose, or negative behind its tail. With `inS`
 * only so many seconds count, and none when it has passed by then.
 */
export function comingM(aircraft: ServicedAircraft, inS?: number): number {
  const speed = aircraft.flight ? 0 : groundSpeedOf(aircraft) / KMH_PER_MS;
  const { span }: AircraftProfile = aircraft.object.userData.profile;
  const crossingS = (span + CROSSES.vehicleM) / CROSSES.speedMs;
  const seconds = inS ?? crossingS;
  if (speed === 0 || seconds > crossingS) return 0;
  const metres = Math.min(MOST_M, speed * seconds);
  return movesBack(aircraft.object) ? -metres : metres;
}

/** Whether a reported aircraft was last seen to be pushed: where it stands then it may taxi off at any time. */
export const wasPushedBack = ({ flight, object }: ServicedAircraft): boolean =>
  !flight && seen.get(object)?.backs === true;

/** No bus waits before the nose of such an aircraft. */
const startsM = (aircraft: ServicedAircraft): number => (wasPushedBack(aircraft) ? MOST_M : 0);

const pose = newPose();

/**
 * How far a place is out of an aircraft's way. Metres to the side count as much as metres ahead, so that whoever leaves
 * to the side may come a little nearer: his road seldom crosses the way squarely.
 */
export function escapedM([x, z]: PlanPoint, aircraft: Object3D, ahead: number): number {
  const { point, yaw } = poseOf(aircraft, pose);
  const [dx, dz] = [x - point[0], z - point[1]];
  const along = (dx * Math.cos(yaw) - dz * Math.sin(yaw)) * Math.sign(ahead);
  const aside = Math.abs(dx * Math.sin(yaw) + dz * Math.cos(yaw));
  return aside + along;
}

const stance = newBox();
const coming = { moving: true, ahead: 0 };

/** Whether an aircraft comes to a place, or is there in `inS` seconds. */
export function isInTheWay(
  everyone: readonly ServicedAircraft[],
  { point, yaw }: GroundPose,
  kind: ServiceVehicleKind,
  inS?: number,
): boolean {
  serviceFootprint(point, yaw, kind, 0, stance);
  for (const aircraft of everyone) {
    coming.ahead = comingM(aircraft, inS) || (kind === 'bus' && inS === undefined ? startsM(aircraft) : 0);
    if (coming.ahead !== 0 && !serviceClearOfAircraft(stance, kind, aircraft.object, coming)) return true;
  }
  return false;
}
