import type { GeoPoint } from '../../core/geo-frame';
import { flatOffset } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { distanceBetweenM, type FlatPoint, STOP_RADIUS_M } from './planned-way';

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
   * The traveller is assumed to have arrived here at this time. It is earlier than `at` if they may have got off a
   * vehicle here while the phone sent no positions.
   */
  arrivedAt: number;
};

export type Movement = {
  latest: Position;
  /** The positions of the last minute before `latest`, and one older position. The newest is the last one. */
  earlier: readonly Position[];
};

/**
 * Maximum speed of a bicycle. Faster movement counts as a ride in a vehicle. A much lower limit would count bicycles as
 * vehicles, and a much higher one would miss slow buses.
 */
const MAX_BICYCLE_MPS = 5.3;
const DEPARTING_BUS_MPS = 4; // speed of a bus that leaves the boarding stop in dense traffic
const MAX_WALK_MPS = 2.5;
/** Lowest average speed of a vehicle near the exit stop. Nine in ten recorded buses are faster. */
const SLOWEST_VEHICLE_MPS = 1;
/**
 * The traveller is not in a vehicle if even the slowest vehicle would be this far ahead of them. A bus that waits at a
 * stop does not fall so far behind.
 */
const MIN_LAG_M = 35;
/**
 * The guidance changes only after positions have shown the same movement for this long. A shorter time is enough to
 * detect the start of a ride when no more positions arrive.
 */
export const MIN_EVIDENCE_MS = { usual: 16_000, afterLastFix: 5000 };
/**
 * If no position arrives for longer than this, the traveller may have taken a ride in the meantime, for example through
 * a tunnel.
 */
export const MIN_GAP_MS = 60_000;
const MAX_GPS_ERROR_M = 150; // some GPS positions are this far off, although they claim to be accurate

export function createPosition({ coords, timestamp: at }: PositionFix, mapOrigin: GeoPoint): Position {
  const { speed } = coords;
  const isSpeedKnown = typeof speed === 'number' && speed >= 0;
  return {
    at,
    point: flatOffset(coords, mapOrigin),
    accuracyM: coords.accuracy,
    speedMps: isSpeedKnown ? speed : undefined,
    arrivedAt: at,
  };
}

/** Adds the newest position, and removes those that are no longer needed. */
export function addPosition(movement: Movement | undefined, latest: Position): Movement {
  if (!movement) return { latest, earlier: [] };
  const earlier = [...movement.earlier, movement.latest];
  const newestOldIndex = earlier.findLastIndex(({ at }) => latest.at - at > MIN_GAP_MS);
  return { latest, earlier: earlier.slice(Math.max(0, newestOldIndex)) };
}

const distanceAtSpeedM = (mps: number, ms: number): number => (mps * ms) / 1000;

export const maxWalkM = (ms: number): number => distanceAtSpeedM(MAX_WALK_MPS, ms);

/** Whether the traveller moved faster than `maxMps` between two positions, even if these are wrong by `errorM`. */
function wasFasterThan(maxMps: number, from: Position, to: Position, errorM: number): boolean {
  const maxDistanceM = distanceAtSpeedM(maxMps, to.at - from.at);
  return distanceBetweenM(from.point, to.point) > maxDistanceM + errorM;
}

/** Whether the phone sent no positions between these two for so long that the traveller may have taken a ride. */
const isGapBetween = (previous: Position, next: Position): boolean => next.at - previous.at > MIN_GAP_MS;

const wasTooFastToWalk = (from: Position, to: Position): boolean =>
  wasFasterThan(MAX_WALK_MPS, from, to, from.accuracyM + to.accuracyM);

/** Returns how many metres farther the phone's position has jumped than the traveller can have moved. */
function gpsErrorM(previous: Position, next: Position): number {
  const maxMps = Math.max(MAX_BICYCLE_MPS, next.speedMps ?? 0);
  const maxDistanceM = distanceAtSpeedM(maxMps, next.at - previous.at);
  const excessM = distanceBetweenM(previous.point, next.point) - maxDistanceM;
  return excessM > next.accuracyM ? Math.min(excessM, MAX_GPS_ERROR_M) : 0;
}

/**
 * Whether the traveller has moved faster than a bicycle since the position `from`. At the stop where they await a bus, a
 * lower speed is enough.
 */
function hasUsedVehicle(from: Position, latest: Position, maxGpsErrorM: number, awaitedBusStop?: FlatPoint): boolean {
  const wasAtBusStop = awaitedBusStop !== undefined && distanceBetweenM(awaitedBusStop, from.point) < STOP_RADIUS_M;
  const maxMpsWithoutVehicle = wasAtBusStop ? DEPARTING_BUS_MPS : MAX_BICYCLE_MPS;
  const errorM = maxGpsErrorM + Math.max(from.accuracyM, latest.accuracyM);
  return wasFasterThan(maxMpsWithoutVehicle, from, latest, errorM);
}

/**
 * Returns the traveller's last position before they boarded a vehicle. Undefined if they may have walked or cycled all
 * the time, or if they have moved faster for less than `minEvidenceMs`.
 */
export function findLastPositionBeforeVehicle(
  { latest, earlier }: Movement,
  minEvidenceMs: number,
  awaitedBusStop?: FlatPoint,
): Position | undefined {
  let next = latest;
  let maxGpsErrorM = 0;
  for (const from of earlier.toReversed()) {
    if (isGapBetween(from, next)) return wasTooFastToWalk(from, next) ? from : undefined;
    maxGpsErrorM = Math.max(maxGpsErrorM, gpsErrorM(from, next));
    const isLongEnough = latest.at - from.at >= minEvidenceMs;
    if (isLongEnough && hasUsedVehicle(from, latest, maxGpsErrorM, awaitedBusStop)) return from;
    next = from;
  }
  return undefined;
}

/** Returns the earlier positions since which the traveller has moved no faster than a pedestrian. */
export function findPositionsOnFoot({ latest, earlier }: Movement): readonly Position[] {
  const isTooFastNow = latest.speedMps !== undefined && latest.speedMps > MAX_WALK_MPS;
  if (isTooFastNow) return [];
  const lastInVehicleIndex = earlier.findLastIndex((from) =>
    wasFasterThan(MAX_WALK_MPS, from, latest, latest.accuracyM),
  );
  return earlier.slice(lastInVehicleIndex + 1);
}

/**
 * Whether even a very slow vehicle would be well ahead of the traveller, if both had left the position `from` together.
 * The traveller has come `progressM` closer to where the vehicle goes. It is negative if they went back.
 */
export function isBehindSlowestVehicle(from: Position, latest: Position, progressM: number): boolean {
  const vehicleProgressM = distanceAtSpeedM(SLOWEST_VEHICLE_MPS, latest.at - from.arrivedAt);
  const maxWayBackM = vehicleProgressM; // a GPS error can look like a long way back, which must not count in full
  const countedProgressM = Math.max(progressM, -maxWayBackM);
  const lagM = vehicleProgressM - countedProgressM;
  return lagM > MIN_LAG_M + latest.accuracyM;
}
