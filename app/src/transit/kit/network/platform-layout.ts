// Coordinates are in the station's frame: x along the line, z across it, the origin at the station's position.
import { nearestPointOnPolyline } from '../../../core/plan';
import type { MetroStation, MetroTrack, PlatformLayoutKind, RunningDirection, TrackPoint } from '../network-data';
import { planOf } from '../track-path';

type FramePoint = [x: number, z: number];

type StationTrack = {
  direction: RunningDirection;
  /** The track's z at the middle of the station. */
  z: number;
  number: number;
  service: 'all' | 'commuter' | 'express' | 'siding';
  /** Whether the network data contain this track. If not, it is derived from a main track. */
  mapped: boolean;
  auxiliary?: boolean;
  id?: string;
};
/** The edge of a platform along a track. `z` is the position of the edge, `points` the line of its warning strip. */
type PlatformEdge = StationTrack & { points: FramePoint[] };
export type Platform = {
  type: 'side' | 'island';
  z: number;
  width: number;
  edges: PlatformEdge[];
  points: FramePoint[];
};
export type PlatformLayout = { kind: PlatformLayoutKind; tracks: StationTrack[]; platforms: Platform[]; width: number };

const TRACK_HALF_WIDTH_M = 1.65;
const SIDE_PLATFORM_M = 4.4;
const INNER_TRACK_Z = 3.4;
const STRIP_INSET_M = 0.18;
const OUTLINE_STEP_M = 6;
export const UNDERGROUND_STATION_M = 118;
const ELEVATED_PLATFORM_M = 65;

/** Returns a station's tracks, and the outlines of its platforms, which follow the curves of the tracks. */
export function layoutStationPlatforms(
  station: MetroStation,
  tracks: readonly Pick<MetroTrack, 'id' | 'points' | 'stations'>[],
  heading: number,
): PlatformLayout {
  const {
    position,
    platform_layout: kind,
    platform_numbers: numbers = [1, 2],
    auxiliary_tracks: sidings = [],
  } = station;
  const half = station.track_half_width ?? TRACK_HALF_WIDTH_M;
  const toFrame = frameAt(position, heading);
  const lateralOf = (points: TrackPoint[]) =>
    toFrame(...nearestPointOnPolyline(planOf(points), [position[0], position[2]]).point)[1];
  const mainTrack = (direction: RunningDirection) => tracks.find(({ id }) => id === direction)!;

  const [south, north] = (['S', 'N'] as const).map((direction, i): StationTrack => {
    const { points, stations } = mainTrack(direction);
    const stop = stations[station.id]?.position;
    const z = stop ? toFrame(stop[0], stop[2])[1] : lateralOf(points);
    return { direction, z, number: numbers[i] ?? i + 1, service: 'all', mapped: true };
  });

  const length = station.structure?.length ?? (station.underground ? UNDERGROUND_STATION_M : ELEVATED_PLATFORM_M);
  const steps = Math.ceil(length / OUTLINE_STEP_M);
  const alongs = Array.from({ length: steps + 1 }, (_, i) => length * (i / steps - 0.5));

  /** Returns a track's line through the station. Tracks that the data lack run parallel to the main track. */
  function courseOf(track: StationTrack): FramePoint[] {
    const { points } = sidings.find(({ id }) => track.auxiliary && id === track.id) ?? mainTrack(track.direction);
    const nominal = track.mapped ? track.z : (track.direction === 'S' ? south : north).z;
    const line = points.map(([x, , z]) => toFrame(x, z));
    return alongs.map((x) => [x, lateralAt(line, x, nominal) + track.z - nominal]);
  }

  function edgeOf(track: StationTrack, side: number): { edge: PlatformEdge; line: FramePoint[] } {
    const line = shifted(courseOf(track), side * half);
    return { line, edge: { ...track, z: track.z + side * half, points: shifted(line, side * STRIP_INSET_M) } };
  }

  function sidePlatform(track: StationTrack): Platform {
    const side = Math.sign(track.z) || 1;
    const width = station.side_platform_width ?? SIDE_PLATFORM_M;
    const { edge, line } = edgeOf(track, side);
    const back = shifted(line, side * width);
    const points = side > 0 ? outline(line, back) : outline(back, line);
    return { type: 'side', z: edge.z + (side * width) / 2, width, edges: [edge], points };
  }

  function island(a: StationTrack, b: StationTrack): Platform {
    const width = Math.abs(a.z - b.z) - 2 * half;
    if (width <= 0) throw new Error('Platform overlaps station tracks');
    const side = Math.sign(b.z - a.z);
    const [first, second] = [edgeOf(a, side), edgeOf(b, -side)];
    const points = side > 0 ? outline(first.line, second.line) : outline(second.line, first.line);
    return { type: 'island', z: (a.z + b.z) / 2, width, edges: [first.edge, second.edge], points };
  }

  function sidingBeside({ direction, z, number }: StationTrack): StationTrack {
    const siding = sidings
      .map(({ id, points }) => ({ id, z: lateralOf(points) }))
      .find((candidate) => Math.sign(candidate.z) === Math.sign(z));
    if (!siding) throw new Error(`Missing mapped outer siding at ${station.id}`);
    return { ...siding, direction, number: number === 2 ? 1 : 4, service: 'siding', mapped: true, auxiliary: true };
  }

  function arrange(): Pick<PlatformLayout, 'tracks' | 'platforms'> {
    switch (kind) {
      case 'side':
        return { tracks: [south, north], platforms: [south, north].map(sidePlatform) };
      case 'island':
        return { tracks: [south, north], platforms: [island(south, north)] };
      case 'mixed': {
        const four = [south, south, north, north].map((track, i): StationTrack => {
          const number = station.track_directions_swapped ? 4 - i : i + 1;
          if (i === 0 || i === 3) return { ...track, number, service: 'commuter' };
          return { ...track, number, service: 'express', z: Math.sign(track.z) * INNER_TRACK_Z, mapped: false };
        });
        return { tracks: four, platforms: [sidePlatform(four[0]), island(four[1], four[2]), sidePlatform(four[3])] };
      }
      case 'twin-island': {
        const pairs = [south, north].map((track) => [track, sidingBeside(track)]);
        return { tracks: pairs.flat().sort((a, b) => a.z - b.z), platforms: pairs.map(([a, b]) => island(a, b)) };
      }
      default:
        throw new Error(`Unknown station platform layout: ${kind}`);
    }
  }

  const arranged = arrange();
  const reach = Math.max(
    ...arranged.platforms.map(({ z, width }) => Math.abs(z) + width / 2),
    ...arranged.tracks.map(({ z }) => Math.abs(z) + half),
  );
  return { kind: kind!, ...arranged, width: 2 * reach + 1 };
}

/** Returns the z at which a line passes `x`, the one nearest to `nominal` if the line passes `x` several times. */
function lateralAt(line: readonly FramePoint[], x: number, nominal: number): number {
  let nearest = Infinity;
  for (let i = 1; i < line.length; i++) {
    const from = line[i - 1];
    const to = line[i];
    const share = (x - from[0]) / (to[0] - from[0]);
    if (!(share >= 0 && share <= 1)) continue;
    const z = from[1] + (to[1] - from[1]) * share;
    if (Math.abs(z - nominal) < Math.abs(nearest - nominal)) nearest = z;
  }
  return Number.isFinite(nearest) ? nearest : nominal;
}

/** Returns a function that converts scene coordinates to the station's frame. */
function frameAt([originX, , originZ]: TrackPoint, heading: number): (x: number, z: number) => FramePoint {
  const cos = Math.cos(heading);
  const sin = Math.sin(heading);
  return (x, z) => [(x - originX) * cos - (z - originZ) * sin, (x - originX) * sin + (z - originZ) * cos];
}

const shifted = (course: readonly FramePoint[], by: number) => course.map(([x, z]): FramePoint => [x, z + by]);
const outline = (lower: readonly FramePoint[], upper: readonly FramePoint[]) => [...lower, ...upper.toReversed()];
