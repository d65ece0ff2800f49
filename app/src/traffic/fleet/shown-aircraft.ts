import type { GroundPlanner } from '../../aircraft/motion/ground/planner';
import type { RunwayLifecycle } from '../../aircraft/motion/runway/lifecycle';
import { OBSERVATION_DISPLAY_DELAY } from '../../aircraft/motion/track/render-clock';
import type { GroundContinuation } from '../../ground/kaohsiung/hand-over/ground-continuation';
import type { TrafficAircraft } from './traffic-aircraft';
import { type TrafficVisibility, trafficVisibility } from './visibility';

const MAX_CONTINUED_S = 600;

type ShownAircraftOptions = {
  /** Lost aircraft fade away instead of vanishing. */
  retainLastSeen: boolean;
  continuation: GroundContinuation | null;
  lifecycle: Pick<RunwayLifecycle, 'retain'>;
  arrivals: Pick<GroundPlanner, 'retain'>;
  /** Page clock, seconds. */
  now(): number;
};
export type ShownAircraft = ReturnType<typeof createShownAircraft>;

/** Which aircraft are in the scene: those that were reported lately, and those that a model carries on. */
export function createShownAircraft({ retainLastSeen, continuation, lifecycle, arrivals, now }: ShownAircraftOptions) {
  /** The ground continuation draws it, from its last report on. */
  function isContinued({ groundContinuation, observed_at }: TrafficAircraft): boolean {
    if (!continuation || !groundContinuation?.override) return false;
    return groundContinuation.observedAt === observed_at && now() - observed_at < MAX_CONTINUED_S;
  }

  /** A modelled landing, take-off or arrival goes on without reports. */
  function goesOnWithoutReports(aircraft: TrafficAircraft): boolean {
    const time = now();
    return lifecycle.retain(aircraft, time - OBSERVATION_DISPLAY_DELAY) || arrivals.retain(aircraft, time);
  }

  /** The aircraft's own record, brought up to this moment. */
  function visibilityOf(aircraft: TrafficAircraft): TrafficVisibility {
    const retains = retainLastSeen || aircraft.continuationEndedAt !== undefined;
    const result = trafficVisibility(aircraft, now(), retains, aircraft.visibility);
    if (goesOnWithoutReports(aircraft) || isContinued(aircraft)) {
      result.visible = true;
      result.lost = false;
      result.opacity = 1;
    } else if (aircraft.outdatedStamp === aircraft.observed_at) {
      result.visible = false;
    }
    return result;
  }

  return {
    visibilityOf,
    isContinued,
    goesOnWithoutReports,
    isShown: (aircraft: TrafficAircraft) => visibilityOf(aircraft).visible,
  };
}
