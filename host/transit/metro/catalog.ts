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
export const toAppId = (id: string): string => id.replace(/^KLRT/, 'KRTC');

/**
 * The metro stations, and the service patterns (the stops of a line's trains in one direction), that users can choose
 * for one airport. "App ids" are those that the app uses.
 */
export type MetroCatalog = {
  airport: string;
  systems: RailSystem[];
  /** Ids of the stations in the rail network. */
  stationIdsByAppId: ReadonlyMap<string, string>;
  patternsByAppId: ReadonlyMap<string, RailPattern>;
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
    stationIdsByAppId: new Map(directStationsFirst.map(({ id }) => [toAppId(id), id])),
    patternsByAppId: new Map(patterns.map((pattern) => [toAppId(pattern.id), pattern])),
  };
});

export function readMetroCatalog(query: URLSearchParams): MetroCatalog {
  const airport = query.get('airport') ?? '';
  if (!SYSTEMS.has(airport)) throw new Refusal('unknown airport');
  return metroCatalogOf(airport);
}

/** Reads a station from the query parameter `key`, and returns its id in the rail network. */
export function readStation({ stationIdsByAppId }: MetroCatalog, query: URLSearchParams, key: string): string {
  const id = stationIdsByAppId.get(query.get(key) ?? '');
  if (!id) throw new Refusal('unknown station');
  return id;
}

/** Returns the fields with which all responses about metro routes begin. */
export const commonFieldsOf = ({ airport }: MetroCatalog) => ({
  schema_version: 1 as const,
  airport,
  snapshot_id: `timetable-${timetableDate()}`,
  source: DEMONSTRATION.routes,
});

/** Returns a pattern's operator, line and destination. */
export function patternFieldsOf(pattern: RailPattern) {
  const { id, system, line, service, stations } = pattern;
  return {
    pattern_id: toAppId(id),
    system: toAppId(system),
    line,
    route_id: line,
    line_name: railNetwork().lines.find((other) => other.system === system && other.line === line)?.name,
    destination: shortNameOf(stations[stations.length - 1]),
    service_type: service === 'express' || service === 'commuter' ? service : undefined,
  };
}

function describeStation(id: string): TransitStation {
  const { nameEn, position } = stationOf(id);
  return { id: toAppId(id), name: shortNameOf(id), english: nameEn, ...geoPointOf(position) };
}

function describePattern(pattern: RailPattern): TransitPattern {
  const { pattern_id: id, ...service } = patternFieldsOf(pattern);
  return { id, ...service, direction: pattern.direction, stations: pattern.stations.map(toAppId) };
}

const airportAreas = once(
  () => JSON.parse(readGeneratedFile(`${HOST_FILES}/${TERMINAL_AREAS_FILE}`).toString()) as AirportAreas,
);

export const createStationsResponse = (metro: MetroCatalog): TransitStations => ({
  ...commonFieldsOf(metro),
  stations: [...metro.stationIdsByAppId.values()].map(describeStation),
});

export const createCatalogResponse = (metro: MetroCatalog): TransitCatalog => ({
  ...createStationsResponse(metro),
  airport_stations: airportMetroStations[metro.airport].map(describeStation),
  patterns: [...metro.patternsByAppId.values()].map(describePattern),
  airport_areas: airportAreas(),
  capabilities: { current_station_origin: true },
});
