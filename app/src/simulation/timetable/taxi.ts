import { MathUtils } from 'three';
import { KMH_PER_MPS, wrapAngle } from '../../aircraft/motion/motion-units';
import { createGroundPose } from '../../ground/vehicles/motion';
import { type MeasuredPath, pathPose, pathYaw } from './measured-path';
import { createSimulationState, PHASE, type SimulationState, writeState } from './simulation-state';

type TaxiSpeedProfile = {
  /** Metres along the path, m/s, seconds. */
  nodes: { s: number; v: number; time: number }[];
  duration: number;
};

type TaxiOptions = {
  /** It comes from the runway, and need not start from rest. */
  arrival?: boolean;
  /** m/s */
  cruise?: number;
};

const TAXI_MPS = 6;
const NODE = { apartM: 1.5, samples: 12, reachM: 0.06 };
const LIMIT = { straight: 0.0001, lateralMps2: 0.35, yawRate: (Math.PI / 60) * 0.82, minSpeedMps: 0.015 };
const BRAKE_MPS2 = 0.45;
const ACCELERATION_MPS2 = 0.35;
const FROM_REST: TaxiOptions = {};

/** Radians a metre. */
function curvatureAt(path: MeasuredPath, s: number): number {
  const from = Math.max(0, s - NODE.reachM);
  const to = Math.min(path.length, s + NODE.reachM);
  return Math.abs(wrapAngle(pathYaw(path, to) - pathYaw(path, from))) / Math.max(0.001, to - from);
}

function planSpeeds(path: MeasuredPath, arrival: boolean, cruise: number): TaxiSpeedProfile {
  const count = Math.max(2, Math.ceil(path.length / NODE.apartM));
  const step = path.length / count;
  // A node heeds the sharpest bend as far as either neighbour, so each stretch is sampled once for both of its ends.
  const bends = Array.from({ length: count }, (_, index) => {
    let sharpest = 0;
    for (let sample = 0; sample <= NODE.samples; sample++) {
      sharpest = Math.max(sharpest, curvatureAt(path, (index + sample / NODE.samples) * step));
    }
    return sharpest;
  });
  const nodes = Array.from({ length: count + 1 }, (_, index) => {
    const bend = Math.max(bends[index - 1] ?? 0, bends[index] ?? 0);
    const limit =
      bend < LIMIT.straight ? cruise : Math.min(cruise, Math.sqrt(LIMIT.lateralMps2 / bend), LIMIT.yawRate / bend);
    return { s: index * step, v: Math.max(LIMIT.minSpeedMps, limit), time: 0 };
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

/** By cruise speed, negative for an arrival. */
const profiles = new WeakMap<MeasuredPath, Map<number, TaxiSpeedProfile>>();

export function taxiSpeedProfile(path: MeasuredPath, arrival = false, cruise = TAXI_MPS): TaxiSpeedProfile {
  let known = profiles.get(path);
  if (!known) profiles.set(path, (known = new Map()));
  const key = arrival ? -cruise : cruise;
  let profile = known.get(key);
  if (!profile) known.set(key, (profile = planSpeeds(path, arrival, cruise)));
  return profile;
}

const pose = createGroundPose();

/** An aircraft `t` seconds after it set out on a path; before the start and after the end it stands there. */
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
