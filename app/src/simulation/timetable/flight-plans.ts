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
 * A departure that had to wait for its crew is first shown this many seconds before its pushback. In the first half
 * minute, the exit paths of the crew are searched. In the second one, the crew works.
 */
const DELAYED_AT_STAND_S = 60;
const MAX_FINISHED = 800;

function timelineStart({ flight, anchor: touchdownOrLiftOffS }: FlightPlan): number {
  const { scene_epoch: touchdownOrLiftOffAt } = flight;
  return touchdownOrLiftOffAt - touchdownOrLiftOffS;
}

/**
 * Returns how many seconds of a flight's timeline have passed at `now`, according to the timetable. Once the board
 * reports the landing, the result is never before the touchdown.
 */
export function secondsIntoTimeline(plan: FlightPlan, now: number): number {
  const elapsedS = now - timelineStart(plan);
  const { reported_completed: hasLanded } = plan.flight; // true only for arrivals: a completed departure has no plan
  if (!hasLanded) return elapsedS;
  const { anchor: touchdownS } = plan;
  return Math.max(elapsedS, touchdownS);
}

/**
 * Returns where in its timeline a departure is first shown after it had to wait for its crew, in seconds. This follows
 * the timetable, but is at least one minute before the pushback, so that all of the crew's work is shown.
 */
export const secondsIntoTimelineAfterDelay = (plan: FlightPlan, now: number): number =>
  Math.min(secondsIntoTimeline(plan, now), AT_STAND_S - DELAYED_AT_STAND_S);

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
    const crewExitPlan = crew.departureDispatch(path, options.profile);
    if (!crewExitPlan) return false; // its paths are still being searched
    options.dispatchPlan = crewExitPlan;
    Object.assign(plan, timingOf(flight, options));
    return true;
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
    const elapsedS = secondsIntoTimeline(plan, now);
    const stateByTimetable = flightSimulationState(path, flight.direction, elapsedS, options, reusedState);
    return activityOf(stateByTimetable) === 'idle';
  }

  /** Among the flights that can be shown, returns the first one that moves or is being prepared for its departure. */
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
