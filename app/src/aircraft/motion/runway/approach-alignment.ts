import { MathUtils } from 'three';
import { distance, type PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { type AircraftPose, copyAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { isNumber } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { isGoAroundActive } from './go-around';
import { GLIDE_SLOPE, type Runway, runwaysOf, TOUCHDOWN_M, thresholdDisplacement } from './runways';

/** Where an aircraft counts as approaching, in metres along the runway and beside its centre line. */
const RANGE = {
  minAlong: -6000,
  maxAlong: 800,
  certainAfter: 1000, // an approach is certain this far past `minAlong`
  maxLateral: 140,
  maxLateralInWidths: 2.3, // replaces `maxLateral` on wide runways, as a multiple of their width
  certainLateral: 80,
};
/** Cosines of the angle to the runway: the smallest for an approach, and the one from which it is certain. */
const ALIGNMENT = { min: Math.cos(MathUtils.degToRad(12)), certain: Math.cos(MathUtils.degToRad(8)) };
const CLIMBING_FPM = 100;
const HEIGHT_AT_THRESHOLD_M = 15.24;
const MAX_CORRECTED_HEIGHT_M = 60; // higher aircraft are drawn at their reported height

export type RunwayApproachMatch = {
  runway: Runway;
  /** The runway end that the aircraft approaches, and the unit vector along the runway from there. */
  threshold: PlanPoint;
  u: PlanPoint;
  length: number;
  /** Metres along the runway from `threshold`. Negative while the aircraft has not reached it. */
  along: number;
  /** Distance from the centre line, metres. */
  lateral: number;
  /** Metres from the runway end to the displaced threshold, or 0. */
  displaced: number;
  /** Metres from the runway end to where landings usually touch down. */
  touchdownDistance: number;
  /** How certain the approach is, from 0 to 1. */
  weight: number;
};

type ApproachAircraft = Pick<ObservedAircraft, 'goAround' | 'vertical_rate' | 'matchedService'> &
  Partial<Pick<ObservedAircraft, 'history'>>;
type ApproachAirport = Pick<AirportSceneData, 'features'> & { meta: Pick<AirportSceneData['meta'], 'icao'> };

/** Returns the runway to which an arriving aircraft is aligned. Of several, the one with the nearest centre line. */
export function matchApproachRunway(
  data: ApproachAirport,
  pose: AircraftPose,
  aircraft: ApproachAircraft,
): RunwayApproachMatch | null {
  const { position, yaw, ground } = pose;
  if (ground || !isNumber(yaw) || !Array.isArray(position) || isGoAroundActive(aircraft)) return null;
  if ((aircraft.vertical_rate ?? 0) > CLIMBING_FPM || aircraft.matchedService?.kind === 'departure') return null;

  let match: RunwayApproachMatch | null = null;
  for (const runway of runwaysOf(data)) {
    const [first, second] = runway.points;
    const length = distance(second, first);
    if (length === 0) continue;
    let ux = (second[0] - first[0]) / length;
    let uz = (second[1] - first[1]) / length;
    let alignment = Math.cos(yaw) * ux - Math.sin(yaw) * uz;
    const isOverFirst = alignment >= 0;
    if (!isOverFirst) {
      ux = -ux;
      uz = -uz;
      alignment = -alignment;
    }
    const threshold = isOverFirst ? first : second;
    const dx = position[0] - threshold[0];
    const dz = position[2] - threshold[1];
    const along = dx * ux + dz * uz;
    const lateral = Math.abs(dx * uz - dz * ux);
    const maxLateral = Math.max(RANGE.maxLateral, RANGE.maxLateralInWidths * (runway.width ?? 0));
    const isOutOfRange = along < RANGE.minAlong || along > RANGE.maxAlong || lateral > maxLateral;
    if (isOutOfRange || alignment < ALIGNMENT.min) continue;
    if (match && match.lateral <= lateral) continue;

    const displaced = data.meta.icao === 'RCTP' ? thresholdDisplacement(runway, isOverFirst) : 0;
    match = {
      runway,
      threshold,
      u: [ux, uz],
      length,
      along,
      lateral,
      displaced,
      touchdownDistance: TOUCHDOWN_M + displaced,
      weight:
        smoothShare((along - RANGE.minAlong) / RANGE.certainAfter) *
        smoothShare((maxLateral - lateral) / (maxLateral - RANGE.certainLateral)) *
        smoothShare((alignment - ALIGNMENT.min) / (ALIGNMENT.certain - ALIGNMENT.min)),
    };
  }
  return match;
}

/**
 * Whether the last report before a moment came from the ground. Then the aircraft rolls, and is not on a low approach.
 */
function wasOnGround({ history = [] }: ApproachAircraft, time: number): boolean {
  let index = history.length - 1;
  while (index > 0 && history[index].observed_at > time) index -= 1;
  return history[index]?.on_ground === true;
}

const smoothShare = (x: number): number => MathUtils.smoothstep(x, 0, 1);

/**
 * Returns the lowest height at which an approach is drawn, metres. It follows the glide path down to the touchdown. As
 * long as the approach is not certain, it is lower, so that the correction begins gradually.
 */
function minApproachHeight({ along, displaced: thresholdAlong, weight: certainty }: RunwayApproachMatch): number {
  const pastThresholdM = along - thresholdAlong;
  const glideHeight =
    pastThresholdM < 0
      ? HEIGHT_AT_THRESHOLD_M - pastThresholdM * GLIDE_SLOPE
      : HEIGHT_AT_THRESHOLD_M * Math.max(0, 1 - pastThresholdM / TOUCHDOWN_M);
  return Math.min(MAX_CORRECTED_HEIGHT_M, glideHeight) * certainty;
}

/**
 * Raises an approach to Taoyuan onto the 3° glide path if it is drawn below. Other poses are returned unchanged. The
 * raised pose is a copy, written to `into` if that is given.
 */
export function correctApproachHeight<P extends AircraftPose | null | undefined>(
  data: ApproachAirport,
  pose: P,
  aircraft: ApproachAircraft,
  into?: AircraftPose,
): P | AircraftPose {
  if (!pose || data.meta.icao !== 'RCTP' || pose.position[1] >= POSE_GROUND_Y + MAX_CORRECTED_HEIGHT_M) return pose;
  const approach = matchApproachRunway(data, pose, aircraft);
  if (!approach || wasOnGround(aircraft, pose.time)) return pose;
  const minY = POSE_GROUND_Y + minApproachHeight(approach);
  if (pose.position[1] >= minY) return pose;
  const lifted = copyAircraftPose(pose, into);
  lifted.position[1] = minY;
  lifted.approachHeightCorrected = true;
  return lifted;
}
