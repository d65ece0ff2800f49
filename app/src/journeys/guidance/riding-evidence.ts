import { type GeoPoint, isTimeInFuture } from '../../core/geo-frame';
import { isFiniteNumber } from '../../core/readers';
import { flatOffset, haversineMeters, isWgs84Coordinate, nearestToOriginOnSegment } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { pageNow } from '../../runtime/requests/page-clock';
import { isFixRecentAndAccurate } from '../transit/proximity';
import type { LegGeometry, TransitLeg } from '../transit/responses';
import type { GuidanceState, LocationEvidenceStatus } from './state';

const MAX_ACCURACY_M = 40; // A less accurate fix could be from a street beside the railway.
const MAX_TRACK_DISTANCE_M = 25;
const TRAIN_MPS = { min: 2.5, max: 45 };
const MAX_GAP_S = 15;
const MAX_AGE_MS = 45_000;
const MIN_EVIDENCE = { entries: 4, ms: 20_000, metres: 120 };
const LENGTH_TOLERANCE_M = 2;

const SELECTION_KEYS = ['airport', 'mode', 'origin', 'destination'] as const;
export type TripSelection = Record<(typeof SELECTION_KEYS)[number], string>;

/**
 * The railway track of one ride, accurate enough to compare fixes with it. `selection` identifies the trip that it was
 * loaded for.
 */
export type VerifiedTrack = {
  verified: boolean;
  axisOrder: string;
  coordinates: readonly GeoPoint[];
  boardingDistanceMeters: number;
  selection: TripSelection;
};

/** `distance` is metres from the track, `progress` metres along it. */
export type TrackProjection = { distance: number; progress: number };

export function projectOntoTrack(point: GeoPoint, coordinates: readonly GeoPoint[]): TrackProjection | null {
  const line = coordinates.map((coordinate) => flatOffset(coordinate, point));
  let best: TrackProjection | null = null;
  let lengthBefore = 0;
  for (let index = 1; index < line.length; index += 1) {
    const { distance, along, length } = nearestToOriginOnSegment(line[index - 1]!, line[index]!);
    if (length > 0 && (!best || distance < best.distance)) best = { distance, progress: lengthBefore + along };
    lengthBefore += length;
  }
  return best;
}

const trackLengthM = (coordinates: readonly GeoPoint[]): number =>
  coordinates.slice(1).reduce((sum, point, index) => sum + haversineMeters(coordinates[index]!, point), 0);

/** Whether each track has a valid geometry. Cached, because tracks are long and the result is needed for every fix. */
const validityByTrack = new WeakMap<VerifiedTrack, boolean>();
const tracksByLeg = new WeakMap<TransitLeg, VerifiedTrack>();

function hasValidGeometry({ coordinates, boardingDistanceMeters: boardingM }: VerifiedTrack): boolean {
  if (!Array.isArray(coordinates) || coordinates.length < 2 || !coordinates.every(isWgs84Coordinate)) return false;
  const lengthM = trackLengthM(coordinates);
  return lengthM > 1 && isFiniteNumber(boardingM) && boardingM >= 0 && boardingM < lengthM;
}

const wasLoadedForTrip = ({ selection }: VerifiedTrack, trip: TripSelection): boolean =>
  SELECTION_KEYS.every((key) => trip[key] && trip[key] === selection?.[key]);

function isVerifiedTrack(track: VerifiedTrack | null | undefined, trip: TripSelection): track is VerifiedTrack {
  if (track?.verified !== true || track.axisOrder !== 'latitude,longitude' || !wasLoadedForTrip(track, trip))
    return false;
  if (!validityByTrack.has(track)) validityByTrack.set(track, hasValidGeometry(track));
  return validityByTrack.get(track)!;
}

/**
 * Returns the track of a ride. Returns null for a walk, and if the track has expired or does not match the leg's
 * stations.
 */
export function verifiedLegTrack(
  leg: TransitLeg | null | undefined,
  trip: TripSelection,
  now = pageNow(),
): VerifiedTrack | null {
  const geometry = leg?.geometry;
  if (leg?.mode !== 'rail' || !geometry || !(geometry.valid_until * 1000 > now)) return null;
  const cached = tracksByLeg.get(leg);
  if (cached && wasLoadedForTrip(cached, trip)) return cached;
  const isTrackOfLeg = geometry.id === leg.pattern_id && areStopDistancesValid(geometry, leg);
  if (!isTrackOfLeg || geometry.crs !== 'WGS84' || !geometry.gps_eligible) return null;
  const track = createTrack(geometry, trip);
  if (!isVerifiedTrack(track, trip)) return null;
  tracksByLeg.set(leg, track);
  return track;
}

/** Whether the track has a valid distance for each station of a leg, in the same order. */
function areStopDistancesValid(
  { stop_distances: stopDistances, length_m: length }: LegGeometry,
  leg: TransitLeg,
): boolean {
  const { stations = [], boarding_station, alighting_station } = leg;
  if (stations[0] !== boarding_station || stations.at(-1) !== alighting_station) return false;
  if (!Array.isArray(stopDistances) || stopDistances.length !== stations.length) return false;
  return stopDistances.every((stop, index) => {
    const minDistance = stopDistances[index - 1]?.distance_m ?? 0;
    const maxDistance = length + LENGTH_TOLERANCE_M;
    const distance = stop?.distance_m;
    const isValidDistance = isFiniteNumber(distance) && distance >= minDistance && distance <= maxDistance;
    return isValidDistance && stop.station === stations[index];
  });
}

const createTrack = (geometry: LegGeometry, { airport, mode, origin, destination }: TripSelection): VerifiedTrack => ({
  verified: geometry.verified === true,
  axisOrder: geometry.axis_order,
  coordinates: geometry.coordinates,
  boardingDistanceMeters: geometry.boarding_distance_m,
  selection: { airport, mode, origin, destination },
});

/**
 * Discards the movements collected so far, because the latest fix cannot be compared with the previous one. The next
 * movement begins at `lastPosition`.
 */
function restartBoardingDetection(
  state: GuidanceState<TripSelection>,
  locationStatus: LocationEvidenceStatus,
  lastPosition: GuidanceState['lastPosition'],
): void {
  Object.assign(state, { locationStatus, lastPosition, evidence: [], candidate: false });
}

/** Updates the state with a new fix. Returns true if a waiting traveller has probably boarded. */
export function observeRidingEvidence(
  state: GuidanceState<TripSelection>,
  fix: PositionFix,
  track: VerifiedTrack | null | undefined,
  now = pageNow(),
): boolean {
  if (!state.automatic || (state.phase !== 'waiting' && state.phase !== 'riding')) return false;
  if (!isFixRecentAndAccurate(fix, now) || fix.coords.accuracy > MAX_ACCURACY_M) {
    restartBoardingDetection(state, 'weak', null);
    return false;
  }
  if (!isVerifiedTrack(track, state.context)) {
    state.locationStatus = 'route-unavailable';
    return false;
  }

  const { coords, timestamp } = fix;
  const projection = projectOntoTrack(coords, track.coordinates);
  if (!projection || projection.distance > Math.max(MAX_TRACK_DISTANCE_M, coords.accuracy)) {
    restartBoardingDetection(state, 'off-route', null);
    return false;
  }
  state.locationStatus = 'available';
  return addPositionAndDetectBoarding(state, { ...projection, stamp: timestamp }, now);
}

/**
 * Adds a position on the track, and the movement since the previous one. Returns true if a waiting traveller has
 * probably boarded.
 */
function addPositionAndDetectBoarding(
  state: GuidanceState<TripSelection>,
  position: NonNullable<GuidanceState['lastPosition']>,
  now: number,
): boolean {
  const { progress: metresAlongTrack, stamp: fixAt } = position;
  const previous = state.lastPosition && !isTimeInFuture(state.lastPosition.stamp, now) ? state.lastPosition : null;
  if (previous && fixAt <= previous.stamp) return false;
  state.lastPosition = position;
  if (!previous) return false;

  const gapS = (fixAt - previous.stamp) / 1000;
  const speed = (metresAlongTrack - previous.progress) / gapS;
  const isComparable = gapS <= MAX_GAP_S;
  const isTooFast = Math.abs(speed) > TRAIN_MPS.max;
  const isTooSlow = Math.abs(speed) < TRAIN_MPS.min;
  if (isComparable && !isTooFast && !isTooSlow)
    return addMovementAndDetectBoarding(state, { stamp: fixAt, progress: metresAlongTrack, sign: Math.sign(speed) });

  const isFixWrong = isComparable && isTooFast;
  if (isFixWrong) restartBoardingDetection(state, 'weak', previous);
  else restartBoardingDetection(state, 'available', position);
  return false;
}

/**
 * Adds a movement along the track. If enough recent ones have the same direction, sets the traveller's direction.
 * Returns true if a waiting traveller has probably boarded.
 */
function addMovementAndDetectBoarding(
  state: GuidanceState<TripSelection>,
  movement: GuidanceState['evidence'][number],
): boolean {
  const { stamp: movedAt, progress, sign } = movement;
  const isForward = sign > 0;
  const earlierMovements = state.evidence.filter((one) => one.sign === sign && movedAt - one.stamp <= MAX_AGE_MS);
  const movements = [...earlierMovements, movement];
  const first = movements[0]!;
  const hasEnoughEvidence =
    movements.length >= MIN_EVIDENCE.entries &&
    movedAt - first.stamp >= MIN_EVIDENCE.ms &&
    Math.abs(progress - first.progress) >= MIN_EVIDENCE.metres;
  if (hasEnoughEvidence) {
    state.direction = isForward ? 'forward' : 'reverse';
    state.directionAt = movedAt;
  }
  const hasProbablyBoarded = state.phase === 'waiting' && hasEnoughEvidence && isForward;
  state.evidence = movements;
  state.candidate = hasProbablyBoarded;
  return hasProbablyBoarded;
}
