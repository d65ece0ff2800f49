import { MathUtils } from 'three';
import { KMH_PER_MPS, wrapAngle } from '../../aircraft/motion/motion-units';
import { createGroundPose } from '../../ground/vehicles/motion';
import { type MeasuredPath, pathPose, pathYaw } from './measured-path';
import { createSimulationState, PHASE, resetState, type SimulationState } from './simulation-state';

type SpeedNode = {
  /** Distance from the start of the path, metres. */
  s: number;
  /** Speed, m/s. */
  v: number;
  /** Seconds since the start. */
  time: number;
};
type TaxiSpeedProfile = Required<TaxiOptions> & { nodes: SpeedNode[]; duration: number };

type TaxiOptions = {
  /** Whether the taxi begins at speed, at the runway exit. Otherwise it begins from rest. */
  arrival?: boolean;
  /** m/s */
  cruise?: number;
};

const TAXI_MPS = 6;
const NODE = { spacingM: 1.5, samples: 12, reachM: 0.06 };
const LIMIT = { straightCurvature: 0.0001, lateralMps2: 0.35, yawRate: (Math.PI / 60) * 0.82, minMps: 0.015 };
const MIN_CHORD_M = 0.001; // avoids a division by 0
const BRAKE_MPS2 = 0.45;
const ACCELERATION_MPS2 = 0.35;
const FROM_REST: TaxiOptions = {};

/** Returns how sharply a path bends at a distance from its start, in radians per metre. */
function curvatureAt(path: MeasuredPath, distance: number): number {
  const from = Math.max(0, distance - NODE.reachM);
  const to = Math.min(path.length, distance + NODE.reachM);
  return Math.abs(wrapAngle(pathYaw(path, to) - pathYaw(path, from))) / Math.max(MIN_CHORD_M, to - from);
}

/** Returns the maximum speed in a bend, m/s. `bend` is the curvature in radians per metre. */
function maxBendSpeed(bend: number, cruise: number): number {
  if (bend < LIMIT.straightCurvature) return cruise;
  return Math.min(cruise, Math.sqrt(LIMIT.lateralMps2 / bend), LIMIT.yawRate / bend);
}

function planSpeeds(path: MeasuredPath, arrival: boolean, cruise: number): TaxiSpeedProfile {
  const count = Math.max(2, Math.ceil(path.length / NODE.spacingM));
  const step = path.length / count;
  // Sharpest bend between each node and the next. It limits the speed at both nodes.
  const sharpestBends = Array.from({ length: count }, (_, index) => {
    let sharpest = 0;
    for (let sample = 0; sample <= NODE.samples; sample++) {
      sharpest = Math.max(sharpest, curvatureAt(path, (index + sample / NODE.samples) * step));
    }
    return sharpest;
  });
  const nodes = Array.from({ length: count + 1 }, (_, index) => {
    const bend = Math.max(sharpestBends[index - 1] ?? 0, sharpestBends[index] ?? 0);
    return { s: index * step, v: Math.max(LIMIT.minMps, maxBendSpeed(bend, cruise)), time: 0 };
  });
  if (!arrival) nodes[0].v = 0;
  nodes[count].v = 0;
  // From the end, limit each speed so that the aircraft can brake in time for the next node
  for (let index = count - 1; index >= 0; index--) {
    const node = nodes[index];
    const next = nodes[index + 1];
    node.v = Math.min(node.v, Math.sqrt(next.v ** 2 + 2 * BRAKE_MPS2 * step));
  }
  // From the start, limit each speed to what the aircraft can reach by accelerating from the previous node
  for (let index = 1; index <= count; index++) {
    const previous = nodes[index - 1];
    const node = nodes[index];
    node.v = Math.min(node.v, Math.sqrt(previous.v ** 2 + 2 * ACCELERATION_MPS2 * step));
    node.time = previous.time + (2 * step) / (previous.v + node.v);
  }
  return { nodes, duration: nodes[count].time, arrival, cruise };
}

/** The speed profiles that have been planned for each path. */
const plannedProfiles = new WeakMap<MeasuredPath, TaxiSpeedProfile[]>();

export function taxiSpeedProfile(path: MeasuredPath, arrival = false, cruise = TAXI_MPS): TaxiSpeedProfile {
  const profiles = plannedProfiles.get(path) ?? [];
  for (const profile of profiles) if (profile.arrival === arrival && profile.cruise === cruise) return profile;
  const newProfile = planSpeeds(path, arrival, cruise);
  plannedProfiles.set(path, [...profiles, newProfile]);
  return newProfile;
}

/**
 * Returns the index of the last node whose time has been reached. Never returns the end of the path, so that there is
 * always a next node.
 */
function findPassedNode(nodes: readonly SpeedNode[], time: number): number {
  let low = 0;
  let high = nodes.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (nodes[middle].time <= time) low = middle;
    else high = middle;
  }
  return low;
}

const pose = createGroundPose();

/** Returns the state of an aircraft `t` seconds after it began to taxi. Before and after the taxi, it stands still. */
export function taxiState(
  path: MeasuredPath,
  t: number,
  { arrival = false, cruise = TAXI_MPS } = FROM_REST,
  into = createSimulationState(),
): SimulationState {
  const { nodes, duration } = taxiSpeedProfile(path, arrival, cruise);
  const time = MathUtils.clamp(t, 0, duration);
  const nodeIndex = findPassedNode(nodes, time);
  const { s: nodeDistance, v: nodeMps, time: nodeTime } = nodes[nodeIndex];
  const { v: nextMps, time: nextTime } = nodes[nodeIndex + 1];
  const sinceNodeS = time - nodeTime;
  const mps = Math.max(0, nodeMps + ((nextMps - nodeMps) * sinceNodeS) / (nextTime - nodeTime));
  const averageMps = (nodeMps + mps) / 2;
  const distance = Math.min(path.length, nodeDistance + averageMps * sinceNodeS);
  const { point, yaw } = pathPose(path, distance, pose);
  resetState(into, point[0], point[1], yaw, arrival ? PHASE.taxiIn : PHASE.taxiOut, mps * KMH_PER_MPS);
  into.duration = duration;
  into.finished = t >= duration;
  return into;
}
