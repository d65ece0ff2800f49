/*
 * Builds the bus response of an airport from the recorded lines, the merged stops and the paths
 * computed beforehand. Each stop gets the routes that call there, and each path is turned from
 * scene coordinates back into longitude and latitude. Lines that end at the airport are treated
 * apart, because passengers cannot depart with them.
 */
import type { AirportCode } from '../../app/src/core/capabilities';
import { unprojectorOf } from '../frames';
import { sourceLinks } from '../lib/credits';
import { sourcesOf } from '../lib/records';
import { roundLonLat } from '../rail/lon-lat';
import { BUS_RECORD, type BusLine, isCoach, linesServingAirport } from './lines';
import type { BusShape } from './shapes';
import { BUS_PAGES, coachPageOf } from './stop-table';
import { type AirportStop, airportStopsOf } from './stops';

const NOTICE = '站位與路線依公開資料；樓層、站區名稱與場景中的行車路徑為估計。班次請向業者查詢。';

export type BusNetworkResponse = ReturnType<typeof createBusNetworkResponse>;

/** The content of /api/bus in an airport's package: stops and paths, without any live data. */
export function createBusNetworkResponse(icao: AirportCode, shapes: readonly BusShape[]) {
  // There the stops are described in the transport guide, so this response only has their positions.
  const areStopsInTransportGuide = icao === 'RCMQ';
  const stops = airportStopsOf(icao);
  const [credit] = sourceLinks(BUS_RECORD);
  const sources = [
    { id: 'tdx', ...credit },
    { id: 'airport', title: '機場官方交通資訊', url: BUS_PAGES[icao].airport },
  ];
  // Where the transport guide describes the stops, `stops` is empty but `station_anchors` still
  // has their positions.
  return {
    airport: icao,
    stops: areStopsInTransportGuide
      ? []
      : stops.map((stop) => ({ ...describeStop(icao, stop), source_ids: sources.map(({ id }) => id) })),
    sources,
    notice: NOTICE,
    verified_on: areStopsInTransportGuide ? oldestDate(linesServingAirport(icao)) : sourcesOf(BUS_RECORD)[0].date,
    route_paths: listRoutePaths(icao, shapes),
    station_anchors: stops.map(({ position: [longitude, latitude] }) => ({ latitude, longitude })),
  };
}

/**
 * Dates such as "2026-09" sort correctly as text because the year comes first. The list must not
 * be empty.
 */
export const oldestDate = (lines: readonly BusLine[]): string => lines.map(({ date }) => date).sort()[0];

/**
 * The path of each route through the scene. Leaves out variants with the same path, because the scene matches every
 * path to its roads, which takes time.
 */
function listRoutePaths(icao: AirportCode, shapes: readonly BusShape[]) {
  const toLonLat = unprojectorOf(icao);
  const listedPaths = new Set<string>();
  return linesServingAirport(icao).flatMap(({ id, routeId, direction }, index) => {
    // `shapes` is matched by position, so it must come from `buildBusShapes` for the same airport,
    // which maps the same list of lines in the same order.
    const { points } = shapes[index];
    // The key contains route and direction, so only variants of one route are merged, and only if
    // all their points are equal. The first variant's id then stands for the others.
    const path = `${routeId} ${direction} ${points}`;
    if (listedPaths.has(path)) return [];
    listedPaths.add(path);
    const positions = points.map((point) => roundLonLat(toLonLat(point)));
    return [{ route_uid: routeId, subroute_uid: id, direction, estimated: true, points: positions }];
  });
}

function describeStop(icao: AirportCode, { id, name, layout, floor, location, position, shelter, calls }: AirportStop) {
  // A shelter is given in scene coordinates and must be converted, whereas `position` already is
  // longitude and latitude.
  const [longitude, latitude] = shelter ? unprojectorOf(icao)(shelter) : position;
  // Leaves out buses that end their trip here, unless this is their first stop, as on a loop that
  // starts and ends at the airport. If that leaves nothing, the stop lists its arrivals instead of
  // no routes. The numeric sort below puts 69 before 500.
  const departures = calls.filter(({ line, stop }) => !endsAtAirport(line) || stop.sequence === 1);
  return {
    id,
    name,
    layout,
    coordinate: { latitude, longitude },
    floor,
    location,
    accuracy: '由公開資料的多個停靠點合併，月台與樓層為估計。',
    position_quality: 'schematic_area',
    live_stop_names: [name],
    routes: (departures.length ? departures : calls)
      .map(({ line }) => describeRoute(line))
      .sort((left, right) => left.number.localeCompare(right.number, 'en', { numeric: true })),
  };
}

/**
 * Compares names exactly, so a destination spelled differently from the airport's stop does not
 * count as ending there.
 */
const endsAtAirport = ({ stops, destination }: BusLine): boolean =>
  stops.some(({ atAirport, name }) => atAirport && name === destination);

function describeRoute(line: BusLine) {
  const pages: { airport: string; city?: string } = BUS_PAGES[line.airport];
  return {
    number: line.name,
    direction: line.destination,
    operator: line.operator,
    note: endsAtAirport(line) ? '本班以機場為終點' : undefined,
    url: isCoach(line) ? coachPageOf(line.name) : (pages.city ?? pages.airport),
    timetable: '查詢官方班次',
  };
}
