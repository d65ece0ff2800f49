import type { Place } from '../places';
import { courseBetween, distanceBetween, offsetPoint, type RegionPoint } from '../region';
import type { Performance } from '../timetable/fleet';
import { approachWaypoints, borderPoint, departureWaypoints } from './air-routes';
import type { RunwayEnd } from './airfield';
import { createTrackWriter, joinTracks, resampleLine, roundCorners, type Track } from './track';

/** The runway where a track in the air begins or ends. `point` lies on the runway or above it. */
type AirEnd = {
  end: RunwayEnd;
  point: RegionPoint;
  /** Height of `point` above the runway, metres. Only set if the track begins or ends in the air. */
  height?: number;
  /** Speed at `point`, m/s. */
  speed?: number;
  /** How much faster than its approach speed an aircraft still is 5 km before touchdown, m/s. */
  excessSpeedMps?: number;
};

type AirTrackOptions = {
  /** Undefined if the flight comes from another country. */
  takeOff?: AirEnd;
  landing?: AirEnd;
  /** The foreign airport, if the flight departs from one or goes to one. */
  abroad?: Place;
  performance: Performance;
};

const GLIDE = Math.tan((3 * Math.PI) / 180);
const LEVEL_M = 915; // height of the level flight before the glide path
const LEVEL_LENGTH_M = 9000;
const DESCENT = 0.052;
const SPEED_LIMIT = 128; // m/s, equal to 250 knots; applies below `SPEED_LIMIT_HEIGHT_M`
const SPEED_LIMIT_HEIGHT_M = 3050;
/** Up to `heightM` above the runway, an aircraft climbs steeply, and flies only `excessMps` faster than at lift-off. */
const STEEP_CLIMB = { heightM: 600, excessMps: 8 };
const CLIMB_ACCELERATION = 0.6; // m/s²
const TURN_RADIUS_M = 5000;
const TURBOPROP_DISTANCE_FACTOR = 0.7; // turboprops need shorter distances for turns and approaches
const SAMPLES = { nearM: 300, farM: 2400, departureM: 45_000, arrivalM: 65_000 };
/** Distances to the touchdown between which an aircraft loses the rest of its excess speed. */
const EXCESS_SPEED_FADES_M = { from: 5000, to: 2000 };
const TOUCHDOWN_SLOWER_MPS = 2; // an aircraft touches down this much slower than its approach speed
const MISSED = { beforeThresholdM: 1300, ceilingM: 1200 };

/**
 * Returns the track of a flight in the air, from lift-off to touchdown. For flights from or to other countries, the
 * track begins or ends at the border of Taiwan's airspace.
 */
export function createAirTrack({ takeOff, landing, abroad, performance }: AirTrackOptions): Track {
  return createTrack(takeOff, landing, abroad, performance);
}

/**
 * Returns the track of a flight that breaks off its first approach just before the runway, and lands at the second
 * attempt.
 */
export function createGoAroundTrack({ landing, abroad, performance }: AirTrackOptions): Track {
  const { end, point } = landing!;
  const missedPoint = offsetPoint(end.start, end.course + 180, MISSED.beforeThresholdM);
  const missedApproach = {
    end,
    point: missedPoint,
    height: distanceBetween(missedPoint, point) * GLIDE,
    speed: performance.approachSpeed,
  };
  const firstApproach = createTrack(undefined, missedApproach, abroad, performance);
  return joinTracks(firstApproach, createTrack(missedApproach, landing, abroad, performance, MISSED.ceilingM));
}

function createTrack(
  takeOff: AirEnd | undefined,
  landing: AirEnd | undefined,
  abroad: Place | undefined,
  performance: Performance,
  maxHeight = Number.POSITIVE_INFINITY,
): Track {
  const distanceFactor = performance.turboprop ? TURBOPROP_DISTANCE_FACTOR : 1;
  const start = takeOff ? takeOff.point : borderPoint(runwayMiddle(landing!.end), abroad!, 'in');
  const finish = landing ? landing.point : borderPoint(runwayMiddle(takeOff!.end), abroad!, 'out');
  const onSameRunway = takeOff?.end === landing?.end;
  const arrivalWaypoints = landing
    ? approachWaypoints(
        landing.end,
        takeOff ? (onSameRunway ? offsetPoint(start, landing.end.course + 10, 1e5) : runwayMiddle(takeOff.end)) : start,
        distanceFactor,
      )
    : [];
  const waypoints = [
    start,
    ...(takeOff ? departureWaypoints(takeOff.end, arrivalWaypoints[0] ?? finish, distanceFactor) : []),
    ...arrivalWaypoints,
    finish,
  ];
  const cornerLength = (turn: number) =>
    TURN_RADIUS_M * distanceFactor * Math.tan((Math.min(turn, 150) * Math.PI) / 360);
  const { points, along } = resampleLine(roundCorners(waypoints, cornerLength, 400), (at, total) =>
    (takeOff && at < SAMPLES.departureM) || (landing && total - at < SAMPLES.arrivalM) ? SAMPLES.nearM : SAMPLES.farM,
  );

  const total = along[along.length - 1];
  const ceiling = Math.min(performance.cruiseHeight, total * 0.045 + 900, maxHeight);
  const heights = points.map(() => ceiling);
  const speeds = points.map(() => normalSpeedAt(ceiling, performance));
  if (takeOff) applyClimb(takeOff, along, heights, speeds, performance);
  if (landing) limitToDescent(landing, along, heights, speeds, performance, distanceFactor);

  const writer = createTrackWriter();
  let time = 0;
  for (let index = 0; index < points.length; index++) {
    if (index) time += (2 * (along[index] - along[index - 1])) / (speeds[index] + speeds[index - 1]);
    const ahead = courseBetween(points[Math.max(0, index - 1)], points[Math.min(points.length - 1, index + 1)]);
    writer.add(time, points[index], heights[index], ahead);
  }
  return writer.finish();
}

const runwayMiddle = ({ start, farEnd }: RunwayEnd): RegionPoint => [
  (start[0] + farEnd[0]) / 2,
  (start[1] + farEnd[1]) / 2,
];

/** Returns the speed at which an aircraft type flies at a height, m/s. Approaches and climbs can be slower. */
function normalSpeedAt(height: number, { cruiseSpeed, cruiseHeight }: Performance): number {
  const limit = Math.min(SPEED_LIMIT, cruiseSpeed);
  const above = (height - SPEED_LIMIT_HEIGHT_M) / Math.max(1, cruiseHeight - SPEED_LIMIT_HEIGHT_M);
  return limit + (cruiseSpeed - limit) * Math.min(1, Math.max(0, above));
}

/**
 * Sets the heights and speeds of a track that begins with a take-off. `along` has the distance of each point from the
 * start of the track, metres.
 */
function applyClimb(
  { end, height: heightAboveRunway = 0, speed: initial }: AirEnd,
  along: readonly number[],
  heights: number[],
  speeds: number[],
  performance: Performance,
): void {
  const ceiling = heights[0];
  const { liftOffSpeed, climbRate, cruiseHeight } = performance;
  let height = end.elevation + heightAboveRunway;
  let speed = initial ?? liftOffSpeed;
  for (let index = 0; index < along.length; index++) {
    heights[index] = Math.min(height, ceiling);
    speeds[index] = speed;
    const seconds = ((along[index + 1] ?? 0) - along[index]) / speed;
    const climbsSteeply = height < end.elevation + STEEP_CLIMB.heightM;
    const targetSpeed = climbsSteeply
      ? liftOffSpeed + STEEP_CLIMB.excessMps
      : normalSpeedAt(heights[index], performance);
    speed += Math.min(Math.max(targetSpeed - speed, 0), CLIMB_ACCELERATION * seconds);
    height += climbRate * (1 - (0.5 * height) / cruiseHeight) * seconds;
  }
}

/**
 * Lowers the heights and speeds of a track where this is necessary for its landing. `along` has the distance of each
 * point from the start of the track, metres.
 */
function limitToDescent(
  { end, height: heightAboveRunway = 0, excessSpeedMps = 0 }: AirEnd,
  along: readonly number[],
  heights: number[],
  speeds: number[],
  performance: Performance,
  distanceFactor: number,
): void {
  // if the track already ends above the runway, the touchdown lies beyond its last point
  const touchdownM = along[along.length - 1] + heightAboveRunway / GLIDE;
  for (let index = along.length - 1; index >= 0; index--) {
    const remainingM = touchdownM - along[index];
    heights[index] = Math.min(heights[index], end.elevation + approachHeightAt(remainingM));

    const { from, to } = EXCESS_SPEED_FADES_M;
    const remainingExcessShare = Math.min(1, Math.max(0, (remainingM - to) / (from - to)));
    const remainingExcessMps = excessSpeedMps * remainingExcessShare;
    const minSpeed = performance.approachSpeed - TOUCHDOWN_SLOWER_MPS + remainingExcessMps;
    const maxSpeedAtDistance = maxApproachSpeedAt(remainingM, performance.approachSpeed, distanceFactor);
    const maxSpeedAtHeight = normalSpeedAt(heights[index], performance);
    speeds[index] = Math.min(speeds[index], maxSpeedAtHeight, Math.max(maxSpeedAtDistance, minSpeed));
  }
}

/**
 * Returns an aircraft's height above the runway during the approach, metres. `remainingM` is the distance to the
 * touchdown.
 */
function approachHeightAt(remainingM: number): number {
  const glideLengthM = LEVEL_M / GLIDE;
  if (remainingM < glideLengthM) return remainingM * GLIDE;
  return LEVEL_M + Math.max(0, remainingM - glideLengthM - LEVEL_LENGTH_M) * DESCENT;
}

/**
 * Speed limits during the approach. `remainingM` is the distance to the touchdown. `excessMps` is how much the aircraft
 * may exceed its approach speed there.
 */
const APPROACH_SPEEDS: readonly (readonly [remainingM: number, excessMps: number])[] = [
  [0, -TOUCHDOWN_SLOWER_MPS],
  [300, 0],
  [7500, 2],
  [16_000, 22],
  [34_000, 45],
  [60_000, 300],
];

function maxApproachSpeedAt(remainingM: number, approachSpeed: number, distanceFactor: number): number {
  const next = APPROACH_SPEEDS.findIndex(([at]) => at > remainingM);
  if (next < 1) return Number.POSITIVE_INFINITY;
  const [from, excessAtFrom] = APPROACH_SPEEDS[next - 1];
  const [to, excessAtTo] = APPROACH_SPEEDS[next];
  return (
    approachSpeed + distanceFactor * (excessAtFrom + ((excessAtTo - excessAtFrom) * (remainingM - from)) / (to - from))
  );
}
