import { MathUtils } from 'three';
import { ROAD_COACH } from './coach-parts';
import type { PreparedCoach } from './coaches';
import type { Pavement } from './roads/pavement';

const LANE_M = 3.1;
const ROOM_M = ROAD_COACH.length + 1.5;
const LOOKS_AHEAD_S = 3;
/** So many metres to the side for each one ahead. */
const SLANT = 0.25;
const DRIVES_MS = 1;
const SAME_WAY = 0.7; // cosine
const STOREY_M = 3;

const beside = { x: 0, y: 0, z: 0, dx: 0, dz: 0, slope: 0 };

/**
 * Coaches drive by their own reports alone, and many would stand in each other at a stop. So whoever comes up behind
 * another keeps to its left until both are clear. Where the road is too narrow it follows, but waits for none that stands:
 * two could wait for each other.
 */
export function chooseLane(coach: PreparedCoach, drawn: readonly PreparedCoach[], { supports }: Pavement, dt: number) {
  const { id, pose, motion, asideM = 0 } = coach;
  const speed = motion?.speed ?? 0;
  const dx = Math.sin(pose.yaw);
  const dz = Math.cos(pose.yaw);
  let wantedM = 0;
  let followingMs = Infinity;
  for (let i = 0; i < drawn.length; i++) {
    const { id: otherId, pose: other, motion: otherMotion, asideM: otherAsideM = 0 } = drawn[i];
    if (otherId === id || Math.cos(other.yaw - pose.yaw) < SAME_WAY || Math.abs(other.y - pose.y) > STOREY_M) continue;
    const ahead = (other.x - pose.x) * dx + (other.z - pose.z) * dz;
    const between = (other.x - pose.x) * dz - (other.z - pose.z) * dx + asideM - otherAsideM; // of their ways
    const otherSpeed = otherMotion?.speed ?? 0;
    const closing = Math.max(0, (speed - otherSpeed) * Math.sign(ahead));
    const passes = asideM > otherAsideM || (asideM === otherAsideM && (ahead > 0 || (ahead === 0 && otherId < id)));
    if (!passes || Math.abs(between) >= ROAD_COACH.width || Math.abs(ahead) >= ROOM_M + closing * LOOKS_AHEAD_S)
      continue;
    wantedM = Math.max(wantedM, otherAsideM + LANE_M);
    if (ahead >= 0 && otherSpeed > DRIVES_MS)
      followingMs = Math.min(followingMs, Math.max(0, otherSpeed + (ahead - ROOM_M) / LOOKS_AHEAD_S));
  }
  coach.speedLimit = undefined;
  if (wantedM > 0) {
    const shift = wantedM - asideM;
    Object.assign(beside, { x: pose.x + dz * shift, y: pose.y, z: pose.z - dx * shift, dx, dz });
    beside.slope = -Math.tan(pose.pitch);
    if (!supports(beside)) {
      wantedM = 0;
      coach.speedLimit = followingMs;
    }
  }
  const step = coach.asideM === undefined ? Infinity : speed * SLANT * dt;
  coach.asideM = asideM + MathUtils.clamp(wantedM - asideM, -step, step);
}
