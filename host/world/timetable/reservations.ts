import type { RunwayEnd } from '../movement/airfield';
import type { GroundMove } from '../movement/ground-moves';
import { createPose, durationOf, poseAt } from '../movement/track';
import type { RegionPoint } from '../region';
import type { Performance } from './fleet';

const DIRECTION_CHANGE_S = 300; // minimum time between two aircraft that use a runway in opposite directions
/**
 * Aircraft on the ground only start to move at multiples of this time. The poses of all movements then belong to the
 * same moments, so that they can be compared one by one.
 */
export const GRID_S = 3;
const FAR_APART_M = 150;
const MARGIN_MOVING = { alongM: 14, asideM: 4 };
const MARGIN_PARKED = { alongM: 5.5, asideM: 5.5 };

type RunwayUse = { from: number; to: number; name: string };

/** Creates a record of when each runway is in use, so that only one aircraft uses it at a time. */
export function createRunwayReservations() {
  const uses = new Map<string, RunwayUse[]>();
  return {
    isFree({ runway, name }: RunwayEnd, from: number, to: number): boolean {
      return (uses.get(runway) ?? []).every((use) => {
        const gap = use.name === name ? 0 : DIRECTION_CHANGE_S;
        return use.to + gap <= from || use.from - gap >= to;
      });
    },
    take({ runway, name }: RunwayEnd, from: number, to: number): void {
      const own = uses.get(runway);
      if (own) own.push({ from, to, name });
      else uses.set(runway, [{ from, to, name }]);
    },
  };
}

/**
 * By default, a parked aircraft transmits its position for this long before the pushback, and for this long after its
 * arrival.
 */
export const SEEN_PARKED_S = { beforePushback: 360, afterArrival: 240 };

/**
 * A movement on the ground as a list of poses, one every three seconds. A pose has five numbers: metres east and north,
 * the two parts of the nose's direction (east and north), and 1 if the aircraft stands still, otherwise 0.
 */
type Trace = { points: Float64Array; length: number; span: number };
const FIELDS_PER_POSE = 5;
const NOSE_EAST = 2;
const NOSE_NORTH = 3;
const IS_STANDING = 4;
const traces = new WeakMap<GroundMove, Trace>();
const pose = createPose();

function traceOf(move: GroundMove, { length, span }: Performance): Trace {
  let trace = traces.get(move);
  if (!trace) {
    const { before, after } = parkedTimesOf(move);
    const movingS = durationOf(move.track);
    const count = Math.ceil((before + movingS + after) / GRID_S) + 1;
    const points = new Float64Array(FIELDS_PER_POSE * count);
    for (let index = 0; index < count; index++) {
      const at = index * GRID_S - before;
      poseAt(move.track, at, pose);
      const angle = (pose.heading * Math.PI) / 180;
      const isStanding = at < 0 || at > movingS ? 1 : 0;
      points.set([pose.east, pose.north, Math.sin(angle), Math.cos(angle), isStanding], FIELDS_PER_POSE * index);
    }
    traces.set(move, (trace = { points, length, span }));
  }
  return trace;
}

const parkedTimesOf = ({ kind }: GroundMove) =>
  kind === 'departure'
    ? { before: SEEN_PARKED_S.beforePushback, after: 0 }
    : { before: 0, after: SEEN_PARKED_S.afterArrival };

/**
 * Keeps a list of the planned taxi movements and pushbacks at an airport, and checks a new one for conflicts with them.
 */
export function createMovementReservations() {
  const reservations: { start: number; end: number; trace: Trace }[] = [];

  const createReservation = (move: GroundMove, start: number, performance: Performance) => {
    const { before, after } = parkedTimesOf(move);
    return { start: start - before, end: start + durationOf(move.track) + after, trace: traceOf(move, performance) };
  };

  return {
    isClear(move: GroundMove, from: number, performance: Performance): boolean {
      const own = createReservation(move, from, performance);
      return reservations.every((other) => {
        if (other.end <= own.start || other.start >= own.end) return true;
        const first = Math.max(own.start, other.start);
        const steps = Math.floor((Math.min(own.end, other.end) - first) / GRID_S);
        let a = (FIELDS_PER_POSE * (first - own.start)) / GRID_S;
        let b = (FIELDS_PER_POSE * (first - other.start)) / GRID_S;
        for (let step = 0; step <= steps; step++, a += FIELDS_PER_POSE, b += FIELDS_PER_POSE) {
          if (areTooClose(own.trace, a, other.trace, b)) return false;
        }
        return true;
      });
    },
    take: (move: GroundMove, start: number, performance: Performance) =>
      void reservations.push(createReservation(move, start, performance)),
  };
}

function areTooClose(a: Trace, i: number, b: Trace, j: number): boolean {
  const east = b.points[j] - a.points[i];
  const north = b.points[j + 1] - a.points[i + 1];
  if (east * east + north * north > FAR_APART_M * FAR_APART_M) return false;
  const standingCount = a.points[i + IS_STANDING] + b.points[j + IS_STANDING];
  if (standingCount === 2) return false; // if both aircraft are parked, their stands keep them apart
  const margin = standingCount ? MARGIN_PARKED : MARGIN_MOVING;
  writeBoxAt(a, i, firstBox);
  writeBoxAt(b, j, secondBox);
  return areBoxesClose(firstBox, secondBox, east, north, margin.alongM, margin.asideM);
}

/**
 * Writes the outline of an aircraft into `box`. `poseStart` is the index of its pose in `points`. This runs millions of
 * times, so it creates no new objects.
 */
function writeBoxAt({ points, length, span }: Trace, poseStart: number, box: Box): void {
  box.length = length;
  box.span = span;
  box.sin = points[poseStart + NOSE_EAST];
  box.cos = points[poseStart + NOSE_NORTH];
}

/** Whether an aircraft that moves would touch another one that is parked. */
export function touchesParked(move: GroundMove, performance: Performance, parked: { point: RegionPoint; box: Box }) {
  const trace = traceOf(move, performance);
  const { points } = trace;
  for (let poseStart = 0; poseStart < points.length; poseStart += FIELDS_PER_POSE) {
    const east = parked.point[0] - points[poseStart];
    const north = parked.point[1] - points[poseStart + 1];
    const isStanding = points[poseStart + IS_STANDING] === 1;
    if (isStanding || east * east + north * north > FAR_APART_M * FAR_APART_M) continue;
    writeBoxAt(trace, poseStart, firstBox);
    if (areBoxesClose(firstBox, parked.box, east, north, MARGIN_PARKED.alongM, MARGIN_PARKED.asideM)) return true;
  }
  return false;
}

/** Outline of an aircraft, seen from above. `sin` and `cos` are the sine and cosine of its heading. */
export type Box = { length: number; span: number; sin: number; cos: number };
const firstBox: Box = { length: 0, span: 0, sin: 0, cos: 1 };
const secondBox: Box = { ...firstBox };

/**
 * Whether two outlines are closer to each other than the margins. `east` and `north` are the distances from the first
 * aircraft to the second, metres.
 */
export function areBoxesClose(
  a: Box,
  b: Box,
  east: number,
  north: number,
  marginAhead: number,
  marginBeside: number,
): boolean {
  const along = Math.abs(east * a.sin + north * a.cos);
  const aside = Math.abs(east * a.cos - north * a.sin);
  const parallelShare = Math.abs(a.sin * b.sin + a.cos * b.cos);
  const crossingShare = Math.abs(a.sin * b.cos - a.cos * b.sin);
  return (
    along < (a.length + parallelShare * b.length + crossingShare * b.span) / 2 + marginAhead &&
    aside < (a.span + crossingShare * b.length + parallelShare * b.span) / 2 + marginBeside
  );
}
