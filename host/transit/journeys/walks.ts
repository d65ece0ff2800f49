import type { GeoPoint } from '../../../app/src/core/geo-frame';
import { polylineLength } from '../../../app/src/core/plan';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import { airportMetroStations } from '../../../app/src/journeys/transit/stations';
import { once } from '../../../data/lib/once';
import { railNetwork } from '../../../data/rail/network';
import { WALKING_KMH } from '../../../data/streets/travellers';
import { busStops } from '../planner/bus-trips';
import { placeOf } from '../planner/places';
import { findNearbyAirport, findStreetEnds, streetSearchOf } from '../streets/coverage';

export type Walk = { metres: number; seconds: number };

const DETOUR = 1.3; // where no streets are mapped, a walk is assumed to be this many times as long as the straight line
export const SHORT_WALK_M = 150; // shorter walks lead through halls that are not on the map
const USUAL_WALK_M = 1300; // stops farther away are considered only if there are fewer than `NEAREST_STOPS` nearer ones
const NEAREST_STOPS = 3;
const MAX_BUS_STOPS = 24;
const PLATFORM_ACCESS_S: Record<string, number> = { BUS: 0, THSR: 300, KLRT: 30 };
const DEFAULT_PLATFORM_ACCESS_S = 120;
const SAME_TERMINAL_M = 350;

const allStops = once(() => [...railNetwork().stations.map(({ id }) => id), ...busStops().keys()]);

const walkSeconds = (metres: number): number => Math.round(metres / (WALKING_KMH / 3.6));

const createWalk = (metres: number, extraS = 0): Walk => ({
  metres: Math.round(metres),
  seconds: walkSeconds(metres) + extraS,
});

const platformAccessSeconds = (stop: string): number =>
  PLATFORM_ACCESS_S[stop.slice(0, stop.indexOf(':'))] ?? DEFAULT_PLATFORM_ACCESS_S;

/**
 * Returns the walking distances from `origin` to each of `goals`, metres. Around the airports, they follow the streets.
 * Short walks, and those elsewhere, are estimated from the straight line.
 */
function walkingDistances(origin: GeoPoint, goals: readonly GeoPoint[], maxM: number): number[] {
  const straightDistances = goals.map((goal) => haversineMeters(origin, goal));
  const estimatedDistances = straightDistances.map((metres) => metres * DETOUR);
  const icao = findNearbyAirport(origin);
  const streetStarts = icao ? findStreetEnds(icao, 'walking', origin) : [];
  if (!icao || !streetStarts.length) return estimatedDistances;

  const streetEndsByGoal = goals.map((goal, index) =>
    straightDistances[index] < SHORT_WALK_M ? [] : findStreetEnds(icao, 'walking', goal),
  );
  const searchedEnds = streetEndsByGoal.filter((streetEnds) => streetEnds.length > 0);
  if (!searchedEnds.length) return estimatedDistances;

  const maxWalkM = Math.min(maxM, 2 * Math.max(...straightDistances) + USUAL_WALK_M);
  const walks = streetSearchOf(icao).walking.findRoutes(streetStarts, searchedEnds, walkSeconds(maxWalkM));
  return streetEndsByGoal.map((streetEnds, index) => {
    if (!streetEnds.length) return estimatedDistances[index];
    const walk = walks[searchedEnds.indexOf(streetEnds)];
    return walk ? polylineLength(walk.points) + walk.start.awayM + walk.end.awayM : Infinity;
  });
}

/** Returns the walks from a point to the stops that are at most `maxM` away, by stop. */
export function findWalksToStops(origin: GeoPoint, maxM: number): Map<string, Walk> {
  const near = allStops()
    .map((stop) => ({ stop, straightM: haversineMeters(origin, placeOf(stop)) }))
    .filter(({ straightM }) => straightM < maxM)
    .sort((left, right) => left.straightM - right.straightM);
  const stops = [false, true].flatMap((isBus) =>
    near
      .filter(({ stop }) => stop.startsWith('BUS:') === isBus)
      .filter(({ straightM }, index) => index < NEAREST_STOPS || (straightM < USUAL_WALK_M && index < MAX_BUS_STOPS))
      .map(({ stop }) => stop),
  );
  const metres = stops.length ? walkingDistances(origin, stops.map(placeOf), maxM) : [];
  return new Map(
    stops.flatMap((stop, index) =>
      metres[index] <= maxM ? [[stop, createWalk(metres[index], platformAccessSeconds(stop))]] : [],
    ),
  );
}

/** Returns the walks from the airport's own stations and bus stops to a terminal, by stop. Most of them are indoors. */
export function findWalksToTerminal(airport: string, terminal: GeoPoint): Map<string, Walk> {
  const buses = [...busStops().values()].filter((stop) => stop.airport === airport).map(({ id }) => id);
  const metresFrom = (stop: string) => haversineMeters(placeOf(stop), terminal);
  return new Map(
    [airportMetroStations[airport] ?? [], buses].flatMap((stops) => {
      const nearestM = Math.min(...stops.map(metresFrom));
      return stops
        .filter((stop) => metresFrom(stop) < nearestM + SAME_TERMINAL_M)
        .map((stop) => [stop, createWalk(metresFrom(stop) * DETOUR, platformAccessSeconds(stop))] as const);
    }),
  );
}

/** Returns the walk between two points, or null if it is longer than `maxM`. */
export function findWalk(origin: GeoPoint, goal: GeoPoint, maxM: number): Walk | null {
  const [metres] = haversineMeters(origin, goal) > maxM ? [Infinity] : walkingDistances(origin, [goal], maxM);
  return metres <= maxM ? createWalk(metres) : null;
}
