import { MathUtils } from 'three';
import { POSE_GROUND_Y } from '../aircraft-pose';
import { KMH_PER_MPS } from '../motion-units';
import type { AcceptedEntry } from '../track/filter';
import type { ObservationSample } from '../track/observed-aircraft';
import { approachMatchOf, verticalRate } from './evidence';
import type { RunwayLifecycleState } from './phases';

// Finds out from the reports when the wheels touch the runway and leave it. No single value shows that: `on_ground`
// depends on the speed, not the wheels, and reported heights change with the air pressure.

/** Distances along the runway: where the aircraft most likely touched down, and where it is certainly on the ground. */
export type ReportedTouchdown = { along: number; latest: number };

type Movement = Pick<RunwayLifecycleState, 'runwayFrame' | 'target' | 'started'>;
export type GroundHeight = (x: number, z: number) => number;

const WHEELS_DOWN_M = 1;
const PAST_THRESHOLD_M = 150; // no aircraft touches down earlier
const BESIDE_M = 30;
/** Signs that an aircraft rolls. Without a descent, it can slow down this fast only with its wheel brakes. */
const ROLL_SIGNS = { minMps2: 0.8, hardestMps2: 2.5, sinksMps: 2.5, maxHeightM: 120 };
const GLIDE = Math.tan(MathUtils.degToRad(3));
const FLYING = { climbMps: 1.5, gainedM: 10, ofTarget: 0.85, minClimbMps: 4, usualClimbMps: 10, buildsUpS: 1.5 };
// height gain that proves a flight at any speed, because aircraft of unknown types may be slow
const SURELY_FLYING_M = 30;
const BEFORE_START_S = 15; // older reports belong to an earlier movement

const distanceAlong = ({ runwayFrame: { start, u } }: Movement, place: readonly number[]): number =>
  (place[0] - start[0]) * u[0] + (place[2] - start[1]) * u[1];

export const distanceAside = ({ runwayFrame: { start, u } }: Movement, place: readonly number[]): number =>
  (place[0] - start[0]) * u[1] - (place[2] - start[1]) * u[0];

export function heightOf(place: readonly number[], groundHeight: GroundHeight): number {
  const ground = groundHeight(place[0], place[2]);
  return place[1] - (Number.isFinite(ground) ? ground : POSE_GROUND_Y);
}

const speedOf = ({ speed_kmh }: ObservationSample): number => (speed_kmh ?? Number.NaN) / KMH_PER_MPS;

const reportsOfMovement = ({ started }: Movement, accepted: readonly AcceptedEntry[]): ObservationSample[] =>
  accepted.map(({ sample }) => sample).filter(({ observed_at }) => observed_at > started - BEFORE_START_S);

/** Returns the touchdown point, or undefined if no report shows the aircraft rolling yet. */
export function reportedTouchdown(
  state: Movement,
  accepted: readonly AcceptedEntry[],
  groundHeight: GroundHeight,
): ReportedTouchdown | undefined {
  const reports = reportsOfMovement(state, accepted);
  const { displaced: threshold } = approachMatchOf(state.runwayFrame);
  const firstTouchdown = threshold + PAST_THRESHOLD_M;
  const maxAsideM = (state.runwayFrame.runway.width ?? 0) / 2 + BESIDE_M;
  const isReportedDown = ({ on_ground, position }: ObservationSample) =>
    on_ground === true && distanceAlong(state, position) > threshold;
  const isOverRunway = ({ position }: ObservationSample) =>
    Math.abs(distanceAside(state, position)) < maxAsideM && distanceAlong(state, position) >= firstTouchdown;
  const rollingIndex = reports.findIndex(
    (report, index) =>
      isReportedDown(report) || (isOverRunway(report) && isProbablyRolling(report, reports[index - 1], groundHeight)),
  );
  if (rollingIndex < 0) return undefined;

  const rolling = reports[rollingIndex];
  const flying = reports[rollingIndex - 1] ?? reports[0];
  const [flyingAlong, rollingAlong] = [distanceAlong(state, flying.position), distanceAlong(state, rolling.position)];
  // A rolling aircraft's true height is zero. So its reported height is the error of all reported heights.
  const heightError = rolling.on_ground ? 0 : heightOf(rolling.position, groundHeight);
  const glideEnd = flyingAlong + (heightOf(flying.position, groundHeight) - heightError) / GLIDE;
  const brakedM = (speedOf(flying) ** 2 - speedOf(rolling) ** 2) / (2 * ROLL_SIGNS.hardestMps2) || 0;
  const brakingStart = rollingAlong - brakedM;
  const firstReportedDown = reports.find(isReportedDown);
  return {
    along: Math.min(rollingAlong, Math.max(flyingAlong, firstTouchdown, Math.min(glideEnd, brakingStart))),
    latest: firstReportedDown ? distanceAlong(state, firstReportedDown.position) : Infinity,
  };
}

/** Whether an aircraft over the runway has probably touched down, even if it is still reported as flying. */
function isProbablyRolling(
  report: ObservationSample,
  previous: ObservationSample | undefined,
  groundHeight: GroundHeight,
): boolean {
  const isDescending = -(verticalRate(report) ?? 0) > ROLL_SIGNS.sinksMps;
  if (isDescending) return false;
  const height = heightOf(report.position, groundHeight);
  if (height <= WHEELS_DOWN_M) return true;
  return height <= ROLL_SIGNS.maxHeightM && previous !== undefined && isBraking(previous, report);
}

/** Whether the aircraft slows down as fast as only wheel brakes allow. A climb could slow it down, too. */
function isBraking(previous: ObservationSample, report: ObservationSample): boolean {
  const hasClimbed = report.position[1] > previous.position[1] + FLYING.gainedM;
  const brakingMps2 = (speedOf(previous) - speedOf(report)) / (report.observed_at - previous.observed_at);
  return !hasClimbed && brakingMps2 >= ROLL_SIGNS.minMps2;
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
    const rolledAt =
      previousReport.on_ground || previousReport === report ? 0 : heightOf(previousReport.position, groundHeight);
    const gainedM = heightOf(report.position, groundHeight) - rolledAt;
    const climb = verticalRate(report);
    const isFastEnough = !(speedOf(report) < FLYING.ofTarget * state.target);
    const keepsClimbing = reports
      .slice(index)
      .some(
        (later) =>
          (verticalRate(later) ?? 0) > 0 && heightOf(later.position, groundHeight) - rolledAt > SURELY_FLYING_M,
      );
    const isClimbing =
      (climb ?? 0) > FLYING.climbMps ||
      (gainedM > FLYING.gainedM && (climb === undefined || !previousReport.on_ground));
    if (!isClimbing || !(isFastEnough || keepsClimbing)) continue;
    const climbingS = Math.max(0, gainedM) / Math.max(FLYING.minClimbMps, climb ?? FLYING.usualClimbMps);
    return Math.max(previousReport.observed_at, report.observed_at - climbingS - FLYING.buildsUpS);
  }
  return undefined;
}
