import {
  type AircraftPose,
  copyAircraftPose,
  createAircraftPose,
  POSE_GROUND_Y,
} from '../../aircraft/motion/aircraft-pose';
import type { GroundGuide } from '../../aircraft/motion/ground/guide';
import type { GroundPlanner, OtherAircraft } from '../../aircraft/motion/ground/planner';
import { KMH_PER_MPS, MPS_PER_FPM } from '../../aircraft/motion/motion-units';
import { correctApproachHeight } from '../../aircraft/motion/runway/approach-alignment';
import type { LifecycleStep, RunwayLifecycle } from '../../aircraft/motion/runway/lifecycle';
import { applyAttitude } from '../../aircraft/motion/track/attitude';
import { lastPositionPoseOf } from '../../aircraft/motion/track/last-position-ghost';
import { blendGroundObservation } from '../../aircraft/motion/track/observation-blend';
import { interpolatedPose, observedMotionPose } from '../../aircraft/motion/track/observed-track';
import type { Footprint } from '../../aircraft/placement/footprints';
import { settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import type { GroundContinuation } from '../../ground/kaohsiung/hand-over/ground-continuation';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { TrafficCapabilities } from '../traffic-capabilities';
import type { ShownAircraft } from './shown-aircraft';
import { endSimulatedTaxiing, type TrafficAircraft } from './traffic-aircraft';

export type PoseFrame = {
  /** The page clock: the server's time, Unix seconds. */
  now: number;
  /** Time that the scene shows, seconds. It is 30 s behind the page clock. */
  renderTime: number;
  dt: number;
  /** Reported aircraft, and aircraft that are parked according to the schedule. */
  allAircraft: OtherAircraft;
};

type AircraftPosesOptions = {
  data: AirportSceneData;
  capabilities: Pick<TrafficCapabilities, 'observedOnly'>;
  taxiSimulation: GroundContinuation | null;
  runwaySimulation: RunwayLifecycle;
  arrivals: Pick<GroundPlanner, 'sample'>;
  guide: GroundGuide;
  shownAircraft: ShownAircraft;
  /** Returns the footprints that an aircraft must avoid while a simulated landing or take-off moves it. */
  blockersOf(aircraft: TrafficAircraft): readonly Footprint[];
  /** Returns the footprints that an aircraft must avoid while a simulation taxies it after its reports have ended. */
  otherGroundFootprints(aircraft: TrafficAircraft): readonly Footprint[];
};

export type AircraftPoses = ReturnType<typeof createAircraftPoses>;

/** Determines the pose in which each aircraft is drawn: on its observed track, or where a simulation has moved it. */
export function createAircraftPoses({
  data,
  capabilities: { observedOnly },
  taxiSimulation,
  runwaySimulation,
  arrivals,
  guide,
  shownAircraft: { visibilityOf, isTaxiingSimulated },
  blockersOf,
  otherGroundFootprints,
}: AircraftPosesOptions) {
  const { bearing: sceneBearing } = data.meta;

  // These records are reused for each aircraft, so that a frame allocates nothing.
  const trackPoseRecord = createAircraftPose();
  const approachPoseRecord = createAircraftPose();
  const tiltedPoseRecord = createAircraftPose();
  /** The aircraft for which `runwayStep` is used now. */
  let simulatedAircraft: TrafficAircraft;
  const runwayStep: LifecycleStep & { dt: number } = {
    time: 0,
    dt: 0,
    occupied: () => blockersOf(simulatedAircraft),
  };
  const guideStep = { time: 0, dt: 0, lost: false, others: [] as OtherAircraft };
  const attitudeStep = { model: '', time: 0, dt: 0, lost: false, into: tiltedPoseRecord };

  function poseFromReports(aircraft: TrafficAircraft, { renderTime, dt, now }: PoseFrame): AircraftPose | null {
    // on straight lines between the reports
    if (observedOnly) return interpolatedPose(aircraft, renderTime, sceneBearing, trackPoseRecord);
    // moves the aircraft smoothly from where the simulation has left it to its reported position
    const mayReturnFromSimulation = taxiSimulation !== null;
    if (mayReturnFromSimulation)
      return blendGroundObservation(aircraft, renderTime, sceneBearing, dt, now, trackPoseRecord);
    // on a smoothed track
    return observedMotionPose(aircraft, renderTime, sceneBearing, trackPoseRecord);
  }

  function simulateOnRunway(
    aircraft: TrafficAircraft,
    pose: AircraftPose | null,
    { now, renderTime, dt }: PoseFrame,
  ): AircraftPose | null {
    simulatedAircraft = aircraft;
    runwayStep.time = renderTime;
    runwayStep.dt = dt;
    const drawnPose = aircraft.renderState; // read now, because the simulation replaces it when it ends
    const simulatedPose = runwaySimulation.sample(aircraft, pose, runwayStep);
    const hasJustEnded = hasRunwaySimulationEnded(drawnPose, simulatedPose);
    const hasEndTime = aircraft.continuationEndedAt !== undefined;
    // The simulation sets its end to the render time. But the fade-out is measured on the page clock.
    if (hasJustEnded && hasEndTime) aircraft.continuationEndedAt = now;
    return simulatedPose;
  }

  /** Moves an aircraft on the ground after its reports have ended. */
  function simulateTaxiing(aircraft: TrafficAircraft, trackPose: AircraftPose | null, { now, dt }: PoseFrame): void {
    if (!taxiSimulation) return;
    aircraft.groundContinuation = taxiSimulation.update({
      flight: aircraft,
      now,
      dt,
      occupied: otherGroundFootprints(aircraft),
      renderStart: chooseStartOfSimulatedTaxiing(aircraft, trackPose),
    });
  }

  /**
   * Returns the pose from which simulated taxiing starts. While it taxies, an aircraft is drawn on the taxiway's centre
   * line, a little off its reported positions. If its reports end, it must stay where it was drawn. Otherwise it would
   * jump.
   */
  function chooseStartOfSimulatedTaxiing(
    aircraft: TrafficAircraft,
    trackPose: AircraftPose | null,
  ): AircraftPose | null {
    const { renderState: drawnPose } = aircraft;
    const isFadingAtLastPosition = drawnPose?.lastObserved;
    if (isFadingAtLastPosition) return drawnPose;
    const isOnCentreLine = drawnPose?.groundGuided;
    if (!isOnCentreLine) return trackPose;
    const { lost: haveReportsEnded } = visibilityOf(aircraft);
    return haveReportsEnded ? lastPositionPoseOf(aircraft, sceneBearing) : trackPose;
  }

  /**
   * Advances the simulations that move the aircraft. Returns the pose to draw, or null if the aircraft has no known
   * position. The next call overwrites the pose.
   */
  function advanceAircraft(aircraft: TrafficAircraft, frame: PoseFrame): AircraftPose | null {
    const trackPose = poseFromReports(aircraft, frame);
    const simulatedRunwayPose = simulateOnRunway(aircraft, trackPose, frame);
    if (simulatedRunwayPose) endSimulatedTaxiing(aircraft);
    else simulateTaxiing(aircraft, trackPose, frame);

    const { lost: haveReportsEnded } = visibilityOf(aircraft);
    const unguidedPose =
      simulatedRunwayPose ?? poseOutsideRunwaySimulation(aircraft, trackPose, haveReportsEnded, frame);
    const guidedPose = guideAlongTaxiways(aircraft, unguidedPose, haveReportsEnded, frame);
    return addPitchAndBank(aircraft, guidedPose, haveReportsEnded, frame);
  }

  function poseOutsideRunwaySimulation(
    aircraft: TrafficAircraft,
    trackPose: AircraftPose | null,
    haveReportsEnded: boolean,
    { renderTime, dt, allAircraft }: PoseFrame,
  ): AircraftPose | null {
    // The simulated arrival advances in every frame, even if another pose is drawn.
    const arrivalOrTrackPose = trackPose && arrivals.sample(aircraft, trackPose, renderTime, dt, allAircraft);
    const chosenPose = choosePose(aircraft, arrivalOrTrackPose, haveReportsEnded);
    return correctApproachHeight(data, chosenPose, aircraft, approachPoseRecord);
  }

  /**
   * Returns the pose in simulated taxiing, at the last position, or else `arrivalOrTrackPose`: the pose in a simulated
   * arrival at a stand or, without one, on the observed track.
   */
  function choosePose(
    aircraft: TrafficAircraft,
    arrivalOrTrackPose: AircraftPose | null,
    haveReportsEnded: boolean,
  ): AircraftPose | null {
    if (isTaxiingSimulated(aircraft)) return aircraft.groundContinuation?.pose ?? null;
    const isArrivalSimulated = arrivalOrTrackPose?.inferredArrival;
    const staysAtLastPosition = haveReportsEnded && !isArrivalSimulated;
    return staysAtLastPosition ? lastPositionPoseOf(aircraft, sceneBearing) : arrivalOrTrackPose;
  }

  function guideAlongTaxiways(
    aircraft: TrafficAircraft,
    pose: AircraftPose | null,
    haveReportsEnded: boolean,
    { renderTime, dt, allAircraft }: PoseFrame,
  ): AircraftPose | null {
    guideStep.time = renderTime;
    guideStep.dt = dt;
    guideStep.lost = haveReportsEnded;
    guideStep.others = allAircraft;
    return guide.update(aircraft, pose, guideStep);
  }

  function addPitchAndBank(
    aircraft: TrafficAircraft,
    pose: AircraftPose | null,
    haveReportsEnded: boolean,
    { renderTime, dt }: PoseFrame,
  ): AircraftPose | null {
    attitudeStep.time = renderTime;
    attitudeStep.dt = dt;
    attitudeStep.lost = haveReportsEnded;
    attitudeStep.model = aircraft.modelType;
    return applyAttitude(aircraft, pose, attitudeStep);
  }

  return { advanceAircraft };
}

/** Whether the aircraft was last drawn in a simulated landing or take-off, and its next pose is not part of it. */
function hasRunwaySimulationEnded(drawnPose: AircraftPose | undefined, nextPose: AircraftPose | null): boolean {
  const hasLandingEnded = drawnPose?.modelLanding && !nextPose?.modelLanding;
  const hasTakeoffEnded = drawnPose?.modelTakeoff && !nextPose?.modelTakeoff;
  return Boolean(hasLandingEnded || hasTakeoffEnded);
}

/**
 * Stores the pose as the one that was drawn last (`renderState`). Also stores a simulated pose (`motionOutput`) and its
 * velocity, because the aircraft returns from there smoothly to its observed track when new reports arrive.
 */
export function rememberPose(aircraft: TrafficAircraft, pose: AircraftPose, time: number): void {
  aircraft.renderState = copyAircraftPose(pose, aircraft.drawnPose);
  const { inferredArrival, inferredGround, modelTakeoff, modelLanding } = pose;
  const isStartOfReturn = inferredArrival || inferredGround || modelTakeoff;
  const keepsVelocityOnReturn = inferredGround || modelTakeoff || modelLanding;
  if (isStartOfReturn) {
    aircraft.motionOutput = copyAircraftPose(pose, aircraft.motionOutput);
    aircraft.motionTime = time;
  }
  if (keepsVelocityOnReturn) {
    aircraft.motionVelocity ??= [0, 0, 0];
    writeVelocity(pose, aircraft.motionVelocity);
  }
}

/** Writes the velocity of a simulated aircraft in metres per second, along the axes of the scene. */
function writeVelocity(pose: AircraftPose, velocity: [number, number, number]): void {
  const isPushedBack = pose.inferredGround && pose.reverse;
  const speed = (pose.speed / KMH_PER_MPS) * (isPushedBack ? -1 : 1);
  const yaw = pose.yaw ?? 0;
  const isFlying = !pose.ground && (pose.modelTakeoff || pose.modelLanding);
  velocity[0] = Math.cos(yaw) * speed;
  velocity[1] = isFlying ? (pose.visualVerticalRate ?? 0) * MPS_PER_FPM : 0;
  velocity[2] = -Math.sin(yaw) * speed;
}

/** Moves the model to the pose. */
export function placeModel({ object, modelOccluded: isShownAsMarker }: TrafficAircraft, pose: AircraftPose): void {
  const { groundHeight = POSE_GROUND_Y, profile, gear } = object.userData;
  const [x, y, z] = pose.position;
  object.position.set(x, y + groundHeight - POSE_GROUND_Y, z);
  if (pose.yaw !== null) object.rotation.y = pose.yaw;
  object.rotation.z = pose.pitch;
  object.rotation.x = pose.roll;
  const couldWingTouchGround = object.position.y < profile.span / 2;
  if (couldWingTouchGround) settleAircraftOnGround(object);
  if (isShownAsMarker && gear) gear.visible = false;
}
