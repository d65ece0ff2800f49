import { nearestPointOnPolyline } from '../../../core/plan';
import type { MetroStation, MetroTrack } from '../network-data';
import { createTrackPath, planOf, trackYaw } from '../track-path';

const PROBES = 19;

/** Makes trains drive on the right: if track S lies to the left of track N, the two tracks swap their ids. */
export function orientTrackPair<Track extends MetroTrack>(tracks: readonly Track[]): Track[] {
  const south = tracks.find(({ id }) => id === 'S');
  const north = tracks.find(({ id }) => id === 'N');
  if (!south || !north) return [...tracks];
  const path = createTrackPath(south);
  const beside = planOf(north.points);
  const toTheRight = Array.from({ length: PROBES }, (_, k) => {
    const distance = (path.length * (k + 1)) / (PROBES + 1);
    const [x, , z] = path.sample(distance);
    const yaw = trackYaw(path, distance, 2);
    const [otherX, otherZ] = nearestPointOnPolyline(beside, [x, z]).point;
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
