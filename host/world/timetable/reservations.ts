import type { RunwayEnd } from '../movement/airfield';
import type { GroundMove } from '../movement/ground-moves';
import { createPose, durationOf, poseAt } from '../movement/track';
import type { RegionPoint } from '../region';
import type { Performance } from './fleet';

const TURN_ROUND_S = 300; // between traffic in opposite directions on a runway
export const GRID_S = 3; // all movements start on this grid, so that their positions can be compared
const FAR_APART_M = 150;
const MARGIN_MOVING = { alongM: 14, asideM: 4 };
const MARGIN_PARKED = { alongM: 5.5, asideM: 5.5 };

type RunwayUse = { from: number; to: number; name: string };

/** Creates a record of the times in which each runway is in use. */
export function createRunwayReservations() {
  const uses = new Map<string, RunwayUse[]>();
  return {
    isFree({ runway, name }: RunwayEnd, from: number, to: number): boolean {
      return (uses.get(runway) ?? []).every((use) => {
        const gap = use.name === name ? 0 : TURN_ROUND_S;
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

/** How long an aircraft is reported on its stand before it leaves, and after it has arrived. */
export const SEEN_PARKED_S = { beforePushback: 360, afterArrival: 240 };

/**
 * The poses of a movement every three seconds, five numbers each: east, north, the unit vector of the nose, and 1 while
 * the aircraft stands.
 */
type Trace = { points: Float64Array; length: number; span: number };
const WIDTH = 5;
const traces = new WeakMap<GroundMove, Trace>();
const pose = createPose();

function traceOf(move: GroundMove, { length, span }: Performance): Trace {
  let trace = traces.get(move);
  if (!trace) {
    const { before, after } = parkedTimesOf(move);
    const moving = durationOf(move.track);
    const count = Math.ceil((before + moving + after) / GRID_S) + 1;
    const points = new Float64Array(WIDTH * count);
    for (let index = 0; index < count; index++) {
      const at = index * GRID_S - before;
      poseAt(move.track, at, pose);
      const angle = (pose.heading * Math.PI) / 180;
      const stands = at < 0 || at > moving;
      points.set([pose.east, pose.north, Math.sin(angle), Math.cos(angle), stands ? 1 : 0], WIDTH * index);
    }
    traces.set(move, (trace = { points, length, span }));
  }
  return trace;
}

const parkedTimesOf = ({ kind }: GroundMove) =>
  kind === 'departure'
    ? { before: SEEN_PARKED_S.beforePushback, after: 0 }
    : { before: 0, after: SEEN_PARKED_S.afterArrival };

/** Creates a record of all movements on the ground of one airport, which keeps the aircraft apart. */
export function createMovementReservations() {
  const seen: { start: number; end: number; trace: Trace }[] = [];

  const stayOf = (move: GroundMove, start: number, performance: Performance) => {
    const { before, after } = parkedTimesOf(move);
    return { start: start - before, end: start + durationOf(move.track) + after, trace: traceOf(move, performance) };
  };

  return {
    isClear(move: GroundMove, from: number, performance: Performance): boolean {
      const own = stayOf(move, from, performance);
      return seen.every((other) => {
        if (other.end <= own.start || other.start >= own.end) return true;
        const first = Math.max(own.start, other.start);
        const steps = Math.floor((Math.min(own.end, other.end) - first) / GRID_S);
        let a = (WIDTH * (first - own.start)) / GRID_S;
        let b = (WIDTH * (first - other.start)) / GRID_S;
        for (let step = 0; step <= steps; step++, a += WIDTH, b += WIDTH) {
          if (areTooClose(own.trace, a, other.trace, b)) return false;
        }
        return true;
      });
    },
    take: (move: GroundMove, start: number, performance: Performance) =>
      void seen.push(stayOf(move, start, performance)),
  };
}

function areTooClose(a: Trace, i: number, b: Trace, j: number): boolean {
  const east = b.points[j] - a.points[i];
  const north = b.points[j + 1] - a.points[i + 1];
  if (east * east + north * north > FAR_APART_M * FAR_APART_M) return false;
  one.length = a.length;
  one.span = a.span;
  one.sin = a.points[i + 2];
  one.cos = a.points[i + 3];
  two.length = b.length;
  two.span = b.span;
  two.sin = b.points[j + 2];
  two.cos = b.points[j + 3];
  const standing = a.points[i + 4] + b.points[j + 4];
  if (standing === 2) return false; // their stands have room for both
  const margin = standing ? MARGIN_PARKED : MARGIN_MOVING;
  return areBoxesClose(one, two, east, north, margin.alongM, margin.asideM);
}

/** Whether a moving aircraft would touch a parked one. */
export function touchesParked(move: GroundMove, performance: Performance, parked: { point: RegionPoint; box: Box }) {
  const { points, length, span } = traceOf(move, performance);
  one.length = length;
  one.span = span;
  for (let at = 0; at < points.length; at += WIDTH) {
    const east = parked.point[0] - points[at];
    const north = parked.point[1] - points[at + 1];
    if (points[at + 4] || east * east + north * north > FAR_APART_M * FAR_APART_M) continue;
    one.sin = points[at + 2];
    one.cos = points[at + 3];
    if (areBoxesClose(one, parked.box, east, north, MARGIN_PARKED.alongM, MARGIN_PARKED.asideM)) return true;
  }
  return false;
}

/** An aircraft's outline from above. `sin` and `cos` are the nose's direction to the east and to the north. */
export type Box = { length: number; span: number; sin: number; cos: number };
const one: Box = { length: 0, span: 0, sin: 0, cos: 1 };
const two: Box = { ...one };

/** Whether the second box, this far east and north of the first, is nearer to it than the margins. */
export function areBoxesClose(a: Box, b: Box, east: number, north: number, ahead: number, beside: number): boolean {
  const along = Math.abs(east * a.sin + north * a.cos);
  const aside = Math.abs(east * a.cos - north * a.sin);
  const same = Math.abs(a.sin * b.sin + a.cos * b.cos);
  const across = Math.abs(a.sin * b.cos - a.cos * b.sin);
  return (
    along < (a.length + same * b.length + across * b.span) / 2 + ahead &&
    aside < (a.span + across * b.length + same * b.span) / 2 + beside
  );
}
