import type { GroundDispatchState } from './ground/pushback-crew';
import type { RunwayPhase } from './runway/phases';
import type { AttitudePhase, AttitudeType } from './track/attitude-profiles';

/** Scene height (y) of an aircraft that stands on the ground. y − 5.2 is its height above the ground. */
export const POSE_GROUND_Y = 5.2;

export type ScenePoint = [x: number, y: number, z: number];
/** Returns the horizontal distance between two points. Ignores their heights. */
export const planDistance = (a: ScenePoint, b: ScenePoint): number => Math.hypot(b[0] - a[0], b[2] - a[2]);
export type MovementKind = 'arrival' | 'departure';

/** How one aircraft is drawn at one moment, in scene metres, radians, km/h and seconds of the render clock. */
export type AircraftPose = {
  position: ScenePoint;
  /** Null while the direction is unknown. */
  yaw: number | null;
  pitch: number;
  roll: number;
  ground: boolean;
  time: number;
  speed: number;
  /** Whether the aircraft stands still because no newer movement is known. */
  waiting?: boolean;
  /** Whether the position was not reported, but extrapolated from the last report or calculated by a simulation. */
  predicted?: boolean;
  /** Whether the position has jumped to another track, without a gradual transition. */
  reanchored?: boolean;
  /** Whether the aircraft stays at its last position, because its next one is too far away to move there gradually. */
  reacquisitionPending?: boolean;
  /** Whether this is the last known position of an aircraft that is no longer reported. */
  lastObserved?: boolean;
  positionEstimated?: boolean;
  /** Status text for labels and panels. */
  phase?: string;

  // Set by the simulation of landings and take-offs
  /** Whether the simulation is running. The members below may still be set after its end. */
  runwayControlled?: boolean;
  runwayPhase?: RunwayPhase;
  /**
   * Whether the simulated landing or take-off follows the reports. It does so while there are reports from before and
   * after the drawn moment.
   */
  simulationFollowsReports?: boolean;
  /**
   * Reported speed, km/h. Set while the aircraft is still on its way to its reported position, because `speed` is then
   * that of the drawn movement.
   */
  reportedSpeed?: number;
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
  /** Set in the frame in which a simulated take-off ends. The aircraft then follows its reports. */
  departureHandoff?: boolean;
  /** Set in the frame in which a simulated landing ends. */
  landingHandoff?: boolean;

  // Simulated taxiing
  /** Whether the aircraft's landing, or its taxiing from the runway to its stand, is simulated. */
  inferredArrival?: boolean;
  gate?: string | null;
  /** Whether a simulation moves the aircraft on the ground, because it is no longer reported. */
  inferredGround?: boolean;
  reverse?: boolean;
  groundDispatch?: GroundDispatchState | null;

  // Observed ground movement
  /** Whether the aircraft is moving gradually from its simulated position to the reported one. */
  observationRecovery?: boolean;
  /** Whether the aircraft stands still, because it has only one report so far. */
  observedGroundHold?: boolean;
  /** Whether a marker shows the reported position, because it is too far from the simulated one. */
  recoveryUnaligned?: boolean;
  /** Whether the ground guide moves the aircraft. It keeps reported aircraft on the centre lines of taxiways. */
  groundGuided?: boolean;
  /** Whether the ground guide keeps the aircraft where it is, because there is no route to its reported position. */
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

/** Sets every member from the start. Poses that all have the same members are copied forty times as fast. */
export const createAircraftPose = (): { [Member in keyof Required<AircraftPose>]: AircraftPose[Member] } => ({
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
  simulationFollowsReports: undefined,
  reportedSpeed: undefined,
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
});
const BLANK = createAircraftPose();

export const resetAircraftPose = (pose: AircraftPose): AircraftPose => copyAircraftPose(BLANK, pose);

/**
 * Copies a pose, including its position array. Code that runs in every frame passes `into`, which is overwritten, so
 * that nothing is allocated. The members are copied one by one, because a loop over their names takes microseconds.
 */
export function copyAircraftPose(pose: AircraftPose, into: AircraftPose = createAircraftPose()): AircraftPose {
  into.position[0] = pose.position[0];
  into.position[1] = pose.position[1];
  into.position[2] = pose.position[2];
  into.yaw = pose.yaw;
  into.pitch = pose.pitch;
  into.roll = pose.roll;
  into.ground = pose.ground;
  into.time = pose.time;
  into.speed = pose.speed;
  into.waiting = pose.waiting;
  into.predicted = pose.predicted;
  into.reanchored = pose.reanchored;
  into.reacquisitionPending = pose.reacquisitionPending;
  into.lastObserved = pose.lastObserved;
  into.positionEstimated = pose.positionEstimated;
  into.phase = pose.phase;
  into.runwayControlled = pose.runwayControlled;
  into.runwayPhase = pose.runwayPhase;
  into.simulationFollowsReports = pose.simulationFollowsReports;
  into.reportedSpeed = pose.reportedSpeed;
  into.runwayTransition = pose.runwayTransition;
  into.transitionKind = pose.transitionKind;
  into.runway = pose.runway;
  into.modelLanding = pose.modelLanding;
  into.modelTakeoff = pose.modelTakeoff;
  into.modelTouchdownAt = pose.modelTouchdownAt;
  into.visualVerticalRate = pose.visualVerticalRate;
  into.modelStandParked = pose.modelStandParked;
  into.modelDestinationKind = pose.modelDestinationKind;
  into.runwayClear = pose.runwayClear;
  into.modelObservedAt = pose.modelObservedAt;
  into.departureHandoff = pose.departureHandoff;
  into.landingHandoff = pose.landingHandoff;
  into.inferredArrival = pose.inferredArrival;
  into.gate = pose.gate;
  into.inferredGround = pose.inferredGround;
  into.reverse = pose.reverse;
  into.groundDispatch = pose.groundDispatch;
  into.observationRecovery = pose.observationRecovery;
  into.observedGroundHold = pose.observedGroundHold;
  into.recoveryUnaligned = pose.recoveryUnaligned;
  into.groundGuided = pose.groundGuided;
  into.groundGuidanceWaiting = pose.groundGuidanceWaiting;
  into.approachHeightCorrected = pose.approachHeightCorrected;
  into.attitudeEstimated = pose.attitudeEstimated;
  into.attitudeTime = pose.attitudeTime;
  into.attitudeType = pose.attitudeType;
  into.attitudePhase = pose.attitudePhase;
  into.touchdownAt = pose.touchdownAt;
  into.touchdownVerified = pose.touchdownVerified;
  into.touchdownEstimated = pose.touchdownEstimated;
  into.touchdown = pose.touchdown;
  return into;
}
