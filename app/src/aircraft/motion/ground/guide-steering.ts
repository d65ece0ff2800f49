import { MathUtils } from 'three';
import { wrapAngle } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';
import type { GroundGuideState } from './guide-state';
import { stationAfter } from './route-stations';

// The aircraft moves like a trailer: a tow point ahead of its centre moves along the route, and pulls it. So the
// aircraft never slides sideways, and never turns too tightly, however sharp the corners of its route are. A pushed
// aircraft is pulled at its tail.

const USUAL_LENGTH_M = 44;
// half of a usual wheelbase, so that neither the nose wheel nor the main gear strays far from the line
const AHEAD_PER_LENGTH = 0.2;

export const towPointDistanceOf = ({ object }: ObservedAircraft): number =>
  AHEAD_PER_LENGTH * (object?.userData.profile.length ?? USUAL_LENGTH_M);

/** Returns the yaw in which the aircraft moves. */
export const movementYawOf = ({ yaw, wasPushed }: Pick<GroundGuideState, 'yaw' | 'wasPushed'>): number =>
  wasPushed ? yaw + Math.PI : yaw;

// Both are reused in every frame.
const pointOnRoute: [number, number] = [0, 0];
const towPoint: [number, number] = [0, 0];

/** Writes the point that lies some metres from another one, in the direction `yaw`. */
function writePointAhead(
  [x, z]: readonly [number, number],
  yaw: number,
  metres: number,
  target: [number, number],
): void {
  target[0] = x + metres * Math.cos(yaw);
  target[1] = z - metres * Math.sin(yaw);
}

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
  rememberTowPointOffset(state);
}

/**
 * Lets the aircraft continue from its present position and direction, even if that is beside its route: stores how far
 * its tow point is from the route.
 */
export function rememberTowPointOffset(state: GroundGuideState): void {
  const { route, distance, towPointAheadM, point: position, towPointOffset } = state;
  writePointAt(route, distance + towPointAheadM, pointOnRoute);
  writePointAhead(position, movementYawOf(state), towPointAheadM, towPoint);
  towPointOffset[0] = towPoint[0] - pointOnRoute[0];
  towPointOffset[1] = towPoint[1] - pointOnRoute[1];
}

/** Moves the tow point along the route, and pulls the aircraft behind it. */
export function followRoute(state: GroundGuideState): void {
  const { route, distance, towPointAheadM, point: position, towPointOffset, wasPushed } = state;
  writePointAt(route, distance + towPointAheadM, pointOnRoute);
  towPoint[0] = pointOnRoute[0] + towPointOffset[0];
  towPoint[1] = pointOnRoute[1] + towPointOffset[1];
  const movementYaw = Math.atan2(position[1] - towPoint[1], towPoint[0] - position[0]);
  writePointAhead(towPoint, movementYaw, -towPointAheadM, position);
  state.yaw = wrapAngle(wasPushed ? movementYaw + Math.PI : movementYaw);
}
