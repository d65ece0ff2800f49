import type { RunwayEnd } from './airfield';
import type { GroundMove } from './ground-moves';
import { createPose, durationOf, poseAt } from './track';

const TURN_ROUND_S = 300; // between traffic one way and the other way on a runway
export const GRID_S = 3; // all moves start on this grid, so that their places can be compared
const FAR_APART_M = 150;
const MARGIN_ALONG_M = 14;
const MARGIN_ASIDE_M = 4;

type RunwayUse = { from: number; to: number; name: string };

/** Who has a runway, and when. */
export function createRunwayBook() {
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

/** The places of a move every three seconds: east, north, and the unit vector of the nose. */
type Trace = { points: Float64Array; length: number; span: number };
const traces = new WeakMap<GroundMove, Trace>();
const pose = createPose();

function traceOf(move: GroundMove, length: number, span: number): Trace {
  let trace = traces.get(move);
  if (!trace) {
    const count = Math.ceil(durationOf(move.track) / GRID_S) + 1;
    const points = new Float64Array(4 * count);
    for (let index = 0; index < count; index++) {
      poseAt(move.track, index * GRID_S, pose);
      const angle = (pose.heading * Math.PI) / 180;
      points.set([pose.east, pose.north, Math.sin(angle), Math.cos(angle)], 4 * index);
    }
    traces.set(move, (trace = { points, length, span }));
  }
  return trace;
}

/** Keeps moving aircraft apart on the pavement of one airport. */
export function createGroundBook() {
  const moving: { start: number; end: number; trace: Trace }[] = [];

  function isClear(move: GroundMove, start: number, length: number, span: number): boolean {
    const own = traceOf(move, length, span);
    const end = start + durationOf(move.track);
    return moving.every((other) => {
      if (other.end <= start || other.start >= end) return true;
      const from = Math.max(start, other.start);
      const steps = Math.floor((Math.min(end, other.end) - from) / GRID_S);
      let a = (4 * (from - start)) / GRID_S;
      let b = (4 * (from - other.start)) / GRID_S;
      for (let step = 0; step <= steps; step++, a += 4, b += 4) {
        if (touch(own, a, other.trace, b)) return false;
      }
      return true;
    });
  }

  return {
    isClear,
    take(move: GroundMove, start: number, length: number, span: number): void {
      moving.push({ start, end: start + durationOf(move.track), trace: traceOf(move, length, span) });
    },
  };
}

function touch(a: Trace, i: number, b: Trace, j: number): boolean {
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
  return boxesTouch(one, two, east, north, MARGIN_ALONG_M, MARGIN_ASIDE_M);
}

/** An aircraft from above, as a box; `sin` and `cos` are the nose's direction to the east and to the north. */
export type Box = { length: number; span: number; sin: number; cos: number };
const one: Box = { length: 0, span: 0, sin: 0, cos: 1 };
const two: Box = { ...one };

/** Whether the second box, this far east and north of the first, comes nearer than the margins; as seen along the first. */
export function boxesTouch(a: Box, b: Box, east: number, north: number, ahead: number, beside: number): boolean {
  const along = Math.abs(east * a.sin + north * a.cos);
  const aside = Math.abs(east * a.cos - north * a.sin);
  const same = Math.abs(a.sin * b.sin + a.cos * b.cos);
  const across = Math.abs(a.sin * b.cos - a.cos * b.sin);
  return (
    along < (a.length + same * b.length + across * b.span) / 2 + ahead &&
    aside < (a.span + across * b.length + same * b.span) / 2 + beside
  );
}
