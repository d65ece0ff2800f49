import { AIRPORT_CODES } from '../../../app/src/core/capabilities';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { nearestPointOnPolyline } from '../../../app/src/core/plan';
import { projectorOf } from '../../../data/frames';
import type { RailPattern } from '../../../data/rail/network';
import { mappedRailOf } from '../../../data/rail/scene/mapped-rail';

// maximum distance between a metro line and a mapped tunnel; maps show two tubes, and the line lies between them
const BESIDE_M = 40;

/**
 * Returns a function that tells whether a point on a metro line is in a tunnel. It only knows the tunnels on the
 * airports' maps.
 */
export function createTunnelDetector({ system, line }: RailPattern): (place: GeoPoint) => boolean {
  const tunnelsByAirport = AIRPORT_CODES.map((icao) => ({
    project: projectorOf(icao),
    tunnels: mappedRailOf(icao).tracks.filter(
      (track) => track.level === 'tunnel' && track.line === `${system}:${line}`,
    ),
  }));
  return ({ longitude, latitude }) =>
    tunnelsByAirport.some(({ project, tunnels }) => {
      const point = project([longitude, latitude]);
      return tunnels.some(({ points }) => nearestPointOnPolyline(points, point).distance < BESIDE_M);
    });
}
