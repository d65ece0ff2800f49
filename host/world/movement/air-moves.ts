import { clamp } from '../../../app/src/core/clamp';
import type { Place } from '../places';
import { distanceBetween, offsetPoint, type RegionPoint, toRadians } from '../region';
import type { AircraftSpecs } from '../timetable/fleet';
import { approachWaypoints, departureWaypoints, findBorderPoint } from './air-routes';
import type { RunwayEnd } from './airfield';
import { courseAlong, createTrackWriter, joinTracks, resampleLine, roundCorners, type Track } from './track';

type TakeOff = {
  runwayEnd: RunwayEnd;
  /** Where the track begins. */
  point: RegionPoint;
  /**
   * Height above the runway (metres) and speed (m/s) at `point`. Only set if the track begins with a go-around.
   * Otherwise the aircraft is on the runway and has its lift-off speed.
   */
  goAround?: { heightAboveRunway: number; speed: number };
};

type Landing = {
  runwayEnd: RunwayEnd;
  /** Where the track ends. */
  point: RegionPoint;
  /** Height of `point` above the runway, metres. Only set if the track ends with a go-around, and not on the runway. */
  heightAboveRunway?: number;
  /** Speed that the aircraft loses only in the last part of its approach (`LATE_BRAKING_M`), m/s. Defaults to 0. */
  lateSpeedLossMps?: number;
};

type AirTrackOptions = {
  from: Place;
  to: Place;
  /** Undefined if the flight comes from another country. */
  takeOff?: TakeOff | undefined;
  /** Undefined if the flight goes to another country. */
  landing?: Landing | undefined;
  specs: AircraftSpecs;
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
/**
 * Up to `heightM` above the runway, an aircraft climbs steeply. It is then `aboveLiftOffMps` faster than at lift-off.
 */
const STEEP_CLIMB = { heightM: 600, aboveLiftOffMps: 8 };
const CLIMB_ACCELERATION = 0.6; // m/s²
const TURN_RADIUS_M = 5000;
/** Sharper turns get the curve of a turn of this size, because their own would begin too far from the corner. */
const MAX_ROUNDED_TURN_DEG = 150;
const CURVE_SPACING_M = 400;
/**
 * Factors for turboprops, compared with jets: for the distances of turns from the runway and their radius, and for how
 * much faster than their approach speed they still are when they come closer to the runway.
 */
const TURBOPROP_FACTORS = { turnDistance: 0.7, speedAboveApproach: 0.7 };
/** Distances between the points of a track: `nearM` close to the runways, and `farM` elsewhere. */
const SPACING = { nearM: 300, farM: 2400 };
/** Within these distances from its start or end, a track is close to a runway. */
const NEAR_RUNWAY_M = { afterTakeOff: 45_000, beforeLanding: 65_000 };
/** Distances to the touchdown between which an aircraft loses `Landing.lateSpeedLossMps`. */
const LATE_BRAKING_M = { from: 5000, to: 2000 };
const TOUCHDOWN_SPEED_REDUCTION_MPS = 2; // an aircraft touches down this much slower than its approach speed
/** A go-around begins `beforeRunwayM` before the runway. The aircraft then climbs to at most `maxHeightM`. */
const GO_AROUND = { beforeRunwayM: 1300, maxHeightM: 1200 };
/** After a go-around, an aircraft flies on towards a point this far away, slightly to the right of the runway. */
const AFTER_GO_AROUND = { distanceM: 100_000, turnDeg: 10 };

/**
 * Returns the track of a flight that breaks off its first approach just before the runway, and lands at the second
 * attempt.
 */
export function createGoAroundTrack(options: AirTrackOptions): Track {
  const { runwayEnd, point: touchdown } = options.landing!;
  const goAroundPoint = offsetPoint(runwayEnd.start, runwayEnd.course + 180, GO_AROUND.beforeRunwayM);
  const heightAboveRunway = distanceBetween(goAroundPoint, touchdown) * GLIDE_SLOPE;
  const trackUntilGoAround = createAirTrack({
    ...options,
    landing: { runwayEnd, point: goAroundPoint, heightAboveRunway },
  });
  const trackAfterGoAround = createAirTrack({
    ...options,
    takeOff: {
      runwayEnd,
      point: goAroundPoint,
      goAround: { heightAboveRunway, speed: options.specs.approachSpeed },
    },
    maxHeight: GO_AROUND.maxHeightM,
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
  const { takeOff, landing, specs } = options;
  const turnDistanceFactor = specs.turboprop ? TURBOPROP_FACTORS.turnDistance : 1;
  const turnRadiusM = TURN_RADIUS_M * turnDistanceFactor;
  const cornerToCurveM = (turnDeg: number) =>
    turnRadiusM * Math.tan(toRadians(Math.min(turnDeg, MAX_ROUNDED_TURN_DEG)) / 2);
  const route = roundCorners(findWaypoints(options, turnDistanceFactor), cornerToCurveM, CURVE_SPACING_M);
  return resampleLine(route, (distanceM, totalM) => {
    const isNearTakeOff = takeOff && distanceM < NEAR_RUNWAY_M.afterTakeOff;
    const isNearLanding = landing && totalM - distanceM < NEAR_RUNWAY_M.beforeLanding;
    return isNearTakeOff || isNearLanding ? SPACING.nearM : SPACING.farM;
  });
}

/** Returns the start of a flight, the points where it turns, and its end. */
function findWaypoints({ from, to, takeOff, landing }: AirTrackOptions, turnDistanceFactor: number): RegionPoint[] {
  if (takeOff && landing) {
    const approach = approachWaypoints(landing.runwayEnd, approachOriginOf(takeOff), turnDistanceFactor);
    const climbOut = departureWaypoints(takeOff.runwayEnd, approach[0], turnDistanceFactor);
    return [takeOff.point, ...climbOut, ...approach, landing.point];
  }
  if (takeOff) {
    const borderPoint = findBorderPoint(runwayMiddle(takeOff.runwayEnd), to, 'outbound');
    return [takeOff.point, ...departureWaypoints(takeOff.runwayEnd, borderPoint, turnDistanceFactor), borderPoint];
  }
  if (landing) {
    const borderPoint = findBorderPoint(runwayMiddle(landing.runwayEnd), from, 'inbound');
    return [borderPoint, ...approachWaypoints(landing.runwayEnd, borderPoint, turnDistanceFactor), landing.point];
  }
  throw new Error('A flight must take off or land in Taiwan');
}

/**
 * Returns the point from which an aircraft seems to come when its approach is planned. After a go-around, it lies far
 * ahead. So the aircraft first flies on, and then turns back to the right.
 */
function approachOriginOf({ runwayEnd, point, goAround }: TakeOff): RegionPoint {
  if (!goAround) return runwayMiddle(runwayEnd);
  return offsetPoint(point, runwayEnd.course + AFTER_GO_AROUND.turnDeg, AFTER_GO_AROUND.distanceM);
}

const runwayMiddle = ({ start, farEnd }: RunwayEnd): RegionPoint => [
  (start[0] + farEnd[0]) / 2,
  (start[1] + farEnd[1]) / 2,
];

/** Returns the height and speed of a flight at each of `distancesM` from the start of its track. */
function createFlightStates(
  { takeOff, landing, specs, maxHeight = Number.POSITIVE_INFINITY }: AirTrackOptions,
  distancesM: readonly number[],
): FlightState[] {
  const totalM = distancesM[distancesM.length - 1];
  const heightForDistance = SHORT_FLIGHT_HEIGHT.baseM + totalM * SHORT_FLIGHT_HEIGHT.perMetre;
  const topHeight = Math.min(specs.cruiseHeight, heightForDistance, maxHeight);
  const states = takeOff
    ? createClimb(takeOff, topHeight, distancesM, specs)
    : distancesM.map(() => ({ height: topHeight, speed: normalSpeedAt(topHeight, specs) }));
  if (!landing) return states;

  // a track that ends with a go-around ends in the air, so the touchdown would be beyond the track
  const trackEndToTouchdownM = (landing.heightAboveRunway ?? 0) / GLIDE_SLOPE;
  const touchdownM = totalM + trackEndToTouchdownM;
  return states.map((state, index) => limitToApproach(state, touchdownM - distancesM[index], landing, specs));
}

/** Returns heights and speeds of an aircraft that climbs after its take-off, until it reaches `topHeight`. */
function createClimb(
  { runwayEnd, goAround }: TakeOff,
  topHeight: number,
  distancesM: readonly number[],
  specs: AircraftSpecs,
): FlightState[] {
  const { liftOffSpeed, climbRate, cruiseHeight } = specs;
  const steepClimbEndsAt = runwayEnd.elevation + STEEP_CLIMB.heightM;
  let height = Math.min(runwayEnd.elevation + (goAround?.heightAboveRunway ?? 0), topHeight);
  let speed = goAround?.speed ?? liftOffSpeed;
  const states = [{ height, speed }];
  for (let index = 1; index < distancesM.length; index++) {
    const seconds = (distancesM[index] - distancesM[index - 1]) / speed;
    const isSteepClimb = height < steepClimbEndsAt;
    const targetSpeed = isSteepClimb ? liftOffSpeed + STEEP_CLIMB.aboveLiftOffMps : normalSpeedAt(height, specs);
    speed += clamp(targetSpeed - speed, 0, CLIMB_ACCELERATION * seconds);
    const climbRateAtHeight = climbRate * (1 - (0.5 * height) / cruiseHeight); // half as fast at the cruise height
    height = Math.min(height + climbRateAtHeight * seconds, topHeight);
    states.push({ height, speed });
  }
  return states;
}

/** Returns the speed at which an aircraft type flies at a height, m/s. Approaches and climbs can be slower. */
function normalSpeedAt(height: number, { cruiseSpeed, cruiseHeight }: AircraftSpecs): number {
  const lowSpeed = Math.min(SPEED_LIMIT, cruiseSpeed);
  const shareOfClimb = (height - SPEED_LIMIT_HEIGHT_M) / Math.max(1, cruiseHeight - SPEED_LIMIT_HEIGHT_M);
  return lowSpeed + (cruiseSpeed - lowSpeed) * clamp(shareOfClimb, 0, 1);
}

/** Lowers a height and speed to what the approach allows. `remainingM` is the distance to the touchdown. */
function limitToApproach(
  state: FlightState,
  remainingM: number,
  { runwayEnd, lateSpeedLossMps = 0 }: Landing,
  specs: AircraftSpecs,
): FlightState {
  const height = Math.min(state.height, runwayEnd.elevation + approachHeightAt(remainingM));
  const approachSpeed = Math.max(
    usualApproachSpeedAt(remainingM, specs),
    lateBrakingSpeedAt(remainingM, specs, lateSpeedLossMps),
  );
  return { height, speed: Math.min(state.speed, normalSpeedAt(height, specs), approachSpeed) };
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
 * How much faster than its approach speed a jet flies at some distances before touchdown. Between them, its speed
 * changes evenly.
 */
const JET_APPROACH_SPEEDS: readonly { remainingM: number; aboveApproachMps: number }[] = [
  { remainingM: 0, aboveApproachMps: -TOUCHDOWN_SPEED_REDUCTION_MPS },
  { remainingM: 300, aboveApproachMps: 0 },
  { remainingM: 7500, aboveApproachMps: 2 },
  { remainingM: 16_000, aboveApproachMps: 22 },
  { remainingM: 34_000, aboveApproachMps: 45 },
  { remainingM: 60_000, aboveApproachMps: 300 },
];

/** Returns the usual speed of an aircraft during the approach, m/s. Far from the runway it is infinite: no limit. */
function usualApproachSpeedAt(remainingM: number, { approachSpeed, turboprop }: AircraftSpecs): number {
  const factor = turboprop ? TURBOPROP_FACTORS.speedAboveApproach : 1;
  return approachSpeed + factor * jetSpeedAboveApproachAt(remainingM);
}

const NO_SPEED_LIMIT = Number.POSITIVE_INFINITY;

/** Returns how much faster than its approach speed a jet flies, m/s. Interpolates between `JET_APPROACH_SPEEDS`. */
function jetSpeedAboveApproachAt(remainingM: number): number {
  const fartherIndex = JET_APPROACH_SPEEDS.findIndex((entry) => entry.remainingM > remainingM);
  const isBeyondTable = fartherIndex === -1;
  if (isBeyondTable) return NO_SPEED_LIMIT;
  const nearer = JET_APPROACH_SPEEDS[fartherIndex - 1];
  const farther = JET_APPROACH_SPEEDS[fartherIndex];
  const speedDifference = farther.aboveApproachMps - nearer.aboveApproachMps;
  const distanceDifference = farther.remainingM - nearer.remainingM;
  return nearer.aboveApproachMps + (speedDifference * (remainingM - nearer.remainingM)) / distanceDifference;
}

/** Returns the speed of an aircraft that loses the last `lateSpeedLossMps` only shortly before touchdown, m/s. */
function lateBrakingSpeedAt(remainingM: number, { approachSpeed }: AircraftSpecs, lateSpeedLossMps: number): number {
  const { from, to } = LATE_BRAKING_M;
  const touchdownSpeed = approachSpeed - TOUCHDOWN_SPEED_REDUCTION_MPS;
  const shareStillToLose = clamp((remainingM - to) / (from - to), 0, 1);
  return touchdownSpeed + lateSpeedLossMps * shareStillToLose;
}
