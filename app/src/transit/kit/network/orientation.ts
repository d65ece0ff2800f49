import { nearestOnSegment } from '../../../core/plan';
import type { MetroStation, MetroTrack, TrackPoint } from '../network-data';
import { createTrackPath, trackYaw } from '../track-path';

const PROBES = 19;

/** The point of a track that is nearest in plan, as [x, z]. */
export function nearestOnTrack(points: readonly TrackPoint[], x: number, z: number): [x: number, z: number] {
  let nearest: [number, number] = [points[0][0], points[0][2]];
  let least = Infinity;
  for (let i = 1; i < points.length; i++) {
    const [ax, , az] = points[i - 1];
    const [bx, , bz] = points[i];
    const share = nearestOnSegment([ax, az], [bx, bz], x, z);
    const onX = ax + (bx - ax) * share;
    const onZ = az + (bz - az) * share;
    const squared = (onX - x) ** 2 + (onZ - z) ** 2;
    if (squared >= least) continue;
    least = squared;
    nearest = [onX, onZ];
  }
  return nearest;
}

/** Trains keep right: where S lies on the left of N, the two exchange everything but their ids. */
export function orientTrackPair<Track extends MetroTrack>(tracks: readonly Track[]): Track[] {
  const south = tracks.find(({ id }) => id === 'S');
  const north = tracks.find(({ id }) => id === 'N');
  if (!south || !north) return [...tracks];
  const path = createTrackPath(south);
  const toTheRight = Array.from({ length: PROBES }, (_, k) => {
    const distance = (path.length * (k + 1)) / (PROBES + 1);
    const [x, , z] = path.sample(distance);
    const yaw = trackYaw(path, distance, 2);
    const [otherX, otherZ] = nearestOnTrack(north.points, x, z);
    return (x - otherX) * Math.sin(yaw) + (z - otherZ) * Math.cos(yaw);
  }).sort((a, b) => a - b);
  const runsLeft = toTheRight[PROBES >> 1] < 0;
  return tracks.map((track) => {
    if (track !== south && track !== north) return track;
    const other = track === south ? north : south;
    return { ...(runsLeft ? other : track), id: track.id, driving_side: 'right' };
  });
}

export function orientMetroNetwork<Network extends { stations: MetroStation[]; tracks?: MetroTrack[] }>(
  network: Network,
): Network & { tracks: MetroTrack[] } {
  const given = network.tracks ?? [];
  const tracks = orientTrackPair(given);
  if (tracks.every(({ points }, i) => points === given[i].points)) return { ...network, tracks };
  const stations = network.stations.map((station) => ({
    ...station,
    platform_numbers: (station.platform_numbers ?? [1, 2]).toReversed(),
    track_directions_swapped: true,
  }));
  return { ...network, tracks, stations };
}
