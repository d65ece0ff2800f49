import { MathUtils } from 'three';
import { wrapAngle } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';
import type { GroundGuideState } from './guide-state';
import { stationAfter } from './route-stations';

// A point ahead of the aircraft's centre leads it along its route, as a tow bar leads a trailer. So the aircraft never
// slides sideways, and never turns too tightly, however sharp the corners of its route are. A pushed aircraft is led by
// its tail.

const USUAL_LENGTH_M = 44;
// half of a usual wheelbase, so that neither the nose wheel nor the main gear strays far from the line
const AHEAD_PER_LENGTH = 0.2;

export const lookAheadDistanceOf = ({ object }: ObservedAircraft): number =>
  AHEAD_PER_LENGTH * (object?.userData.profile.length ?? USUAL_LENGTH_M);

/** Returns the yaw in which the aircraft moves. */
export const movementYawOf = ({ yaw, wasPushed }: Pick<GroundGuideState, 'yaw' | 'wasPushed'>): number =>
  wasPushed ? yaw + Math.PI : yaw;

const pointOnRoute: [number, number] = [0, 0]; // reused in every frame

function writePointAt({ stations }: GuideRoute, distance: number, target: [number, number]): void {
  const index = stationAfter(stations, distance);
  const [before, after] = [stations[Math.max(0, index - 1)], stations[index]];
  // Past its end, the route continues straight on.
  const share = Math.max(0, (distance - before.distance) / (after.distance - before.distance || 1));
  target[0] = MathUtils.lerp(before.point[0], after.point[0], share);
  target[1] = MathUtils.lerp(before.point[1], after.point[1], share);
}

/** Puts the aircraft onto its route, with its nose towards `yaw`. */
export function placeOnRoute(state: GroundGuideState, yaw: number): void {
  writePointAt(state.route, state.distance, state.point);
  state.yaw = wrapAngle(yaw);
  rememberOffsetFromRoute(state);
}

/** Lets the aircraft continue from its present position and direction, even if that is beside its route. */
export function rememberOffsetFromRoute(state: GroundGuideState): void {
  const { route, distance, lookAheadM, point: position, lookAheadOffset } = state;
  const movementYaw = movementYawOf(state);
  const lookAheadX = position[0] + lookAheadM * Math.cos(movementYaw);
  const lookAheadZ = position[1] - lookAheadM * Math.sin(movementYaw);
  writePointAt(route, distance + lookAheadM, pointOnRoute);
  lookAheadOffset[0] = lookAheadX - pointOnRoute[0];
  lookAheadOffset[1] = lookAheadZ - pointOnRoute[1];
}

/** Moves the aircraft towards the point ahead that leads it along the route. */
export function followRoute(state: GroundGuideState): void {
  const { route, distance, lookAheadM, point: position, lookAheadOffset, wasPushed } = state;
  writePointAt(route, distance + lookAheadM, pointOnRoute);
  const lookAheadX = pointOnRoute[0] + lookAheadOffset[0];
  const lookAheadZ = pointOnRoute[1] + lookAheadOffset[1];
  const movementYaw = Math.atan2(position[1] - lookAheadZ, lookAheadX - position[0]);
  position[0] = lookAheadX - lookAheadM * Math.cos(movementYaw);
  position[1] = lookAheadZ + lookAheadM * Math.sin(movementYaw);
  state.yaw = wrapAngle(wasPushed ? movementYaw + Math.PI : movementYaw);
}
