import { MathUtils } from 'three';
import { type AircraftPose, copyAircraftPose } from '../aircraft-pose';
import { cubicDistance, STEEPEST_ENDS } from '../motion-units';
import type { ObservationSample } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';

// What the parts of the ground guide share.

/** How an aircraft moves from one report to the next. Metres, seconds of the render clock, m/s. */
export type GroundGuideState = {
  /** Names the two reports. */
  stamp: string;
  from: ObservationSample;
  to: ObservationSample;
  route: GuideRoute;
  /** Metres of the route before the older report. */
  leadIn: number;
  /** Metres between the two reports; what lies behind them is only where the aircraft may go on to. */
  covered: number;
  /** When it begins and ends to cover them: the times of the reports, unless it is ahead of these. */
  span: readonly [from: number, to: number];
  /** m/s at its ends, where the reports tell them. */
  speeds: readonly [leaves: number, comes: number] | null;
  /** Metres past the newer report that it may go without another one. */
  beyond: number;
  time: number;
  distance: number;
  speed: number;
  /** The aircraft's middle. */
  point: [number, number];
  yaw: number;
  /** Metres ahead of its middle that it is led along the route. */
  reach: number;
  /** From the route to where it was led when it began; gone after some metres. */
  offset: [number, number];
  /** It moves tail first, or came to where it is so. */
  wasPushed?: boolean;
  /** Its reports have left the mapped lines: the way leads straight to the next one. */
  isOffLines?: boolean;
  /** Nothing tells yet where it goes: it stands, and its next report decides. */
  isGuess?: boolean;
};

/** The two reports of a moment; the same one twice before the first and after the last. */
export type Between = { from: ObservationSample; to: ObservationSample };

export const STANDING_KMH = 1;
export const OFF_ROUTE_M = 8;
export const ASIDE_M = 35; // near enough to move over without a line, as between stands
export const MAX_PREDICTION_S = 16;
export const MAX_SPAN_S = 2; // between two frames; after a longer pause everybody may be somewhere else
export const MAX_FRAME_S = 0.1;
export const MAX_SPEED_MPS = { runway: 90, taxi: 18, backwards: 3 };

/** Fills and returns `guided`: the pose, moved to a place on the lines. */
export function drawGuided(
  guided: AircraftPose,
  pose: AircraftPose,
  x: number,
  z: number,
  waiting: boolean,
): AircraftPose {
  copyAircraftPose(pose, guided);
  guided.position[0] = x;
  guided.position[2] = z;
  guided.groundGuided = true;
  guided.groundGuidanceWaiting = waiting;
  guided.recoveryUnaligned = false;
  return guided;
}

/**
 * Metres between two reports that lie behind at a time. It left the one and came to the other as fast as they say: at an
 * even pace, whoever brakes would be taken for one who is ahead of his reports, and brake once more.
 */
export function coveredAt(
  { span, covered, speeds }: Pick<GroundGuideState, 'span' | 'covered' | 'speeds'>,
  time: number,
): number {
  const gap = span[1] - span[0];
  if (gap <= 0 || covered <= 0) return 0;
  const f = MathUtils.clamp((time - span[0]) / gap, 0, 1);
  if (!speeds) return covered * f;
  const [leaves, comes] = speeds;
  const mean = covered / gap;
  const share = Math.min(1, (STEEPEST_ENDS * mean) / Math.hypot(leaves, comes));
  return cubicDistance(f, gap, share * leaves, mean, share * comes);
}

/** km/h; a model that follows its reports may itself be slower or faster. */
export const reportedSpeedOf = ({ reportedSpeed, speed }: AircraftPose): number => reportedSpeed ?? speed;

export const wasGuided = ({ ground, groundGuided, lastObserved }: AircraftPose): boolean =>
  ground && groundGuided === true && !lastObserved;

/** By the guide or a model. */
export function wasDriven(drawn: AircraftPose): boolean {
  const { ground, lastObserved, inferredArrival, inferredGround, runwayControlled, landingHandoff, departureHandoff } =
    drawn;
  return (
    wasGuided(drawn) ||
    (ground &&
      !lastObserved &&
      Boolean(inferredArrival || inferredGround || runwayControlled || landingHandoff || departureHandoff))
  );
}
