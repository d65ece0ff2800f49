import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { AT_STOP_RADIUS_M, distanceBetweenM, type FlatPoint } from './planned-way';

/**
 * How the traveller has moved lately, as the positions of their phone show it: on foot, or so fast that they must have
 * been in a vehicle.
 */

/** A position of the traveller at a certain time. */
export type Position = {
  at: number;
  point: FlatPoint;
  accuracyM: number;
  /** Undefined if the phone reports no speed. */
  speedMps?: number;
  /**
   * Estimated time at which the traveller arrived at `point`. Only set if they may have got off a vehicle there while
   * the phone sent no positions. If undefined, they arrived at the time `at`.
   */
  estimatedArrivalAt?: number;
};

export type Movement = {
  latest: Position;
  /** The positions of the last minute before `latest`, and the one before them. Sorted by time, the oldest first. */
  earlier: readonly Position[];
};

/**
 * Maximum speed of a bicycle. Faster movement counts as a ride in a vehicle. A much lower limit would count bicycles as
 * vehicles, and a much higher one would miss slow buses.
 */
const MAX_BICYCLE_MPS = 5.3;
/** Speed of a bus that leaves a stop in dense traffic. At bus stops, faster movement counts as a ride. */
const DEPARTING_BUS_MPS = 4;
const MAX_WALK_MPS = 2.5;
/**
 * Vehicles are assumed to be at least this fast. Nine in ten buses in recorded journeys were, even on the last 100 m of
 * their ride.
 */
const SLOWEST_VEHICLE_MPS = 1;
/**
 * The traveller is compared with an imaginary vehicle that drives at `SLOWEST_VEHICLE_MPS` without stopping. Once they
 * are this far behind it, they count as not on board. 35 m allow for a halt of 35 s, and most buses wait at a stop for
 * less than that.
 */
const MAX_LAG_M = 35;
/**
 * Positions must show for this long that the traveller has boarded a vehicle, or has left the route of their ride,
 * before the guidance reacts. If the positions stop, for example in a tunnel, a shorter time is enough, because the
 * guidance can't wait for more evidence.
 */
export const MIN_EVIDENCE_MS = { usual: 16_000, whenPositionsStop: 5000 };
/**
 * If no position arrives for longer than this, the traveller may have taken a ride in the meantime, for example through
 * a tunnel.
 */
export const MIN_GAP_MS = 60_000;
/**
 * Positions are kept for this long. The last one before this period is kept, too: after a gap, only that one shows
 * where the traveller was before.
 */
const KEPT_PERIOD_MS = MIN_GAP_MS;
const MAX_GPS_ERROR_M = 150; // some GPS positions are this far off, although they claim to be accurate

export function createPosition({ coords, timestamp: at }: PositionFix, origin: GeoPoint): Position {
  const { speed } = coords;
  const isSpeedKnown = typeof speed === 'number' && speed >= 0;
  return {
    at,
    point: flatOffset(coords, origin),
    accuracyM: coords.accuracy,
    speedMps: isSpeedKnown ? speed : undefined,
  };
}

/** Adds the newest position, and removes those that are no longer needed. */
export function addPosition(movement: Movement | undefined, latest: Position): Movement {
  if (!movement) return { latest, earlier: [] };
  const earlier = [...movement.earlier, movement.latest];
  const lastBeforePeriodIndex = earlier.findLastIndex(({ at }) => latest.at - at > KEPT_PERIOD_MS);
  const firstKeptIndex = Math.max(0, lastBeforePeriodIndex);
  return { latest, earlier: earlier.slice(firstKeptIndex) };
}

const distanceAtSpeedM = (mps: number, ms: number): number => (mps * ms) / 1000;

export const maxWalkM = (ms: number): number => distanceAtSpeedM(MAX_WALK_MPS, ms);

/** Whether the traveller moved faster than `maxMps` between two positions, even if these are wrong by `errorM`. */
function wasFasterThan(maxMps: number, from: Position, to: Position, errorM: number): boolean {
  const maxDistanceM = distanceAtSpeedM(maxMps, to.at - from.at);
  return distanceBetweenM(from.point, to.point) > maxDistanceM + errorM;
}

/**
 * Whether the phone sent no positions between `previous` and `next` for so long that the traveller may have taken a
 * ride.
 */
const isGapBetween = (previous: Position, next: Position): boolean => next.at - previous.at > MIN_GAP_MS;

const wasTooFastToWalk = (from: Position, to: Position): boolean =>
  wasFasterThan(MAX_WALK_MPS, from, to, from.accuracyM + to.accuracyM);

/**
 * Returns how far the position has jumped because of a GPS error: the part of the distance that the traveller can't
 * have covered in the time between the two positions. 0 if it is within the accuracy that the phone reports.
 */
function estimateGpsJumpM(previous: Position, next: Position): number {
  // If no speed is reported, a ride in a fast vehicle looks like a jump, too. So the result is at most
  // `MAX_GPS_ERROR_M`.
  const maxMpsWithoutJump = Math.max(MAX_BICYCLE_MPS, next.speedMps ?? 0);
  const maxDistanceM = distanceAtSpeedM(maxMpsWithoutJump, next.at - previous.at);
  const impossibleM = distanceBetweenM(previous.point, next.point) - maxDistanceM;
  const isWithinAccuracy = impossibleM <= next.accuracyM;
  return isWithinAccuracy ? 0 : Math.min(impossibleM, MAX_GPS_ERROR_M);
}

/**
 * Whether the traveller has moved so fast since the position `from` that they must have been in a vehicle. A lower
 * speed is enough if they started at the stop where they await a bus.
 */
function hasUsedVehicle(from: Position, latest: Position, maxGpsJumpM: number, awaitedBusStop?: FlatPoint): boolean {
  const wasAtBusStop = awaitedBusStop !== undefined && distanceBetweenM(awaitedBusStop, from.point) < AT_STOP_RADIUS_M;
  const minVehicleMps = wasAtBusStop ? DEPARTING_BUS_MPS : MAX_BICYCLE_MPS;
  const errorM = maxGpsJumpM + Math.max(from.accuracyM, latest.accuracyM);
  return wasFasterThan(minVehicleMps, from, latest, errorM);
}

/**
 * Returns the latest position that is at least `minFastMovementMs` old, and since which the traveller has moved too
 * fast for a bicycle. Undefined if there is none. `positions` must have no gaps.
 */
function findLastPositionBeforeFastMovement(
  positions: readonly Position[],
  latest: Position,
  minFastMovementMs: number,
  awaitedBusStop?: FlatPoint,
): Position | undefined {
  let next = latest;
  let maxGpsJumpM = 0;
  for (const from of positions.toReversed()) {
    maxGpsJumpM = Math.max(maxGpsJumpM, estimateGpsJumpM(from, next));
    const isLongEnough = latest.at - from.at >= minFastMovementMs;
    if (isLongEnough && hasUsedVehicle(from, latest, maxGpsJumpM, awaitedBusStop)) return from;
    next = from;
  }
  return undefined;
}

/**
 * Splits the earlier positions at the last gap, which is a time in which the phone sent no positions. `lastBeforeGap`
 * is undefined if there was no gap.
 */
function splitAtLastGap({ latest, earlier }: Movement) {
  const lastBeforeGapIndex = earlier.findLastIndex((from, index) => isGapBetween(from, earlier[index + 1] ?? latest));
  return { lastBeforeGap: earlier[lastBeforeGapIndex], positionsSinceGap: earlier.slice(lastBeforeGapIndex + 1) };
}

/**
 * Returns the traveller's last position before they boarded a vehicle. Undefined if they may have walked or cycled all
 * the time, or if they have moved faster for less than `minFastMovementMs`.
 */
export function findLastPositionBeforeVehicle(
  movement: Movement,
  minFastMovementMs: number,
  awaitedBusStop?: FlatPoint,
): Position | undefined {
  const { latest } = movement;
  const { lastBeforeGap, positionsSinceGap } = splitAtLastGap(movement);
  const lastBeforeRide = findLastPositionBeforeFastMovement(
    positionsSinceGap,
    latest,
    minFastMovementMs,
    awaitedBusStop,
  );
  if (lastBeforeRide) return lastBeforeRide;

  if (!lastBeforeGap) return undefined;
  const firstAfterGap = positionsSinceGap[0] ?? latest;
  // A ride during the gap may include waiting times, so any speed above walking counts.
  const hasUsedVehicleInGap = wasTooFastToWalk(lastBeforeGap, firstAfterGap);
  return hasUsedVehicleInGap ? lastBeforeGap : undefined;
}

/**
 * Returns the latest positions from which the traveller can have walked to the current one. Empty if the traveller is
 * now moving too fast for a walk.
 */
function findPositionsInWalkingDistance({ latest, earlier }: Movement): readonly Position[] {
  const isTooFastNow = latest.speedMps !== undefined && latest.speedMps > MAX_WALK_MPS;
  if (isTooFastNow) return [];
  const lastTooFarIndex = earlier.findLastIndex((from) => wasFasterThan(MAX_WALK_MPS, from, latest, latest.accuracyM));
  return earlier.slice(lastTooFarIndex + 1);
}

/**
 * Returns how far the traveller is behind an imaginary vehicle that has driven at `SLOWEST_VEHICLE_MPS` since the
 * position `from`. `progressM` is how far they have come themselves since then. It is negative if they went back.
 */
function distanceBehindSlowestVehicleM(from: Position, latest: Position, progressM: number): number {
  const startedAt = from.estimatedArrivalAt ?? from.at;
  const vehicleProgressM = distanceAtSpeedM(SLOWEST_VEHICLE_MPS, latest.at - startedAt);
  // GPS errors can make it look as if the traveller had gone far back. So backward movement is limited to the distance
  // that the imaginary vehicle has covered in the same time.
  const limitedProgressM = Math.max(progressM, -vehicleProgressM);
  return vehicleProgressM - limitedProgressM;
}

/**
 * Whether the traveller moves so slowly that they can't be in a vehicle, not even in a slow one. `progressSinceM`
 * returns how many metres they have come forward on the vehicle's route since an earlier position, or a negative number
 * if they went back.
 */
export function isTooSlowForVehicle(movement: Movement, progressSinceM: (from: Position) => number): boolean {
  const { latest } = movement;
  const maxLagM = MAX_LAG_M + latest.accuracyM;
  return findPositionsInWalkingDistance(movement).some(
    (from) => distanceBehindSlowestVehicleM(from, latest, progressSinceM(from)) > maxLagM,
  );
}
