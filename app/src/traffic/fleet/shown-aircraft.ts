import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import type { RunwayLifecycle } from '../../aircraft/motion/runway/lifecycle';
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import type { GroundContinuation } from '../../ground/kaohsiung/hand-over/ground-continuation';
import type { TrafficAircraft } from './traffic-aircraft';
import { type TrafficVisibility, trafficVisibility } from './visibility';

const MAX_CONTINUED_S = 600;

type ShownAircraftOptions = {
  /** Whether an aircraft fades out after its reports have ended. Otherwise it disappears at once. */
  retainLastSeen: boolean;
  taxiSimulation: GroundContinuation | null;
  runwaySimulation: Pick<RunwayLifecycle, 'retain'>;
  arrivals: Pick<GroundPlanner, 'retain'>;
  /** The page clock: the server's time, Unix seconds. */
  now(): number;
};
export type ShownAircraft = ReturnType<typeof createShownAircraft>;

/**
 * Decides which aircraft are shown: those with a recent report, and those that a simulation moves after their reports
 * have ended.
 */
export function createShownAircraft({
  retainLastSeen,
  taxiSimulation,
  runwaySimulation,
  arrivals,
  now,
}: ShownAircraftOptions) {
  /** Whether the ground simulation has taken over the aircraft since its last report. */
  function isTaxiingSimulated({ groundContinuation, observed_at }: TrafficAircraft): boolean {
    if (!taxiSimulation || !groundContinuation?.override) return false;
    return groundContinuation.observedAt === observed_at && now() - observed_at < MAX_CONTINUED_S;
  }

  /** Whether a simulated landing, take-off or arrival at a stand goes on after the aircraft's reports have ended. */
  function isManeuverSimulationRunning(aircraft: TrafficAircraft): boolean {
    const time = now();
    return runwaySimulation.retain(aircraft, time - OBSERVATION_DISPLAY_DELAY) || arrivals.retain(aircraft, time);
  }

  /** Updates the aircraft's visibility record, and returns it. */
  function visibilityOf(aircraft: TrafficAircraft): TrafficVisibility {
    const hasSimulationEnded = aircraft.continuationEndedAt !== undefined;
    const canFadeOut = retainLastSeen || hasSimulationEnded;
    const visibility = trafficVisibility(aircraft, now(), canFadeOut, aircraft.visibility);
    const isSimulated = isManeuverSimulationRunning(aircraft) || isTaxiingSimulated(aircraft);
    const isReportOutdated = aircraft.outdatedReportAt === aircraft.observed_at;
    if (isSimulated) {
      visibility.visible = true;
      visibility.lost = false;
      visibility.opacity = 1;
    } else if (isReportOutdated) {
      visibility.visible = false;
    }
    return visibility;
  }

  return {
    visibilityOf,
    isTaxiingSimulated,
    isManeuverSimulationRunning,
    isShown: (aircraft: TrafficAircraft) => visibilityOf(aircraft).visible,
  };
}
