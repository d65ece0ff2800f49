import { type Handler, Refusal, readSceneAirport } from '../world/responses/api-request';
import { busRouteAnswer, busRoutesAnswer } from './bus-routes';
import { journeyAnswer, journeyCapabilities } from './journeys/preview';
import { airportMrtAnswer } from './live/airport-mrt';
import { busAnswer } from './live/buses';
import { kaohsiungMetroAnswer } from './live/kaohsiung-metro';
import { railwayAnswer } from './live/railways';
import { taipeiMetroAnswer } from './live/taipei-metro';
import { askedMetro, catalogAnswer, headOf, stationsAnswer } from './metro/catalog';
import { departuresAnswer, timingOf } from './metro/departures';
import { planAnswer } from './metro/plan';
import { roadCapabilities, roadRouteAnswer } from './streets/road-route';

// Songshan's page uses the IATA code.
const METROS = new Map<string, (seconds: number) => unknown>([
  ['RCTP', airportMrtAnswer],
  ['TSA', taipeiMetroAnswer],
  ['RCKH', kaohsiungMetroAnswer],
]);

/** Handlers for trains, buses and routes to the airports. All use the same timetable and the host's time. */
export const TRANSIT_ANSWERS: Record<string, Handler> = {
  'GET /api/metro': ({ query, seconds }) => {
    const answer = METROS.get(query.get('airport') ?? 'RCTP');
    if (!answer) throw new Refusal('unknown airport');
    return answer(seconds);
  },
  'GET /api/bus': ({ query, seconds }) => busAnswer(readSceneAirport(query), seconds),
  'GET /api/transit/national-rail': ({ query, seconds }) =>
    railwayAnswer(readSceneAirport(query), query.get('station') ?? '', seconds),
  'GET /api/transit/catalog': ({ query }) => catalogAnswer(askedMetro(query)),
  'GET /api/transit/stations': ({ query }) => stationsAnswer(askedMetro(query)),
  'GET /api/transit/status': ({ query, seconds }) => ({
    ...headOf(askedMetro(query)),
    ...timingOf(seconds, 'reference'),
  }),
  'GET /api/transit/plan': ({ query, seconds }) => planAnswer(askedMetro(query), query, seconds),
  'GET /api/transit/departures': ({ query, seconds }) => departuresAnswer(askedMetro(query), query, seconds),
  'GET /api/transit/journeys/capabilities': journeyCapabilities,
  'POST /api/transit/journeys/preview': ({ body, seconds }) => journeyAnswer(body, seconds),
  'GET /api/transit/route-preview/capabilities': roadCapabilities,
  'POST /api/transit/route-preview': ({ body }) => roadRouteAnswer(body),
  'GET /api/transit/bus-routes': ({ query }) => busRoutesAnswer(readSceneAirport(query)),
  'GET /api/transit/bus-route': ({ query }) => busRouteAnswer(readSceneAirport(query), query),
};
