import { MathUtils, type Vector3 } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';

// All positions are in the station's frame: x along the track, z across it, y up from the rails.

export type Segment = readonly [Vector3, Vector3];
/** Outline of a platform. If `boardingSegments` is set, only that many of its first edges face a track. */
export type PlatformRing = { ring: Polyline; boardingSegments?: number; source?: number; ref?: string };
export type PlatformSlot = { from: number; to: number };

const TRACK_CLEARANCE_M = 2.05;
const LEVEL_M = 4.5;
const DERIVED = { reachM: 24, stepM: 5, widthM: 3.8 };
const SLOT = { reachM: 32, minM: 2.35, widthM: 4.6, maxDistanceM: 30 };

/**
 * Derives a platform outside the outermost track on each side. Returns none unless at least two tracks run along the
 * whole length.
 */
export function deriveSidePlatforms(segments: readonly Segment[], length: number): PlatformRing[] {
  const along = segments.filter(
    ([a, b]) =>
      Math.min(Math.abs(a.z), Math.abs(b.z)) <= DERIVED.reachM &&
      Math.max(Math.abs(a.y), Math.abs(b.y)) <= LEVEL_M &&
      Math.abs(b.x - a.x) > Math.abs(b.z - a.z),
  );
  const count = Math.ceil(length / DERIVED.stepM);
  const sections = Array.from({ length: count + 1 }, (_, index) => {
    const x = length * (index / count - 0.5);
    const crossed = along.filter(([a, b]) => Math.min(a.x, b.x) <= x && x < Math.max(a.x, b.x));
    return { x, zs: crossed.map(([a, b]) => MathUtils.mapLinear(x, a.x, b.x, a.z, b.z)) };
  });
  if (sections.some(({ zs }) => zs.length < 2)) return [];
  return [-1, 1].map((side) => {
    const edge = sections.map(
      ({ x, zs }): PlanPoint => [x, side * (Math.max(...zs.map((z) => side * z)) + TRACK_CLEARANCE_M)],
    );
    const back = edge.map(([x, z]): PlanPoint => [x, z + side * DERIVED.widthM]).reverse();
    return { ring: [...edge, ...back], boardingSegments: count };
  });
}

/**
 * Returns the range across the station that a track segment needs free. Empty if the segment is beyond the ends of the
 * station, or well above or below it.
 */
function blockedBy([a, b]: Segment, length: number): PlatformSlot[] {
  let [enter, leave] = [0, 1];
  for (const [axis, half] of [
    ['x', length / 2 + 1],
    ['y', LEVEL_M],
  ] as const) {
    const run = b[axis] - a[axis];
    if (run === 0 && Math.abs(a[axis]) > half) return [];
    if (run === 0) continue;
    const shares = [(-half - a[axis]) / run, (half - a[axis]) / run];
    enter = Math.max(enter, Math.min(...shares));
    leave = Math.min(leave, Math.max(...shares));
  }
  const zs = [enter, leave].map((share) => MathUtils.lerp(a.z, b.z, share));
  const from = Math.max(-SLOT.reachM, Math.min(...zs) - TRACK_CLEARANCE_M);
  const to = Math.min(SLOT.reachM, Math.max(...zs) + TRACK_CLEARANCE_M);
  return enter <= leave && from < to ? [{ from, to }] : [];
}

/** Finds room for platforms in the gaps between tracks. The slot nearest to the station's own track comes first. */
export function findPlatformSlots(segments: readonly Segment[], length: number): PlatformSlot[] {
  const blocked = segments.flatMap((segment) => blockedBy(segment, length)).sort((a, b) => a.from - b.from);
  const slots: PlatformSlot[] = [];
  let free = -SLOT.reachM;
  for (const next of [...blocked, { from: SLOT.reachM, to: SLOT.reachM }]) {
    const gap = next.from - free;
    if (gap >= SLOT.minM) {
      const width = Math.min(SLOT.widthM, gap);
      const from = MathUtils.clamp(-width / 2, free, next.from - width);
      slots.push({ from, to: from + width });
    }
    free = Math.max(free, next.to);
  }
  const offset = ({ from, to }: PlatformSlot) => Math.abs(from + to) / 2;
  return slots
    .filter((slot) => offset(slot) < SLOT.maxDistanceM)
    .sort((a, b) => offset(a) - offset(b) || b.to - b.from - (a.to - a.from));
}
