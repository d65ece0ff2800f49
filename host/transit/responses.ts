import { type Handler, Refusal, readSceneAirport } from '../world/responses/api-request';
import { createBusRouteResponse, createBusRoutesResponse } from './bus-routes';
import { createJourneyResponse, journeyCapabilities } from './journeys/preview';
import { createAirportMrtResponse } from './live/airport-mrt';
import { createBusResponse } from './live/buses';
import { createKaohsiungMetroResponse } from './live/kaohsiung-metro';
import { createRailwayResponse } from './live/railways';
import { createTaipeiMetroResponse } from './live/taipei-metro';
import { commonResponseFields, createCatalogResponse, createStationsResponse, readMetroCatalog } from './metro/catalog';
import { createDeparturesResponse, createTimingFields } from './metro/departures';
import { createPlanResponse } from './metro/plan';
import { createRoadRouteResponse, roadCapabilities } from './streets/road-route';

// Response functions by the airport code in the request. For Songshan, the page sends the IATA code instead of the ICAO
// code.
const METRO_RESPONSES = new Map<string, (now: number) => unknown>([
  ['RCTP', createAirportMrtResponse],
  ['TSA', createTaipeiMetroResponse],
  ['RCKH', createKaohsiungMetroResponse],
]);

/**
 * Handlers for requests about trains, buses and routes to the airports. They all use the same timetables, and the clock
 * of the simulated day. In this folder, `now` is the time of that clock in Unix seconds.
 */
export const TRANSIT_HANDLERS: Record<string, Handler> = {
  'GET /api/metro': ({ query, seconds }) => {
    const createResponse = METRO_RESPONSES.get(query.get('airport') ?? 'RCTP');
    if (!createResponse) throw new Refusal('unknown airport');
    return createResponse(seconds);
  },
  'GET /api/bus': ({ query, seconds }) => createBusResponse(readSceneAirport(query), seconds),
  'GET /api/transit/national-rail': ({ query, seconds }) =>
    createRailwayResponse(readSceneAirport(query), query.get('station') ?? '', seconds),
  'GET /api/transit/catalog': ({ query }) => createCatalogResponse(readMetroCatalog(query)),
  'GET /api/transit/stations': ({ query }) => createStationsResponse(readMetroCatalog(query)),
  'GET /api/transit/status': ({ query, seconds }) => ({
    ...commonResponseFields(readMetroCatalog(query)),
    ...createTimingFields(seconds, 'reference'),
  }),
  'GET /api/transit/plan': ({ query, seconds }) => createPlanResponse(readMetroCatalog(query), query, seconds),
  'GET /api/transit/departures': ({ query, seconds }) =>
    createDeparturesResponse(readMetroCatalog(query), query, seconds),
  'GET /api/transit/journeys/capabilities': journeyCapabilities,
  'POST /api/transit/journeys/preview': ({ body, seconds }) => createJourneyResponse(body, seconds),
  'GET /api/transit/route-preview/capabilities': roadCapabilities,
  'POST /api/transit/route-preview': ({ body }) => createRoadRouteResponse(body),
  'GET /api/transit/bus-routes': ({ query }) => createBusRoutesResponse(readSceneAirport(query)),
  'GET /api/transit/bus-route': ({ query }) => createBusRouteResponse(readSceneAirport(query), query),
};
