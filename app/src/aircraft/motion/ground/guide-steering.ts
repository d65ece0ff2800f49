import { MathUtils } from 'three';
import { wrapAngle } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';
import type { GroundGuideState } from './guide-state';
import { stationAfter } from './route-stations';

// A point ahead of its middle leads an aircraft along its route, as the bar leads a trailer: so it never slides sideways,
// and turns in no less than that, however sharp a corner its reports leave. Whoever is pushed is led by the tail.

const USUAL_LENGTH_M = 44;
const REACH_PER_LENGTH = 0.2; // half of a usual wheelbase: so neither the nose wheel nor the main gear strays far

export const reachOf = ({ object }: ObservedAircraft): number =>
  REACH_PER_LENGTH * (object?.userData.profile.length ?? USUAL_LENGTH_M);

/** Where it moves to. */
export const courseOf = ({ yaw, wasPushed }: Pick<GroundGuideState, 'yaw' | 'wasPushed'>): number =>
  wasPushed ? yaw + Math.PI : yaw;

function writePlace({ stations }: GuideRoute, distance: number, into: [number, number]): void {
  const index = stationAfter(stations, distance);
  const [before, after] = [stations[Math.max(0, index - 1)], stations[index]];
  // Past its end the way leads straight on.
  const part = Math.max(0, (distance - before.distance) / (after.distance - before.distance || 1));
  into[0] = MathUtils.lerp(before.point[0], after.point[0], part);
  into[1] = MathUtils.lerp(before.point[1], after.point[1], part);
}

/** Puts it onto its route, with its nose to `yaw`. */
export function placeAnew(state: GroundGuideState, yaw: number): void {
  writePlace(state.route, state.distance, state.point);
  state.yaw = wrapAngle(yaw);
  takeUp(state);
}

/** It goes on from where and how it stands, also beside its route. */
export function takeUp(state: GroundGuideState): void {
  const { route, distance, reach, point, offset } = state;
  const course = courseOf(state);
  writePlace(route, distance + reach, offset);
  offset[0] = point[0] + reach * Math.cos(course) - offset[0];
  offset[1] = point[1] - reach * Math.sin(course) - offset[1];
}

/** Moves it after the point that leads it. */
export function follow(state: GroundGuideState): void {
  const { route, distance, reach, point, offset, wasPushed } = state;
  const [x, z] = point;
  writePlace(route, distance + reach, point);
  point[0] += offset[0];
  point[1] += offset[1];
  const course = Math.atan2(z - point[1], point[0] - x);
  point[0] -= reach * Math.cos(course);
  point[1] += reach * Math.sin(course);
  state.yaw = wrapAngle(wasPushed ? course + Math.PI : course);
}
