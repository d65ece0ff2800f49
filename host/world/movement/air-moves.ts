import type { Place } from '../places';
import { apart, courseBetween, moved, type RegionPoint } from '../region';
import type { Performance } from '../timetable/fleet';
import { approach, borderGate, leave } from './air-routes';
import type { RunwayEnd } from './airfield';
import { createTrackWriter, joinTracks, placesAlong, roundCorners, type Track } from './track';

/** A runway end and the place on it, or over it, where the flight begins or ends. */
type AirEnd = {
  end: RunwayEnd;
  point: RegionPoint;
  /** Metres above the runway and metres a second, where it is not on the ground. */
  height?: number;
  speed?: number;
  /** m/s above its approach speed that a landing aircraft loses only on the last kilometres. */
  slowsLateMps?: number;
};

type AirMove = {
  /** Absent: the flight comes from abroad. */
  takeOff?: AirEnd;
  landing?: AirEnd;
  /** The place abroad, where one end is missing. */
  abroad?: Place;
  performance: Performance;
};

const GLIDE = Math.tan((3 * Math.PI) / 180);
const LEVEL_M = 915; // the height at which aircraft meet the glide path
const LEVEL_LENGTH_M = 9000;
const DESCENT = 0.052;
const SPEED_LIMIT = 128; // 250 knots
const SPEED_LIMIT_HEIGHT_M = 3050;
const TURN_RADIUS_M = 5000;
const TURBOPROP_ROOM = 0.7;
const SAMPLES = { nearM: 300, farM: 2400, departureM: 45_000, arrivalM: 65_000 };
const SLOWS_LATE_M = { from: 5000, to: 2000 };
const MISSED = { beforeThresholdM: 1300, ceilingM: 1200 };

/** From lift-off, or from the border, to touchdown, or to the border. */
export function airMove({ takeOff, landing, abroad, performance }: AirMove): Track {
  return fly(takeOff, landing, abroad, performance);
}

/** A flight that breaks off its approach just before the runway, flies round and lands at the second attempt. */
export function airMoveWithGoAround({ landing, abroad, performance }: AirMove): Track {
  const { end, point } = landing!;
  const missedAt = moved(end.from, end.course + 180, MISSED.beforeThresholdM);
  const over = { end, point: missedAt, height: apart(missedAt, point) * GLIDE, speed: performance.approachSpeed };
  const first = fly(undefined, over, abroad, performance);
  return joinTracks(first, fly(over, landing, abroad, performance, MISSED.ceilingM));
}

function fly(
  takeOff: AirEnd | undefined,
  landing: AirEnd | undefined,
  abroad: Place | undefined,
  performance: Performance,
  highest = Number.POSITIVE_INFINITY,
): Track {
  const room = performance.turboprop ? TURBOPROP_ROOM : 1;
  const start = takeOff ? takeOff.point : borderGate(middleOf(landing!.end), abroad!, 'in');
  const finish = landing ? landing.point : borderGate(middleOf(takeOff!.end), abroad!, 'out');
  const onSameRunway = takeOff?.end === landing?.end;
  const arrival = landing
    ? approach(
        landing.end,
        takeOff ? (onSameRunway ? moved(start, landing.end.course + 10, 1e5) : middleOf(takeOff.end)) : start,
        room,
      )
    : [];
  const fixes = [start, ...(takeOff ? leave(takeOff.end, arrival[0] ?? finish, room) : []), ...arrival, finish];
  const reach = (turn: number) => TURN_RADIUS_M * room * Math.tan((Math.min(turn, 150) * Math.PI) / 360);
  const { points, along } = placesAlong(roundCorners(fixes, reach, 400), (at, total) =>
    (takeOff && at < SAMPLES.departureM) || (landing && total - at < SAMPLES.arrivalM) ? SAMPLES.nearM : SAMPLES.farM,
  );

  const total = along[along.length - 1];
  const ceiling = Math.min(performance.cruiseHeight, total * 0.045 + 900, highest);
  const heights = points.map(() => ceiling);
  const speeds = points.map(() => usualSpeed(ceiling, performance));
  if (takeOff) climb(takeOff, along, heights, speeds, performance);
  if (landing) descend(landing, along, heights, speeds, performance, room);

  const writer = createTrackWriter();
  let time = 0;
  for (let index = 0; index < points.length; index++) {
    if (index) time += (2 * (along[index] - along[index - 1])) / (speeds[index] + speeds[index - 1]);
    const ahead = courseBetween(points[Math.max(0, index - 1)], points[Math.min(points.length - 1, index + 1)]);
    writer.add(time, points[index], heights[index], ahead);
  }
  return writer.finish();
}

const middleOf = ({ from, to }: RunwayEnd): RegionPoint => [(from[0] + to[0]) / 2, (from[1] + to[1]) / 2];

/** What a type flies at a height when nothing slows it down. */
function usualSpeed(height: number, { cruiseSpeed, cruiseHeight }: Performance): number {
  const limit = Math.min(SPEED_LIMIT, cruiseSpeed);
  const above = (height - SPEED_LIMIT_HEIGHT_M) / Math.max(1, cruiseHeight - SPEED_LIMIT_HEIGHT_M);
  return limit + (cruiseSpeed - limit) * Math.min(1, Math.max(0, above));
}

function climb(
  { end, height: above = 0, speed: initial }: AirEnd,
  along: readonly number[],
  heights: number[],
  speeds: number[],
  performance: Performance,
): void {
  const ceiling = heights[0];
  const { liftOffSpeed, climbRate, cruiseHeight } = performance;
  let height = end.elevation + above;
  let speed = initial ?? liftOffSpeed;
  for (let index = 0; index < along.length; index++) {
    heights[index] = Math.min(height, ceiling);
    speeds[index] = speed;
    const seconds = ((along[index + 1] ?? 0) - along[index]) / speed;
    const wanted = height < end.elevation + 600 ? liftOffSpeed + 8 : usualSpeed(heights[index], performance);
    speed += Math.min(Math.max(wanted - speed, 0), 0.6 * seconds);
    height += climbRate * (1 - (0.5 * height) / cruiseHeight) * seconds;
  }
}

function descend(
  { end, height: above = 0, slowsLateMps = 0 }: AirEnd,
  along: readonly number[],
  heights: number[],
  speeds: number[],
  performance: Performance,
  room: number,
): void {
  const total = along[along.length - 1] + above / GLIDE; // as if the glide path went on to the ground
  for (let index = along.length - 1; index >= 0; index--) {
    const left = total - along[index];
    const late =
      slowsLateMps * Math.min(1, Math.max(0, (left - SLOWS_LATE_M.to) / (SLOWS_LATE_M.from - SLOWS_LATE_M.to)));
    heights[index] = Math.min(heights[index], end.elevation + glideHeight(left));
    speeds[index] = Math.min(
      speeds[index],
      Math.max(approachSpeedAt(left, performance.approachSpeed, room), performance.approachSpeed - 2 + late),
      usualSpeed(heights[index], performance),
    );
  }
}

/** Height above the runway with this much way left to touchdown. */
function glideHeight(left: number): number {
  const glide = LEVEL_M / GLIDE;
  if (left < glide) return left * GLIDE;
  return LEVEL_M + Math.max(0, left - glide - LEVEL_LENGTH_M) * DESCENT;
}

/** Metres left to touchdown, and how much faster than its approach speed an aircraft may be there. */
const SLOWING: readonly (readonly [left: number, faster: number])[] = [
  [0, -2],
  [300, 0],
  [7500, 2],
  [16_000, 22],
  [34_000, 45],
  [60_000, 300],
];

function approachSpeedAt(left: number, approachSpeed: number, room: number): number {
  const next = SLOWING.findIndex(([at]) => at > left);
  if (next < 1) return Number.POSITIVE_INFINITY;
  const [from, slow] = SLOWING[next - 1];
  const [to, quick] = SLOWING[next];
  return approachSpeed + room * (slow + ((quick - slow) * (left - from)) / (to - from));
}
