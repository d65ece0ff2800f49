import type { AirportCode } from '../../../app/src/core/capabilities';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { nearestPointOnPolyline } from '../../../app/src/core/plan';
import { FRAMES, projectorOf } from '../../../data/frames';
import type { RailPattern } from '../../../data/rail/network';
import { mappedRailOf } from '../../../data/rail/scene/mapped-rail';

const BESIDE_M = 40; // a pattern's shape runs between the two tubes

/** Whether a place on a line lies underground. Tunnels are known as far as the airports' maps reach. */
export function tunnelTestOf({ system, line }: RailPattern): (place: GeoPoint) => boolean {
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
