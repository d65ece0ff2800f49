import type {
  AirportAreas,
  TransitCatalog,
  TransitPattern,
  TransitStation,
  TransitStations,
} from '../../../app/src/journeys/transit/responses';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { readGeneratedFile } from '../../../data/lib/made-files';
import { memoize, once } from '../../../data/lib/once';
import { HOST_FILES } from '../../../data/lib/steps';
import { geoPointOf } from '../../../data/rail/lon-lat';
import { type RailPattern, type RailSystem, railNetwork, shortNameOf, stationOf } from '../../../data/rail/network';
import { timetableDate } from '../../../data/rail/timetable/published';
import { TERMINAL_AREAS_FILE } from '../../../data/streets/streets';
import { Refusal } from '../../world/responses/api-request';
import { DEMONSTRATION } from '../../world/responses/labels';

const SYSTEMS = new Map<string, RailSystem[]>([
  ['RCTP', ['TYMC', 'TRTC']],
  ['RCSS', ['TYMC', 'TRTC']],
  ['RCKH', ['KRTC', 'KLRT']],
]);

/**
 * Converts the id of a system, station or service pattern to the id that the app uses. The app has no code for
 * Kaohsiung's light rail, so it receives the code of Kaohsiung's metro instead.
 */
export const toIdInApp = (id: string): string => id.replace(/^KLRT/, 'KRTC');

/**
 * The metro stations and service patterns that users can choose for one airport. A service pattern is the list of stops
 * of a line's trains in one direction.
 */
export type MetroCatalog = {
  airport: string;
  systems: RailSystem[];
  /** The rail network's id of each station, by the id that the app uses for it. */
  stationIdsByIdInApp: ReadonlyMap<string, string>;
  patternsByIdInApp: ReadonlyMap<string, RailPattern>;
};

const metroCatalogOf = memoize((airport: string): MetroCatalog => {
  const systems = SYSTEMS.get(airport) ?? [];
  const network = railNetwork();
  const patterns = network.patterns.filter(({ system }) => systems.includes(system));
  const airportPatterns = patterns.filter(({ stations }) =>
    airportMetroStations[airport].some((id) => stations.includes(id)),
  );
  const directStationIds = new Set(airportPatterns.flatMap(({ stations }) => stations));
  const stations = network.stations.filter(({ system }) => systems.includes(system));
  // Some stations are in the list twice, for two lines, and the page shows only the first entry of each name. So those
  // with a direct train to the airport come first.
  const directStationsFirst = [
    ...stations.filter(({ id }) => directStationIds.has(id)),
    ...stations.filter(({ id }) => !directStationIds.has(id)),
  ];
  return {
    airport,
    systems,
    stationIdsByIdInApp: new Map(directStationsFirst.map(({ id }) => [toIdInApp(id), id])),
    patternsByIdInApp: new Map(patterns.map((pattern) => [toIdInApp(pattern.id), pattern])),
  };
});

export function readMetroCatalog(query: URLSearchParams): MetroCatalog {
  const airport = query.get('airport') ?? '';
  if (!SYSTEMS.has(airport)) throw new Refusal('unknown airport');
  return metroCatalogOf(airport);
}

/** Reads a station from a query parameter, and returns its id in the rail network. */
export function readStationId(
  { stationIdsByIdInApp }: MetroCatalog,
  query: URLSearchParams,
  parameterName: string,
): string {
  const id = stationIdsByIdInApp.get(query.get(parameterName) ?? '');
  if (!id) throw new Refusal('unknown station');
  return id;
}

/** Returns the fields with which all responses about metro routes begin. */
export const commonResponseFields = ({ airport }: MetroCatalog) => ({
  schema_version: 1 as const,
  airport,
  snapshot_id: `timetable-${timetableDate()}`,
  source: DEMONSTRATION.routes,
});

/** Returns the fields that describe a service pattern in responses, such as its operator, line and destination. */
export function patternFieldsOf(pattern: RailPattern) {
  const { id, system, line, service, stations } = pattern;
  return {
    pattern_id: toIdInApp(id),
    system: toIdInApp(system),
    line,
    route_id: line,
    line_name: railNetwork().lines.find((other) => other.system === system && other.line === line)?.name,
    destination: shortNameOf(stations[stations.length - 1]),
    service_type: service === 'express' || service === 'commuter' ? service : undefined,
  };
}

function describeStation(id: string): TransitStation {
  const { nameEn, position } = stationOf(id);
  return { id: toIdInApp(id), name: shortNameOf(id), english: nameEn, ...geoPointOf(position) };
}

function describePattern(pattern: RailPattern): TransitPattern {
  const { pattern_id: id, ...service } = patternFieldsOf(pattern);
  return { id, ...service, direction: pattern.direction, stations: pattern.stations.map(toIdInApp) };
}

const airportAreas = once(
  () => JSON.parse(readGeneratedFile(`${HOST_FILES}/${TERMINAL_AREAS_FILE}`).toString()) as AirportAreas,
);

export const createStationsResponse = (metro: MetroCatalog): TransitStations => ({
  ...commonResponseFields(metro),
  stations: [...metro.stationIdsByIdInApp.values()].map(describeStation),
});

export const createCatalogResponse = (metro: MetroCatalog): TransitCatalog => ({
  ...createStationsResponse(metro),
  airport_stations: airportMetroStations[metro.airport].map(describeStation),
  patterns: [...metro.patternsByIdInApp.values()].map(describePattern),
  airport_areas: airportAreas(),
  capabilities: { current_station_origin: true },
});
