import type { AirportCode } from '../../app/src/core/capabilities';
import { distance } from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import type { LonLat } from '../rail/network';
import { type BusLine, type BusLineStop, linesServingAirport } from './lines';
import { STOP_PLANS, type StopPlan } from './stop-table';

export type AirportStop = StopPlan & { position: LonLat; calls: { line: BusLine; stop: BusLineStop }[] };

/** Returns the scene's stop that stands for a mapped stopping position. */
export function stopPlanAt(icao: AirportCode, position: LonLat): StopPlan {
  const point = projectorOf(icao)(position);
  return STOP_PLANS[icao].reduce((best, plan) =>
    distance(plan.near, point) < distance(best.near, point) ? plan : best,
  );
}

/**
 * Returns the scene's stops at an airport, with the lines that call there. The position of each is the mapped one that
 * is nearest to its `near`.
 */
export function airportStopsOf(icao: AirportCode): AirportStop[] {
  const project = projectorOf(icao);
  const calls = linesServingAirport(icao).flatMap((line) =>
    line.stops.flatMap((stop) => (stop.atAirport && stop.position ? [{ line, stop, position: stop.position }] : [])),
  );
  return STOP_PLANS[icao].map((plan) => {
    const metresAway = ({ position }: { position: LonLat }) => distance(project(position), plan.near);
    const callsHere = calls.filter(({ position }) => stopPlanAt(icao, position) === plan);
    if (!callsHere.length) throw new Error(`data/records/buses has no route at the stop ${plan.id}`);
    const nearestCall = callsHere.reduce((best, call) => (metresAway(call) < metresAway(best) ? call : best));
    return { ...plan, position: nearestCall.position, calls: callsHere };
  });
}
