import { AIRPORT_CODES } from '../../core/capabilities';
import { type GeoPoint, isPositionFixUsable } from '../../core/geo-frame';
import { edgesOf } from '../../core/plan';
import { isArrayWithLength, nonEmptyEntries } from '../../core/readers';
import { flatOffset, isWgs84Coordinate, nearestToOriginOnSegment, sortByDistance } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import type { AirportAreas } from './responses';

// If two stations or terminals are about equally near, neither is chosen. Their distances must differ by more than this
// and more than the accuracy of the position.
const MIN_DIFFERENCE_M = 30;
/** The station found before is kept until it is this much farther away than the nearest one. */
const MAX_EXTRA_DISTANCE_OF_PREVIOUS_M = 100;
const TERMINAL_MARGIN_M = 15;
const NEAR_AIRPORT_M = 500;
const MAX_NEARBY_STATIONS = 3;

type Station = { id: string } & Partial<GeoPoint>;
export type NearStation<AnyStation> = AnyStation & GeoPoint & { distance: number };

export type AirportPresence = {
  airport: string;
  /** Empty if unknown. */
  terminal: string;
  confidence: 'terminal' | 'airport' | 'nearby';
};

/**
 * Whether a fix is recent and its reported accuracy is good enough. Also accepts fixes of users that allow only
 * approximate positions.
 */
export const isFixRecentAndAccurate = (fix: PositionFix | null | undefined, now: number): fix is PositionFix =>
  Boolean(fix?.coords) &&
  isPositionFixUsable({ ...fix!, coords: { ...fix!.coords, accuracyAuthorization: undefined } }, now);

export const sortStationsByDistance = <AnyStation extends Station>(
  stations: readonly AnyStation[],
  from: GeoPoint,
): NearStation<AnyStation>[] => sortByDistance(stations.filter(isWgs84Coordinate) as (AnyStation & GeoPoint)[], from);

const isAmbiguous = (nearest: { distance: number }, other: { distance: number } | undefined, { coords }: PositionFix) =>
  other !== undefined && other.distance - nearest.distance < Math.max(MIN_DIFFERENCE_M, coords.accuracy);

/** Returns the nearest stations first. Equally near ones are in the order of their ids. */
export function nearbyStations<AnyStation extends Station>(
  stations: readonly AnyStation[],
  fix: PositionFix,
  now = Date.now(),
  maxDistanceM = 5000,
): NearStation<AnyStation>[] {
  if (!isPositionFixUsable(fix, now)) return [];
  return sortStationsByDistance(stations, fix.coords)
    .filter(({ distance }) => distance <= maxDistanceM)
    .sort((a, b) => a.distance - b.distance || (a.id < b.id ? -1 : 1))
    .slice(0, MAX_NEARBY_STATIONS);
}

/** Returns the station where the user is. Keeps the previous one while it is not much farther away than the nearest. */
export function currentStation<AnyStation extends Station>(
  stations: readonly AnyStation[],
  fix: PositionFix,
  now = Date.now(),
  previousId = '',
  maxDistanceM = 400,
): NearStation<AnyStation> | null {
  if (!isFixRecentAndAccurate(fix, now)) return null;
  const sorted = sortStationsByDistance(stations, fix.coords);
  const [nearest, second] = sorted;
  if (!nearest || nearest.distance > maxDistanceM) return null;
  const previous = sorted.find(({ id }) => id === previousId);
  if (
    previous &&
    previous.distance <= maxDistanceM &&
    previous.distance - nearest.distance < MAX_EXTRA_DISTANCE_OF_PREVIOUS_M
  )
    return previous;
  return isAmbiguous(nearest, second, fix) ? null : nearest;
}

/** Returns whether the user is inside a terminal, at an airport or near one. Null if that is unclear. */
export function detectAirportPresence(
  areas: AirportAreas | null | undefined,
  fix: PositionFix,
  now = Date.now(),
): AirportPresence | null {
  if (areas?.schema_version !== 1 || areas.crs !== 'WGS84' || areas.axis_order !== 'latitude,longitude') return null;
  if (!isFixRecentAndAccurate(fix, now)) return null;
  const airports = nonEmptyEntries(areas.airports);
  const terminals = terminalsContaining(airports, fix);
  const [first] = terminals;
  if (!first) return findNearbyAirport(airports, fix);
  if (terminals.length === 1) return first;
  const areAtSameAirport = terminals.every(({ airport }) => airport === first.airport);
  return areAtSameAirport ? { airport: first.airport, terminal: '', confidence: 'airport' } : null;
}

type Airports = AirportAreas['airports'];

/** Returns the terminals that the user is inside of. Their outlines can overlap. */
const terminalsContaining = (airports: Airports, fix: PositionFix): AirportPresence[] =>
  airports
    .filter(({ airport }) => AIRPORT_CODES.some((code) => code === airport))
    .flatMap(({ airport, terminals }) =>
      nonEmptyEntries(terminals)
        .filter(({ polygon }) => isWellInside(polygon, fix))
        .map(({ id }) => ({ airport, terminal: id, confidence: 'terminal' })),
    );

function findNearbyAirport(airports: Airports, fix: PositionFix): AirportPresence | null {
  const points = airports.flatMap(({ airport, reference_points }) =>
    nonEmptyEntries(reference_points)
      .filter(isWgs84Coordinate)
      .map((point) => ({ ...point, airport })),
  );
  const near = sortByDistance(points, fix.coords).filter(
    ({ distance }) => distance + fix.coords.accuracy < NEAR_AIRPORT_M,
  );
  const [nearest] = near;
  if (!nearest) return null;
  const nearestOtherAirport = near.find(({ airport }) => airport !== nearest.airport);
  return isAmbiguous(nearest, nearestOtherAirport, fix)
    ? null
    : { airport: nearest.airport, terminal: '', confidence: 'nearby' };
}

type EastNorth = [east: number, north: number];

/** Returns the corners of an outline in metres from the user, or undefined if the outline is invalid. */
function readOutline(polygon: unknown, user: GeoPoint): EastNorth[] | undefined {
  if (!isArrayWithLength(polygon, 4, 5000)) return undefined;
  const corners = polygon.map((pair) =>
    isArrayWithLength(pair, 2, 2) ? ({ latitude: pair[0], longitude: pair[1] } as GeoPoint) : null,
  );
  return corners.every(isWgs84Coordinate) ? corners.map((corner) => flatOffset(corner!, user)) : undefined;
}

/** Whether an edge crosses the ray that starts at the user, [0, 0], and leads to the east. */
function crossesRayEastOfUser([startEast, startNorth]: EastNorth, [endEast, endNorth]: EastNorth): boolean {
  const crossesUsersLatitude = startNorth > 0 !== endNorth > 0;
  const crossingEast = startEast - (startNorth * (endEast - startEast)) / (endNorth - startNorth);
  return crossesUsersLatitude && crossingEast > 0;
}

/** Whether the user is certainly inside a polygon: farther from its edges than the position can be wrong. */
function isWellInside(polygon: unknown, { coords }: PositionFix): boolean {
  const outlineAroundUser = readOutline(polygon, coords);
  if (!outlineAroundUser) return false;
  const edges = edgesOf(outlineAroundUser);
  const minDistanceM = coords.accuracy + TERMINAL_MARGIN_M;
  if (edges.some(([start, end]) => nearestToOriginOnSegment(start, end).distance <= minDistanceM)) return false;
  // From inside, the ray crosses the outline an odd number of times.
  return edges.filter(([start, end]) => crossesRayEastOfUser(start, end)).length % 2 === 1;
}
