import type { AirportCode } from '../../../app/src/core/capabilities';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { nearestPointOnPolyline } from '../../../app/src/core/plan';
import { FRAMES, projectorOf } from '../../../data/frames';
import type { RailPattern } from '../../../data/rail/network';
import { mappedRailOf } from '../../../data/rail/scene/mapped-rail';

const BESIDE_M = 40; // a line's shape can be this far from a mapped tunnel, because it runs between the two tubes

/**
 * Returns a function that tells whether a point on a line is underground. Tunnels are known only on the airports' maps.
 */
export function createTunnelTest({ system, line }: RailPattern): (place: GeoPoint) => boolean {
  const maps = (Object.keys(FRAMES) as AirportCode[]).map((icao) => ({
    project: projectorOf(icao),
    tunnels: mappedRailOf(icao).tracks.filter(
      (track) => track.level === 'tunnel' && track.line === `${system}:${line}`,
    ),
  }));
  return ({ longitude, latitude }) =>
    maps.some(({ project, tunnels }) => {
      const point = project([longitude, latitude]);
      return tunnels.some(({ points }) => nearestPointOnPolyline(points, point).distance < BESIDE_M);
    });
}
