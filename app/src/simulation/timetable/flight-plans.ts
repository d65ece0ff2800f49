import { aircraftProfileFor } from '../../aircraft/types/profiles';
import type { SimulationCrew } from './crew';
import { chooseSimulationEquipment, type EquipmentChoice } from './equipment';
import type { ActivityFlight } from './flights';
import type { RunwayPath } from './runway-paths';
import { activityOf, createSimulationState } from './simulation-state';
import { type ActivityTiming, activityTiming, flightSimulationState, type SimulationOptions } from './timeline';

/** A flight with its aircraft type and the timing of its timeline. */
export type FlightPlan = ActivityTiming & {
  flight: ActivityFlight;
  equipment: EquipmentChoice;
  options: Required<SimulationOptions>;
};

export type FlightPlans = ReturnType<typeof createFlightPlans>;

const AT_STAND_S = 1200;
/**
 * A departure that had to wait for its crew starts this many seconds before its pushback. The crew appears in the last
 * half minute. The time before that is needed to find its exit paths.
 */
const DELAYED_AT_STAND_S = 60;
const MAX_FINISHED = 800;

function timelineStart({ flight, anchor: touchdownOrLiftOffS }: FlightPlan): number {
  const { scene_epoch: touchdownOrLiftOffAt } = flight;
  return touchdownOrLiftOffAt - touchdownOrLiftOffS;
}

/**
 * Returns how far a flight is in its timeline at `now` by the timetable, in seconds. If the board reports that it has
 * landed, it is at least at its touchdown.
 */
export function timetableElapsed(plan: FlightPlan, now: number): number {
  const elapsedS = now - timelineStart(plan);
  const { reported_completed: hasLanded } = plan.flight; // departed flights have no plan
  if (!hasLanded) return elapsedS;
  const { anchor: touchdownS } = plan;
  return Math.max(elapsedS, touchdownS);
}

/**
 * Returns the second of its timeline at which a departure starts after it had to wait for its crew. That is where the
 * timetable puts it at `now`, but at the latest one minute before its pushback, so that the crew's whole work is shown.
 */
export const delayedElapsed = (plan: FlightPlan, now: number): number =>
  Math.min(timetableElapsed(plan, now), AT_STAND_S - DELAYED_AT_STAND_S);

/** Plans the day's flights on one runway, and chooses the one to show. Times are Unix seconds. */
export function createFlightPlans(path: RunwayPath, crew: Pick<SimulationCrew, 'departureDispatch'>) {
  const timings = new Map<string, ActivityTiming>();
  const finished = new Set<string>();
  const reusedState = createSimulationState();
  let plans: FlightPlan[] = [];

  function timingOf({ direction }: ActivityFlight, options: FlightPlan['options']): ActivityTiming {
    const { profile, dispatchPlan } = options;
    const key = [direction, profile.length, profile.span, dispatchPlan?.duration ?? 'preparing'].join('|');
    const knownTiming = timings.get(key);
    if (knownTiming) return knownTiming;
    const timing = activityTiming(path, direction, options);
    timings.set(key, timing);
    return timing;
  }

  function createPlan(flight: ActivityFlight): FlightPlan {
    const equipment = chooseSimulationEquipment(flight);
    const profile = aircraftProfileFor(equipment.model);
    const options = { preparation: AT_STAND_S, parkedDuration: AT_STAND_S, profile, dispatchPlan: null };
    return { flight, equipment, options, ...timingOf(flight, options) };
  }

  /**
   * Returns whether the crew's exit paths for a departure are known. If not, requests them. Once they are found,
   * adjusts the flight's timing.
   */
  function ensureCrewExitPlan(plan: FlightPlan): boolean {
    const { flight, options } = plan;
    const needsExitPlan = flight.direction === 'departure' && options.dispatchPlan === null;
    if (!needsExitPlan) return true;
    options.dispatchPlan = crew.departureDispatch(path, options.profile);
    const isFound = options.dispatchPlan !== null;
    if (isFound) Object.assign(plan, timingOf(flight, options));
    return isFound;
  }

  function isUnfinished(plan: FlightPlan, now: number): boolean {
    const endsAt = timelineStart(plan) + plan.duration;
    return now < endsAt && !finished.has(plan.flight.key);
  }

  /** Whether a flight's timeline has begun and is not over. A flight that has landed is shown without its approach. */
  function canBeShown(plan: FlightPlan, now: number): boolean {
    const { reported_completed: hasLanded, scene_epoch: touchdownAt } = plan.flight;
    const startsAt = hasLanded ? touchdownAt : timelineStart(plan);
    return now >= startsAt && isUnfinished(plan, now);
  }

  /** Whether a flight neither moves nor is being prepared at `now`, according to the timetable. */
  function isIdleAt(plan: FlightPlan, now: number): boolean {
    const { flight, options } = plan;
    const elapsedS = timetableElapsed(plan, now);
    const stateByTimetable = flightSimulationState(path, flight.direction, elapsedS, options, reusedState);
    return activityOf(stateByTimetable) === 'idle';
  }

  /** Returns the first flight that can be shown and moves or is being prepared for its departure. */
  function findActive(now: number): FlightPlan | undefined {
    for (const plan of plans) if (canBeShown(plan, now) && !isIdleAt(plan, now)) return plan;
    return undefined;
  }

  return {
    ensureCrewExitPlan,
    isIdleAt,
    findActive,
    setFlights(flights: readonly ActivityFlight[]): void {
      plans = flights.map(createPlan);
      for (const plan of plans) ensureCrewExitPlan(plan);
    },
    isEmpty: () => plans.length === 0,
    find: (key: string | undefined) => plans.find(({ flight }) => flight.key === key),
    next: (direction: string, now: number) =>
      plans.find((plan) => plan.flight.direction === direction && isUnfinished(plan, now)),
    /**
     * Chooses one of the flights that can be shown. Prefers one that moves or is being prepared for its departure, and
     * then one in another direction than `lastDirection`.
     */
    chooseNext(now: number, lastDirection: string | null): FlightPlan | undefined {
      const activeFlight = findActive(now);
      if (activeFlight) return activeFlight;
      let firstIdleFlight: FlightPlan | undefined;
      for (const plan of plans) {
        if (!canBeShown(plan, now)) continue;
        if (plan.flight.direction !== lastDirection) return plan;
        firstIdleFlight ??= plan;
      }
      return firstIdleFlight;
    },
    finish({ key }: ActivityFlight): void {
      if (finished.size >= MAX_FINISHED) finished.clear();
      finished.add(key);
    },
  };
}
