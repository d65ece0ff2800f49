import type { AircraftPose } from '../aircraft-pose';
import type { ObservedAircraft } from '../track/observed-aircraft';
import type { GroundGuideState } from './guide-state';
import type { OtherAircraft } from './planner';

/**
 * An aircraft is in front if it is not further aside than `maxAsideM` and points in a similar direction. `minAlignment`
 * is the cosine of the angle between the two. `gapM` is kept free between them.
 */
const QUEUE = { maxAsideM: 15, minAlignment: 0.7, gapM: 10, usualLengthM: 45, maxReportAgeS: 30 };

/** Returns the free distance to the next taxiing aircraft in front, in metres. */
export function roomAhead(
  aircraft: ObservedAircraft,
  { point, yaw }: GroundGuideState,
  others: OtherAircraft,
  time: number,
) {
  let roomM = Infinity;
  for (const other of others as readonly ObservedAircraft[]) {
    const lastDrawn = other.renderState;
    if (other === aircraft || !lastDrawn?.groundGuided || isDrawnPositionUnreliable(other, lastDrawn, time)) continue;
    const dx = lastDrawn.position[0] - point[0];
    const dz = lastDrawn.position[2] - point[1];
    const aheadM = dx * Math.cos(yaw) - dz * Math.sin(yaw);
    const asideM = Math.abs(dx * Math.sin(yaw) + dz * Math.cos(yaw));
    const isInFront = aheadM > 0 && asideM < QUEUE.maxAsideM;
    const hasSameDirection = lastDrawn.yaw !== null && Math.cos(lastDrawn.yaw - yaw) > QUEUE.minAlignment;
    if (!isInFront || !hasSameDirection) continue;
    roomM = Math.min(roomM, aheadM - (lengthOf(aircraft) + lengthOf(other)) / 2 - QUEUE.gapM);
  }
  return roomM;
}

/**
 * Whether an aircraft may really be far from where it is drawn: because it has no recent reports, or because it is kept
 * there while no route to its reports is found.
 */
const isDrawnPositionUnreliable = ({ observed_at }: ObservedAircraft, lastDrawn: AircraftPose, time: number): boolean =>
  time - observed_at > QUEUE.maxReportAgeS || lastDrawn.groundGuidanceWaiting === true;

const lengthOf = ({ object }: ObservedAircraft): number => object?.userData.profile.length ?? QUEUE.usualLengthM;
