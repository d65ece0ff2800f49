import type { AirportCode } from '../../app/src/core/capabilities';
import { distance } from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import type { LonLat } from '../rail/network';
import { type BusLine, type BusLineStop, callingLinesOf } from './lines';
import { STOP_PLANS, type StopPlan } from './stop-table';

export type AirportStop = StopPlan & { position: LonLat; calls: { line: BusLine; stop: BusLineStop }[] };

/** The stop of the scene to which a mapped stopping place belongs. */
export function stopPlanAt(icao: AirportCode, position: LonLat): StopPlan {
  const place = projectorOf(icao)(position);
  return STOP_PLANS[icao].reduce((best, plan) =>
    distance(plan.near, place) < distance(best.near, place) ? plan : best,
  );
}

/** The airport's few stops with all that calls there. Each stands at its mapped place that is nearest to its middle. */
export function airportStopsOf(icao: AirportCode): AirportStop[] {
  const project = projectorOf(icao);
  const calls = callingLinesOf(icao).flatMap((line) =>
    line.stops.flatMap((stop) => (stop.atAirport && stop.position ? [{ line, stop, position: stop.position }] : [])),
  );
  return STOP_PLANS[icao].map((plan) => {
    const awayM = ({ position }: { position: LonLat }) => distance(project(position), plan.near);
    const own = calls.filter(({ position }) => stopPlanAt(icao, position) === plan);
    if (!own.length) throw new Error(`data/records/buses has no route at the stop ${plan.id}`);
    return {
      ...plan,
      position: own.reduce((best, call) => (awayM(call) < awayM(best) ? call : best)).position,
      calls: own,
    };
  });
}
