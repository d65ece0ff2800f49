import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GroundGuideState } from './guide-state';
import type { OtherAircraft } from './planner';

/** An aircraft taxis in front if it is within `asideM` of the route ahead and points in a similar direction. */
const QUEUE = { asideM: 15, cosine: 0.7, gapM: 10, usualLengthM: 45, silentS: 30 };

/**
 * Returns the free distance to the next aircraft in front, in metres. Ignores aircraft without recent reports, because
 * they are drawn behind their true positions.
 */
export function roomAhead(
  aircraft: ObservedAircraft,
  { point, yaw }: GroundGuideState,
  others: OtherAircraft,
  time: number,
) {
  let roomM = Infinity;
  for (const other of others as readonly ObservedAircraft[]) {
    const drawn = other.renderState;
    if (other === aircraft || !drawn?.groundGuided || time - other.observed_at > QUEUE.silentS) continue;
    // The other aircraft stands there only because no route was found for it. It may really be elsewhere.
    if (drawn.groundGuidanceWaiting) continue;
    const dx = drawn.position[0] - point[0];
    const dz = drawn.position[2] - point[1];
    const aheadM = dx * Math.cos(yaw) - dz * Math.sin(yaw);
    const isInFront = aheadM > 0 && Math.abs(dx * Math.sin(yaw) + dz * Math.cos(yaw)) < QUEUE.asideM;
    if (!isInFront || !(Math.cos((drawn.yaw ?? Number.NaN) - yaw) > QUEUE.cosine)) continue;
    roomM = Math.min(roomM, aheadM - (lengthOf(aircraft) + lengthOf(other)) / 2 - QUEUE.gapM);
  }
  return roomM;
}

const lengthOf = ({ object }: ObservedAircraft): number => object?.userData.profile.length ?? QUEUE.usualLengthM;
