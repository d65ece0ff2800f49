import { clamp } from '../../../app/src/core/clamp';
import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { polylineLength } from '../../../app/src/core/plan';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { railNetwork } from '../../../data/rail/network';
import type { StreetRoute } from '../../../data/streets/street-search';
import { WALKING_KMH } from '../../../data/streets/travellers';
import { busStops } from '../planner/bus-trips';
import { placeOf } from '../planner/places';
import { findNearbyAirport, findStreetPoints, streetSearchOf } from '../streets/coverage';

export type Walk = { metres: number; seconds: number };

const DETOUR = 1.3; // where no streets are mapped, a walk is assumed to be this many times as long as the straight line
/** Shorter walks are assumed to lead through halls. These are not on the map, so the distance is only a guess. */
export const MIN_MAPPED_WALK_M = 150;
const MAX_STREET_DETOUR = 2; // the search ignores walks that are much longer than this many times the straight line
const USUAL_WALK_M = 1300; // stops farther away are considered only if there are fewer than `MIN_STOPS` nearer ones
// How many stops are considered near a place. Railway stations and bus stops are counted separately.
const MIN_STOPS = 3;
const MAX_STOPS = 24;
const PLATFORM_ACCESS_S: Record<string, number> = { BUS: 0, THSR: 300, KLRT: 30 };
const DEFAULT_PLATFORM_ACCESS_S = 120;
const SAME_TERMINAL_M = 350; // stops serve a terminal if they are less than this much farther away than its nearest one

const walkSeconds = (metres: number): number => Math.round(metres / (WALKING_KMH / 3.6));

/** Returns how long it takes to get from the entrance of a station to the platform. */
function platformAccessSeconds(stop: string): number {
  const operator = stop.slice(0, stop.indexOf(':'));
  return PLATFORM_ACCESS_S[operator] ?? DEFAULT_PLATFORM_ACCESS_S;
}

const createWalk = (metres: number): Walk => ({ metres: Math.round(metres), seconds: walkSeconds(metres) });

/** Returns a walk to or from a stop. For stations, it includes the way between the entrance and the platform. */
function createStopWalk(stop: string, metres: number): Walk {
  const walk = createWalk(metres);
  return { ...walk, seconds: walk.seconds + platformAccessSeconds(stop) };
}

/**
 * Returns the walking distances from `origin` to each of `goals`, metres. Around the airports, they follow the streets.
 * Short walks, and those elsewhere, are estimated from the straight line.
 */
function walkingDistances(origin: GeoPoint, goals: readonly GeoPoint[], maxM: number): number[] {
  const distantGoals = goals.filter((goal) => haversineMeters(origin, goal) >= MIN_MAPPED_WALK_M);
  const streetDistances = searchStreetDistances(origin, distantGoals, maxM);
  return goals.map((goal) => streetDistances.get(goal) ?? haversineMeters(origin, goal) * DETOUR);
}

/**
 * Returns the distances along the streets from `origin` to each of `goals`, metres. A distance is infinite if there is
 * no route that is short enough. Goals without a street nearby are left out.
 */
function searchStreetDistances(origin: GeoPoint, goals: readonly GeoPoint[], maxM: number): Map<GeoPoint, number> {
  const icao = findNearbyAirport(origin);
  if (!icao) return new Map();
  const startPoints = findStreetPoints(icao, 'walking', origin);
  const goalsNearStreets = goals
    .map((goal) => ({ goal, endPoints: findStreetPoints(icao, 'walking', goal) }))
    .filter(({ endPoints }) => endPoints.length > 0);
  if (!startPoints.length || !goalsNearStreets.length) return new Map();

  // the search ignores longer routes, so that it ends early if the goals are near
  const farthestGoalM = Math.max(...goals.map((goal) => haversineMeters(origin, goal)));
  const maxRouteM = MAX_STREET_DETOUR * farthestGoalM + USUAL_WALK_M;
  const routes = streetSearchOf(icao).walking.findRoutes(
    startPoints,
    goalsNearStreets.map(({ endPoints }) => endPoints),
    walkSeconds(Math.min(maxM, maxRouteM)),
  );
  return new Map(
    goalsNearStreets.map(({ goal }, index) => {
      const route = routes[index];
      return [goal, route ? walkLengthOf(route) : Infinity];
    }),
  );
}

/** Returns the length of a walk: along the streets, and at both ends between the street and the place. */
const walkLengthOf = ({ points, start, end }: StreetRoute): number => polylineLength(points) + start.awayM + end.awayM;

/** Returns the nearest of some stops: all within a usual walk, but at least `MIN_STOPS` and at most `MAX_STOPS`. */
function selectNearestStops(stops: Iterable<string>, origin: GeoPoint, maxM: number): string[] {
  const nearestFirst = [...stops]
    .map((stop) => ({ stop, straightM: haversineMeters(origin, placeOf(stop)) }))
    .filter(({ straightM }) => straightM < maxM)
    .sort((left, right) => left.straightM - right.straightM);
  const stopsWithinUsualWalk = nearestFirst.filter(({ straightM }) => straightM < USUAL_WALK_M);
  const count = clamp(stopsWithinUsualWalk.length, MIN_STOPS, MAX_STOPS);
  return nearestFirst.slice(0, count).map(({ stop }) => stop);
}

/** Returns the walks from a point to the stops that are at most `maxM` away, by stop. */
export function findWalksToStops(origin: GeoPoint, maxM: number): Map<string, Walk> {
  const stationIds = railNetwork().stations.map(({ id }) => id);
  const stops = [
    ...selectNearestStops(stationIds, origin, maxM),
    ...selectNearestStops(busStops().keys(), origin, maxM),
  ];
  const distances = walkingDistances(origin, stops.map(placeOf), maxM);
  const walks = new Map<string, Walk>();
  for (const [index, stop] of stops.entries()) {
    if (distances[index] <= maxM) walks.set(stop, createStopWalk(stop, distances[index]));
  }
  return walks;
}

/** Returns the walks from the airport's own stations and bus stops to a terminal, by stop. Most of them are indoors. */
export function findWalksFromStopsToTerminal(airport: string, terminal: GeoPoint): Map<string, Walk> {
  const stationIds = airportMetroStations[airport] ?? [];
  const airportBusStops = [...busStops().values()].filter((stop) => stop.airport === airport);
  const busStopIds = airportBusStops.map(({ id }) => id);
  const stops = [...selectStopsAtTerminal(stationIds, terminal), ...selectStopsAtTerminal(busStopIds, terminal)];
  return new Map(stops.map(({ stop, straightM }) => [stop, createStopWalk(stop, straightM * DETOUR)]));
}

/** Selects the stops at a terminal from those at its airport: the nearest one, and all that are hardly farther away. */
function selectStopsAtTerminal(airportStops: readonly string[], terminal: GeoPoint) {
  const stops = airportStops.map((stop) => ({ stop, straightM: haversineMeters(placeOf(stop), terminal) }));
  const nearestM = Math.min(...stops.map(({ straightM }) => straightM));
  return stops.filter(({ straightM }) => straightM < nearestM + SAME_TERMINAL_M);
}

/** Returns the walk between two points, or null if it is longer than `maxM`. */
export function findWalk(origin: GeoPoint, goal: GeoPoint, maxM: number): Walk | null {
  if (haversineMeters(origin, goal) > maxM) return null;
  const [metres] = walkingDistances(origin, [goal], maxM);
  return metres <= maxM ? createWalk(metres) : null;
}
