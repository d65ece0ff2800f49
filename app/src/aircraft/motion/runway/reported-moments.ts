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
/** Without a descent, only an aircraft with wheel brakes slows down this fast. */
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

const fixesOf = ({ started }: Movement, accepted: readonly AcceptedEntry[]): ObservationSample[] =>
  accepted.map(({ sample }) => sample).filter(({ observed_at }) => observed_at > started - BEFORE_START_S);

/** Returns the touchdown point, or undefined if no report shows the aircraft rolling yet. */
export function reportedTouchdown(
  state: Movement,
  accepted: readonly AcceptedEntry[],
  groundHeight: GroundHeight,
): ReportedTouchdown | undefined {
  const fixes = fixesOf(state, accepted);
  const { displaced } = approachMatchOf(state.runwayFrame);
  const earliest = displaced + PAST_THRESHOLD_M;
  const isDown = ({ on_ground, position }: ObservationSample) =>
    on_ground && distanceAlong(state, position) > displaced;
  const isProbablyOnRunway = (fix: ObservationSample, index: number): boolean => {
    if (isDown(fix)) return true;
    const isOver = Math.abs(distanceAside(state, fix.position)) < (state.runwayFrame.runway.width ?? 0) / 2 + BESIDE_M;
    if (!isOver || distanceAlong(state, fix.position) < earliest) return false;
    const height = heightOf(fix.position, groundHeight);
    const isDescending = -(verticalRate(fix) ?? 0) > ROLL_SIGNS.sinksMps;
    if (height <= WHEELS_DOWN_M && !isDescending) return true;
    const before = fixes[index - 1];
    if (
      !before ||
      isDescending ||
      height > ROLL_SIGNS.maxHeightM ||
      fix.position[1] > before.position[1] + FLYING.gainedM
    )
      return false;
    return (speedOf(before) - speedOf(fix)) / (fix.observed_at - before.observed_at) >= ROLL_SIGNS.minMps2;
  };
  const index = fixes.findIndex(isProbablyOnRunway);
  if (index < 0) return undefined;

  const [before = fixes[0], rolling] = [fixes[index - 1], fixes[index]];
  const [from, to] = [distanceAlong(state, before.position), distanceAlong(state, rolling.position)];
  // On the runway the true height is zero, so the reported height is the error.
  const error = rolling.on_ground ? 0 : heightOf(rolling.position, groundHeight);
  const glideEnd = from + (heightOf(before.position, groundHeight) - error) / GLIDE;
  const brakingStart = to - ((speedOf(before) ** 2 - speedOf(rolling) ** 2) / (2 * ROLL_SIGNS.hardestMps2) || 0);
  const flagged = fixes.find(isDown);
  return {
    along: Math.min(to, Math.max(from, earliest, Math.min(glideEnd, brakingStart))),
    latest: flagged ? distanceAlong(state, flagged.position) : Infinity,
  };
}

/** Returns the time of the lift-off, or undefined if no report shows the aircraft flying yet. */
export function reportedLiftOff(
  state: Movement,
  accepted: readonly AcceptedEntry[],
  groundHeight: GroundHeight,
): number | undefined {
  const fixes = fixesOf(state, accepted);
  for (const [index, fix] of fixes.entries()) {
    const before = fixes[Math.max(0, index - 1)];
    if (fix.on_ground) continue;
    const rolledAt = before.on_ground || before === fix ? 0 : heightOf(before.position, groundHeight);
    const gainedM = heightOf(fix.position, groundHeight) - rolledAt;
    const climb = verticalRate(fix);
    const isFastEnough = !(speedOf(fix) < FLYING.ofTarget * state.target);
    const keepsClimbing = fixes
      .slice(index)
      .some(
        (later) =>
          (verticalRate(later) ?? 0) > 0 && heightOf(later.position, groundHeight) - rolledAt > SURELY_FLYING_M,
      );
    const isClimbing =
      (climb ?? 0) > FLYING.climbMps || (gainedM > FLYING.gainedM && (climb === undefined || !before.on_ground));
    if (!isClimbing || !(isFastEnough || keepsClimbing)) continue;
    const climbingS = Math.max(0, gainedM) / Math.max(FLYING.minClimbMps, climb ?? FLYING.usualClimbMps);
    return Math.max(before.observed_at, fix.observed_at - climbingS - FLYING.buildsUpS);
  }
  return undefined;
}
