import type { RunwayEnd } from './airfield';
import type { GroundMove } from './ground-moves';
import { createPose, durationOf, poseAt } from './track';

const TURN_ROUND_S = 300; // between traffic one way and the other way on a runway
export const GRID_S = 3; // all moves start on this grid, so that their places can be compared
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

/** Whether two aircraft, as boxes of their length and span, come too near; seen along the first one's nose. */
function touch(a: Trace, i: number, b: Trace, j: number): boolean {
  const east = b.points[j] - a.points[i];
  const north = b.points[j + 1] - a.points[i + 1];
  if (east * east + north * north > 150 * 150) return false;
  const sin = a.points[i + 2];
  const cos = a.points[i + 3];
  const along = Math.abs(east * sin + north * cos);
  const aside = Math.abs(east * cos - north * sin);
  const same = Math.abs(sin * b.points[j + 2] + cos * b.points[j + 3]);
  const across = Math.abs(sin * b.points[j + 3] - cos * b.points[j + 2]);
  const otherAlong = same * b.length + across * b.span;
  const otherAside = across * b.length + same * b.span;
  return along < (a.length + otherAlong) / 2 + MARGIN_ALONG_M && aside < (a.span + otherAside) / 2 + MARGIN_ASIDE_M;
}
