import { courseBetween, distanceBetween, offsetPoint, type RegionPoint, turnBetween } from '../region';
import type { Performance } from '../timetable/fleet';
import type { Airfield, RunwayEnd, Stand } from './airfield';
import type { FlightVariation } from './manners';
import { runwayPositionOf, type TaxiRoute } from './taxi-network';
import {
  createTrackWriter,
  durationOf,
  joinTracks,
  lineLength,
  pointTowards,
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
  /** Distance from the start of the runway to `runwayPoint`, metres. */
  along: number;
};

const TAXI_SPEED = 10.5;
const TURN_ACCELERATION = 0.8; // m/s² sideways in turns, so little that passengers hardly notice it
const STAND_SPEED = 3.5;
const PUSH_SPEED = 1.6;
const ENGINE_START_S = 55; // time between the pushback and taxiing, in which the engines start and the tug leaves
const LINE_UP_M = 45; // an aircraft turns from the taxiway onto the runway within this distance
/** Acceleration during the take-off at the maximum weight, m/s², by the kind of aircraft. */
const TAKE_OFF_ACCELERATION = { turboprop: 1.6, heavy: 1.55, usual: 1.8 };
const ROLLING_START_MPS = 4;
const RUNWAY_RESERVE_M = 350; // on a short runway, aircraft lift off at least this far before its end
const HARDEST_BRAKING = 2.5; // m/s²; only used on runways that are too short for gentler braking
const ROLLS_TO_EXIT_MPS = 24; // after slowing down to this speed, an aircraft rolls to its exit without braking
const FREE_ROLL_S = 3; // time between the touchdown and the start of braking
const CORNER_M = 22;
const HIGH_SPEED_EXIT = { turnDeg: 45, speed: TAXI_SPEED };
const EXIT_SPEED = 8;
// an aircraft may enter the runway up to this far after its start and still take off from there
const LATEST_ENTRY_M = 450;
const CLEAR_OF_RUNWAY_M = 75;
const BEHIND_NOSE_WHEEL_M = 5.5; // distance between the nose and the nose wheel
const MAX_LEAD_IN_SHARE = 0.9; // on a short lead-in line, the centre of a parked aircraft is at most this far back

/** Returns the position of a parked aircraft's centre. Its nose wheel stands on the mark of the stand. */
export function parkedPoint({ leadInLine }: Stand, { length }: Performance): RegionPoint {
  const noseWheelMark = leadInLine[0];
  const lineStart = leadInLine[leadInLine.length - 1];
  const centreBehindNoseWheelM = length / 2 - BEHIND_NOSE_WHEEL_M;
  const maxDistanceM = distanceBetween(noseWheelMark, lineStart) * MAX_LEAD_IN_SHARE;
  return pointTowards(noseWheelMark, lineStart, Math.min(centreBehindNoseWheelM, maxDistanceM));
}

export const parkedCourse = ({ leadInLine }: Stand): number =>
  courseBetween(leadInLine[leadInLine.length - 1], leadInLine[0]);

/**
 * Returns an aircraft's movement from its stand to lift-off: pushback, taxiing and take-off run. Returns undefined if
 * the taxiways do not connect the stand with the runway.
 */
export function createDepartureMove(
  { taxiways, elevation }: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
  { weightShare, lineUpWaitS }: FlightVariation,
): GroundMove | undefined {
  const startSpeed = lineUpWaitS ? 0 : ROLLING_START_MPS;
  const costToEnd = (point: RegionPoint, course: number): number => {
    const { along, across } = runwayPositionOf(end, point);
    if (across > 5 || along > LATEST_ENTRY_M || Math.abs(turnBetween(course, end.course)) > 130)
      return Number.POSITIVE_INFINITY;
    return Math.max(0, along) / 2;
  };
  const options = stand.exitLines.flatMap((bend, index) => {
    const nose = courseBetween(bend[bend.length - 1], bend[bend.length - 2]);
    const route = memoize(routes, stand, `${end.name} from ${index}`, () =>
      taxiways.findRoute(bend[bend.length - 1], nose, costToEnd),
    );
    return route ? [{ bend, route }] : [];
  });
  if (!options.length) return undefined;
  const { bend, route } = options.reduce((best, way) => (way.route.cost < best.route.cost ? way : best));

  const backwards = roundCorners([parkedPoint(stand, performance), ...bend], () => 10, 3);
  const push = createDrivingTrack(backwards, {
    height: elevation,
    limit: PUSH_SPEED,
    acceleration: 0.25,
    step: 3,
    reverse: true,
  });
  const entry = route.points[route.points.length - 1];
  const linedUp = offsetPoint(entry, end.course, LINE_UP_M);
  const limit = performance.turboprop ? TAXI_SPEED * 0.9 : TAXI_SPEED;
  const taxi = memoize(taxis, route, `${limit} ${startSpeed}`, () =>
    createDrivingTrack(
      roundCorners([...route.points, linedUp], (turn) => (turn > 30 ? CORNER_M * 1.6 : CORNER_M)),
      { height: elevation, limit, acceleration: 0.5, step: 6, endSpeed: startSpeed },
    ),
  );
  const speed = performance.liftOffSpeed;
  const { turboprop, heavy } = performance;
  const fullAcceleration = TAKE_OFF_ACCELERATION[turboprop ? 'turboprop' : heavy ? 'heavy' : 'usual'] / weightShare;
  const remainingM = end.length - runwayPositionOf(end, linedUp).along - RUNWAY_RESERVE_M;
  const acceleration = Math.max(fullAcceleration, speed ** 2 / (2 * remainingM));
  const rollLength = (speed ** 2 - startSpeed ** 2) / (2 * acceleration);
  const liftOff = offsetPoint(linedUp, end.course, rollLength);
  const roll = createDrivingTrack([linedUp, liftOff], {
    height: elevation,
    limit: speed,
    acceleration,
    step: 8,
    startSpeed,
    endSpeed: speed,
  });
  const track = joinTracks(
    push,
    createWaitingTrack(backwards[backwards.length - 1], push, ENGINE_START_S),
    taxi,
    createWaitingTrack(linedUp, taxi, lineUpWaitS),
    roll,
  );
  return {
    kind: 'departure',
    track,
    runwayReservedFrom: runwayEntryTime(track, end) - 8,
    runwayReservedUntil: durationOf(track) + 14,
    runwayPoint: liftOff,
    along: runwayPositionOf(end, liftOff).along,
  };
}

/**
 * Returns an aircraft's movement from the touchdown to its stand. The aircraft leaves the runway by the exit with the
 * shortest route to the stand.
 */
export const createArrivalMove = (
  airfield: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
  variation: FlightVariation,
) =>
  createLandingMove(variation, airfield, stand, end, performance) ??
  createLandingMove({ ...variation, braking: HARDEST_BRAKING }, airfield, stand, end, performance);

function createLandingMove(
  { braking, touchdownM }: FlightVariation,
  { taxiways, elevation }: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
): GroundMove | undefined {
  const touchdownSpeed = performance.approachSpeed * 0.97;
  const touchdownAlong = end.thresholdM + touchdownM;
  const entries = stand.exitLines.map((bend) => ({
    bend,
    place: bend[bend.length - 1],
    course: courseBetween(bend[bend.length - 1], bend[bend.length - 2]),
  }));
  const costToEnd = (point: RegionPoint, course: number): number =>
    entries.some(
      ({ place, course: into }) => distanceBetween(place, point) < 1 && Math.abs(turnBetween(course, into)) < 60,
    )
      ? 0
      : Number.POSITIVE_INFINITY;

  let best: { cost: number; points: readonly RegionPoint[]; along: number; speed: number } | undefined;
  const exits = taxiways.findJunctions(end).sort((left, right) => left.along - right.along);
  let triedCount = 0;
  for (const { point, along } of exits) {
    const distanceM = along - touchdownAlong;
    const exitSpeed = Math.sqrt(
      Math.max(0, touchdownSpeed ** 2 - 2 * braking * (distanceM - FREE_ROLL_S * touchdownSpeed)),
    );
    if (distanceM < 600 || exitSpeed > HIGH_SPEED_EXIT.speed || triedCount > 4) continue;
    const route = memoize(routes, stand, `${end.name} at ${along}`, () =>
      taxiways.findRoute(point, end.course, costToEnd),
    );
    if (!route) continue;
    const turn = Math.abs(turnBetween(end.course, courseBetween(route.points[0], route.points[1])));
    const speed = turn < HIGH_SPEED_EXIT.turnDeg ? HIGH_SPEED_EXIT.speed : EXIT_SPEED;
    if (exitSpeed > speed) continue;
    triedCount++;
    const cost = route.cost + along;
    if (!best || cost < best.cost) best = { cost, points: route.points, along, speed };
  }
  if (!best) return undefined;

  const { points, speed } = best;
  const last = points[points.length - 1];
  const { bend } = entries.find(({ place }) => distanceBetween(place, last) < 1)!;
  const touchdown = offsetPoint(
    end.start,
    end.course,
    (touchdownAlong * distanceBetween(end.start, end.farEnd)) / end.length,
  );
  const beforeExit = pointTowards(points[0], touchdown, 30);
  const roll = createDrivingTrack([touchdown, beforeExit], {
    height: elevation,
    limit: touchdownSpeed,
    acceleration: braking,
    step: 20,
    startSpeed: touchdownSpeed,
    endSpeed: speed,
    limitAt(metres) {
      const braked = Math.max(0, metres - FREE_ROLL_S * touchdownSpeed);
      return Math.sqrt(Math.max(ROLLS_TO_EXIT_MPS ** 2, touchdownSpeed ** 2 - 2 * braking * braked));
    },
  });
  const line = [beforeExit, ...points, ...bend.slice(0, -1).reverse(), parkedPoint(stand, performance)];
  const taxi = createDrivingTrack(
    roundCorners(line, (turn) => (turn > 30 ? CORNER_M * 1.6 : CORNER_M)),
    {
      height: elevation,
      limit: performance.turboprop ? TAXI_SPEED * 0.9 : TAXI_SPEED,
      acceleration: 0.55,
      step: 6,
      startSpeed: speed,
      slowEnd: lineLength(bend) + 60,
    },
  );
  const track = joinTracks(roll, taxi);
  return {
    kind: 'arrival',
    track,
    runwayReservedFrom: -12,
    runwayReservedUntil: runwayExitTime(track, end) + 4,
    runwayPoint: touchdown,
    along: touchdownAlong,
  };
}

// Stores the calculated routes and taxi movements, so that they can be reused. All aircraft types take the same routes,
// and most also taxi at the same speed.
const routes: Memory<Stand, TaxiRoute | undefined> = new WeakMap();
const taxis: Memory<TaxiRoute, Track> = new WeakMap();

type Memory<Key extends object, Value> = WeakMap<Key, Map<string, Value>>;

function memoize<Key extends object, Value>(
  memory: Memory<Key, Value>,
  key: Key,
  name: string,
  find: () => Value,
): Value {
  let values = memory.get(key);
  if (!values) memory.set(key, (values = new Map()));
  if (!values.has(name)) values.set(name, find());
  return values.get(name)!;
}

type DrivingOptions = {
  height: number;
  limit: number;
  acceleration: number;
  step: number;
  startSpeed?: number;
  endSpeed?: number;
  /** Returns the speed limit at a distance from the start, m/s. Replaces `limit`, which is the same everywhere. */
  limitAt?(metres: number): number;
  /** Length of the last part of the line, on which the aircraft moves slowly, metres. */
  slowEnd?: number;
  /** Whether the aircraft moves backwards, as in a pushback. */
  reverse?: boolean;
};

/**
 * Returns the movement of an aircraft along a line on the ground. It slows down in bends. `acceleration` limits how
 * quickly its speed can change.
 */
function createDrivingTrack(line: readonly RegionPoint[], options: DrivingOptions): Track {
  const { height, limit, acceleration, startSpeed = 0, endSpeed = 0, slowEnd = 0, reverse = false } = options;
  const points = resampleEvenly(line, options.step);
  const count = points.length;
  const step = lineLength(points) / Math.max(1, count - 1);
  let before = courseBetween(points[0], points[1]);
  const speeds = points.map((point, index) => {
    if (index === 0) return startSpeed;
    if (index === count - 1) return endSpeed;
    const onward = courseBetween(point, points[index + 1]);
    const turn = turnBetween(before, onward);
    before = onward;
    const radius = step / Math.max(1e-4, Math.abs((turn * Math.PI) / 180));
    const speedLimit = (count - 1 - index) * step < slowEnd ? STAND_SPEED : (options.limitAt?.(index * step) ?? limit);
    return Math.max(1.2, Math.min(speedLimit, Math.sqrt(TURN_ACCELERATION * radius)));
  });
  for (let index = 1; index < count; index++)
    speeds[index] = Math.min(speeds[index], Math.sqrt(speeds[index - 1] ** 2 + 2 * acceleration * step));
  for (let index = count - 2; index >= 0; index--)
    speeds[index] = Math.min(speeds[index], Math.sqrt(speeds[index + 1] ** 2 + 2 * acceleration * step));

  const writer = createTrackWriter();
  let time = 0;
  for (let index = 0; index < count; index++) {
    if (index) time += (2 * step) / Math.max(0.4, speeds[index - 1] + speeds[index]);
    const ahead = courseBetween(points[Math.max(0, index - 1)], points[Math.min(count - 1, index + 1)]);
    writer.add(time, points[index], height, (ahead + (reverse ? 540 : 360)) % 360);
  }
  return writer.finish();
}

function createWaitingTrack(point: RegionPoint, previousTrack: Track, seconds: number): Track {
  const writer = createTrackWriter();
  const heading = previousTrack.values[previousTrack.values.length - 1];
  const height = previousTrack.values[previousTrack.values.length - 2];
  writer.add(0, point, height, heading);
  writer.add(seconds, point, height, heading);
  return writer.finish();
}

function runwayEntryTime({ times, values }: Track, end: RunwayEnd): number {
  for (let index = times.length - 1; index > 0; index--) {
    if (runwayPositionOf(end, [values[4 * index], values[4 * index + 1]]).across > CLEAR_OF_RUNWAY_M)
      return times[index];
  }
  return 0;
}

function runwayExitTime({ times, values }: Track, end: RunwayEnd): number {
  for (let index = 0; index < times.length; index++) {
    if (runwayPositionOf(end, [values[4 * index], values[4 * index + 1]]).across > CLEAR_OF_RUNWAY_M)
      return times[index];
  }
  return times[times.length - 1];
}
