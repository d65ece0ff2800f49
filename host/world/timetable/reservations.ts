import type { RunwayEnd } from '../movement/airfield';
import type { GroundMove } from '../movement/ground-moves';
import { createPose, durationOf, poseAt } from '../movement/track';
import { type RegionPoint, toRadians } from '../region';
import type { Performance } from './fleet';

const DIRECTION_CHANGE_S = 300; // minimum time between two aircraft that use a runway in opposite directions
/**
 * Interval between the recorded poses of aircraft on the ground. Movements start only at multiples of it, so the poses
 * of two movements have the same times and can be compared directly.
 */
export const POSE_INTERVAL_S = 3;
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
        const minGapS = use.name === name ? 0 : DIRECTION_CHANGE_S;
        return use.to + minGapS <= from || use.from - minGapS >= to;
      });
    },
    take({ runway, name }: RunwayEnd, from: number, to: number): void {
      const runwayUses = uses.get(runway);
      if (runwayUses) runwayUses.push({ from, to, name });
      else uses.set(runway, [{ from, to, name }]);
    },
  };
}

/**
 * By default, a parked aircraft transmits its position for this long before the pushback, and for this long after its
 * arrival.
 */
export const SEEN_PARKED_S = { beforePushback: 360, afterArrival: 240 };

/** Outline of an aircraft, seen from above. `sin` and `cos` are the sine and cosine of its heading. */
export type Box = { length: number; span: number; sin: number; cos: number };

/** An aircraft at one moment of its movement. `east` and `north` are the position of its centre, metres. */
type TracePose = { east: number; north: number; box: Box; isParked: boolean };

/**
 * The poses of an aircraft during a movement on the ground, one every `POSE_INTERVAL_S` seconds. They include the time
 * in which it transmits while it is parked before or after the movement. All traces together have more than a million
 * poses, so numbers are stored in place of objects.
 */
type Trace = {
  performance: Performance;
  east: Float64Array;
  north: Float64Array;
  sin: Float64Array;
  cos: Float64Array;
  isParked: Uint8Array;
};
const traces = new WeakMap<GroundMove, Trace>();

/** Returns the trace of a movement. The movement alone identifies it, because it belongs to one aircraft type. */
function traceOf(move: GroundMove, performance: Performance): Trace {
  const stored = traces.get(move);
  if (stored) return stored;
  const trace = createTrace(move, performance);
  traces.set(move, trace);
  return trace;
}

function createTrace(move: GroundMove, performance: Performance): Trace {
  const { parkedBeforeS, parkedAfterS } = parkedTimesOf(move);
  const movingS = durationOf(move.track);
  const count = Math.ceil((parkedBeforeS + movingS + parkedAfterS) / POSE_INTERVAL_S) + 1;
  const trace: Trace = {
    performance,
    east: new Float64Array(count),
    north: new Float64Array(count),
    sin: new Float64Array(count),
    cos: new Float64Array(count),
    isParked: new Uint8Array(count),
  };
  const pose = createPose();
  for (let index = 0; index < count; index++) {
    const timeS = index * POSE_INTERVAL_S - parkedBeforeS;
    poseAt(move.track, timeS, pose);
    const angle = toRadians(pose.heading);
    trace.east[index] = pose.east;
    trace.north[index] = pose.north;
    trace.sin[index] = Math.sin(angle);
    trace.cos[index] = Math.cos(angle);
    trace.isParked[index] = timeS < 0 || timeS > movingS ? 1 : 0;
  }
  return trace;
}

function tracePoseAt({ performance, east, north, sin, cos, isParked }: Trace, index: number): TracePose {
  const { length, span } = performance;
  const box = { length, span, sin: sin[index], cos: cos[index] };
  return { east: east[index], north: north[index], box, isParked: isParked[index] === 1 };
}

const parkedTimesOf = ({ kind }: GroundMove) =>
  kind === 'departure'
    ? { parkedBeforeS: SEEN_PARKED_S.beforePushback, parkedAfterS: 0 }
    : { parkedBeforeS: 0, parkedAfterS: SEEN_PARKED_S.afterArrival };

/** A planned movement, with the times of the first and last pose in its trace, Unix seconds. */
type PlannedMove = { firstPoseAt: number; lastPoseAt: number; trace: Trace };

function planMove(move: GroundMove, movesFrom: number, performance: Performance): PlannedMove {
  const { parkedBeforeS, parkedAfterS } = parkedTimesOf(move);
  return {
    firstPoseAt: movesFrom - parkedBeforeS,
    lastPoseAt: movesFrom + durationOf(move.track) + parkedAfterS,
    trace: traceOf(move, performance),
  };
}

/**
 * Keeps a list of the planned taxi movements and pushbacks at an airport, and checks a new one for conflicts with them.
 */
export function createMovementReservations() {
  const plannedMoves: PlannedMove[] = [];
  return {
    isClear(move: GroundMove, startsAt: number, performance: Performance): boolean {
      const newMove = planMove(move, startsAt, performance);
      return plannedMoves.every((plannedMove) => !haveConflict(newMove, plannedMove));
    },
    take(move: GroundMove, startsAt: number, performance: Performance): void {
      plannedMoves.push(planMove(move, startsAt, performance));
    },
  };
}

/** Whether two aircraft come too close to each other at any moment of their movements. */
function haveConflict(first: PlannedMove, second: PlannedMove): boolean {
  const overlapStart = Math.max(first.firstPoseAt, second.firstPoseAt);
  const overlapEnd = Math.min(first.lastPoseAt, second.lastPoseAt);
  if (overlapStart >= overlapEnd) return false;
  for (let time = overlapStart; time <= overlapEnd; time += POSE_INTERVAL_S) {
    const firstPose = tracePoseAt(first.trace, (time - first.firstPoseAt) / POSE_INTERVAL_S);
    const secondPose = tracePoseAt(second.trace, (time - second.firstPoseAt) / POSE_INTERVAL_S);
    if (areTooClose(firstPose, secondPose)) return true;
  }
  return false;
}

function areTooClose(first: TracePose, second: TracePose): boolean {
  if (first.isParked && second.isParked) return false; // their stands keep them apart
  const east = second.east - first.east;
  const north = second.north - first.north;
  if (isFarApart(east, north)) return false;
  const { alongM, asideM } = first.isParked || second.isParked ? MARGIN_PARKED : MARGIN_MOVING;
  return areBoxesClose(first.box, second.box, east, north, alongM, asideM);
}

const isFarApart = (east: number, north: number): boolean => east * east + north * north > FAR_APART_M * FAR_APART_M;

/** Whether an aircraft would come too close to a parked one during its movement. */
export function comesTooCloseToParked(
  move: GroundMove,
  performance: Performance,
  parked: { point: RegionPoint; box: Box },
) {
  const [east, north] = parked.point;
  const parkedPose = { east, north, box: parked.box, isParked: true };
  const trace = traceOf(move, performance);
  for (let index = 0; index < trace.isParked.length; index++) {
    if (areTooClose(tracePoseAt(trace, index), parkedPose)) return true;
  }
  return false;
}

/**
 * Whether the second aircraft is within the margins ahead, behind and beside the first one. `offsetEast` and
 * `offsetNorth` lead from the centre of the first to that of the second, metres.
 */
export function areBoxesClose(
  first: Box,
  second: Box,
  offsetEast: number,
  offsetNorth: number,
  marginAhead: number,
  marginBeside: number,
): boolean {
  const distanceAhead = Math.abs(offsetEast * first.sin + offsetNorth * first.cos);
  const distanceBeside = Math.abs(offsetEast * first.cos - offsetNorth * first.sin);
  // The second aircraft as seen from the first: its extent ahead depends on the angle between the two headings. If they
  // are parallel, it is the length. If they are at right angles, it is the wingspan.
  const cosBetween = Math.abs(first.sin * second.sin + first.cos * second.cos);
  const sinBetween = Math.abs(first.sin * second.cos - first.cos * second.sin);
  const extentAhead = cosBetween * second.length + sinBetween * second.span;
  const extentBeside = sinBetween * second.length + cosBetween * second.span;
  return (
    distanceAhead < (first.length + extentAhead) / 2 + marginAhead &&
    distanceBeside < (first.span + extentBeside) / 2 + marginBeside
  );
}
