import { MathUtils } from 'three';
import { KMH_PER_MPS, wrapAngle } from '../../aircraft/motion/motion-units';
import { createGroundPose } from '../../ground/vehicles/motion';
import { type MeasuredPath, pathPose, pathYaw } from './measured-path';
import { createSimulationState, PHASE, type SimulationState, writeState } from './simulation-state';

type TaxiSpeedProfile = {
  /** `s` metres along the path, `v` m/s, `time` seconds since the start. */
  nodes: { s: number; v: number; time: number }[];
  duration: number;
};

type TaxiOptions = {
  /** Whether the taxi begins at speed, at the runway exit. Otherwise it begins from rest. */
  arrival?: boolean;
  /** m/s */
  cruise?: number;
};

const TAXI_MPS = 6;
const NODE = { spacingM: 1.5, samples: 12, reachM: 0.06 };
const LIMIT = { straightCurvature: 0.0001, lateralMps2: 0.35, yawRate: (Math.PI / 60) * 0.82, minMps: 0.015 };
const BRAKE_MPS2 = 0.45;
const ACCELERATION_MPS2 = 0.35;
const FROM_REST: TaxiOptions = {};

/** Returns how sharply a path bends at a distance from its start, in radians per metre. */
function curvatureAt(path: MeasuredPath, distance: number): number {
  const from = Math.max(0, distance - NODE.reachM);
  const to = Math.min(path.length, distance + NODE.reachM);
  return Math.abs(wrapAngle(pathYaw(path, to) - pathYaw(path, from))) / Math.max(0.001, to - from);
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
    const limit =
      bend < LIMIT.straightCurvature
        ? cruise
        : Math.min(cruise, Math.sqrt(LIMIT.lateralMps2 / bend), LIMIT.yawRate / bend);
    return { s: index * step, v: Math.max(LIMIT.minMps, limit), time: 0 };
  });
  if (!arrival) nodes[0].v = 0;
  nodes[count].v = 0;
  for (let index = count - 1; index >= 0; index--) {
    nodes[index].v = Math.min(nodes[index].v, Math.sqrt(nodes[index + 1].v ** 2 + 2 * BRAKE_MPS2 * step));
  }
  for (let index = 1; index <= count; index++) {
    const [before, node] = [nodes[index - 1], nodes[index]];
    node.v = Math.min(node.v, Math.sqrt(before.v ** 2 + 2 * ACCELERATION_MPS2 * step));
    node.time = before.time + (2 * step) / (before.v + node.v);
  }
  return { nodes, duration: nodes[count].time };
}

/** Cached speed profiles of each path. The key of a profile is its cruise speed, negated for arrivals. */
const profiles = new WeakMap<MeasuredPath, Map<number, TaxiSpeedProfile>>();

export function taxiSpeedProfile(path: MeasuredPath, arrival = false, cruise = TAXI_MPS): TaxiSpeedProfile {
  let cached = profiles.get(path);
  if (!cached) profiles.set(path, (cached = new Map()));
  const key = arrival ? -cruise : cruise;
  let profile = cached.get(key);
  if (!profile) cached.set(key, (profile = planSpeeds(path, arrival, cruise)));
  return profile;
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
  let low = 0;
  let high = nodes.length - 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (nodes[middle].time <= time) low = middle;
    else high = middle;
  }
  const from = nodes[low];
  const since = time - from.time;
  const speed = Math.max(0, from.v + ((nodes[high].v - from.v) * since) / (nodes[high].time - from.time));
  const { point, yaw } = pathPose(path, Math.min(path.length, from.s + ((from.v + speed) / 2) * since), pose);
  writeState(into, point[0], point[1], yaw, arrival ? PHASE.taxiIn : PHASE.taxiOut, speed * KMH_PER_MPS);
  into.duration = duration;
  into.finished = t >= duration;
  return into;
}
