import { MathUtils, type Vector3 } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';

// All positions are in the station's frame: x along the track, z across it, y up from the rails.

export type Segment = readonly [Vector3, Vector3];
/**
 * Outline of a platform. Only its first `boardingSegments` edges face a track. If that is undefined, all edges parallel
 * to the tracks do.
 */
export type PlatformRing = { ring: Polyline; boardingSegments?: number; source?: number; ref?: string };
/** A range across the station, such as the room for a platform. */
export type ZRange = { from: number; to: number };

const TRACK_CLEARANCE_M = 2.05;
const MAX_HEIGHT_DIFFERENCE_M = 4.5;
const SIDE_PLATFORM = { reachM: 24, stepM: 5, widthM: 3.8 };
/** Limits of a platform between tracks. Gaps are searched for within `searchedM` of the station's own track. */
const SLOT = { searchedM: 32, minWidthM: 2.35, maxWidthM: 4.6, maxDistanceM: 30 };

/** A cut across the station at `x`, with the positions of the tracks that cross it. */
type CrossSection = { x: number; trackZs: number[] };

/**
 * Derives a platform outside the outermost track on each side. Returns none unless at least two tracks run along the
 * whole length.
 */
export function deriveSidePlatforms(segments: readonly Segment[], length: number): PlatformRing[] {
  const sections = listCrossSections(segments, length);
  if (sections.some(({ trackZs }) => trackZs.length < 2)) return [];
  return [-1, 1].map((side) => buildSidePlatform(sections, side));
}

function runsAlongStation([a, b]: Segment): boolean {
  const isNear = Math.min(Math.abs(a.z), Math.abs(b.z)) <= SIDE_PLATFORM.reachM;
  const isLevel = Math.max(Math.abs(a.y), Math.abs(b.y)) <= MAX_HEIGHT_DIFFERENCE_M;
  const isParallel = Math.abs(b.x - a.x) > Math.abs(b.z - a.z);
  return isNear && isLevel && isParallel;
}

/** Returns cross-sections of a station at regular distances, with the tracks that run along it. */
function listCrossSections(segments: readonly Segment[], length: number): CrossSection[] {
  const tracksAlongStation = segments.filter(runsAlongStation);
  const count = Math.ceil(length / SIDE_PLATFORM.stepM);
  return Array.from({ length: count + 1 }, (_, index) => {
    const x = length * (index / count - 0.5);
    const segmentsAtX = tracksAlongStation.filter(([a, b]) => Math.min(a.x, b.x) <= x && x < Math.max(a.x, b.x));
    return { x, trackZs: segmentsAtX.map(([a, b]) => MathUtils.mapLinear(x, a.x, b.x, a.z, b.z)) };
  });
}

function buildSidePlatform(sections: readonly CrossSection[], side: number): PlatformRing {
  const edge = sections.map(({ x, trackZs }): PlanPoint => {
    const toOutermostTrackM = Math.max(...trackZs.map((z) => side * z));
    return [x, side * (toOutermostTrackM + TRACK_CLEARANCE_M)];
  });
  const back = edge.map(([x, z]): PlanPoint => [x, z + side * SIDE_PLATFORM.widthM]).reverse();
  return { ring: [...edge, ...back], boardingSegments: edge.length - 1 };
}

/**
 * Returns the range across the station that platforms must leave free for a track segment. Undefined if the segment is
 * beyond the ends of the station, or well above or below it.
 */
function findRangeBlockedByTrack([a, b]: Segment, stationLength: number): ZRange | undefined {
  const besideStation = findPartWithinLimit(a.x, b.x, stationLength / 2 + 1);
  const atStationHeight = findPartWithinLimit(a.y, b.y, MAX_HEIGHT_DIFFERENCE_M);
  if (!besideStation || !atStationHeight) return undefined;
  const startShare = Math.max(besideStation.start, atStationHeight.start);
  const endShare = Math.min(besideStation.end, atStationHeight.end);
  if (startShare > endShare) return undefined;
  const zs = [startShare, endShare].map((share) => MathUtils.lerp(a.z, b.z, share));
  const from = Math.max(-SLOT.searchedM, Math.min(...zs) - TRACK_CLEARANCE_M);
  const to = Math.min(SLOT.searchedM, Math.max(...zs) + TRACK_CLEARANCE_M);
  return from < to ? { from, to } : undefined;
}

/**
 * Returns the part of a segment on which a coordinate lies between −limit and limit, as shares of the segment. `from`
 * and `to` are the coordinate's values at the segment's ends.
 */
function findPartWithinLimit(from: number, to: number, limit: number): { start: number; end: number } | undefined {
  if (from === to) return Math.abs(from) <= limit ? { start: 0, end: 1 } : undefined;
  const limitShares = [-limit, limit].map((coordinate) => (coordinate - from) / (to - from));
  const start = Math.max(0, Math.min(...limitShares));
  const end = Math.min(1, Math.max(...limitShares));
  return start <= end ? { start, end } : undefined;
}

/**
 * Returns the z range of a platform in a gap between tracks, as near as possible to the station's own track at z = 0.
 */
function placePlatformInGap(freeFrom: number, freeTo: number): ZRange {
  const width = Math.min(SLOT.maxWidthM, freeTo - freeFrom);
  const centredFrom = -width / 2;
  const from = MathUtils.clamp(centredFrom, freeFrom, freeTo - width);
  return { from, to: from + width };
}

/** Finds room for platforms in the gaps between tracks. The slot nearest to the station's own track comes first. */
export function findPlatformSlots(segments: readonly Segment[], length: number): ZRange[] {
  const blocked = segments
    .flatMap((segment) => findRangeBlockedByTrack(segment, length) ?? [])
    .sort((a, b) => a.from - b.from);
  const slots: ZRange[] = [];
  let freeFrom = -SLOT.searchedM;
  for (const next of [...blocked, { from: SLOT.searchedM, to: SLOT.searchedM }]) {
    if (next.from - freeFrom >= SLOT.minWidthM) slots.push(placePlatformInGap(freeFrom, next.from));
    freeFrom = Math.max(freeFrom, next.to);
  }
  const distanceFromCentre = ({ from, to }: ZRange) => Math.abs(from + to) / 2;
  const widthOf = ({ from, to }: ZRange) => to - from;
  return slots
    .filter((slot) => distanceFromCentre(slot) < SLOT.maxDistanceM)
    .sort((a, b) => distanceFromCentre(a) - distanceFromCentre(b) || widthOf(b) - widthOf(a));
}
