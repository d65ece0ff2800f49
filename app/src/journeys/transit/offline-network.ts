import type { GeoPoint } from '../../core/geo-frame';
import { haversineMeters, isWgs84Coordinate } from '../../flights/geo-helpers';
import { transitSystemIdentity } from './identity';
import record from './offline-network.json';
import type { ServiceFields } from './responses';

// This module has the stations and running times of the airports' metros, for guidance without a connection, as in a
// tunnel. `npm run data` creates the data.

export type NetworkStation = GeoPoint & { id: string; name: string };
export type EdgeBasis = 'published' | 'reverse_direction_reference';
/** The way from a station to the next one, in seconds: running time, and dwell time before the departure. */
export type NetworkEdge = [run: number, dwell: number, basis: EdgeBasis];

/** A line's stations in one direction, in order, with the travel times between them. */
export type NetworkPattern = {
  id: string;
  system: string;
  route: string;
  line: string;
  direction: number;
  service: string;
  stations: string[];
  /** Null where no time is published. */
  edges: (NetworkEdge | null)[];
};

export type OfflineMetroNetwork = {
  schema: 1;
  source: string;
  /** Unix seconds. */
  fetched_at: number;
  retain_until: number;
  stations: Record<string, NetworkStation>;
  patterns: NetworkPattern[];
  receipts: Record<string, string>;
  revision: string;
};

/** The stations of a ride and the travel times between them: a part of a line's `NetworkPattern`. */
export type NetworkSegment = {
  key: string;
  system: string;
  stops: NetworkStation[];
  edges: { run: number; dwell: number; basis: EdgeBasis }[];
  /**
   * The ride's duration in the journey plan, divided by the sum of the published times between its stations. At most 1.
   * It shortens published times that are too long: Kaohsiung's are rounded up to whole minutes.
   */
  durationFactor: number;
  fetchedAt: number;
  /** Whether any of the times are those of the opposite direction. */
  reverseReference: boolean;
};

type NamedPoint = Partial<GeoPoint> & { name?: string };

/**
 * A ride. In a rail plan it has a list of all its stations, in a plan with several means of transport only the first
 * and the last station.
 */
export type NetworkLeg = ServiceFields & {
  stations?: readonly string[];
  from?: NamedPoint;
  to?: NamedPoint;
  travel_seconds?: number;
  duration_seconds?: number;
};

export const offlineMetroNetwork = record as unknown as OfflineMetroNetwork;

const MAX_CLOCK_ERROR_S = 86_400; // Tolerates a device clock that is a day slow.
const MAX_STATION_DISTANCE_M = 350;
/** A plan with less than half the published duration is probably wrong. Half of the published duration is then used. */
const MIN_DURATION_FACTOR = 0.5;
const RAIL_MODES: readonly unknown[] = ['rail', 'metro', 'light_rail'];
const AIRPORT_METRO_ENDS = new Map([
  ['臺北', '台北'],
  ['老街溪', '中壢'],
  ['機場第一航廈', '機場第一航廈'],
  ['機場第二航廈', '機場第二航廈'],
]);

const isNetworkCurrent = (now: number): boolean =>
  now / 1000 >= offlineMetroNetwork.fetched_at - MAX_CLOCK_ERROR_S && now / 1000 < offlineMetroNetwork.retain_until;

const unifyCharacters = (name: string): string => name.normalize('NFKC').replaceAll('台', '臺');
const removeSuffixAndSpaces = (name: string): string => name.replace(/(?:捷運|車)?站$/, '').replace(/\s/g, '');

/** Returns a station name for comparisons: 台北車站 and 臺北 become equal, but 捷運忠孝復興站 and 忠孝復興 do not. */
const stationNameKey = (name = ''): string => removeSuffixAndSpaces(unifyCharacters(name.trim()));
/**
 * Like `stationNameKey`, but without 捷運 (metro) at the beginning: 捷運忠孝復興站 and 忠孝復興 become equal, too. Different
 * stations can get the same key, so their positions must be compared as well.
 */
function stationMatchKey(name = ''): string {
  const nameWithoutMetroPrefix = unifyCharacters(name).replace(/^捷運/, '');
  return removeSuffixAndSpaces(nameWithoutMetroPrefix);
}

const hasStationList = (leg: NetworkLeg): leg is NetworkLeg & { stations: readonly string[] } =>
  Array.isArray(leg.stations) && leg.stations.length > 1;
const stationOf = (id: string): NetworkStation => offlineMetroNetwork.stations[id]!;

/** The indexes of the stations in a pattern where a leg starts and ends. */
type Span = { start: number; end: number };

function findSpanOfStations(pattern: NetworkPattern, legStations: readonly string[]): Span | null {
  const start = pattern.stations.indexOf(legStations[0]!);
  const isContained = start >= 0 && legStations.every((id, index) => pattern.stations[start + index] === id);
  return isContained ? { start, end: start + legStations.length - 1 } : null;
}

/**
 * Returns where a leg starts and ends in a pattern's list of stations, or null if the pattern does not contain the leg.
 * `matchesPoint` is for legs without a list of stations.
 */
function findSpan(
  pattern: NetworkPattern,
  leg: NetworkLeg,
  matchesPoint: (station: NetworkStation, point?: NamedPoint) => boolean,
): Span | null {
  if (hasStationList(leg)) return findSpanOfStations(pattern, leg.stations);
  const findIndex = (point?: NamedPoint) => pattern.stations.findIndex((id) => matchesPoint(stationOf(id), point));
  const start = findIndex(leg.from);
  const end = findIndex(leg.to);
  return start >= 0 && end > start ? { start, end } : null;
}

const isSameStation = (station: NetworkStation, point?: NamedPoint): boolean =>
  stationMatchKey(point?.name) === stationMatchKey(station.name) &&
  isWgs84Coordinate(point) &&
  haversineMeters(station, point) < MAX_STATION_DISTANCE_M;

function hasTimes(edge: NetworkEdge | null): edge is NetworkEdge {
  if (!edge) return false;
  const [run, dwell] = edge;
  return run > 0 && dwell >= 0;
}

function durationFactorOf(leg: NetworkLeg, edges: NetworkSegment['edges']): number {
  const publishedS = edges.reduce((sum, { run, dwell }) => sum + run + dwell, 0);
  const plannedS = leg.travel_seconds ?? leg.duration_seconds ?? publishedS;
  return Math.min(1, Math.max(MIN_DURATION_FACTOR, plannedS / publishedS));
}

/** Returns the part of a pattern that a leg covers. Null if it does not cover any, or if a time is missing. */
function createSegment(pattern: NetworkPattern, leg: NetworkLeg): NetworkSegment | null {
  const span = findSpan(pattern, leg, isSameStation);
  if (!span) return null;
  const ids = pattern.stations.slice(span.start, span.end + 1);
  const patternEdges = pattern.edges.slice(span.start, span.end);
  if (patternEdges.length !== ids.length - 1 || !patternEdges.every(hasTimes)) return null;
  const edges = patternEdges.map(([run, dwell, basis]) => ({ run, dwell, basis }));
  const usesTimesOfOppositeDirection = edges.some(({ basis }) => basis !== 'published');
  return {
    key: [offlineMetroNetwork.revision, pattern.id, ...ids].join('|'),
    system: pattern.system,
    stops: ids.map(stationOf),
    edges,
    durationFactor: durationFactorOf(leg, edges),
    fetchedAt: offlineMetroNetwork.fetched_at,
    reverseReference: usesTimesOfOppositeDirection,
  };
}

function serviceTypeOf({ service_type, route_label = '' }: NetworkLeg): string {
  if (service_type) return service_type;
  if (/直達|express/i.test(route_label)) return 'express';
  return /普通|commuter/i.test(route_label) ? 'commuter' : '';
}

/** `service` only matters for the Airport MRT, which has express and commuter trains. */
function findPatterns(system: string, service: string | undefined, id: string | undefined): NetworkPattern[] {
  const distinguishesServiceTypes = system === 'TYMC';
  return offlineMetroNetwork.patterns.filter(
    (pattern) =>
      pattern.system === system &&
      (!distinguishesServiceTypes || pattern.service === service) &&
      (!id || pattern.id === id),
  );
}

/** Returns a leg's segment if all matching patterns agree on its stops and times, otherwise null. */
function findUnambiguousSegment(leg: NetworkLeg): NetworkSegment | null {
  const patternId = hasStationList(leg) ? leg.pattern_id : undefined;
  const patterns = findPatterns(transitSystemIdentity(leg).code, serviceTypeOf(leg), patternId);
  const segments = patterns.flatMap((pattern) => createSegment(pattern, leg) ?? []);
  const distinctSegments = new Set(segments.map(({ stops, edges }) => JSON.stringify([stops, edges])));
  return distinctSegments.size === 1 ? segments[0]! : null;
}

/** The segment of each ride. Cached, because the guidance needs it for every new position of the traveller. */
const segmentsByLeg = new WeakMap<NetworkLeg, NetworkSegment | null>();

/**
 * Returns the stops and travel times of a ride. Null if no pattern matches the ride, or if several do and differ in
 * stops or times.
 */
export function networkSegmentForLeg(leg: NetworkLeg | null | undefined, now = Date.now()): NetworkSegment | null {
  if (!leg || !RAIL_MODES.includes(leg.mode) || !isNetworkCurrent(now)) return null;
  const cached = segmentsByLeg.get(leg);
  if (cached !== undefined) return cached;
  const segment = findUnambiguousSegment(leg);
  segmentsByLeg.set(leg, segment);
  return segment;
}

const withoutDirectionWords = (text: string): string =>
  text
    .trim()
    .replace(/^往\s*/, '')
    .replace(/方向$/, '');

/** A train's terminus as the signs at the platform show it. */
function terminusDisplayName(leg: ServiceFields, name: string): string {
  const text = withoutDirectionWords(name);
  if (transitSystemIdentity(leg).code !== 'TYMC') return text;
  const nameWithoutCode = stationNameKey(text).replace(/^a\d+[a-z]?/i, ''); // The name may begin with a code like A14a.
  return AIRPORT_METRO_ENDS.get(nameWithoutCode) ?? text;
}

/** Where the train is going, without "往". Empty if that is uncertain. */
export function legHeadsign(leg: NetworkLeg | null | undefined, now = Date.now()): string {
  if (leg?.headsign?.trim()) return withoutDirectionWords(leg.headsign);
  if (leg?.destination?.trim()) return terminusDisplayName(leg, leg.destination);
  if (!leg || !isNetworkCurrent(now)) return '';
  const hasSameName = (station: NetworkStation, point?: NamedPoint) =>
    stationNameKey(point?.name) === stationNameKey(station.name);
  const terminusNames = findPatterns(transitSystemIdentity(leg).code, leg.service_type, leg.pattern_id)
    .filter((pattern) => findSpan(pattern, leg, hasSameName))
    .map(({ stations }) => stationOf(stations.at(-1)!).name);
  return new Set(terminusNames).size === 1 ? terminusDisplayName(leg, terminusNames[0]!) : '';
}

/** Returns all stations on the way, including those that an express train does not stop at. */
export function allStationsOnTheWay({ system, stops }: NetworkSegment): NetworkStation[] {
  const firstId = stops[0]!.id;
  const lastId = stops.at(-1)!.id;
  let longestStationList = stops;
  for (const pattern of offlineMetroNetwork.patterns) {
    if (pattern.system !== system) continue;
    const start = pattern.stations.indexOf(firstId);
    const end = pattern.stations.indexOf(lastId);
    const hasMoreStations = end - start + 1 > longestStationList.length;
    if (start >= 0 && hasMoreStations) longestStationList = pattern.stations.slice(start, end + 1).map(stationOf);
  }
  return longestStationList;
}
