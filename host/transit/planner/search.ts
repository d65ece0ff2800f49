import { MINUTE } from '../../world/taipei';
import { type Change, type Changes, changeSecondsAt } from './changes';
import type { Service, ServiceDay, Vehicle } from './services';

/** `from` and `to` are indexes in the vehicle's calls. */
export type Ride = { service: Service; vehicle: Vehicle; midnight: number; from: number; to: number };

/** Times are Unix seconds. */
export type Step = { departure: number; arrival: number } & (
  | { ride: Ride; change?: never }
  | { change: Change; ride?: never }
);

/** `arrival` includes the walk from the last stop. */
export type Route = { firstStop: string; lastStop: string; steps: Step[]; arrival: number };

export type Search = {
  days: readonly ServiceDay[];
  changes: Changes;
  /** Stops at which a route may begin and end, with the seconds that the walk there or from there takes. */
  origins: ReadonlyMap<string, number>;
  goals: ReadonlyMap<string, number>;
  /** Whether a route may begin or end with a change of station. */
  changesAtEnds: boolean;
  start: number;
  latestArrival: number;
  firstWaitS: number;
  maxRides: number;
  isOffered(service: Service): boolean;
};

export const MAX_WAIT_S = 75 * MINUTE; // at a change, passengers do not wait for the first train of the morning

type Label = { stop: string; time: number; step?: Step; previous?: Label };

/** Finds the route with the earliest arrival by one ride, then by two rides if that is earlier, and so on. */
export function searchRoutes(search: Search): Route[] {
  const { days, changes, origins, goals, changesAtEnds, start, firstWaitS, maxRides, isOffered } = search;
  const earliest = new Map<string, number>();
  const earliestByRide = new Map<string, number>();
  /** For each day and vehicle, the index of the first stop at which any route boards it. */
  const firstBoardingIndexes = days.map(() => new Map<Vehicle, number>());
  const routes: Route[] = [];
  let latest = search.latestArrival;
  let reached = new Map<string, Label>();

  function addLabel(label: Label): void {
    if (label.time >= latest || label.time >= (earliest.get(label.stop) ?? Infinity)) return;
    earliest.set(label.stop, label.time);
    reached.set(label.stop, label);
  }

  function addChangesFrom(label: Label): void {
    for (const change of changes.get(label.stop) ?? []) {
      const time = label.time + change.seconds;
      addLabel({ stop: change.to, time, step: { change, departure: label.time, arrival: time }, previous: label });
    }
  }

  function addBestRoute(labels: Iterable<Label>): void {
    let best: Label | undefined;
    for (const label of labels) {
      const arrival = label.time + (goals.get(label.stop) ?? Infinity);
      if (arrival >= latest || !label.step) continue;
      [best, latest] = [label, arrival];
    }
    if (best) routes.push(traceRoute(best, latest));
  }

  function addRidesFrom(label: Label, maxWaitS: number, labelsAfterRide: Map<string, Label>): void {
    const readyAt = label.time + (label.step?.ride ? changeSecondsAt(label.stop) : 0);
    days.forEach(({ midnight, servicesByStop }, day) => {
      for (const { service, at: boardingIndex } of servicesByStop.get(label.stop) ?? []) {
        const vehicle = findFirstVehicle(service, boardingIndex, readyAt - midnight);
        if (!vehicle || !isOffered(service)) continue;
        const departure = midnight + vehicle.calls[boardingIndex].departure;
        if (departure > readyAt + maxWaitS) continue;
        // If another route has boarded this vehicle already, it has reached all stops after that one.
        const lastNewIndex = firstBoardingIndexes[day].get(vehicle) ?? vehicle.calls.length - 1;
        if (boardingIndex >= lastNewIndex) continue;
        firstBoardingIndexes[day].set(vehicle, boardingIndex);
        const boarding = { service, vehicle, midnight, from: boardingIndex };
        addStopsOfRide(label, boarding, lastNewIndex, labelsAfterRide);
      }
    });
  }

  /** Adds the stops that passengers reach by a ride, up to the call with index `lastIndex`. */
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
      if (arrival >= latest || arrival >= (earliestByRide.get(stop) ?? Infinity)) continue;
      earliestByRide.set(stop, arrival);
      const step = { ride: { service, vehicle, midnight, from, to }, departure, arrival };
      labelsAfterRide.set(stop, { stop, time: arrival, step, previous: label });
    }
  }

  for (const [stop, seconds] of origins) addLabel({ stop, time: start + seconds });
  if (changesAtEnds) for (const label of [...reached.values()]) addChangesFrom(label);
  addBestRoute(reached.values());
  for (let rides = 0; rides < maxRides && reached.size; rides++) {
    const alighted = new Map<string, Label>();
    // If several stops have the same train, it is boarded at the one that is reached first.
    for (const label of [...reached.values()].sort((left, right) => left.time - right.time)) {
      addRidesFrom(label, rides ? MAX_WAIT_S : firstWaitS, alighted);
    }
    reached = new Map();
    for (const label of alighted.values()) addLabel(label);
    for (const label of alighted.values()) addChangesFrom(label);
    addBestRoute((changesAtEnds ? reached : alighted).values());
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
