import { apart, courseBetween, moved, type RegionPoint, turnBetween } from '../region';
import type { Performance } from '../timetable/fleet';
import type { Airfield, RunwayEnd, Stand } from './airfield';
import type { Manner } from './manners';
import { placeOnRunway, type TaxiRoute } from './taxi-network';
import {
  createTrackWriter,
  durationOf,
  evenly,
  joinTracks,
  lengthOf,
  roundCorners,
  type Track,
  towards,
} from './track';

/** An aircraft's way on the ground; seconds count from its first pose. */
export type GroundMove = {
  kind: 'departure' | 'arrival';
  track: Track;
  /** While it is on the runway, or so near that nobody else may use it. */
  runwayFrom: number;
  runwayTo: number;
  /** Where it lifts off or touches down, and how far that is along the runway. */
  runwayPoint: RegionPoint;
  along: number;
};

const TAXI_SPEED = 10.5;
const TURN_ACCELERATION = 0.8; // sideways, what passengers hardly notice
const STAND_SPEED = 3.5;
const PUSH_SPEED = 1.6;
const UNCOUPLE_S = 55; // engines start, the tug leaves
const LINE_UP_M = 45; // from the junction until the nose points along the runway
/** m/s² at the greatest take-off weight. */
const TAKE_OFF_ACCELERATION = { turboprop: 1.6, heavy: 1.55, usual: 1.8 };
const ROLLING_START_MPS = 4;
const RUNWAY_RESERVE_M = 350; // on a short runway nobody leaves so heavy that less is left
const HARDEST_BRAKING = 2.5; // where the runway is too short for less
const ROLLS_TO_EXIT_MPS = 24; // who has braked early lets it run
const FREE_ROLL_S = 3; // the nose comes down before the brakes take hold
const CORNER_M = 22;
const HIGH_SPEED_EXIT = { turnDeg: 45, speed: TAXI_SPEED };
const EXIT_SPEED = 8;
const LATEST_ENTRY_M = 450; // a take-off may begin this far into the runway
const CLEAR_OF_RUNWAY_M = 75;
const BEHIND_NOSE_WHEEL_M = 5.5; // the nose wheel stands this far behind the nose

/** Where the middle of an aircraft stands when its nose wheel is on the stand's mark. */
export function parkedPoint({ axis }: Stand, { length }: Performance): RegionPoint {
  const back = length / 2 - BEHIND_NOSE_WHEEL_M;
  return towards(axis[0], axis[axis.length - 1], Math.min(back, apart(axis[0], axis[axis.length - 1]) * 0.9));
}

export const noseCourse = ({ axis }: Stand): number => courseBetween(axis[axis.length - 1], axis[0]);

/** From the stand to lift-off: pushed back onto the taxiway, to the runway's start, and along it. */
export function departureMove(
  { taxiways, elevation }: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
  { weight, waitS }: Manner,
): GroundMove | undefined {
  const startSpeed = waitS ? 0 : ROLLING_START_MPS;
  const finish = (point: RegionPoint, course: number): number => {
    const { along, aside } = placeOnRunway(end, point);
    if (aside > 5 || along > LATEST_ENTRY_M || Math.abs(turnBetween(course, end.course)) > 130)
      return Number.POSITIVE_INFINITY;
    return Math.max(0, along) / 2;
  };
  const ways = stand.bends.flatMap((bend, index) => {
    const nose = courseBetween(bend[bend.length - 1], bend[bend.length - 2]);
    const route = remembered(routes, stand, `${end.name} from ${index}`, () =>
      taxiways.route(bend[bend.length - 1], nose, finish),
    );
    return route ? [{ bend, route }] : [];
  });
  if (!ways.length) return undefined;
  const { bend, route } = ways.reduce((best, way) => (way.route.cost < best.route.cost ? way : best));

  const backwards = roundCorners([parkedPoint(stand, performance), ...bend], () => 10, 3);
  const push = drive(backwards, { height: elevation, limit: PUSH_SPEED, acceleration: 0.25, step: 3, reverse: true });
  const entry = route.points[route.points.length - 1];
  const linedUp = moved(entry, end.course, LINE_UP_M);
  const limit = performance.turboprop ? TAXI_SPEED * 0.9 : TAXI_SPEED;
  const taxi = remembered(taxis, route, `${limit} ${startSpeed}`, () =>
    drive(
      roundCorners([...route.points, linedUp], (turn) => (turn > 30 ? CORNER_M * 1.6 : CORNER_M)),
      { height: elevation, limit, acceleration: 0.5, step: 6, endSpeed: startSpeed },
    ),
  );
  const speed = performance.liftOffSpeed;
  const { turboprop, heavy } = performance;
  const thrust = TAKE_OFF_ACCELERATION[turboprop ? 'turboprop' : heavy ? 'heavy' : 'usual'] / weight;
  const left = end.length - placeOnRunway(end, linedUp).along - RUNWAY_RESERVE_M;
  const acceleration = Math.max(thrust, speed ** 2 / (2 * left));
  const rollLength = (speed ** 2 - startSpeed ** 2) / (2 * acceleration);
  const liftOff = moved(linedUp, end.course, rollLength);
  const roll = drive([linedUp, liftOff], {
    height: elevation,
    limit: speed,
    acceleration,
    step: 8,
    startSpeed,
    endSpeed: speed,
  });
  const track = joinTracks(
    push,
    wait(backwards[backwards.length - 1], push, UNCOUPLE_S),
    taxi,
    wait(linedUp, taxi, waitS),
    roll,
  );
  return {
    kind: 'departure',
    track,
    runwayFrom: entersRunwayAt(track, end) - 8,
    runwayTo: durationOf(track) + 14,
    runwayPoint: liftOff,
    along: placeOnRunway(end, liftOff).along,
  };
}

/** From touchdown to the stand, by the exit that gets there soonest. */
export const arrivalMove = (
  airfield: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
  manner: Manner,
) =>
  landWith(manner, airfield, stand, end, performance) ??
  landWith({ ...manner, braking: HARDEST_BRAKING }, airfield, stand, end, performance);

function landWith(
  { braking, touchdownM }: Manner,
  { taxiways, elevation }: Airfield,
  stand: Stand,
  end: RunwayEnd,
  performance: Performance,
): GroundMove | undefined {
  const touchdownSpeed = performance.approachSpeed * 0.97;
  const touchdownAlong = end.displaced + touchdownM;
  const entries = stand.bends.map((bend) => ({
    bend,
    place: bend[bend.length - 1],
    course: courseBetween(bend[bend.length - 1], bend[bend.length - 2]),
  }));
  const finish = (point: RegionPoint, course: number): number =>
    entries.some(({ place, course: into }) => apart(place, point) < 1 && Math.abs(turnBetween(course, into)) < 60)
      ? 0
      : Number.POSITIVE_INFINITY;

  let best: { cost: number; points: readonly RegionPoint[]; along: number; speed: number } | undefined;
  const exits = taxiways.junctions(end).sort((left, right) => left.along - right.along);
  let tried = 0;
  for (const { point, along } of exits) {
    const free = along - touchdownAlong;
    const reached = Math.sqrt(Math.max(0, touchdownSpeed ** 2 - 2 * braking * (free - FREE_ROLL_S * touchdownSpeed)));
    if (free < 600 || reached > HIGH_SPEED_EXIT.speed || tried > 4) continue;
    const route = remembered(routes, stand, `${end.name} at ${along}`, () => taxiways.route(point, end.course, finish));
    if (!route) continue;
    const turn = Math.abs(turnBetween(end.course, courseBetween(route.points[0], route.points[1])));
    const speed = turn < HIGH_SPEED_EXIT.turnDeg ? HIGH_SPEED_EXIT.speed : EXIT_SPEED;
    if (reached > speed) continue;
    tried++;
    const cost = route.cost + along;
    if (!best || cost < best.cost) best = { cost, points: route.points, along, speed };
  }
  if (!best) return undefined;

  const { points, speed } = best;
  const last = points[points.length - 1];
  const { bend } = entries.find(({ place }) => apart(place, last) < 1)!;
  const touchdown = moved(end.from, end.course, (touchdownAlong * apart(end.from, end.to)) / end.length);
  const beforeExit = towards(points[0], touchdown, 30);
  const roll = drive([touchdown, beforeExit], {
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
  const way = [beforeExit, ...points, ...bend.slice(0, -1).reverse(), parkedPoint(stand, performance)];
  const taxi = drive(
    roundCorners(way, (turn) => (turn > 30 ? CORNER_M * 1.6 : CORNER_M)),
    {
      height: elevation,
      limit: performance.turboprop ? TAXI_SPEED * 0.9 : TAXI_SPEED,
      acceleration: 0.55,
      step: 6,
      startSpeed: speed,
      slowEnd: lengthOf(bend) + 60,
    },
  );
  const track = joinTracks(roll, taxi);
  return {
    kind: 'arrival',
    track,
    runwayFrom: -12,
    runwayTo: leavesRunwayAt(track, end) + 4,
    runwayPoint: touchdown,
    along: touchdownAlong,
  };
}

// Aircraft of all types take the same ways, so each is sought once, and most drive along it at the same speed.
const routes: Memory<Stand, TaxiRoute | undefined> = new WeakMap();
const taxis: Memory<TaxiRoute, Track> = new WeakMap();

type Memory<Key extends object, Value> = WeakMap<Key, Map<string, Value>>;

function remembered<Key extends object, Value>(
  memory: Memory<Key, Value>,
  key: Key,
  name: string,
  find: () => Value,
): Value {
  let known = memory.get(key);
  if (!known) memory.set(key, (known = new Map()));
  if (!known.has(name)) known.set(name, find());
  return known.get(name)!;
}

type Drive = {
  height: number;
  limit: number;
  acceleration: number;
  step: number;
  startSpeed?: number;
  endSpeed?: number;
  /** A lower limit at some distance from the start. */
  limitAt?(metres: number): number;
  /** Metres before the end from which it creeps. */
  slowEnd?: number;
  /** The nose points backwards: a pushback. */
  reverse?: boolean;
};

/** Moves along a line, slower in bends, never changing speed faster than the acceleration allows. */
function drive(line: readonly RegionPoint[], options: Drive): Track {
  const { height, limit, acceleration, startSpeed = 0, endSpeed = 0, slowEnd = 0, reverse = false } = options;
  const points = evenly(line, options.step);
  const count = points.length;
  const step = lengthOf(points) / Math.max(1, count - 1);
  let before = courseBetween(points[0], points[1]);
  const speeds = points.map((point, index) => {
    if (index === 0) return startSpeed;
    if (index === count - 1) return endSpeed;
    const onward = courseBetween(point, points[index + 1]);
    const turn = turnBetween(before, onward);
    before = onward;
    const radius = step / Math.max(1e-4, Math.abs((turn * Math.PI) / 180));
    const creeping = (count - 1 - index) * step < slowEnd ? STAND_SPEED : (options.limitAt?.(index * step) ?? limit);
    return Math.max(1.2, Math.min(creeping, Math.sqrt(TURN_ACCELERATION * radius)));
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

function wait(point: RegionPoint, after: Track, seconds: number): Track {
  const writer = createTrackWriter();
  const heading = after.values[after.values.length - 1];
  const height = after.values[after.values.length - 2];
  writer.add(0, point, height, heading);
  writer.add(seconds, point, height, heading);
  return writer.finish();
}

function entersRunwayAt({ times, values }: Track, end: RunwayEnd): number {
  for (let index = times.length - 1; index > 0; index--) {
    if (placeOnRunway(end, [values[4 * index], values[4 * index + 1]]).aside > CLEAR_OF_RUNWAY_M) return times[index];
  }
  return 0;
}

function leavesRunwayAt({ times, values }: Track, end: RunwayEnd): number {
  for (let index = 0; index < times.length; index++) {
    if (placeOnRunway(end, [values[4 * index], values[4 * index + 1]]).aside > CLEAR_OF_RUNWAY_M) return times[index];
  }
  return times[times.length - 1];
}
