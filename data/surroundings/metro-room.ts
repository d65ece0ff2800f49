import Flatbush from 'flatbush';
import {
  boundsOf,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
} from '../../app/src/core/plan';
import type { MetroTrack } from '../../app/src/transit/kit/network-data';
import { createTrackPath } from '../../app/src/transit/kit/track-path';

const STEP_M = 4;
/**
 * Space to keep free on each side of a track's centre: for the viaduct, and for a platform with its roof and stairs.
 */
const CLEARANCE_M = { line: 2.5, station: 9 };
const STATION_HALF_LENGTH_M = 62;

/** A point around which `clearance` metres must be free. */
type Probe = { point: PlanPoint; clearance: number };

/**
 * Returns a function that tells whether an outline overlaps the metro's viaducts or stations. The map has the stations
 * as buildings, which would enclose the modelled ones.
 */
export function createMetroOverlapTest(tracks: readonly MetroTrack[]): (outline: Polyline) => boolean {
  const probes = tracks.flatMap((track): Probe[] => {
    const path = createTrackPath(track);
    const stops = Object.values(track.stations).map(({ distance }) => distance);
    return Array.from({ length: Math.floor(path.length / STEP_M) }, (_, i) => i * STEP_M)
      .filter((distance) => !path.isUnderground(distance))
      .map((distance) => {
        const [x, , z] = path.sample(distance);
        const isAtStation = stops.some((stop) => Math.abs(stop - distance) < STATION_HALF_LENGTH_M);
        return { point: [x, z], clearance: isAtStation ? CLEARANCE_M.station : CLEARANCE_M.line };
      });
  });
  return createOverlapTest(probes);
}

/** Returns a function that tells whether an outline contains one of the points or is too close to it. */
export function createOverlapTest(probes: readonly Probe[]): (outline: Polyline) => boolean {
  const index = new Flatbush(probes.length);
  for (const {
    point: [x, z],
    clearance,
  } of probes)
    index.add(x - clearance, z - clearance, x + clearance, z + clearance);
  index.finish();

  return (outline) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(outline);
    return index
      .search(minX, minZ, maxX, maxZ)
      .map((found) => probes[found])
      .some(
        ({ point, clearance }) =>
          pointInPolygon(outline, ...point) ||
          nearestPointOnPolyline([...outline, outline[0]], point).distance < clearance,
      );
  };
}
