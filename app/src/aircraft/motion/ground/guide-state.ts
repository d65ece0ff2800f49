import { MathUtils } from 'three';
import { type AircraftPose, copyAircraftPose } from '../aircraft-pose';
import { cubicDistance, noReversalFactor } from '../motion-units';
import type { ObservationSample } from '../track/observed-aircraft';
import type { GuideRoute } from './guide-lines';

// Types and functions that the modules of the ground guide share. The guide moves reported aircraft along the centre
// lines.

/** How an aircraft moves from one report to the next, in metres, m/s and seconds of render time. */
export type GroundGuideState = {
  /** Identifies the two reports. */
  stamp: string;
  from: ObservationSample;
  to: ObservationSample;
  route: GuideRoute;
  /** Length of the route before the older report, metres. */
  leadIn: number;
  /**
   * Length of the route between the two reports, metres. What follows the newer report is only a guess at where the
   * aircraft will go.
   */
  betweenReportsM: number;
  /**
   * Render times at which the drawn aircraft passes the positions of the older and the newer report. Usually the times
   * of these reports, but others if it is already drawn farther along the route.
   */
  timeSpan: readonly [from: number, to: number];
  /** Speeds at the older and the newer report, m/s. Null if either is missing. */
  endSpeeds: readonly [older: number, newer: number] | null;
  /** How far past the newer report the aircraft may continue without another one. */
  maxPredictionM: number;
  time: number;
  distance: number;
  speed: number;
  /** Centre of the aircraft. */
  point: [number, number];
  yaw: number;
  /** Metres from the aircraft's centre to its steering point, which pulls the aircraft along the route. */
  steeringPointAheadM: number;
  /**
   * Offset [x, z] from the route to the steering point, metres. Lets an aircraft that is beside its route join it
   * gradually: the offset shrinks to zero while the aircraft moves some metres.
   */
  steeringPointOffset: [number, number];
  /** Whether the aircraft moves tail first, or did until it stopped. */
  isPushedBack?: boolean;
  /** Whether the aircraft has left the mapped lines. Its route then leads straight to the next report. */
  isInUnmappedArea?: boolean;
  /** Whether the direction is unknown, so that the aircraft stands until its next report. */
  isDirectionUnknown?: boolean;
};

/** The reports before and after a moment. Both are the same one before the first report and after the last. */
export type ReportPair = { from: ObservationSample; to: ObservationSample };

export const STANDING_KMH = 1;
export const OFF_ROUTE_M = 8;
/** Maximum distance that an aircraft moves sideways where the map has no line, for example between two stands. */
export const MAX_SIDEWAYS_MOVE_M = 35;
export const MAX_PREDICTION_S = 16;
/** Maximum gap between two frames, seconds. After a longer one, aircraft may jump to their reported positions. */
export const MAX_FRAME_GAP_S = 2;
export const MAX_STEP_S = 0.1; // maximum time step in the frame after such a gap
export const MAX_SPEED_MPS = { runway: 90, taxi: 18, backwards: 3 };

/** Copies a reported pose to `into`, but with the position to which the ground guide has moved the aircraft. */
export function writeGuidedPose(reportedPose: AircraftPose, x: number, z: number, into: AircraftPose): void {
  copyAircraftPose(reportedPose, into);
  into.position[0] = x;
  into.position[2] = z;
  into.groundGuided = true;
  into.groundGuidanceWaiting = false;
  into.recoveryUnaligned = false; // no marker for the reported position, because the aircraft is being moved there
}

/**
 * Returns how many metres of the route between two reports the aircraft has covered at the given time. The speed
 * changes gradually from the first reported speed to the second. If it were constant, a braking aircraft would seem to
 * be ahead of its reports, and would brake once more.
 */
export function coveredMetresAt(
  { timeSpan, betweenReportsM, endSpeeds }: Pick<GroundGuideState, 'timeSpan' | 'betweenReportsM' | 'endSpeeds'>,
  time: number,
): number {
  const gap = timeSpan[1] - timeSpan[0];
  if (gap <= 0 || betweenReportsM <= 0) return 0;
  const share = MathUtils.clamp((time - timeSpan[0]) / gap, 0, 1);
  if (!endSpeeds) return betweenReportsM * share;
  const [startMps, endMps] = endSpeeds;
  const meanMps = betweenReportsM / gap;
  const factor = noReversalFactor(startMps, meanMps, endMps);
  return cubicDistance(share, gap, factor * startMps, meanMps, factor * endMps);
}

/** Returns the reported speed in km/h. The pose's own `speed` may be that of a simulation which follows the reports. */
export const reportedSpeedOf = ({ reportedSpeed, speed }: AircraftPose): number => reportedSpeed ?? speed;

/** Where the drawn position of an aircraft on the ground comes from. */
type GroundPositionSource = 'reports' | 'last-report' | 'ground-guide' | 'simulation';

/** Returns null for a flying aircraft. */
export function groundPositionSource(lastDrawn: AircraftPose): GroundPositionSource | null {
  if (!lastDrawn.ground) return null;
  if (lastDrawn.lastObserved) return 'last-report';
  if (lastDrawn.groundGuided) return 'ground-guide';
  const isTaxiingSimulated = lastDrawn.inferredArrival || lastDrawn.inferredGround;
  const isRunwaySimulated = lastDrawn.runwayControlled || lastDrawn.landingHandoff || lastDrawn.departureHandoff;
  return isTaxiingSimulated || isRunwaySimulated ? 'simulation' : 'reports';
}

/** Whether the ground guide or a simulation has moved the aircraft. It may then be beside its reported positions. */
export function wasMovedByGuideOrSimulation(lastDrawn: AircraftPose): boolean {
  const source = groundPositionSource(lastDrawn);
  return source === 'ground-guide' || source === 'simulation';
}
