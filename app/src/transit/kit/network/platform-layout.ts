// Coordinates are in the station's frame: x along the line, z across it, the origin at the station's position.
import { evenlySpaced, nearestPointOnPolyline } from '../../../core/plan';
import type { MetroStation, MetroTrack, PlatformLayoutKind, RunningDirection, TrackPoint } from '../network-data';
import { toPlan } from '../track-path';

type LocalPoint = [x: number, z: number];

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
type PlatformEdge = StationTrack & { points: LocalPoint[] };
export type Platform = {
  type: 'side' | 'island';
  z: number;
  width: number;
  edges: PlatformEdge[];
  points: LocalPoint[];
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
    platform_numbers: platformNumbers = [1, 2],
    auxiliary_tracks: sidings = [],
  } = station;
  const trackHalfWidth = station.track_half_width ?? TRACK_HALF_WIDTH_M;
  const toLocal = createLocalFrame(position, heading);
  function findTrackZ(points: TrackPoint[]): number {
    const nearest = nearestPointOnPolyline(toPlan(points), [position[0], position[2]]);
    const [, z] = toLocal(...nearest.point);
    return z;
  }
  const findMainTrack = (direction: RunningDirection) => tracks.find(({ id }) => id === direction)!;

  const [southbound, northbound] = (['S', 'N'] as const).map((direction, i): StationTrack => {
    const { points, stations } = findMainTrack(direction);
    const stop = stations[station.id]?.position;
    const z = stop ? toLocal(stop[0], stop[2])[1] : findTrackZ(points);
    return { direction, z, number: platformNumbers[i] ?? i + 1, service: 'all', mapped: true };
  });

  const length = station.structure?.length ?? (station.underground ? UNDERGROUND_STATION_M : ELEVATED_PLATFORM_M);
  const stationXs = evenlySpaced(-length / 2, length / 2, Math.ceil(length / OUTLINE_STEP_M));

  /** Returns the centre line of a track from the network data, in the station's coordinates. */
  function findTrackLine({ id, auxiliary, direction }: StationTrack): LocalPoint[] {
    const siding = auxiliary ? sidings.find((candidate) => candidate.id === id) : undefined;
    const { points } = siding ?? findMainTrack(direction);
    return points.map(([x, , z]) => toLocal(x, z));
  }

  /** Returns a track's line through the station. Tracks that the data lack run parallel to the main track. */
  function traceTrackThroughStation(track: StationTrack): LocalPoint[] {
    const mainTrack = track.direction === 'S' ? southbound : northbound;
    const isInNetworkData = track.mapped;
    const knownTrack = isInNetworkData ? track : mainTrack;
    const knownLine = findTrackLine(knownTrack);
    const offsetM = track.z - knownTrack.z;
    return stationXs.map((x) => [x, findCrossingZ(knownLine, x, knownTrack.z) + offsetM]);
  }

  /**
   * Returns the edge of a platform along a track. `edgeLine` is the outline of the platform there, and `edge.points` is
   * the warning strip, a little inside the outline.
   */
  function createEdge(track: StationTrack, side: number): { edge: PlatformEdge; edgeLine: LocalPoint[] } {
    const edgeLine = offsetLine(traceTrackThroughStation(track), side * trackHalfWidth);
    const warningStrip = offsetLine(edgeLine, side * STRIP_INSET_M);
    return { edgeLine, edge: { ...track, z: track.z + side * trackHalfWidth, points: warningStrip } };
  }

  function createSidePlatform(track: StationTrack): Platform {
    const side = Math.sign(track.z) || 1;
    const width = station.side_platform_width ?? SIDE_PLATFORM_M;
    const { edge, edgeLine } = createEdge(track, side);
    const backLine = offsetLine(edgeLine, side * width);
    const points = side > 0 ? joinOutline(edgeLine, backLine) : joinOutline(backLine, edgeLine);
    return { type: 'side', z: edge.z + (side * width) / 2, width, edges: [edge], points };
  }

  function createIslandPlatform(a: StationTrack, b: StationTrack): Platform {
    const width = Math.abs(a.z - b.z) - 2 * trackHalfWidth;
    if (width <= 0) throw new Error('Platform overlaps station tracks');
    const side = Math.sign(b.z - a.z);
    const first = createEdge(a, side);
    const second = createEdge(b, -side);
    const points =
      side > 0 ? joinOutline(first.edgeLine, second.edgeLine) : joinOutline(second.edgeLine, first.edgeLine);
    return { type: 'island', z: (a.z + b.z) / 2, width, edges: [first.edge, second.edge], points };
  }

  /** Finds the siding at the other edge of a main track's island platform. */
  function findSidingBeside({ direction, z, number: mainPlatformNumber }: StationTrack): StationTrack {
    const siding = sidings
      .map(({ id, points }) => ({ id, z: findTrackZ(points) }))
      .find((candidate) => Math.sign(candidate.z) === Math.sign(z));
    if (!siding) throw new Error(`Missing mapped outer siding at ${station.id}`);
    // The platform edges are numbered 1 to 4 across the station, with the main tracks at 2 and 3.
    const sidingPlatformNumber = mainPlatformNumber === 2 ? 1 : 4;
    return { ...siding, direction, number: sidingPlatformNumber, service: 'siding', mapped: true, auxiliary: true };
  }

  function arrangePlatforms(): Pick<PlatformLayout, 'tracks' | 'platforms'> {
    switch (kind) {
      case 'side':
        return { tracks: [southbound, northbound], platforms: [southbound, northbound].map(createSidePlatform) };
      case 'island':
        return { tracks: [southbound, northbound], platforms: [createIslandPlatform(southbound, northbound)] };
      case 'mixed': {
        const four = [southbound, southbound, northbound, northbound].map((track, i): StationTrack => {
          const number = station.track_directions_swapped ? 4 - i : i + 1;
          const isOuterTrack = i === 0 || i === 3;
          if (isOuterTrack) return { ...track, number, service: 'commuter' };
          return { ...track, number, service: 'express', z: Math.sign(track.z) * INNER_TRACK_Z, mapped: false };
        });
        return {
          tracks: four,
          platforms: [createSidePlatform(four[0]), createIslandPlatform(four[1], four[2]), createSidePlatform(four[3])],
        };
      }
      case 'twin-island': {
        const pairs = [southbound, northbound].map((track) => [track, findSidingBeside(track)]);
        return {
          tracks: pairs.flat().sort((a, b) => a.z - b.z),
          platforms: pairs.map(([a, b]) => createIslandPlatform(a, b)),
        };
      }
      default:
        throw new Error(`Unknown station platform layout: ${kind}`);
    }
  }

  const arranged = arrangePlatforms();
  const halfWidth = Math.max(
    ...arranged.platforms.map(({ z, width }) => Math.abs(z) + width / 2),
    ...arranged.tracks.map(({ z }) => Math.abs(z) + trackHalfWidth),
  );
  return { kind: kind!, ...arranged, width: 2 * halfWidth + 1 };
}

/** Returns the z at which a line passes `x`. If it does so several times, returns the z nearest to `expectedZ`. */
function findCrossingZ(line: readonly LocalPoint[], x: number, expectedZ: number): number {
  let nearest = Infinity;
  for (let i = 1; i < line.length; i++) {
    const from = line[i - 1];
    const to = line[i];
    const share = (x - from[0]) / (to[0] - from[0]);
    if (!(share >= 0 && share <= 1)) continue;
    const z = from[1] + (to[1] - from[1]) * share;
    if (Math.abs(z - expectedZ) < Math.abs(nearest - expectedZ)) nearest = z;
  }
  return Number.isFinite(nearest) ? nearest : expectedZ;
}

/** Returns a function that converts scene coordinates to the station's frame. */
function createLocalFrame([originX, , originZ]: TrackPoint, heading: number): (x: number, z: number) => LocalPoint {
  const cos = Math.cos(heading);
  const sin = Math.sin(heading);
  return (x, z) => [(x - originX) * cos - (z - originZ) * sin, (x - originX) * sin + (z - originZ) * cos];
}

const offsetLine = (line: readonly LocalPoint[], offset: number) => line.map(([x, z]): LocalPoint => [x, z + offset]);
const joinOutline = (lower: readonly LocalPoint[], upper: readonly LocalPoint[]) => [...lower, ...upper.toReversed()];
