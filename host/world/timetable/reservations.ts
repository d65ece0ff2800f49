import type { RunwayEnd } from '../movement/airfield';
import type { GroundMove } from '../movement/ground-moves';
import { createPose, durationOf, poseAt } from '../movement/track';
import { type RegionPoint, toRadians } from '../region';
import type { AircraftSpecs } from './fleet';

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

/** How long a parked aircraft transmits its position by default: before its pushback, and after it has parked. */
export const TRANSPONDER_ON_S = { beforePushback: 360, afterParking: 240 };

/** Outline of an aircraft, seen from above. */
export type Box = { length: number; span: number; sinHeading: number; cosHeading: number };

/** An aircraft at one moment of its movement. `east` and `north` are the position of its centre, metres. */
type SampledPose = { east: number; north: number; box: Box; isParked: boolean };

/**
 * The poses of an aircraft during a movement on the ground, one every `POSE_INTERVAL_S` seconds. They include the time
 * in which it transmits while it is parked before or after the movement. There are more than a million of them, so
 * numbers are stored in place of objects.
 */
type SampledPoses = {
  specs: AircraftSpecs;
  count: number;
  east: Float64Array;
  north: Float64Array;
  sinHeading: Float64Array;
  cosHeading: Float64Array;
  isParked: Uint8Array;
};
const storedSamples = new WeakMap<GroundMove, SampledPoses>();

/** Returns the stored poses of a movement. The movement is enough as the key: it is only used by one aircraft type. */
function sampledPosesOf(move: GroundMove, specs: AircraftSpecs): SampledPoses {
  const stored = storedSamples.get(move);
  if (stored) return stored;
  const samples = samplePoses(move, specs);
  storedSamples.set(move, samples);
  return samples;
}

function samplePoses(move: GroundMove, specs: AircraftSpecs): SampledPoses {
  const { parkedBeforeS, parkedAfterS } = parkedTimesOf(move);
  const movingS = durationOf(move.track);
  const count = Math.ceil((parkedBeforeS + movingS + parkedAfterS) / POSE_INTERVAL_S) + 1;
  const samples: SampledPoses = {
    specs,
    count,
    east: new Float64Array(count),
    north: new Float64Array(count),
    sinHeading: new Float64Array(count),
    cosHeading: new Float64Array(count),
    isParked: new Uint8Array(count),
  };
  const pose = createPose();
  for (let index = 0; index < count; index++) {
    const timeS = index * POSE_INTERVAL_S - parkedBeforeS;
    poseAt(move.track, timeS, pose);
    const angle = toRadians(pose.heading);
    samples.east[index] = pose.east;
    samples.north[index] = pose.north;
    samples.sinHeading[index] = Math.sin(angle);
    samples.cosHeading[index] = Math.cos(angle);
    samples.isParked[index] = timeS < 0 || timeS > movingS ? 1 : 0;
  }
  return samples;
}

function sampledPoseAt(
  { specs, east, north, sinHeading, cosHeading, isParked }: SampledPoses,
  index: number,
): SampledPose {
  const { length, span } = specs;
  const box = { length, span, sinHeading: sinHeading[index], cosHeading: cosHeading[index] };
  return { east: east[index], north: north[index], box, isParked: isParked[index] === 1 };
}

const parkedTimesOf = ({ kind }: GroundMove) =>
  kind === 'departure'
    ? { parkedBeforeS: TRANSPONDER_ON_S.beforePushback, parkedAfterS: 0 }
    : { parkedBeforeS: 0, parkedAfterS: TRANSPONDER_ON_S.afterParking };

/** The poses of a planned movement, and the times of the first and the last one, Unix seconds. */
type PlannedMove = { firstPoseAt: number; lastPoseAt: number; samples: SampledPoses };

function planMove(move: GroundMove, startsAt: number, specs: AircraftSpecs): PlannedMove {
  const { parkedBeforeS, parkedAfterS } = parkedTimesOf(move);
  return {
    firstPoseAt: startsAt - parkedBeforeS,
    lastPoseAt: startsAt + durationOf(move.track) + parkedAfterS,
    samples: sampledPosesOf(move, specs),
  };
}

/**
 * Keeps a list of the planned taxi movements and pushbacks at an airport, and checks a new one for conflicts with them.
 */
export function createMovementReservations() {
  const plannedMoves: PlannedMove[] = [];
  return {
    isClear(move: GroundMove, startsAt: number, specs: AircraftSpecs): boolean {
      const newMove = planMove(move, startsAt, specs);
      return plannedMoves.every((plannedMove) => !haveConflict(newMove, plannedMove));
    },
    take(move: GroundMove, startsAt: number, specs: AircraftSpecs): void {
      plannedMoves.push(planMove(move, startsAt, specs));
    },
  };
}

/** Whether two aircraft come too close to each other at any moment of their movements. */
function haveConflict(first: PlannedMove, second: PlannedMove): boolean {
  const overlapStart = Math.max(first.firstPoseAt, second.firstPoseAt);
  const overlapEnd = Math.min(first.lastPoseAt, second.lastPoseAt);
  if (overlapStart >= overlapEnd) return false;
  for (let time = overlapStart; time <= overlapEnd; time += POSE_INTERVAL_S) {
    const firstPose = sampledPoseAt(first.samples, (time - first.firstPoseAt) / POSE_INTERVAL_S);
    const secondPose = sampledPoseAt(second.samples, (time - second.firstPoseAt) / POSE_INTERVAL_S);
    if (areTooClose(firstPose, secondPose)) return true;
  }
  return false;
}

function areTooClose(first: SampledPose, second: SampledPose): boolean {
  if (first.isParked && second.isParked) return false; // their stands keep them apart
  const east = second.east - first.east;
  const north = second.north - first.north;
  if (isFarApart(east, north)) return false;
  const { alongM, asideM } = first.isParked || second.isParked ? MARGIN_PARKED : MARGIN_MOVING;
  return isBoxWithinMargins(first.box, second.box, east, north, alongM, asideM);
}

const isFarApart = (east: number, north: number): boolean => east * east + north * north > FAR_APART_M * FAR_APART_M;

/** Whether an aircraft would come too close to a parked one during its movement. */
export function comesTooCloseToParkedAircraft(
  move: GroundMove,
  specs: AircraftSpecs,
  parked: { point: RegionPoint; box: Box },
) {
  const [east, north] = parked.point;
  const parkedPose = { east, north, box: parked.box, isParked: true };
  const samples = sampledPosesOf(move, specs);
  for (let index = 0; index < samples.count; index++) {
    if (areTooClose(sampledPoseAt(samples, index), parkedPose)) return true;
  }
  return false;
}

/**
 * Whether another aircraft is within the margins ahead, behind and beside an aircraft. `offsetEast` and `offsetNorth`
 * lead from the centre of the aircraft to that of the other one, metres.
 */
export function isBoxWithinMargins(
  box: Box,
  other: Box,
  offsetEast: number,
  offsetNorth: number,
  marginAhead: number,
  marginBeside: number,
): boolean {
  const distanceAhead = Math.abs(offsetEast * box.sinHeading + offsetNorth * box.cosHeading);
  const distanceBeside = Math.abs(offsetEast * box.cosHeading - offsetNorth * box.sinHeading);
  // How far the other aircraft extends in the directions of the first one depends on the angle between their headings.
  // If they are parallel, it extends ahead by its length. If they are at right angles, it does so by its wingspan.
  const cosBetween = Math.abs(box.sinHeading * other.sinHeading + box.cosHeading * other.cosHeading);
  const sinBetween = Math.abs(box.sinHeading * other.cosHeading - box.cosHeading * other.sinHeading);
  const otherExtentAhead = cosBetween * other.length + sinBetween * other.span;
  const otherExtentBeside = sinBetween * other.length + cosBetween * other.span;
  return (
    distanceAhead < (box.length + otherExtentAhead) / 2 + marginAhead &&
    distanceBeside < (box.span + otherExtentBeside) / 2 + marginBeside
  );
}
