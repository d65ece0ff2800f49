import { MINUTE } from '../../world/taipei';
import { type Change, type Changes, changeSecondsAt } from './changes';
import type { Service, ServiceDay, Vehicle } from './services';

/**
 * A ride on a train or bus. `from` and `to` are the indexes of the first and the last stop in the vehicle's `calls`.
 */
export type Ride = { service: Service; vehicle: Vehicle; midnight: number; from: number; to: number };

/** A part of a route: a ride, or a walk to another stop. Times are Unix seconds. */
export type Step = { departure: number; arrival: number } & (
  | { ride: Ride; change?: never }
  | { change: Change; ride?: never }
);

/** `arrival` is the time at the destination, after the walk from the last stop. */
export type Route = { firstStop: string; lastStop: string; steps: Step[]; arrival: number };

export type Search = {
  days: readonly ServiceDay[];
  /** Walks between stops, to change trains or buses. */
  changes: Changes;
  /** Stops near the start (`origins`) and near the destination (`goals`), with the seconds that the walk takes. */
  origins: ReadonlyMap<string, number>;
  goals: ReadonlyMap<string, number>;
  /** Whether the first or last part of a route may be a walk to another station. */
  mayStartOrEndWithChange: boolean;
  start: number;
  latestArrival: number;
  firstWaitS: number;
  maxRides: number;
  isOffered(service: Service): boolean;
};

// longest wait between two rides, so that no route waits at a station until the next morning
export const MAX_WAIT_S = 75 * MINUTE;

/** A stop that passengers can reach at `time`. `step` and `previous` tell how they got there. */
type Label = { stop: string; time: number; step?: Step; previous?: Label };

/**
 * Finds the fastest route with one ride, then the fastest with two rides, and so on. A route with more rides is only
 * returned if it arrives earlier.
 */
export function searchRoutes(search: Search): Route[] {
  const { days, changes, origins, goals, mayStartOrEndWithChange, start, firstWaitS, maxRides, isOffered } = search;
  const earliest = new Map<string, number>();
  const earliestByRide = new Map<string, number>();
  /** For each day: the vehicles that a route already uses, and the index of the earliest stop where it boards them. */
  const firstBoardingIndexes = days.map(() => new Map<Vehicle, number>());
  const routes: Route[] = [];
  /** Routes that do not arrive before this time are ignored: the limit of the search, or the best route's arrival. */
  let arrivalToBeat = search.latestArrival;
  let reached = new Map<string, Label>();

  function addLabel(label: Label): void {
    if (label.time >= arrivalToBeat || label.time >= (earliest.get(label.stop) ?? Infinity)) return;
    earliest.set(label.stop, label.time);
    reached.set(label.stop, label);
  }

  function addChangesFrom(label: Label): void {
    for (const change of changes.get(label.stop) ?? []) {
      const time = label.time + change.seconds;
      addLabel({ stop: change.to, time, step: { change, departure: label.time, arrival: time }, previous: label });
    }
  }

  /** Adds the route that arrives first, if it arrives earlier than all previous routes. */
  function addBestRoute(labels: Iterable<Label>): void {
    let best: Label | undefined;
    for (const label of labels) {
      const walkToGoalS = goals.get(label.stop) ?? Infinity;
      const arrival = label.time + walkToGoalS;
      if (arrival >= arrivalToBeat || !label.step) continue;
      best = label;
      arrivalToBeat = arrival;
    }
    if (best) routes.push(traceRoute(best, arrivalToBeat));
  }

  function addRidesFrom(label: Label, maxWaitS: number, labelsAfterRide: Map<string, Label>): void {
    const readyAt = label.time + (label.step?.ride ? changeSecondsAt(label.stop) : 0);
    days.forEach(({ midnight, servicesByStop }, day) => {
      for (const { service, at: boardingIndex } of servicesByStop.get(label.stop) ?? []) {
        const vehicle = findFirstVehicle(service, boardingIndex, readyAt - midnight);
        if (!vehicle || !isOffered(service)) continue;
        const departure = midnight + vehicle.calls[boardingIndex].departure;
        if (departure > readyAt + maxWaitS) continue;
        // If another route already boards this vehicle at a later stop, the stops after that one are already reached.
        const lastUnreachedIndex = firstBoardingIndexes[day].get(vehicle) ?? vehicle.calls.length - 1;
        if (boardingIndex >= lastUnreachedIndex) continue;
        firstBoardingIndexes[day].set(vehicle, boardingIndex);
        const boarding = { service, vehicle, midnight, from: boardingIndex };
        addStopsOfRide(label, boarding, lastUnreachedIndex, labelsAfterRide);
      }
    });
  }

  /** Adds the stops that passengers reach by a ride. `lastIndex` is the index of the last stop to add. */
  function addStopsOfRide(
    label: Label,
    { service, vehicle, midnight, from }: Omit<Ride, 'to'>,
    lastIndex: number,
    labelsAfterRide: Map<string, Label>,
  ): void {
    const departure = midnight + vehicle.calls[from].departure;
    for (let to = from + 1; to <= lastIndex; to++) {
      const stop = vehicle.calls[to].station;
      const arrival = midnight + vehicle.calls[to].arrival;
      if (arrival >= arrivalToBeat || arrival >= (earliestByRide.get(stop) ?? Infinity)) continue;
      earliestByRide.set(stop, arrival);
      const step = { ride: { service, vehicle, midnight, from, to }, departure, arrival };
      labelsAfterRide.set(stop, { stop, time: arrival, step, previous: label });
    }
  }

  for (const [stop, seconds] of origins) addLabel({ stop, time: start + seconds });
  if (mayStartOrEndWithChange) for (const label of [...reached.values()]) addChangesFrom(label);
  addBestRoute(reached.values());
  for (let rides = 0; rides < maxRides && reached.size; rides++) {
    const alighted = new Map<string, Label>();
    // The same train may be boarded at several stops. The stops that are reached first are tried first, so that
    // passengers board there.
    for (const label of [...reached.values()].sort((left, right) => left.time - right.time)) {
      addRidesFrom(label, rides ? MAX_WAIT_S : firstWaitS, alighted);
    }
    reached = new Map();
    for (const label of alighted.values()) addLabel(label);
    for (const label of alighted.values()) addChangesFrom(label);
    addBestRoute((mayStartOrEndWithChange ? reached : alighted).values());
  }
  return routes;
}

function findFirstVehicle({ vehicles }: Service, at: number, readyAt: number): Vehicle | undefined {
  let [low, high] = [0, vehicles.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (vehicles[middle].calls[at].departure < readyAt) low = middle + 1;
    else high = middle;
  }
  return vehicles[low];
}

function traceRoute(last: Label, arrival: number): Route {
  const steps: Step[] = [];
  let label = last;
  for (; label.step && label.previous; label = label.previous) steps.unshift(label.step);
  return { firstStop: label.stop, lastStop: last.stop, steps, arrival };
}
