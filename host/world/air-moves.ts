import type { RunwayEnd } from './airfield';
import type { Performance } from './fleet';
import type { Place } from './places';
import {
  apart,
  courseBetween,
  latitudeOf,
  longitudeOf,
  moved,
  type RegionPoint,
  toRegion,
  turnBetween,
} from './region';
import { createTrackWriter, evenly, roundCorners, type Track } from './track';

// Where the airways leave the airspace round Taiwan: estimates of the reporting points on its border.
const GATES: readonly RegionPoint[] = [
  toRegion(26.9, 123.5),
  toRegion(26.95, 121.9),
  toRegion(26.3, 119.6),
  toRegion(24.7, 118.1),
  toRegion(22.5, 117.5),
  toRegion(21, 118.7),
  toRegion(21, 120.9),
  toRegion(22.3, 123.9),
  toRegion(25.4, 123.9),
];
const LANE_M = 7000; // traffic keeps this far to the right of an airway's middle

const GLIDE = Math.tan((3 * Math.PI) / 180);
const LEVEL_M = 915; // the height at which aircraft meet the glide path
const LEVEL_LENGTH_M = 9000;
const DESCENT = 0.052;
const SPEED_LIMIT = 128; // 250 knots
const SPEED_LIMIT_HEIGHT_M = 3050;
const SAMPLE_M = 300;
const CIRCUIT_HEIGHT_M = 900;

export type AirMove = {
  /** The runway and the place of lift-off; absent: the flight comes from abroad. */
  takeOff?: { end: RunwayEnd; point: RegionPoint };
  landing?: { end: RunwayEnd; point: RegionPoint; goAround?: boolean };
  /** The place abroad, where one end is missing. */
  abroad?: Place;
  performance: Performance;
};

/** From lift-off, or from the border, to touchdown, or to the border. */
export function airMove({ takeOff, landing, abroad, performance }: AirMove): Track {
  const centre = (end: RunwayEnd): RegionPoint => [(end.from[0] + end.to[0]) / 2, (end.from[1] + end.to[1]) / 2];
  const start = takeOff ? takeOff.point : borderGate(centre(landing!.end), abroad!, 'in');
  const finish = landing ? landing.point : borderGate(centre(takeOff!.end), abroad!, 'out');
  const size = performance.turboprop ? 0.6 : 1;
  const arrival = landing ? approach(landing.end, takeOff ? centre(takeOff.end) : start, size) : [];
  const missed = landing?.goAround ? circuit(landing.end, size) : [];
  const firstFix = arrival[0] ?? finish;
  const line = [start, ...(takeOff ? leave(takeOff.end, firstFix, size) : []), ...arrival, ...missed, finish];
  const radius = 3400 * size;
  const points = evenly(
    roundCorners(line, (turn) => radius * Math.tan((Math.min(turn, 150) * Math.PI) / 360), 400),
    SAMPLE_M,
  );
  const step = points.length > 1 ? apart(points[0], points[1]) : SAMPLE_M;
  const along = evenSteps(points);

  const { cruiseSpeed, approachSpeed, liftOffSpeed, climbRate } = performance;
  const total = along[along.length - 1];
  const ceiling = Math.min(performance.cruiseHeight, total * 0.045 + 900);
  const fast = (height: number): number => {
    const limit = Math.min(SPEED_LIMIT, cruiseSpeed);
    if (height < SPEED_LIMIT_HEIGHT_M) return limit;
    const share = (height - SPEED_LIMIT_HEIGHT_M) / Math.max(1, performance.cruiseHeight - SPEED_LIMIT_HEIGHT_M);
    return limit + (cruiseSpeed - limit) * Math.min(1, share);
  };

  const heights = points.map(() => ceiling);
  const speeds = points.map(() => cruiseSpeed);
  if (takeOff) {
    let height = takeOff.end.elevation;
    let speed = liftOffSpeed;
    for (let index = 0; index < points.length && height < ceiling; index++) {
      heights[index] = height;
      speeds[index] = speed;
      const seconds = step / speed;
      const wanted = height < takeOff.end.elevation + 600 ? liftOffSpeed + 8 : fast(height);
      speed += Math.min(Math.max(wanted - speed, 0), 0.6 * seconds);
      height += climbRate * (1 - (0.5 * height) / performance.cruiseHeight) * seconds;
    }
  }
  if (landing) {
    const ground = landing.end.elevation;
    const missedAt = landing.goAround ? total - circuitLength(points, along, landing.end) : -1;
    for (let index = points.length - 1; index >= 0; index--) {
      const left = total - along[index];
      heights[index] = Math.min(heights[index], ground + descentHeight(left));
      speeds[index] = Math.min(speeds[index], approachSpeedAt(left, approachSpeed, size), fast(heights[index]));
    }
    if (missedAt > 0) {
      for (let index = 0; index < points.length; index++) {
        const past = along[index] - missedAt;
        const low = ground + 70 + (past < 0 ? -past * GLIDE : Math.max(0, past - 400) * 0.1);
        if (past < 18_000) heights[index] = Math.min(heights[index] + 4000, low, ground + CIRCUIT_HEIGHT_M);
        if (past > -9000 && past < 3000) speeds[index] = approachSpeed;
      }
    }
  }

  const writer = createTrackWriter();
  let time = 0;
  for (let index = 0; index < points.length; index++) {
    if (index) time += (2 * (along[index] - along[index - 1])) / (speeds[index] + speeds[index - 1]);
    const ahead = courseBetween(points[Math.max(0, index - 1)], points[Math.min(points.length - 1, index + 1)]);
    writer.add(time, points[index], heights[index], (ahead + 360) % 360);
  }
  return writer.finish();
}

function evenSteps(points: readonly RegionPoint[]): number[] {
  const along = [0];
  for (let index = 1; index < points.length; index++)
    along.push(along[index - 1] + apart(points[index - 1], points[index]));
  return along;
}

/** Height above the runway with this much way left to touchdown. */
function descentHeight(left: number): number {
  const glide = LEVEL_M / GLIDE;
  if (left < glide) return left * GLIDE;
  return LEVEL_M + Math.max(0, left - glide - LEVEL_LENGTH_M) * DESCENT;
}

function approachSpeedAt(left: number, approachSpeed: number, size: number): number {
  const fixes = [
    [0, approachSpeed * 0.97],
    [300, approachSpeed],
    [7500, approachSpeed * 1.03],
    [16_000, approachSpeed + 22 * size],
    [34_000, approachSpeed + 45 * size],
    [60_000, 400],
  ];
  for (let index = 1; index < fixes.length; index++) {
    const [from, slow] = fixes[index - 1];
    const [to, quick] = fixes[index];
    if (left < to) return slow + ((quick - slow) * (left - from)) / (to - from);
  }
  return Number.POSITIVE_INFINITY;
}

/** Straight ahead first, then round to the next fix, on a wide way where that lies behind. */
function leave(end: RunwayEnd, next: RegionPoint, size: number): RegionPoint[] {
  const ahead = moved(end.to, end.course, 5500 * size);
  const turn = turnBetween(end.course, courseBetween(ahead, next));
  if (Math.abs(turn) < 95) return [ahead];
  return [ahead, moved(ahead, end.course + Math.sign(turn) * 90, 10_000 * size)];
}

/** Fixes from the side that the flight comes from to the last turn before the runway. */
function approach(end: RunwayEnd, from: RegionPoint, size: number): RegionPoint[] {
  const outwards = end.course + 180;
  const lastTurn = moved(end.from, outwards, 19_500 * size);
  const offset = turnBetween(outwards, courseBetween(end.from, from));
  const side = outwards + (Math.sign(offset) || 1) * 90;
  const aside = 10_500 * size;
  if (Math.abs(offset) < 50) return [moved(lastTurn, outwards + Math.sign(offset) * 25, 13_000 * size), lastTurn];
  const base = moved(lastTurn, side, aside);
  return Math.abs(offset) < 105 ? [base, lastTurn] : [moved(end.from, side, aside), base, lastTurn];
}

/** Over the runway after a missed approach, round to the left, and back to the last turn. */
function circuit(end: RunwayEnd, size: number): RegionPoint[] {
  const aside = 9000 * size;
  const beyond = moved(end.to, end.course, 9000 * size);
  const lastTurn = moved(end.from, end.course + 180, 19_500 * size);
  return [end.from, beyond, moved(beyond, end.course - 90, aside), moved(lastTurn, end.course - 90, aside), lastTurn];
}

/** How much way is left when the flight first comes to the runway's start. */
function circuitLength(points: readonly RegionPoint[], along: readonly number[], end: RunwayEnd): number {
  const over = points.findIndex((point) => apart(point, end.from) < SAMPLE_M);
  return along[along.length - 1] - along[Math.max(0, over)];
}

/** The border gate nearest to the way to a place abroad, with the lanes of both directions apart. */
function borderGate(airport: RegionPoint, place: Place, direction: 'in' | 'out'): RegionPoint {
  const wanted = greatCircleCourse(airport, place);
  const off = (gate: RegionPoint) => Math.abs(turnBetween(wanted, courseBetween(airport, gate)));
  const near = toRegion(place.latitude, place.longitude);
  const gate = GATES.reduce((best, one) => (off(one) < off(best) ? one : best));
  if (apart(airport, near) < apart(airport, gate)) return near;
  const course = courseBetween(airport, gate);
  return moved(gate, course + (direction === 'out' ? 90 : -90), LANE_M);
}

function greatCircleCourse(from: RegionPoint, { latitude, longitude }: Place): number {
  const degrees = [latitudeOf(from[1]), latitude, longitude - longitudeOf(from[0])];
  const [a, b, turn] = degrees.map((angle) => (angle * Math.PI) / 180);
  return (
    (Math.atan2(Math.sin(turn) * Math.cos(b), Math.cos(a) * Math.sin(b) - Math.sin(a) * Math.cos(b) * Math.cos(turn)) *
      180) /
    Math.PI
  );
}
