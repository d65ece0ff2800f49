import { MINUTE } from '../../world/taipei';
import { sameStopTransferS, type Transfer, type TransfersByStop } from './transfers';
import type { ServiceDay, Vehicle } from './vehicles';

/**
 * A ride on a train or bus. `from` and `to` are the indexes of the first and the last stop in the vehicle's `stops`.
 * `midnight` is when the vehicle's service day begins, in Unix seconds.
 */
export type Ride = { vehicle: Vehicle; midnight: number; from: number; to: number };

/** A part of a route: a ride, or a walk to another stop. Times are Unix seconds. */
export type Step = { departure: number; arrival: number } & (
  | { ride: Ride; transfer?: never }
  | { transfer: Transfer; ride?: never }
);

/** `arrival` is the time at the destination, after the walk from the last stop. */
export type Route = { firstStop: string; lastStop: string; steps: Step[]; arrival: number };

export type Search = {
  days: readonly ServiceDay[];
  transfers: TransfersByStop;
  /** Stops near the start (`origins`) and near the destination (`goals`), with the seconds that the walk takes. */
  origins: ReadonlyMap<string, number>;
  goals: ReadonlyMap<string, number>;
  /** Whether the first or last part of a route may be a walk to another station. */
  mayStartOrEndWithTransfer: boolean;
  start: number;
  latestArrival: number;
  maxFirstWaitS: number;
  maxRides: number;
  isAllowed(vehicle: Vehicle): boolean;
};

// longest wait between two rides, so that no route waits at a station until the next morning
export const MAX_WAIT_S = 75 * MINUTE;

/**
 * A stop that passengers can reach, with the time of their arrival. `lastStep` led there from the stop `previous`. Both
 * are undefined if the passengers walked there from the start.
 */
type ReachedStop = { stop: string; arrival: number; lastStep?: Step; previous?: ReachedStop };

/**
 * `boardingIndexes` has the vehicles that the search has boarded, with the index of the earliest stop where it did so.
 */
type SearchedDay = ServiceDay & { boardingIndexes: Map<Vehicle, number> };

/** A vehicle that passengers can board at the stop with the index `stopIndex`. `departure` is in Unix seconds. */
type Boarding = { day: SearchedDay; vehicle: Vehicle; stopIndex: number; departure: number };

/**
 * Finds the fastest route with one ride, then the fastest with two rides, and so on. A route with more rides is only
 * returned if it arrives earlier.
 */
export function searchRoutes(search: Search): Route[] {
  const { transfers, origins, goals, mayStartOrEndWithTransfer, start, maxFirstWaitS, maxRides, isAllowed } = search;
  const days = search.days.map((day): SearchedDay => ({ ...day, boardingIndexes: new Map() }));
  const earliestArrivals = new Map<string, number>();
  const earliestArrivalsByRide = new Map<string, number>();
  const routes: Route[] = [];
  /** Routes that do not arrive before this time are ignored: the limit of the search, or the best route's arrival. */
  let arrivalToBeat = search.latestArrival;
  /**
   * The search works in rounds, and each round adds one more ride. These are the stops that the latest round reached
   * earlier than all previous rounds.
   */
  let reachedStops = new Map<string, ReachedStop>();

  function addReachedStop(reached: ReachedStop): void {
    const { stop, arrival } = reached;
    const earliestArrival = earliestArrivals.get(stop) ?? Infinity;
    if (arrival >= arrivalToBeat || arrival >= earliestArrival) return;
    earliestArrivals.set(stop, arrival);
    reachedStops.set(stop, reached);
  }

  function addTransfersFrom(previous: ReachedStop): void {
    for (const transfer of transfers.get(previous.stop) ?? []) {
      const departure = previous.arrival;
      const arrival = departure + transfer.seconds;
      addReachedStop({ stop: transfer.to, arrival, lastStep: { transfer, departure, arrival }, previous });
    }
  }

  /** Returns the first vehicle of each line that passengers can board at a stop, unless they would wait too long. */
  function findBoardings({ stop, arrival, lastStep }: ReachedStop, maxWaitS: number): Boarding[] {
    const boardings: Boarding[] = [];
    const transferS = lastStep?.ride ? sameStopTransferS(stop) : 0;
    const readyAt = arrival + transferS;
    for (const day of days) {
      for (const { vehicles, stopIndex } of day.vehiclesByStop.get(stop) ?? []) {
        const vehicle = findFirstVehicle(vehicles, stopIndex, readyAt - day.midnight);
        if (!vehicle || !isAllowed(vehicle)) continue;
        const departure = day.midnight + vehicle.stops[stopIndex].departure;
        if (departure <= readyAt + maxWaitS) boardings.push({ day, vehicle, stopIndex, departure });
      }
    }
    return boardings;
  }

  /** Returns the stops that passengers reach by one more ride. */
  function findStopsAfterRide(maxWaitS: number): Map<string, ReachedStop> {
    const stopsAfterRide = new Map<string, ReachedStop>();
    // The same train may be boarded at several stops. The stops that are reached first are tried first, so that
    // passengers board there.
    const earliestFirst = [...reachedStops.values()].sort((left, right) => left.arrival - right.arrival);
    for (const reached of earliestFirst) {
      for (const boarding of findBoardings(reached, maxWaitS)) addStopsOfRide(reached, boarding, stopsAfterRide);
    }
    return stopsAfterRide;
  }

  /** Adds to `stopsAfterRide` all stops that passengers reach if they board this vehicle. */
  function addStopsOfRide(previous: ReachedStop, boarding: Boarding, stopsAfterRide: Map<string, ReachedStop>): void {
    const { day, vehicle, stopIndex: from, departure } = boarding;
    // If this vehicle was already boarded at a later stop, the arrivals after that stop are known. Only the stops up to
    // it are new.
    const earliestBoardingIndex = day.boardingIndexes.get(vehicle);
    const lastUnvisitedIndex = earliestBoardingIndex ?? vehicle.stops.length - 1;
    if (from >= lastUnvisitedIndex) return;
    day.boardingIndexes.set(vehicle, from);

    for (let to = from + 1; to <= lastUnvisitedIndex; to++) {
      const stop = vehicle.stops[to].station;
      const arrival = day.midnight + vehicle.stops[to].arrival;
      const earliestArrival = earliestArrivalsByRide.get(stop) ?? Infinity;
      if (arrival >= arrivalToBeat || arrival >= earliestArrival) continue;
      earliestArrivalsByRide.set(stop, arrival);
      const ride = { vehicle, midnight: day.midnight, from, to };
      stopsAfterRide.set(stop, { stop, arrival, lastStep: { ride, departure, arrival }, previous });
    }
  }

  /**
   * Adds the fastest of the routes that end at one of these stops, if it arrives earlier than all previous routes. A
   * route needs at least one ride or transfer.
   */
  function addBestRoute(possibleLastStops: Iterable<ReachedStop>): void {
    let best: ReachedStop | undefined;
    for (const reached of possibleLastStops) {
      const walkToGoalS = goals.get(reached.stop);
      if (walkToGoalS === undefined || !reached.lastStep) continue;
      const arrival = reached.arrival + walkToGoalS;
      if (arrival >= arrivalToBeat) continue;
      best = reached;
      arrivalToBeat = arrival;
    }
    if (best) routes.push(traceRoute(best, arrivalToBeat));
  }

  for (const [stop, walkS] of origins) addReachedStop({ stop, arrival: start + walkS });
  if (mayStartOrEndWithTransfer) {
    const originStops = [...reachedStops.values()];
    for (const originStop of originStops) addTransfersFrom(originStop);
  }
  addBestRoute(reachedStops.values());
  for (let rideCount = 0; rideCount < maxRides && reachedStops.size; rideCount++) {
    const stopsAfterRide = findStopsAfterRide(rideCount === 0 ? maxFirstWaitS : MAX_WAIT_S);
    reachedStops = new Map();
    for (const reached of stopsAfterRide.values()) addReachedStop(reached);
    for (const reached of stopsAfterRide.values()) addTransfersFrom(reached);
    const possibleLastStops = mayStartOrEndWithTransfer ? reachedStops : stopsAfterRide;
    addBestRoute(possibleLastStops.values());
  }
  return routes;
}

/**
 * Returns the first vehicle that departs from a stop at `readyS` or later, in seconds after midnight. The vehicles are
 * ordered by time, so this is a binary search.
 */
function findFirstVehicle(vehicles: readonly Vehicle[], stopIndex: number, readyS: number): Vehicle | undefined {
  let low = 0;
  let high = vehicles.length;
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    if (vehicles[middle].stops[stopIndex].departure < readyS) low = middle + 1;
    else high = middle;
  }
  return vehicles[low];
}

/** Returns the route that ends at the stop `last`, by following the steps back to the start. */
function traceRoute(last: ReachedStop, arrival: number): Route {
  const steps: Step[] = [];
  let reached = last;
  while (reached.lastStep && reached.previous) {
    steps.unshift(reached.lastStep);
    reached = reached.previous;
  }
  return { firstStop: reached.stop, lastStop: last.stop, steps, arrival };
}
