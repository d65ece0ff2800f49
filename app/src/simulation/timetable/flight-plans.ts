import { aircraftProfileFor } from '../../aircraft/types/profiles';
import type { SimulationCrew } from './crew';
import { chooseSimulationEquipment, type EquipmentChoice } from './equipment';
import type { ActivityFlight } from './flights';
import type { RunwayPath } from './runway-paths';
import { createSimulationState, isBusy } from './simulation-state';
import { type ActivityTiming, activityTiming, flightSimulationState, type SimulationOptions } from './timeline';

/** A flight with all that its timeline needs. */
export type FlightPlan = ActivityTiming & {
  flight: ActivityFlight;
  equipment: EquipmentChoice;
  options: Required<SimulationOptions>;
};

export type FlightPlans = ReturnType<typeof createFlightPlans>;

const AT_STAND_S = 1200;
/** At the stand, for one that is late: half of it lets the crew find its ways. */
const DELAYED_S = 60;
const MAX_FINISHED = 800;

const startOf = ({ flight, anchor }: FlightPlan): number => flight.scene_epoch - anchor;

/** Where the timetable has a flight at a time. One that is reported as landed is never in the air again. */
export const timetableElapsed = (plan: FlightPlan, now: number): number =>
  Math.max(now - startOf(plan), plan.flight.reported_completed ? plan.anchor : -Infinity);

/**
 * Where a departure begins that had to wait for its crew: just before their work, of which none is left out. With all its
 * time at the stand it would still be there when the board says that it has left.
 */
export const delayedElapsed = (plan: FlightPlan, now: number): number =>
  Math.min(timetableElapsed(plan, now), AT_STAND_S - DELAYED_S);

/** The day's flights on the timeline of one runway, and which of them is due. Times are Unix seconds. */
export function createFlightPlans(path: RunwayPath, crew: Pick<SimulationCrew, 'departureDispatch'>) {
  const timings = new Map<string, ActivityTiming>();
  const finished = new Set<string>();
  const state = createSimulationState();
  let plans: FlightPlan[] = [];

  function timingOf({ direction }: ActivityFlight, options: FlightPlan['options']): ActivityTiming {
    const { profile, dispatchPlan } = options;
    const key = [direction, profile.length, profile.span, dispatchPlan?.duration ?? 'preparing'].join('|');
    let timing = timings.get(key);
    if (!timing) timings.set(key, (timing = activityTiming(path, direction, options)));
    return timing;
  }

  function planOf(flight: ActivityFlight): FlightPlan {
    const equipment = chooseSimulationEquipment(flight);
    const profile = aircraftProfileFor(equipment.model);
    const options = { preparation: AT_STAND_S, parkedDuration: AT_STAND_S, profile, dispatchPlan: null };
    return { flight, equipment, options, ...timingOf(flight, options) };
  }

  /** Has the crew of a departure plan its ways, and takes their time into account once they are known. */
  function isRouted(plan: FlightPlan): boolean {
    const { flight, options } = plan;
    if (flight.direction === 'arrival' || options.dispatchPlan) return true;
    options.dispatchPlan = crew.departureDispatch(path, options.profile);
    if (options.dispatchPlan) Object.assign(plan, timingOf(flight, options));
    return options.dispatchPlan !== null;
  }

  const isAhead = (plan: FlightPlan, now: number) =>
    now < startOf(plan) + plan.duration && !finished.has(plan.flight.key);

  const isEligible = (plan: FlightPlan, now: number) =>
    now >= (plan.flight.reported_completed ? plan.flight.scene_epoch : startOf(plan)) && isAhead(plan, now);

  const isBusyAt = (plan: FlightPlan, now: number) =>
    isBusy(flightSimulationState(path, plan.flight.direction, timetableElapsed(plan, now), plan.options, state));

  function firstBusy(now: number): FlightPlan | undefined {
    for (const plan of plans) if (isEligible(plan, now) && isBusyAt(plan, now)) return plan;
    return undefined;
  }

  return {
    isRouted,
    isBusyAt,
    firstBusy,
    setFlights(flights: readonly ActivityFlight[]): void {
      plans = flights.map(planOf);
      for (const plan of plans) isRouted(plan);
    },
    isEmpty: () => plans.length === 0,
    find: (key: string | undefined) => plans.find(({ flight }) => flight.key === key),
    next: (direction: string, now: number) =>
      plans.find((plan) => plan.flight.direction === direction && isAhead(plan, now)),
    /** A busy one before any other, and one of the other direction before a second of the same. */
    choose(now: number, lastDirection: string | null): FlightPlan | undefined {
      let first: FlightPlan | undefined;
      let other: FlightPlan | undefined;
      for (const plan of plans) {
        if (!isEligible(plan, now)) continue;
        first ??= plan;
        if (plan.flight.direction !== lastDirection) other ??= plan;
      }
      return first && (firstBusy(now) ?? other ?? first);
    },
    finish({ key }: ActivityFlight): void {
      if (finished.size >= MAX_FINISHED) finished.clear();
      finished.add(key);
    },
  };
}
