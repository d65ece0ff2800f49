import { type Handler, Refusal, sceneAirport } from '../world/answers/asked';
import { airportMrtAnswer } from './live/airport-mrt';
import { busAnswer } from './live/buses';
import { kaohsiungMetroAnswer } from './live/kaohsiung-metro';
import { railwayAnswer } from './live/railways';
import { taipeiMetroAnswer } from './live/taipei-metro';

// Songshan's page asks under its IATA code.
const METROS = new Map<string, (seconds: number) => unknown>([
  ['RCTP', airportMrtAnswer],
  ['TSA', taipeiMetroAnswer],
  ['RCKH', kaohsiungMetroAnswer],
]);

/** Trains, buses and ways to the airports, all from the one timetable and at the host's time. */
export const TRANSIT_ANSWERS: Record<string, Handler> = {
  'GET /api/metro': ({ query, seconds }) => {
    const answer = METROS.get(query.get('airport') ?? 'RCTP');
    if (!answer) throw new Refusal('unknown airport');
    return answer(seconds);
  },
  'GET /api/bus': ({ query, seconds }) => busAnswer(sceneAirport(query), seconds),
  'GET /api/transit/national-rail': ({ query, seconds }) =>
    railwayAnswer(sceneAirport(query), query.get('station') ?? '', seconds),
};
