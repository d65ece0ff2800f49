import { nearestPointOnPolyline } from '../../../core/plan';
import type { MetroStation, MetroTrack } from '../network-data';
import { createTrackPath, toPlan, trackYaw } from '../track-path';

const PROBE_COUNT = 19;

/** Makes trains drive on the right: if track S lies to the left of track N, the two tracks swap their ids. */
export function orientTrackPair<Track extends MetroTrack>(tracks: readonly Track[]): Track[] {
  const southbound = tracks.find(({ id }) => id === 'S');
  const northbound = tracks.find(({ id }) => id === 'N');
  if (!southbound || !northbound) return [...tracks];
  const isSouthboundOnLeft = isLeftOf(southbound, northbound);
  return tracks.map((track) => {
    if (track === southbound)
      return { ...(isSouthboundOnLeft ? northbound : southbound), id: 'S', driving_side: 'right' };
    if (track === northbound)
      return { ...(isSouthboundOnLeft ? southbound : northbound), id: 'N', driving_side: 'right' };
    return track;
  });
}

/**
 * Whether `track` lies to the left of `other` for most of its length, as seen from the start of `track` towards its
 * end.
 */
function isLeftOf(track: MetroTrack, other: MetroTrack): boolean {
  const path = createTrackPath(track);
  const otherLine = toPlan(other.points);
  const offsetsToRight = Array.from({ length: PROBE_COUNT }, (_, probe) => {
    const distance = (path.length * (probe + 1)) / (PROBE_COUNT + 1);
    const [x, , z] = path.sample(distance);
    const yaw = trackYaw(path, distance, 2);
    const [otherX, otherZ] = nearestPointOnPolyline(otherLine, [x, z]).point;
    return (x - otherX) * Math.sin(yaw) + (z - otherZ) * Math.cos(yaw);
  });
  const medianOffset = offsetsToRight.sort((a, b) => a - b)[Math.floor(PROBE_COUNT / 2)];
  return medianOffset < 0;
}

/** Makes trains drive on the right, see `orientTrackPair`. If tracks are swapped, swaps the platform numbers, too. */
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
