import type { AirportCode } from '../../app/src/core/capabilities';
import { distance } from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import type { LonLat } from '../rail/network';
import { type BusLine, type BusLineStop, linesServingAirport } from './lines';
import { SCENE_STOPS, type SceneStop } from './stop-table';

export type AirportStop = SceneStop & { position: LonLat; calls: { line: BusLine; stop: BusLineStop }[] };

/** Returns the scene's stop for a bus stop's position on the map: the nearest one. */
export function sceneStopAt(icao: AirportCode, position: LonLat): SceneStop {
  const point = projectorOf(icao)(position);
  return SCENE_STOPS[icao].reduce((best, sceneStop) =>
    distance(sceneStop.center, point) < distance(best.center, point) ? sceneStop : best,
  );
}

/**
 * Returns the stops that the scene shows at an airport, with the lines that call there. Each is at the mapped stopping
 * position nearest to its `center`.
 */
export function airportStopsOf(icao: AirportCode): AirportStop[] {
  const project = projectorOf(icao);
  const calls = linesServingAirport(icao).flatMap((line) =>
    line.stops.flatMap((stop) => (stop.atAirport && stop.position ? [{ line, stop, position: stop.position }] : [])),
  );
  return SCENE_STOPS[icao].map((sceneStop) => {
    const metresAway = ({ position }: { position: LonLat }) => distance(project(position), sceneStop.center);
    const callsHere = calls.filter(({ position }) => sceneStopAt(icao, position) === sceneStop);
    if (!callsHere.length) throw new Error(`data/records/buses has no route at the stop ${sceneStop.id}`);
    const nearestCall = callsHere.reduce((best, call) => (metresAway(call) < metresAway(best) ? call : best));
    return { ...sceneStop, position: nearestCall.position, calls: callsHere };
  });
}
