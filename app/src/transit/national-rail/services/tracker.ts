import type { StationRoute } from '../network/station-routes';
import { plainStationName, type RailSystem } from '../rail-data';
import type { NationalTrainType } from '../trains/catalogue';
import {
  hasJustDeparted,
  isLocalService,
  isNorthbound,
  type NationalDepartureRow,
  type NationalRailDepartures,
} from './departures';
import { moveBetweenStations, type Placement, placeNearStation, SHOWN_AFTER_S, type StationStop } from './placement';

export type ActiveNationalService = Placement & {
  key: string;
  /** The departure from which the position was estimated. */
  row: NationalDepartureRow;
  type: NationalTrainType;
};

type Routes = ReadonlyMap<string, StationRoute>;
type Stop = StationStop & {
  row: NationalDepartureRow;
  type: NationalTrainType;
  previousRoute: StationRoute | undefined;
  nextRoute: StationRoute | undefined;
};

const DWELL_S = 18;
const MIN_OVERTAKEN_DWELL_S = 180; // a train that dwells longer is being overtaken, and waits on a siding
const HIGH_SPEED_TERMINI = ['左營', '南港'];

const nameKey = (system: RailSystem, name: string) => `${system}/${plainStationName(name)}`;
const rowKey = ({ train, scheduled }: NationalDepartureRow) => `${train}/${scheduled}`;

/**
 * Stores the departure boards of all stations and estimates the positions of the trains. A train that several boards
 * list counts once.
 */
export function createNationalTrainTracker() {
  const rowsByStation = new Map<string, NationalDepartureRow[]>();
  let routesByName: Map<string, StationRoute> | undefined;
  /** The services with their stops. Undefined if new departures have arrived since they were last collected. */
  let cachedServices: { stops: Stop[]; service: ActiveNationalService }[] | undefined;
  /** Reused by each call of `updateRunningServices`, so that frames allocate no memory. */
  const running = new Map<string, ActiveNationalService>();

  /** Whether a station has departures that are still valid. At night, there may be none. */
  const hasValidRows = (stationId: string, now: number): boolean =>
    rowsByStation.get(stationId)?.some(({ expiresAt }) => now <= expiresAt) ?? false;

  /** Stores a station's board. */
  function ingest(stationId: string, payload: NationalRailDepartures, now: number): void {
    const previousRows = rowsByStation.get(stationId) ?? [];
    const isPayloadValid = payload.status === 'available' && now <= payload.expiresAt;
    const isShownAfterDeparture = ({ expected, expiresAt }: NationalDepartureRow) =>
      expected <= now && now - expected <= SHOWN_AFTER_S && now <= expiresAt;
    const rows = isPayloadValid
      ? [...previousRows.filter(isShownAfterDeparture), ...payload.recent_departures, ...payload.departures]
      : [];
    const usableRows = rows.filter(
      ({ train, destination, scheduled }) => train && destination && !Number.isNaN(scheduled),
    );
    const latestOfEachTrain = new Map(usableRows.map((row) => [rowKey(row), row]));
    rowsByStation.set(stationId, [...latestOfEachTrain.values()]);
    cachedServices = undefined;
  }

  function createStop(stationRoute: StationRoute, row: NationalDepartureRow): Stop {
    const { system } = stationRoute.stop;
    const northbound = isNorthbound(system, row);
    const variantForDirection = (route: StationRoute) => route.directional?.[northbound ? 'north' : 'south'] ?? route;
    const findNeighbourRoute = (neighbour: { name: string } | undefined) => {
      const route = neighbour && routesByName!.get(nameKey(system, neighbour.name));
      return route && variantForDirection(route);
    };
    const mainRoute = variantForDirection(stationRoute);
    const arrivesAt = row.arrival <= row.expected ? row.arrival : row.expected - DWELL_S;
    const isOvertaken = row.expected - arrivesAt > MIN_OVERTAKEN_DWELL_S;
    const route = isOvertaken && mainRoute.siding ? mainRoute.siding : mainRoute;
    return {
      row,
      route,
      arrivesAt,
      departsAt: row.expected,
      sign: northbound ? route.north : -route.north,
      isOrigin: isOriginOf(row, stationRoute),
      type: trainTypeOf(system, row),
      previousRoute: findNeighbourRoute(row.previous_stop),
      nextRoute: findNeighbourRoute(row.next_stop),
    };
  }

  function groupStopsByService(routes: Routes): NonNullable<typeof cachedServices> {
    routesByName ??= new Map([...routes.values()].map((route) => [nameKey(route.stop.system, route.stop.name), route]));
    const stopsOf = new Map<string, Stop[]>();
    for (const [stationId, stationRoute] of routes) {
      for (const row of rowsByStation.get(stationId) ?? []) {
        const key = `${stationRoute.stop.system}/${row.train}`;
        stopsOf.set(key, [...(stopsOf.get(key) ?? []), createStop(stationRoute, row)]);
      }
    }
    return [...stopsOf].map(([key, stops]) => {
      const [{ row, type, route }] = stops.sort((a, b) => a.departsAt - b.departsAt);
      const initialPlacement: Placement = { route, center: 0, sign: 1 };
      return { stops, service: { key, row, type, ...initialPlacement } };
    });
  }

  /**
   * Places a train that is on the way between two stops. If the board of the next station lists the train, that entry
   * decides its position, because only the next station's entry tells on which track the train arrives there.
   */
  function placeBetweenStops(stops: readonly Stop[], now: number, into: ActiveNationalService): boolean {
    let earlierStop: Stop | undefined;
    for (let i = 0; i < stops.length; i++) {
      const stop = stops[i];
      if (now > stop.row.expiresAt) continue;
      const isNextStopKnown = i + 1 < stops.length && now <= stops[i + 1].row.expiresAt;
      if (placeOnWayTo(stop, earlierStop, now, into) || (!isNextStopKnown && placeOnWayFrom(stop, now, into))) {
        into.row = stop.row;
        into.type = stop.type;
        return true;
      }
      earlierStop = stop;
    }
    return false;
  }

  /** Places a train at the stop that is nearest in time, or on the track just before or after it. */
  function placeAtNearestStop(stops: readonly Stop[], now: number, into: ActiveNationalService): boolean {
    let nearestStopS = Infinity;
    for (let i = 0; i < stops.length; i++) {
      const stop = stops[i];
      const secondsFromStop = Math.max(0, stop.arrivesAt - now, now - stop.departsAt);
      if (now > stop.row.expiresAt || secondsFromStop >= nearestStopS) continue;
      if (!placeNearStation(stop, now, into)) continue;
      into.row = stop.row;
      into.type = stop.type;
      nearestStopS = secondsFromStop;
    }
    return nearestStopS < Infinity;
  }

  /**
   * Returns the services under way with their positions. The result is valid until the next call. `routes` must always
   * be the same map.
   */
  function updateRunningServices(routes: Routes, now: number): ReadonlyMap<string, ActiveNationalService> {
    if (!cachedServices) {
      cachedServices = groupStopsByService(routes);
      running.clear();
    }
    for (const { stops, service } of cachedServices) {
      const isShown = placeBetweenStops(stops, now, service) || placeAtNearestStop(stops, now, service);
      if (isShown) running.set(service.key, service);
      else running.delete(service.key);
    }
    return running;
  }

  function findRecentDeparture(stationId: string, now: number, accept: (row: NationalDepartureRow) => boolean) {
    let latest: NationalDepartureRow | null = null;
    for (const row of rowsByStation.get(stationId) ?? [])
      if (hasJustDeparted(row, now) && row.expected > (latest?.expected ?? 0) && accept(row)) latest = row;
    return latest;
  }

  return { ingest, hasValidRows, active: updateRunningServices, recentDeparture: findRecentDeparture };
}

/** Whether a service begins at a station. High-speed trains without an origin begin at the ends of the line. */
function isOriginOf({ origin }: NationalDepartureRow, { stop: { system, name } }: StationRoute): boolean {
  if (origin) return plainStationName(origin) === plainStationName(name);
  return system === 'THSR' && HIGH_SPEED_TERMINI.includes(name);
}

function trainTypeOf(system: RailSystem, row: NationalDepartureRow): NationalTrainType {
  if (system === 'THSR') return '700T';
  return isLocalService(row) ? 'EMU900' : 'EMU3000';
}

/**
 * Places a train between its previous stop and `stop`. Tries `earlierStop` first, the train's latest stop on another
 * station's departure board, and then the previous stop that the row of `stop` names.
 */
function placeOnWayTo(stop: Stop, earlierStop: Stop | undefined, now: number, into: Placement): boolean {
  const { route, arrivesAt, previousRoute, row } = stop;
  if (earlierStop && moveBetweenStations(earlierStop.route, route, earlierStop.departsAt, arrivesAt, now, into))
    return true;
  if (!previousRoute) return false;
  return moveBetweenStations(previousRoute, route, row.previous_stop!.at, arrivesAt, now, into);
}

function placeOnWayFrom({ route, departsAt, nextRoute, row }: Stop, now: number, into: Placement): boolean {
  if (!nextRoute) return false;
  return moveBetweenStations(route, nextRoute, departsAt, row.next_stop!.at, now, into);
}
