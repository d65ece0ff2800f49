import Flatbush from 'flatbush';
import type { Polyline } from '../../app/src/core/plan';
import type { MetroTrack } from '../../app/src/transit/kit/network-data';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { insideRing, nearestOnLine } from '../lib/plan';

const STEP_M = 4;
/** From a track's middle: its deck; a platform with its roof and stairs. */
const ROOM_M = { line: 2.5, station: 9 };
const STATION_HALF_LENGTH_M = 62;

/**
 * Whether an outline stands where the scene builds a metro's viaducts and stations. The map has each station
 * as a building, which would swallow the built one.
 */
export function createMetroRoomTest(tracks: readonly MetroTrack[]): (outline: Polyline) => boolean {
  const probes = tracks.flatMap((track) => {
    const path = createTrackPath(track);
    const stops = Object.values(track.stations).map(({ distance }) => distance);
    return Array.from({ length: Math.floor(path.length / STEP_M) }, (_, i) => i * STEP_M)
      .filter((distance) => !path.isUnderground(distance))
      .map((distance) => {
        const [x, , z] = path.sample(distance);
        const isAtStation = stops.some((stop) => Math.abs(stop - distance) < STATION_HALF_LENGTH_M);
        return { point: [x, z], room: isAtStation ? ROOM_M.station : ROOM_M.line };
      });
  });
  const index = new Flatbush(probes.length);
  for (const {
    point: [x, z],
    room,
  } of probes)
    index.add(x - room, z - room, x + room, z + room);
  index.finish();

  return (outline) => {
    const xs = outline.map(([x]) => x);
    const zs = outline.map(([, z]) => z);
    return index
      .search(Math.min(...xs), Math.min(...zs), Math.max(...xs), Math.max(...zs))
      .map((found) => probes[found])
      .some(
        ({ point, room }) =>
          insideRing(point, outline) || nearestOnLine(point, [...outline, outline[0]]).distance < room,
      );
  };
}
