import { nearestPointOnPolyline } from '../../../core/plan';
import type { MetroStation, MetroTrack } from '../network-data';
import { createTrackPath, toPlan, trackYaw } from '../track-path';

const PROBE_COUNT = 19;

/** Makes trains drive on the right: if track S lies to the left of track N, the two tracks swap their ids. */
export function orientTrackPair<Track extends MetroTrack>(tracks: readonly Track[]): Track[] {
  const south = tracks.find(({ id }) => id === 'S');
  const north = tracks.find(({ id }) => id === 'N');
  if (!south || !north) return [...tracks];
  const path = createTrackPath(south);
  const northLine = toPlan(north.points);
  const offsetsToRight = Array.from({ length: PROBE_COUNT }, (_, k) => {
    const distance = (path.length * (k + 1)) / (PROBE_COUNT + 1);
    const [x, , z] = path.sample(distance);
    const yaw = trackYaw(path, distance, 2);
    const [otherX, otherZ] = nearestPointOnPolyline(northLine, [x, z]).point;
    return (x - otherX) * Math.sin(yaw) + (z - otherZ) * Math.cos(yaw);
  }).sort((a, b) => a - b);
  const medianOffset = offsetsToRight[PROBE_COUNT >> 1];
  const isSouthLeftOfNorth = medianOffset < 0;
  return tracks.map((track) => {
    if (track !== south && track !== north) return track;
    const other = track === south ? north : south;
    return { ...(isSouthLeftOfNorth ? other : track), id: track.id, driving_side: 'right' };
  });
}

export function orientMetroNetwork<Network extends { stations: MetroStation[]; tracks?: MetroTrack[] }>(
  network: Network,
): Network & { tracks: MetroTrack[] } {
  const originalTracks = network.tracks ?? [];
  const tracks = orientTrackPair(originalTracks);
  const haveTracksSwapped = tracks.some(({ points }, i) => points !== originalTracks[i].points);
  if (!haveTracksSwapped) return { ...network, tracks };
  const stations = network.stations.map((station) => ({
    ...station,
    platform_numbers: (station.platform_numbers ?? [1, 2]).toReversed(),
    track_directions_swapped: true,
  }));
  return { ...network, tracks, stations };
}
