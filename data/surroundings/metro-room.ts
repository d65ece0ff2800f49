import Flatbush from 'flatbush';
import type { PlanPoint } from '../../app/src/scene/contracts/scene-data';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { insideRing, nearestOnLine } from '../lib/plan';
import { taoyuanMetroNetwork } from '../rail/scene/taoyuan';

const STEP_M = 4;
/** From a track's middle: its deck; a platform with its roof and stairs. */
const ROOM_M = { line: 2.5, station: 9 };
const STATION_HALF_LENGTH_M = 62;

/**
 * Whether an outline stands where the scene builds the Airport MRT's viaducts and stations. The map has each station
 * as a building, which would swallow the built one.
 */
export function createMetroRoomTest(): (outline: readonly PlanPoint[]) => boolean {
  const probes = taoyuanMetroNetwork().tracks.flatMap((track) => {
    const path = createTrackPath({ points: track.points as TrackPoint[] });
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
