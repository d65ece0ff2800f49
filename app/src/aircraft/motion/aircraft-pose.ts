import type { AttitudePhase, AttitudeType } from './attitude-profiles';
import type { GroundDispatchState } from './pushback-crew';
import type { RunwayPhase } from './runway-phases';

/** Scene height of an aircraft that stands on the ground: y − 5.2 is a height above the ground. */
export const POSE_GROUND_Y = 5.2;

export type ScenePoint = [x: number, y: number, z: number];
export type MovementKind = 'arrival' | 'departure';

/** How one aircraft is drawn at one moment. Scene metres, radians, km/h, seconds of the render clock. */
export type AircraftPose = {
  position: ScenePoint;
  /** Null while no course is known. */
  yaw: number | null;
  pitch: number;
  roll: number;
  ground: boolean;
  time: number;
  speed: number;
  /** Held still: no fresh motion is known. */
  waiting?: boolean;
  /** The position lies beyond the last report or comes from a model. */
  predicted?: boolean;
  /** The drawn track jumped instead of blending. */
  reanchored?: boolean;
  /** Held before a position that is far from the track but was confirmed. */
  reacquisitionPending?: boolean;
  /** The last known position of an aircraft that is no longer reported. */
  lastObserved?: boolean;
  positionEstimated?: boolean;
  /** Status text for labels and panels. */
  phase?: string;

  // Runway model
  runwayControlled?: boolean;
  runwayPhase?: RunwayPhase;
  runwayTransition?: boolean;
  transitionKind?: MovementKind;
  runway?: string;
  modelLanding?: boolean;
  modelTakeoff?: boolean;
  modelTouchdownAt?: number | null;
  /** ft/min */
  visualVerticalRate?: number;
  modelStandParked?: boolean;
  modelDestinationKind?: 'stand' | 'taxi-end' | null;
  runwayClear?: boolean;
  modelObservedAt?: number;
  departureHandoff?: boolean;
  landingHandoff?: boolean;

  // Modelled taxiing
  inferredArrival?: boolean;
  gate?: string | null;
  inferredGround?: boolean;
  reverse?: boolean;
  groundDispatch?: GroundDispatchState | null;

  // Observed ground movement
  observationRecovery?: boolean;
  observedGroundHold?: boolean;
  recoveryUnaligned?: boolean;
  groundGuided?: boolean;
  groundGuidanceWaiting?: boolean;

  approachHeightCorrected?: boolean;

  // Attitude
  attitudeEstimated?: boolean;
  attitudeTime?: number;
  attitudeType?: AttitudeType;
  attitudePhase?: AttitudePhase;
  touchdownAt?: number | null;
  touchdownVerified?: boolean;
  touchdownEstimated?: boolean;
  /** True in the one frame in which the wheels touch. */
  touchdown?: boolean;
};

/** Every member, so that the compiler finds one that a copy would miss. */
const BLANK: { [Member in keyof Required<AircraftPose>]: AircraftPose[Member] } = {
  position: [0, 0, 0],
  yaw: null,
  pitch: 0,
  roll: 0,
  ground: false,
  time: 0,
  speed: 0,
  waiting: undefined,
  predicted: undefined,
  reanchored: undefined,
  reacquisitionPending: undefined,
  lastObserved: undefined,
  positionEstimated: undefined,
  phase: undefined,
  runwayControlled: undefined,
  runwayPhase: undefined,
  runwayTransition: undefined,
  transitionKind: undefined,
  runway: undefined,
  modelLanding: undefined,
  modelTakeoff: undefined,
  modelTouchdownAt: undefined,
  visualVerticalRate: undefined,
  modelStandParked: undefined,
  modelDestinationKind: undefined,
  runwayClear: undefined,
  modelObservedAt: undefined,
  departureHandoff: undefined,
  landingHandoff: undefined,
  inferredArrival: undefined,
  gate: undefined,
  inferredGround: undefined,
  reverse: undefined,
  groundDispatch: undefined,
  observationRecovery: undefined,
  observedGroundHold: undefined,
  recoveryUnaligned: undefined,
  groundGuided: undefined,
  groundGuidanceWaiting: undefined,
  approachHeightCorrected: undefined,
  attitudeEstimated: undefined,
  attitudeTime: undefined,
  attitudeType: undefined,
  attitudePhase: undefined,
  touchdownAt: undefined,
  touchdownVerified: undefined,
  touchdownEstimated: undefined,
  touchdown: undefined,
};
const MEMBERS = (Object.keys(BLANK) as (keyof AircraftPose)[]).filter((member) => member !== 'position');

export const createPose = (): AircraftPose => ({ ...BLANK, position: [0, 0, 0] });

/**
 * Copies a pose, its position included. Frames pass `into`, a record of their own that is filled and returned: that
 * leaves nothing to collect, and is ten times as fast as spreading a record of this size.
 */
export function copyPose(pose: AircraftPose, into: AircraftPose = createPose()): AircraftPose {
  for (let index = 0; index < 3; index += 1) into.position[index] = pose.position[index];
  const target = into as Record<string, unknown>;
  for (const member of MEMBERS) target[member] = pose[member];
  return into;
}

export const clearPose = (pose: AircraftPose): AircraftPose => copyPose(BLANK, pose);
