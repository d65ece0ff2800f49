import { MathUtils } from 'three';
import { wrapAngle } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';
import type { GroundGuideState } from './guide-state';
import { stationIndexAfter } from './route-stations';

// The aircraft moves like a trailer: a steering point ahead of its centre moves along the route, and pulls the aircraft
// behind it. So the aircraft never slides sideways, and never turns too tightly, however sharp the corners of its route
// are. During a pushback, the steering point lies towards the tail.

const USUAL_LENGTH_M = 44;
// Distance from the aircraft's centre to its steering point, as a share of the aircraft's length. It is half of a usual
// wheelbase, so that neither the nose wheel nor the main gear strays far from the line.
const STEERING_POINT_SHARE = 0.2;

export const metresFromCentreToSteeringPoint = ({ object }: ObservedAircraft): number =>
  STEERING_POINT_SHARE * (object?.userData.profile.length ?? USUAL_LENGTH_M);

/** Returns the yaw in which the aircraft moves. */
export const movementYawOf = ({ yaw, isPushedBack }: Pick<GroundGuideState, 'yaw' | 'isPushedBack'>): number =>
  isPushedBack ? yaw + Math.PI : yaw;

// Both are reused in every frame.
const pointOnRoute: [number, number] = [0, 0];
const steeringPoint: [number, number] = [0, 0];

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
  const index = stationIndexAfter(stations, distance);
  const [before, after] = [stations[Math.max(0, index - 1)], stations[index]];
  // Past its end, the route continues straight on.
  const share = Math.max(0, (distance - before.distance) / (after.distance - before.distance || 1));
  target[0] = MathUtils.lerp(before.point[0], after.point[0], share);
  target[1] = MathUtils.lerp(before.point[1], after.point[1], share);
}

/** Puts the aircraft onto its route at once. */
export function placeOnRoute(state: GroundGuideState, noseYaw: number): void {
  writePointAt(state.route, state.distance, state.point);
  state.yaw = wrapAngle(noseYaw);
  rememberSteeringPointOffset(state);
}

/**
 * Stores how far the steering point, which lies ahead of the aircraft's centre, is from the route. So the aircraft can
 * continue from its present position and direction, even beside the route.
 */
export function rememberSteeringPointOffset(state: GroundGuideState): void {
  const { route, distance, steeringPointAheadM, point: position, steeringPointOffset } = state;
  writePointAt(route, distance + steeringPointAheadM, pointOnRoute);
  writePointAhead(position, movementYawOf(state), steeringPointAheadM, steeringPoint);
  steeringPointOffset[0] = steeringPoint[0] - pointOnRoute[0];
  steeringPointOffset[1] = steeringPoint[1] - pointOnRoute[1];
}

/** Moves the steering point along the route, and lets the aircraft trail behind it. */
export function followSteeringPoint(state: GroundGuideState): void {
  const { route, distance, steeringPointAheadM, point: position, steeringPointOffset, isPushedBack } = state;
  writePointAt(route, distance + steeringPointAheadM, pointOnRoute);
  steeringPoint[0] = pointOnRoute[0] + steeringPointOffset[0];
  steeringPoint[1] = pointOnRoute[1] + steeringPointOffset[1];
  const movementYaw = Math.atan2(position[1] - steeringPoint[1], steeringPoint[0] - position[0]);
  writePointAhead(steeringPoint, movementYaw, -steeringPointAheadM, position);
  state.yaw = wrapAngle(isPushedBack ? movementYaw + Math.PI : movementYaw);
}
