import { POSE_GROUND_Y } from '../aircraft-pose';
import { KMH_PER_MPS } from '../motion-units';
import type { AcceptedEntry } from '../track/filter';
import type { ObservationSample } from '../track/observed-aircraft';
import { approachMatchOf, verticalMpsOf } from './evidence';
import type { RunwayLifecycleState } from './phases';
import { distanceAlongRunway, GLIDE_SLOPE, offsetFromCentreLine } from './runways';

// Finds out from the reports when the wheels touch the runway and leave it. No single value shows that: `on_ground`
// depends on the speed, not the wheels, and reported heights change with the air pressure.

/**
 * The touchdown according to the reports. `along` is where it most likely was, and `maxAlong` where the aircraft was
 * certainly on the ground, in metres along the runway.
 */
export type ReportedTouchdown = { along: number; maxAlong: number };

type Movement = Pick<RunwayLifecycleState, 'runwayFrame' | 'target' | 'started'>;
export type GroundHeight = (x: number, z: number) => number;

const WHEELS_DOWN_M = 1;
const PAST_THRESHOLD_M = 150; // no aircraft touches down earlier
const BESIDE_M = 30;
/**
 * An aircraft that slows down by at least `minBrakingMps2` without descending uses its wheel brakes, so it rolls on the
 * runway.
 */
const GROUND_ROLL = { minBrakingMps2: 0.8, maxBrakingMps2: 2.5, maxSinkMps: 2.5, maxHeightM: 120 };
const FLIGHT = { minClimbMps: 1.5, minGainM: 10, minTakeOffSpeedShare: 0.85 };
/** An aircraft that has gained this much height is flying, even if it is slower than its type usually takes off. */
const CERTAIN_FLIGHT_GAIN_M = 30;
const FIRST_CLIMB = { minMps: 4, usualMps: 10, buildsUpS: 1.5 };
const MAX_BEFORE_START_S = 15; // reports from longer before the start of the simulation belong to an earlier movement

/** Returns the height of a point above the ground. */
export function heightOf(point: readonly number[], groundHeight: GroundHeight): number {
  const ground = groundHeight(point[0], point[2]);
  return point[1] - (Number.isFinite(ground) ? ground : POSE_GROUND_Y);
}

/** Returns the reported speed in m/s, or NaN if it is missing. */
const speedMpsOf = ({ speed_kmh }: ObservationSample): number => (speed_kmh ?? Number.NaN) / KMH_PER_MPS;

const reportsOfMovement = ({ started }: Movement, accepted: readonly AcceptedEntry[]): ObservationSample[] =>
  accepted.map(({ sample }) => sample).filter(({ observed_at }) => observed_at > started - MAX_BEFORE_START_S);

/** Returns the touchdown point, or undefined if no report shows the aircraft rolling yet. */
export function reportedTouchdown(
  state: Movement,
  accepted: readonly AcceptedEntry[],
  groundHeight: GroundHeight,
): ReportedTouchdown | undefined {
  const { runwayFrame } = state;
  const reports = reportsOfMovement(state, accepted);
  const { displaced: thresholdAlong } = approachMatchOf(runwayFrame);
  const earliestTouchdown = thresholdAlong + PAST_THRESHOLD_M;
  const maxOffsetM = (runwayFrame.runway.width ?? 0) / 2 + BESIDE_M;
  const distanceAlongOf = ({ position: [x, , z] }: ObservationSample) => distanceAlongRunway(runwayFrame, x, z);
  const isReportedLanded = (report: ObservationSample) =>
    report.on_ground === true && distanceAlongOf(report) > thresholdAlong;
  const isOverRunway = (report: ObservationSample) => {
    const [x, , z] = report.position;
    return (
      Math.abs(offsetFromCentreLine(runwayFrame, x, z)) < maxOffsetM && distanceAlongOf(report) >= earliestTouchdown
    );
  };
  const rollingIndex = reports.findIndex(
    (report, index) =>
      isReportedLanded(report) || (isOverRunway(report) && isProbablyRolling(report, reports[index - 1], groundHeight)),
  );
  if (rollingIndex < 0) return undefined;

  // The touchdown was between these two reports.
  const rolling = reports[rollingIndex];
  const flying = reports[rollingIndex - 1] ?? reports[0];
  const rollingAlong = distanceAlongOf(rolling);
  const flyingAlong = distanceAlongOf(flying);
  // A rolling aircraft's true height is zero. So its reported height is the error of all reported heights.
  const heightError = rolling.on_ground ? 0 : heightOf(rolling.position, groundHeight);
  const glideEnd = flyingAlong + (heightOf(flying.position, groundHeight) - heightError) / GLIDE_SLOPE;
  const brakedM = (speedMpsOf(flying) ** 2 - speedMpsOf(rolling) ** 2) / (2 * GROUND_ROLL.maxBrakingMps2) || 0;
  const brakingStart = rollingAlong - brakedM;
  const firstReportAfterLanding = reports.find(isReportedLanded);
  return {
    along: Math.min(rollingAlong, Math.max(flyingAlong, earliestTouchdown, Math.min(glideEnd, brakingStart))),
    maxAlong: firstReportAfterLanding ? distanceAlongOf(firstReportAfterLanding) : Infinity,
  };
}

/** Whether an aircraft over the runway has probably touched down, even if it is still reported as flying. */
function isProbablyRolling(
  report: ObservationSample,
  previous: ObservationSample | undefined,
  groundHeight: GroundHeight,
): boolean {
  const isDescending = -(verticalMpsOf(report) ?? 0) > GROUND_ROLL.maxSinkMps;
  if (isDescending) return false;
  const height = heightOf(report.position, groundHeight);
  if (height <= WHEELS_DOWN_M) return true;
  return height <= GROUND_ROLL.maxHeightM && previous !== undefined && isUsingWheelBrakes(previous, report);
}

/**
 * Whether the aircraft slows down so quickly that it must be using its wheel brakes. Returns false if it has climbed,
 * because a climb also costs speed.
 */
function isUsingWheelBrakes(previous: ObservationSample, report: ObservationSample): boolean {
  const hasClimbed = report.position[1] > previous.position[1] + FLIGHT.minGainM;
  const brakingMps2 = (speedMpsOf(previous) - speedMpsOf(report)) / (report.observed_at - previous.observed_at);
  return !hasClimbed && brakingMps2 >= GROUND_ROLL.minBrakingMps2;
}

/** Returns the time of the lift-off, or undefined if no report shows the aircraft flying yet. */
export function reportedLiftOff(
  state: Movement,
  accepted: readonly AcceptedEntry[],
  groundHeight: GroundHeight,
): number | undefined {
  const reports = reportsOfMovement(state, accepted);
  for (const [index, report] of reports.entries()) {
    const previousReport = reports[Math.max(0, index - 1)];
    if (report.on_ground) continue;
    const previousHeight =
      previousReport.on_ground || previousReport === report ? 0 : heightOf(previousReport.position, groundHeight);
    const gainedM = heightOf(report.position, groundHeight) - previousHeight;
    const climbMps = verticalMpsOf(report);
    const isFastEnough = !(speedMpsOf(report) < FLIGHT.minTakeOffSpeedShare * state.target);
    const keepsClimbing = reports.slice(index).some((later) => {
      const laterGainM = heightOf(later.position, groundHeight) - previousHeight;
      return (verticalMpsOf(later) ?? 0) > 0 && laterGainM > CERTAIN_FLIGHT_GAIN_M;
    });
    const isClimbing =
      (climbMps ?? 0) > FLIGHT.minClimbMps ||
      (gainedM > FLIGHT.minGainM && (climbMps === undefined || !previousReport.on_ground));
    if (!isClimbing || !(isFastEnough || keepsClimbing)) continue;
    const climbingS = Math.max(0, gainedM) / Math.max(FIRST_CLIMB.minMps, climbMps ?? FIRST_CLIMB.usualMps);
    return Math.max(previousReport.observed_at, report.observed_at - climbingS - FIRST_CLIMB.buildsUpS);
  }
  return undefined;
}
