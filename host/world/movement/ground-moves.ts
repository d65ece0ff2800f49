import { memoize } from '../../../data/lib/once';
import { courseBetween, distanceBetween, offsetPoint, type RegionPoint, toRadians, turnBetween } from '../region';
import type { AircraftSpecs } from '../timetable/fleet';
import type { Airfield, RunwayEnd, Stand } from './airfield';
import type { FlightVariation } from './manners';
import { runwayPointAt, runwayPositionOf, type TaxiRoute } from './taxi-network';
import {
  courseAlong,
  createTrackWriter,
  createWaitingTrack,
  durationOf,
  endPointOf,
  joinTracks,
  lineLength,
  pointTowards,
  recordedPoint,
  resampleEvenly,
  roundCorners,
  type Track,
} from './track';

/** How an aircraft moves between its stand and the runway. Times are in seconds after the start of the movement. */
export type GroundMove = {
  kind: 'departure' | 'arrival';
  track: Track;
  /** Start and end of the time in which the aircraft needs the runway for itself. */
  runwayReservedFrom: number;
  runwayReservedUntil: number;
  /** Where the aircraft lifts off or touches down. */
  runwayPoint: RegionPoint;
};

const TAXI_SPEED = 10.5;
const TURBOPROP_TAXI_SPEED = 0.9 * TAXI_SPEED;
const MIN_TAXI_SPEED = 1.2; // aircraft do not become slower than this in bends
// Lowest mean speed between two points. If the speed were 0 at both, the aircraft would never get from one to the
// other.
const MIN_MEAN_SPEED = 0.2;
const TURN_ACCELERATION = 0.8; // m/s² sideways in turns, so little that passengers hardly notice it
/** Aircraft start to round a corner this many metres before it. `sharpTurn` is for turns of more than 30°. */
const CORNER_TO_CURVE_M = { slightTurn: 22, sharpTurn: 22 * 1.6 };
const STAND_SPEED = 3.5; // on the way from the taxiway to the stand
// an aircraft has slowed down to `STAND_SPEED` this many metres before it leaves the taxiway
const SLOWS_BEFORE_STAND_M = 60;
/**
 * How a tug pushes an aircraft to the taxiway. The turn begins `cornerToCurveM` metres before each corner of the path.
 */
const PUSHBACK = { speed: 1.6, acceleration: 0.25, cornerToCurveM: 10, spacingM: 3 };
const ENGINE_START_S = 55; // time between the pushback and taxiing, in which the engines start and the tug leaves

// a taxi route to the runway must end at most this far from its centre line
const MAX_ENTRY_OFFSET_M = 5;
const MAX_ENTRY_TURN_DEG = 130;
// an aircraft may enter the runway up to this far after its start and still take off from there
const LATEST_ENTRY_M = 450;
const LOST_RUNWAY_COST = 0.5; // one metre of runway that cannot be used costs as much as a detour of this length
const LINE_UP_M = 45; // an aircraft turns from the taxiway onto the runway within this distance
/** Acceleration during the take-off at the maximum weight, m/s², by the kind of aircraft. */
const TAKE_OFF_ACCELERATION = { turboprop: 1.6, heavy: 1.55, usual: 1.8 };
const ROLLING_START_MPS = 4;
const RUNWAY_RESERVE_M = 350; // on a short runway, aircraft lift off at least this far before its end

const HARDEST_BRAKING = 2.5; // m/s²; only used on runways that are too short for gentler braking
const ROLLS_TO_EXIT_MPS = 24; // after slowing down to this speed, an aircraft rolls to its exit without braking
const TOUCHDOWN_SPEED_SHARE = 0.97; // speed at the touchdown as a share of the approach speed
const FREE_ROLL_S = 3; // time between the touchdown and the start of braking
const MIN_LANDING_ROLL_M = 600; // distance between the touchdown and the first exit that an aircraft can take
const MAX_EXIT_CHOICES = 5; // an aircraft leaves the runway by one of the first exits at which it is slow enough
/** Maximum speed at which an aircraft leaves the runway. `slightTurn` is for turns of less than 45°. */
const MAX_EXIT_SPEED = { slightTurn: TAXI_SPEED, sharpTurn: 8 };
const BRAKES_BEFORE_EXIT_M = 30; // an aircraft has slowed down to its exit speed this many metres before the exit

const CLEAR_OF_RUNWAY_M = 75; // an aircraft farther than this from the centre line no longer occupies the runway
/** How much longer the runway is reserved than an aircraft is on it, seconds. */
const RESERVATION_MARGIN_S = { beforeEntry: 8, afterLiftOff: 14, beforeTouchdown: 12, afterExit: 4 };
const NOSE_TO_NOSE_WHEEL_M = 5.5;
// A parked aircraft's centre is at most this share of the lead-in line away from its nose wheel, so that a long
// aircraft does not lie beyond a short line.
const MAX_LEAD_IN_SHARE = 0.9;

/** Returns the point of a stand on which the nose wheel of a parked aircraft stands. */
export const noseWheelMarkOf = ({ leadInLine }: Stand): RegionPoint => leadInLine[0];

const taxiwaySideEndOf = ({ leadInLine }: Stand): RegionPoint => leadInLine[leadInLine.length - 1];

export function parkedAircraftCentre(stand: Stand, { length: aircraftLengthM }: AircraftSpecs): RegionPoint {
  const noseWheelMark = noseWheelMarkOf(stand);
  const taxiwaySideEnd = taxiwaySideEndOf(stand);
  const noseWheelToCentreM = aircraftLengthM / 2 - NOSE_TO_NOSE_WHEEL_M;
  const maxDistanceM = distanceBetween(noseWheelMark, taxiwaySideEnd) * MAX_LEAD_IN_SHARE;
  return pointTowards(noseWheelMark, taxiwaySideEnd, Math.min(noseWheelToCentreM, maxDistanceM));
}

export const parkedCourse = (stand: Stand): number => courseBetween(taxiwaySideEndOf(stand), noseWheelMarkOf(stand));

/**
 * The stand and the runway between which an aircraft taxis. Routes are stored by them, because all aircraft types take
 * the same ones.
 */
type TaxiEndpoints = { airfield: Airfield; stand: Stand; runwayEnd: RunwayEnd };

const endpointsKey = ({ airfield, stand, runwayEnd }: TaxiEndpoints): string =>
  `${airfield.icao} ${stand.ref} ${runwayEnd.name}`;

/** Returns where a line from a stand meets the taxiway, and the direction from there towards the stand. */
function taxiwayJunctionOf(lineToTaxiway: readonly RegionPoint[]): { point: RegionPoint; courseToStand: number } {
  const point = lineToTaxiway[lineToTaxiway.length - 1];
  return { point, courseToStand: courseBetween(point, lineToTaxiway[lineToTaxiway.length - 2]) };
}

/**
 * Returns an aircraft's movement from its stand to lift-off: pushback, taxiing and take-off run. Returns undefined if
 * the taxiways do not connect the stand with the runway.
 */
export function createDepartureMove(
  airfield: Airfield,
  stand: Stand,
  runwayEnd: RunwayEnd,
  specs: AircraftSpecs,
  { weightShare, lineUpWaitS }: FlightVariation,
): GroundMove | undefined {
  const endpoints = { airfield, stand, runwayEnd };
  const route = findDepartureRoute(endpoints);
  if (!route) return undefined;

  const pushback = createPushback(endpoints, route.lineToTaxiway, specs);
  const startSpeed = lineUpWaitS > 0 ? 0 : ROLLING_START_MPS; // at the beginning of the take-off run
  const taxi = createTaxiToRunway({
    ...endpoints,
    taxiLine: route.taxiLine,
    maxSpeed: taxiSpeedOf(specs),
    endSpeed: startSpeed,
  });
  const linedUpPoint = endPointOf(taxi);
  const acceleration = takeOffAccelerationFrom(linedUpPoint, runwayEnd, specs, weightShare);
  const takeOffRun = createTakeOffRun(linedUpPoint, runwayEnd, startSpeed, specs.liftOffSpeed, acceleration);
  const track = joinTracks(
    pushback,
    createWaitingTrack(pushback, ENGINE_START_S),
    taxi,
    createWaitingTrack(taxi, lineUpWaitS),
    takeOffRun,
  );
  return {
    kind: 'departure',
    track,
    runwayReservedFrom: runwayEntryTime(track, runwayEnd) - RESERVATION_MARGIN_S.beforeEntry,
    runwayReservedUntil: durationOf(track) + RESERVATION_MARGIN_S.afterLiftOff,
    runwayPoint: endPointOf(takeOffRun),
  };
}

/**
 * The way from a stand to a runway. A tug pushes the aircraft along `lineToTaxiway`. The aircraft then taxis along
 * `taxiLine`, until it is lined up on the runway.
 */
type DepartureRoute = { lineToTaxiway: readonly RegionPoint[]; taxiLine: readonly RegionPoint[] };

const findDepartureRoute = memoize(({ airfield, stand, runwayEnd }: TaxiEndpoints): DepartureRoute | undefined => {
  let best: { lineToTaxiway: readonly RegionPoint[]; route: TaxiRoute } | undefined;
  for (const lineToTaxiway of stand.linesToTaxiway) {
    const { point, courseToStand } = taxiwayJunctionOf(lineToTaxiway);
    // after the pushback, the aircraft's nose points back to the stand
    const route = airfield.taxiways.findRoute(point, courseToStand, costOfRunwayEntry);
    if (route && (!best || route.cost < best.route.cost)) best = { lineToTaxiway, route };
  }
  if (!best) return undefined;
  const { points } = best.route;
  const linedUpPoint = offsetPoint(points[points.length - 1], runwayEnd.course, LINE_UP_M);
  return { lineToTaxiway: best.lineToTaxiway, taxiLine: [...points, linedUpPoint] };

  function costOfRunwayEntry(point: RegionPoint, course: number): number {
    const { along, fromCentreLineM } = runwayPositionOf(runwayEnd, point);
    const turn = Math.abs(turnBetween(course, runwayEnd.course));
    const canEnter = fromCentreLineM <= MAX_ENTRY_OFFSET_M && along <= LATEST_ENTRY_M && turn <= MAX_ENTRY_TURN_DEG;
    const lostRunwayM = Math.max(0, along);
    return canEnter ? lostRunwayM * LOST_RUNWAY_COST : Number.POSITIVE_INFINITY;
  }
}, endpointsKey);

function createPushback(
  { airfield, stand }: TaxiEndpoints,
  lineToTaxiway: readonly RegionPoint[],
  specs: AircraftSpecs,
): Track {
  const { speed, acceleration, cornerToCurveM, spacingM } = PUSHBACK;
  const line = roundCorners([parkedAircraftCentre(stand, specs), ...lineToTaxiway], () => cornerToCurveM, spacingM);
  return createDrivingTrack(line, {
    height: airfield.elevation,
    maxSpeedAt: () => speed,
    acceleration,
    spacingM,
    isBackwards: true,
  });
}

type TaxiToRunway = TaxiEndpoints & { taxiLine: readonly RegionPoint[]; maxSpeed: number; endSpeed: number };

const createTaxiToRunway = memoize(
  ({ airfield, taxiLine, maxSpeed, endSpeed }: TaxiToRunway): Track =>
    createDrivingTrack(roundCorners(taxiLine, cornerToCurveM), {
      height: airfield.elevation,
      maxSpeedAt: () => maxSpeed,
      acceleration: 0.5,
      spacingM: 6,
      endSpeed,
    }),
  (taxi) => `${endpointsKey(taxi)} ${taxi.maxSpeed} ${taxi.endSpeed}`,
);

const taxiSpeedOf = ({ turboprop }: AircraftSpecs): number => (turboprop ? TURBOPROP_TAXI_SPEED : TAXI_SPEED);

const cornerToCurveM = (turnDeg: number): number =>
  turnDeg > 30 ? CORNER_TO_CURVE_M.sharpTurn : CORNER_TO_CURVE_M.slightTurn;

/** Returns the movement of an aircraft on the runway until it is fast enough to lift off. */
function createTakeOffRun(
  startPoint: RegionPoint,
  runwayEnd: RunwayEnd,
  startSpeed: number,
  liftOffSpeed: number,
  acceleration: number,
): Track {
  const lengthM = (liftOffSpeed ** 2 - startSpeed ** 2) / (2 * acceleration);
  const liftOffPoint = offsetPoint(startPoint, runwayEnd.course, lengthM);
  return createDrivingTrack([startPoint, liftOffPoint], {
    height: runwayEnd.elevation,
    maxSpeedAt: () => liftOffSpeed,
    acceleration,
    spacingM: 8,
    startSpeed,
    endSpeed: liftOffSpeed,
  });
}

/** Returns how strongly an aircraft accelerates for its take-off, m/s². On short runways it accelerates more. */
function takeOffAccelerationFrom(
  startPoint: RegionPoint,
  runwayEnd: RunwayEnd,
  specs: AircraftSpecs,
  weightShare: number,
): number {
  const usualAcceleration = fullyLoadedAcceleration(specs) / weightShare;
  const availableM = runwayEnd.length - runwayPositionOf(runwayEnd, startPoint).along - RUNWAY_RESERVE_M;
  const minAcceleration = specs.liftOffSpeed ** 2 / (2 * availableM);
  return Math.max(usualAcceleration, minAcceleration);
}

function fullyLoadedAcceleration({ turboprop, heavy }: AircraftSpecs): number {
  if (turboprop) return TAKE_OFF_ACCELERATION.turboprop;
  return heavy ? TAKE_OFF_ACCELERATION.heavy : TAKE_OFF_ACCELERATION.usual;
}

/**
 * Returns an aircraft's movement from the touchdown to its stand. If it cannot leave the runway with its usual braking,
 * it brakes harder. Returns undefined if the taxiways do not connect the runway with the stand.
 */
export function createArrivalMove(
  airfield: Airfield,
  stand: Stand,
  runwayEnd: RunwayEnd,
  specs: AircraftSpecs,
  { braking, touchdownM }: FlightVariation,
): GroundMove | undefined {
  const endpoints = { airfield, stand, runwayEnd };
  const landing = {
    touchdownAlong: runwayEnd.thresholdM + touchdownM,
    touchdownSpeed: specs.approachSpeed * TOUCHDOWN_SPEED_SHARE,
    braking,
  };
  return (
    createLandingMove(endpoints, landing, specs) ??
    createLandingMove(endpoints, { ...landing, braking: HARDEST_BRAKING }, specs)
  );
}

/** `touchdownAlong` is the distance from the start of the runway to the touchdown, metres. */
type Landing = { touchdownAlong: number; touchdownSpeed: number; braking: number };

function createLandingMove(endpoints: TaxiEndpoints, landing: Landing, specs: AircraftSpecs): GroundMove | undefined {
  const { airfield, stand, runwayEnd } = endpoints;
  const exit = chooseExit(endpoints, landing);
  if (!exit) return undefined;

  const { points } = exit.route;
  const touchdownPoint = runwayPointAt(runwayEnd, landing.touchdownAlong);
  const pointBeforeExit = pointTowards(points[0], touchdownPoint, BRAKES_BEFORE_EXIT_M);
  const landingRoll = createDrivingTrack([touchdownPoint, pointBeforeExit], {
    height: airfield.elevation,
    maxSpeedAt: (distanceM) => Math.max(ROLLS_TO_EXIT_MPS, brakedSpeedAfter(distanceM, landing)),
    acceleration: landing.braking,
    spacingM: 20,
    startSpeed: landing.touchdownSpeed,
    endSpeed: exit.speed,
  });

  const lastTaxiwayPoint = points[points.length - 1];
  const lineToTaxiway = stand.linesToTaxiway.find(
    (line) => distanceBetween(taxiwayJunctionOf(line).point, lastTaxiwayPoint) < 1,
  )!;
  const lineToStand = [...lineToTaxiway.slice(0, -1).reverse(), parkedAircraftCentre(stand, specs)];
  const slowLengthM = lineLength(lineToTaxiway) + SLOWS_BEFORE_STAND_M;
  const taxi = createDrivingTrack(roundCorners([pointBeforeExit, ...points, ...lineToStand], cornerToCurveM), {
    height: airfield.elevation,
    maxSpeedAt: (_, remainingM) => (remainingM < slowLengthM ? STAND_SPEED : taxiSpeedOf(specs)),
    acceleration: 0.55,
    spacingM: 6,
    startSpeed: exit.speed,
  });

  const track = joinTracks(landingRoll, taxi);
  return {
    kind: 'arrival',
    track,
    runwayReservedFrom: -RESERVATION_MARGIN_S.beforeTouchdown,
    runwayReservedUntil: runwayExitTime(track, runwayEnd) + RESERVATION_MARGIN_S.afterExit,
    runwayPoint: touchdownPoint,
  };
}

/**
 * Returns the speed of an aircraft that has rolled `rolledM` metres since its touchdown, m/s. Assumes that it does not
 * stop braking once it has begun.
 */
function brakedSpeedAfter(rolledM: number, { touchdownSpeed, braking }: Landing): number {
  const brakedM = Math.max(0, rolledM - FREE_ROLL_S * touchdownSpeed);
  return Math.sqrt(Math.max(0, touchdownSpeed ** 2 - 2 * braking * brakedM));
}

/** `along` is the distance from the start of the runway to the exit, metres. */
type RunwayExit = { point: RegionPoint; along: number };

/** How an aircraft can leave the runway: the route to its stand, and its speed at the exit. */
type ExitChoice = { route: TaxiRoute; speed: number; cost: number };

/** Returns the exit with the shortest way to the stand, among the first ones that the aircraft can take. */
function chooseExit(endpoints: TaxiEndpoints, landing: Landing): ExitChoice | undefined {
  const exits = endpoints.airfield.taxiways.findJunctions(endpoints.runwayEnd);
  exits.sort((left, right) => left.along - right.along);
  const choices: ExitChoice[] = [];
  for (const exit of exits) {
    const choice = createExitChoice(endpoints, landing, exit);
    if (choice) choices.push(choice);
    if (choices.length === MAX_EXIT_CHOICES) break;
  }
  if (!choices.length) return undefined;
  return choices.reduce((cheapest, choice) => (choice.cost < cheapest.cost ? choice : cheapest));
}

/** Returns undefined if the aircraft is still too fast at an exit, or if no taxiway leads from there to the stand. */
function createExitChoice(endpoints: TaxiEndpoints, landing: Landing, exit: RunwayExit): ExitChoice | undefined {
  const rollLengthM = exit.along - landing.touchdownAlong;
  const speedAtExit = brakedSpeedAfter(rollLengthM, landing);
  // checked before the search for a route, which takes much longer
  if (rollLengthM < MIN_LANDING_ROLL_M || speedAtExit > MAX_EXIT_SPEED.slightTurn) return undefined;
  const route = findRouteToStand({ ...endpoints, exit });
  if (!route) return undefined;
  const exitCourse = courseBetween(route.points[0], route.points[1]);
  const turn = Math.abs(turnBetween(endpoints.runwayEnd.course, exitCourse));
  const maxSpeed = turn < 45 ? MAX_EXIT_SPEED.slightTurn : MAX_EXIT_SPEED.sharpTurn;
  if (speedAtExit > maxSpeed) return undefined;
  return { route, speed: maxSpeed, cost: route.cost + exit.along };
}

const findRouteToStand = memoize(
  ({ airfield, stand, runwayEnd, exit }: TaxiEndpoints & { exit: RunwayExit }): TaxiRoute | undefined => {
    const taxiwayJunctions = stand.linesToTaxiway.map(taxiwayJunctionOf);
    const leadsToStand = (point: RegionPoint, course: number) =>
      taxiwayJunctions.some(
        (end) => distanceBetween(end.point, point) < 1 && Math.abs(turnBetween(course, end.courseToStand)) < 60,
      );
    const costOfRouteEnd = (point: RegionPoint, course: number) =>
      leadsToStand(point, course) ? 0 : Number.POSITIVE_INFINITY;
    return airfield.taxiways.findRoute(exit.point, runwayEnd.course, costOfRouteEnd);
  },
  (endpoints) => `${endpointsKey(endpoints)} ${endpoints.exit.along}`,
);

type DrivingOptions = {
  /** Height of the ground above the sea, metres. */
  height: number;
  /** Returns the speed limit at a distance from the start of the line, m/s. `remainingM` is the distance to its end. */
  maxSpeedAt(distanceM: number, remainingM: number): number;
  /** Limits how quickly the aircraft becomes faster or slower, m/s². */
  acceleration: number;
  /** Distance between the points of the track, metres. */
  spacingM: number;
  startSpeed?: number;
  endSpeed?: number;
  /** Whether the aircraft moves backwards, as in a pushback. */
  isBackwards?: boolean;
};

/** Returns the movement of an aircraft along a line on the ground. It slows down in bends. */
function createDrivingTrack(line: readonly RegionPoint[], options: DrivingOptions): Track {
  const { height, isBackwards = false } = options;
  const points = resampleEvenly(line, options.spacingM);
  const spacingM = lineLength(points) / Math.max(1, points.length - 1);
  const speeds = drivingSpeeds(points, spacingM, options);
  const writer = createTrackWriter();
  let time = 0;
  for (const [index, point] of points.entries()) {
    if (index > 0) {
      const meanSpeed = (speeds[index - 1] + speeds[index]) / 2;
      time += spacingM / Math.max(MIN_MEAN_SPEED, meanSpeed);
    }
    const course = courseAlong(points, index);
    writer.add(time, point, height, isBackwards ? (course + 180) % 360 : course);
  }
  return writer.finish();
}

/** Returns the speed of an aircraft at each of `points`, which are `spacingM` apart. */
function drivingSpeeds(points: readonly RegionPoint[], spacingM: number, options: DrivingOptions): number[] {
  const { maxSpeedAt, acceleration, startSpeed = 0, endSpeed = 0 } = options;
  const lastIndex = points.length - 1;
  const speeds = [startSpeed];
  for (let index = 1; index < lastIndex; index++) {
    const speedLimit = maxSpeedAt(index * spacingM, (lastIndex - index) * spacingM);
    const maxSpeed = Math.min(speedLimit, maxTurnSpeedAt(points, index, spacingM));
    speeds.push(Math.max(MIN_TAXI_SPEED, maxSpeed));
  }
  speeds.push(endSpeed);
  limitAcceleration(speeds, acceleration, spacingM);
  return speeds;
}

function maxTurnSpeedAt(points: readonly RegionPoint[], index: number, spacingM: number): number {
  const courseBefore = courseBetween(points[index - 1], points[index]);
  const courseAfter = courseBetween(points[index], points[index + 1]);
  const turnRadiusM = spacingM / Math.abs(toRadians(turnBetween(courseBefore, courseAfter))); // infinite if straight
  return Math.sqrt(TURN_ACCELERATION * turnRadiusM);
}

/** Lowers speeds so that an aircraft can accelerate from each point to the next one, and brake in time. */
function limitAcceleration(speeds: number[], acceleration: number, spacingM: number): void {
  const maxSpeedNextTo = (speed: number) => Math.sqrt(speed ** 2 + 2 * acceleration * spacingM);
  for (let index = 1; index < speeds.length; index++)
    speeds[index] = Math.min(speeds[index], maxSpeedNextTo(speeds[index - 1]));
  for (let index = speeds.length - 2; index >= 0; index--)
    speeds[index] = Math.min(speeds[index], maxSpeedNextTo(speeds[index + 1]));
}

/** Returns when an aircraft comes close to the runway for its take-off. */
function runwayEntryTime(track: Track, runwayEnd: RunwayEnd): number {
  return track.times.findLast((_, index) => isClearOfRunway(recordedPoint(track, index), runwayEnd)) ?? 0;
}

/** Returns when an aircraft that has landed is no longer close to the runway. */
function runwayExitTime(track: Track, runwayEnd: RunwayEnd): number {
  const exitTime = track.times.find((_, index) => isClearOfRunway(recordedPoint(track, index), runwayEnd));
  return exitTime ?? durationOf(track);
}

const isClearOfRunway = (point: RegionPoint, runwayEnd: RunwayEnd): boolean =>
  runwayPositionOf(runwayEnd, point).fromCentreLineM > CLEAR_OF_RUNWAY_M;
