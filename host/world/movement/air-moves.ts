import { clamp } from '../../../app/src/core/clamp';
import type { Place } from '../places';
import { distanceBetween, offsetPoint, type RegionPoint, toRadians } from '../region';
import type { Performance } from '../timetable/fleet';
import { approachWaypoints, departureWaypoints, findBorderPoint } from './air-routes';
import type { RunwayEnd } from './airfield';
import { courseAlong, createTrackWriter, joinTracks, resampleLine, roundCorners, type Track } from './track';

type TakeOff = {
  runwayEnd: RunwayEnd;
  /** Where the track begins. */
  point: RegionPoint;
  /** Height of `point` above the runway, metres. Only set after a missed approach. Other tracks begin on the runway. */
  heightAboveRunway?: number;
  /** Speed at `point`, m/s. Only set after a missed approach. Otherwise the aircraft has its lift-off speed. */
  speed?: number;
};

type Landing = {
  runwayEnd: RunwayEnd;
  /** Where the track ends. */
  point: RegionPoint;
  /** Height of `point` above the runway, metres. Only set for a missed approach. Other tracks end on the runway. */
  heightAboveRunway?: number;
  /** How much faster than its approach speed an aircraft still is 5 km before touchdown, m/s. */
  excessSpeedMps?: number;
};

type AirTrackOptions = {
  from: Place;
  to: Place;
  /** Undefined if the flight comes from another country. */
  takeOff?: TakeOff | undefined;
  /** Undefined if the flight goes to another country. */
  landing?: Landing | undefined;
  performance: Performance;
  /** Maximum height above the sea, metres. Defaults to the usual height of a flight of this length. */
  maxHeight?: number;
};

/** Height above the sea and speed at a point of the track, in metres and m/s. */
type FlightState = { height: number; speed: number };

/** Slope of the last part of the approach: metres of height for each metre of distance. */
const GLIDE_SLOPE = Math.tan(toRadians(3));
/** Before it reaches the glide path, an aircraft flies at the same height for a while. */
const LEVEL_FLIGHT = { heightM: 915, lengthM: 9000 };
const DESCENT_SLOPE = 0.052; // from the cruise height down to the level flight
/** Short flights stay lower: they climb to `baseM` metres, and `perMetre` higher for each metre of their route. */
const SHORT_FLIGHT_HEIGHT = { baseM: 900, perMetre: 0.045 };
const SPEED_LIMIT = 128; // m/s, equal to 250 knots; applies below `SPEED_LIMIT_HEIGHT_M`
const SPEED_LIMIT_HEIGHT_M = 3050;
/** Up to `heightM` above the runway, an aircraft climbs steeply, and flies only `excessMps` faster than at lift-off. */
const STEEP_CLIMB = { heightM: 600, excessMps: 8 };
const CLIMB_ACCELERATION = 0.6; // m/s²
const TURN_RADIUS_M = 5000;
/** Sharper turns get the curve of a turn of this size, because their own would begin too far from the corner. */
const MAX_ROUNDED_TURN_DEG = 150;
const CURVE_SPACING_M = 400;
/** Turboprops need shorter distances for turns and approaches, and slow down closer to the runway. */
const TURBOPROP_FACTORS = { distance: 0.7, excessSpeed: 0.7 };
/** Distances between the points of a track: `nearM` close to the runways, and `farM` elsewhere. */
const SPACING = { nearM: 300, farM: 2400 };
/** Within these distances from its start or end, a track is close to a runway. */
const NEAR_RUNWAY_M = { afterTakeOff: 45_000, beforeLanding: 65_000 };
/** An aircraft that slows down late (see `Landing.excessSpeedMps`) does so between these distances to the touchdown. */
const LATE_DECELERATION_M = { from: 5000, to: 2000 };
const TOUCHDOWN_SPEED_REDUCTION_MPS = 2; // an aircraft touches down this much slower than its approach speed
const MISSED_APPROACH = { beforeRunwayM: 1300, maxHeightM: 1200 };
/** After a missed approach, an aircraft flies on towards a point this far away, slightly to the right of the runway. */
const AFTER_MISSED_APPROACH = { distanceM: 100_000, turnDeg: 10 };

/**
 * Returns the track of a flight that breaks off its first approach just before the runway, and lands at the second
 * attempt.
 */
export function createGoAroundTrack(options: AirTrackOptions): Track {
  const { runwayEnd, point: touchdown } = options.landing!;
  const goAroundPoint = offsetPoint(runwayEnd.start, runwayEnd.course + 180, MISSED_APPROACH.beforeRunwayM);
  const heightAboveRunway = distanceBetween(goAroundPoint, touchdown) * GLIDE_SLOPE;
  const goAround = { runwayEnd, point: goAroundPoint, heightAboveRunway };
  const trackUntilGoAround = createAirTrack({ ...options, landing: goAround });
  const trackAfterGoAround = createAirTrack({
    ...options,
    takeOff: { ...goAround, speed: options.performance.approachSpeed },
    maxHeight: MISSED_APPROACH.maxHeightM,
  });
  return joinTracks(trackUntilGoAround, trackAfterGoAround);
}

/**
 * Returns the track of a flight in the air, from lift-off to touchdown. For flights from or to other countries, the
 * track begins or ends at the border of Taiwan's airspace.
 */
export function createAirTrack(options: AirTrackOptions): Track {
  const { points, distancesM } = createRoute(options);
  const states = createFlightStates(options, distancesM);
  const writer = createTrackWriter();
  let time = 0;
  for (const [index, point] of points.entries()) {
    const { height, speed } = states[index];
    if (index > 0) {
      const meanSpeed = (speed + states[index - 1].speed) / 2;
      time += (distancesM[index] - distancesM[index - 1]) / meanSpeed;
    }
    writer.add(time, point, height, courseAlong(points, index));
  }
  return writer.finish();
}

/** Returns the points of a flight's route over the ground, and their distances from its start. */
function createRoute(options: AirTrackOptions): { points: RegionPoint[]; distancesM: number[] } {
  const { takeOff, landing, performance } = options;
  const distanceFactor = performance.turboprop ? TURBOPROP_FACTORS.distance : 1;
  const turnRadiusM = TURN_RADIUS_M * distanceFactor;
  const cornerLengthFor = (turn: number) => turnRadiusM * Math.tan(toRadians(Math.min(turn, MAX_ROUNDED_TURN_DEG)) / 2);
  const route = roundCorners(findWaypoints(options, distanceFactor), cornerLengthFor, CURVE_SPACING_M);
  return resampleLine(route, (distanceM, totalM) => {
    const isNearTakeOff = takeOff && distanceM < NEAR_RUNWAY_M.afterTakeOff;
    const isNearLanding = landing && totalM - distanceM < NEAR_RUNWAY_M.beforeLanding;
    return isNearTakeOff || isNearLanding ? SPACING.nearM : SPACING.farM;
  });
}

/** Returns the start of a flight, the points where it turns, and its end. */
function findWaypoints({ from, to, takeOff, landing }: AirTrackOptions, distanceFactor: number): RegionPoint[] {
  if (takeOff && landing) {
    const approach = approachWaypoints(landing.runwayEnd, pointBeforeApproach(takeOff), distanceFactor);
    const climbOut = departureWaypoints(takeOff.runwayEnd, approach[0], distanceFactor);
    return [takeOff.point, ...climbOut, ...approach, landing.point];
  }
  if (takeOff) {
    const borderPoint = findBorderPoint(runwayMiddle(takeOff.runwayEnd), to, 'outbound');
    return [takeOff.point, ...departureWaypoints(takeOff.runwayEnd, borderPoint, distanceFactor), borderPoint];
  }
  if (landing) {
    const borderPoint = findBorderPoint(runwayMiddle(landing.runwayEnd), from, 'inbound');
    return [borderPoint, ...approachWaypoints(landing.runwayEnd, borderPoint, distanceFactor), landing.point];
  }
  throw new Error('A flight must take off or land in Taiwan');
}

/**
 * Returns the point from which the approach is planned. After a missed approach, it lies far ahead. So the aircraft
 * first flies on, and then turns back to the right.
 */
function pointBeforeApproach({ runwayEnd, point, heightAboveRunway }: TakeOff): RegionPoint {
  const isAfterMissedApproach = heightAboveRunway !== undefined;
  if (!isAfterMissedApproach) return runwayMiddle(runwayEnd);
  return offsetPoint(point, runwayEnd.course + AFTER_MISSED_APPROACH.turnDeg, AFTER_MISSED_APPROACH.distanceM);
}

const runwayMiddle = ({ start, farEnd }: RunwayEnd): RegionPoint => [
  (start[0] + farEnd[0]) / 2,
  (start[1] + farEnd[1]) / 2,
];

/** Returns the height and speed of a flight at each of `distancesM` from the start of its track. */
function createFlightStates(
  { takeOff, landing, performance, maxHeight = Number.POSITIVE_INFINITY }: AirTrackOptions,
  distancesM: readonly number[],
): FlightState[] {
  const totalM = distancesM[distancesM.length - 1];
  const heightForDistance = SHORT_FLIGHT_HEIGHT.baseM + totalM * SHORT_FLIGHT_HEIGHT.perMetre;
  const topHeight = Math.min(performance.cruiseHeight, heightForDistance, maxHeight);
  const states = takeOff
    ? createClimb(takeOff, topHeight, distancesM, performance)
    : distancesM.map(() => ({ height: topHeight, speed: normalSpeedAt(topHeight, performance) }));
  if (!landing) return states;

  // a track that ends with a missed approach ends in the air, so the touchdown would be beyond the track
  const trackEndToTouchdownM = (landing.heightAboveRunway ?? 0) / GLIDE_SLOPE;
  const touchdownM = totalM + trackEndToTouchdownM;
  return states.map((state, index) => limitToApproach(state, touchdownM - distancesM[index], landing, performance));
}

/** Returns heights and speeds of an aircraft that climbs after its take-off, until it reaches `topHeight`. */
function createClimb(
  { runwayEnd, heightAboveRunway = 0, speed: startSpeed }: TakeOff,
  topHeight: number,
  distancesM: readonly number[],
  performance: Performance,
): FlightState[] {
  const { liftOffSpeed, climbRate, cruiseHeight } = performance;
  const steepClimbEndsAt = runwayEnd.elevation + STEEP_CLIMB.heightM;
  let height = Math.min(runwayEnd.elevation + heightAboveRunway, topHeight);
  let speed = startSpeed ?? liftOffSpeed;
  const states = [{ height, speed }];
  for (let index = 1; index < distancesM.length; index++) {
    const seconds = (distancesM[index] - distancesM[index - 1]) / speed;
    const isSteepClimb = height < steepClimbEndsAt;
    const targetSpeed = isSteepClimb ? liftOffSpeed + STEEP_CLIMB.excessMps : normalSpeedAt(height, performance);
    speed += clamp(targetSpeed - speed, 0, CLIMB_ACCELERATION * seconds);
    const climbRateAtHeight = climbRate * (1 - (0.5 * height) / cruiseHeight); // half as fast at the cruise height
    height = Math.min(height + climbRateAtHeight * seconds, topHeight);
    states.push({ height, speed });
  }
  return states;
}

/** Returns the speed at which an aircraft type flies at a height, m/s. Approaches and climbs can be slower. */
function normalSpeedAt(height: number, { cruiseSpeed, cruiseHeight }: Performance): number {
  const lowSpeed = Math.min(SPEED_LIMIT, cruiseSpeed);
  const shareOfClimb = (height - SPEED_LIMIT_HEIGHT_M) / Math.max(1, cruiseHeight - SPEED_LIMIT_HEIGHT_M);
  return lowSpeed + (cruiseSpeed - lowSpeed) * clamp(shareOfClimb, 0, 1);
}

/** Lowers a height and speed to what the approach allows. `remainingM` is the distance to the touchdown. */
function limitToApproach(
  state: FlightState,
  remainingM: number,
  { runwayEnd, excessSpeedMps = 0 }: Landing,
  performance: Performance,
): FlightState {
  const height = Math.min(state.height, runwayEnd.elevation + approachHeightAt(remainingM));
  const approachSpeed = Math.max(
    usualApproachSpeedAt(remainingM, performance),
    lateApproachSpeedAt(remainingM, performance, excessSpeedMps),
  );
  return { height, speed: Math.min(state.speed, normalSpeedAt(height, performance), approachSpeed) };
}

/**
 * Returns an aircraft's height above the runway during the approach, metres. `remainingM` is the distance to the
 * touchdown.
 */
function approachHeightAt(remainingM: number): number {
  const glideLengthM = LEVEL_FLIGHT.heightM / GLIDE_SLOPE;
  if (remainingM < glideLengthM) return remainingM * GLIDE_SLOPE;
  const beforeLevelFlightM = Math.max(0, remainingM - glideLengthM - LEVEL_FLIGHT.lengthM);
  return LEVEL_FLIGHT.heightM + beforeLevelFlightM * DESCENT_SLOPE;
}

/**
 * How much faster than its approach speed a jet flies at some distances from the touchdown. Between them, its speed
 * changes evenly.
 */
const EXCESS_SPEEDS: readonly { remainingM: number; excessMps: number }[] = [
  { remainingM: 0, excessMps: -TOUCHDOWN_SPEED_REDUCTION_MPS },
  { remainingM: 300, excessMps: 0 },
  { remainingM: 7500, excessMps: 2 },
  { remainingM: 16_000, excessMps: 22 },
  { remainingM: 34_000, excessMps: 45 },
  { remainingM: 60_000, excessMps: 300 },
];

/** Returns the speed of most aircraft during the approach, m/s. Far away, the approach does not limit the speed. */
function usualApproachSpeedAt(remainingM: number, { approachSpeed, turboprop }: Performance): number {
  const factor = turboprop ? TURBOPROP_FACTORS.excessSpeed : 1;
  return approachSpeed + factor * jetExcessSpeedAt(remainingM);
}

/** Interpolates between the entries of `EXCESS_SPEEDS`. */
function jetExcessSpeedAt(remainingM: number): number {
  const fartherIndex = EXCESS_SPEEDS.findIndex((entry) => entry.remainingM > remainingM);
  if (fartherIndex === -1) return Number.POSITIVE_INFINITY;
  const nearer = EXCESS_SPEEDS[fartherIndex - 1];
  const farther = EXCESS_SPEEDS[fartherIndex];
  const speedDifference = farther.excessMps - nearer.excessMps;
  const distanceDifference = farther.remainingM - nearer.remainingM;
  return nearer.excessMps + (speedDifference * (remainingM - nearer.remainingM)) / distanceDifference;
}

/** Returns the speed of an aircraft that keeps `excessSpeedMps` until shortly before its landing, m/s. */
function lateApproachSpeedAt(remainingM: number, { approachSpeed }: Performance, excessSpeedMps: number): number {
  const { from, to } = LATE_DECELERATION_M;
  const remainingShare = clamp((remainingM - to) / (from - to), 0, 1);
  return approachSpeed - TOUCHDOWN_SPEED_REDUCTION_MPS + excessSpeedMps * remainingShare;
}
