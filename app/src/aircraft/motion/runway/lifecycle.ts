import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { Footprint } from '../../placement/footprints';
import {
  type AircraftPose,
  copyAircraftPose,
  type MovementKind,
  POSE_GROUND_Y,
  planDistance,
  type ScenePoint,
} from '../aircraft-pose';
import type { GroundOccupancy } from '../ground/occupancy';
import { isOnApron, nearPavedSurface } from '../ground/paved-surface';
import { clampTimeStep, isNumber, KMH_PER_MPS, MPS_PER_FPM, wrapAngle } from '../motion-units';
import { rememberLastPosition } from '../track/last-position-ghost';
import { flightKey } from '../track/observation-deduper';
import type { ObservationSample, ObservedAircraft } from '../track/observed-aircraft';
import { resetMotion, seedMotionOutput } from '../track/observed-track';
import { OBSERVATION_DISPLAY_DELAY } from '../track/render-clock';
import { buildRunwayEntry } from './entry';
import { type RunwayEvidence, runwayEvidence, runwayProjection } from './evidence';
import { updateGoAround } from './go-around';
import { updateLifecycleEvidence } from './observations';
import { createRunwayPhaseModel, MAX_PHASE_STEP_S } from './phase-model';
import {
  enterPhase,
  type LandingRouting,
  moveAhead,
  planTouchdown,
  type RunwayLifecycleState,
  type RunwayPhase,
  startFinalApproachHere,
  updateDistanceAlongRunway,
} from './phases';
import { createReportFollower, jumpToReport, type ReportedMotion } from './report-follower';
import { heightOf } from './reported-moments';
import { type EndedSimulation, type StartRules, startLifecycle } from './start';

export type RunwayLifecycleOptions = {
  data: AirportSceneData;
  routing?: LandingRouting | null;
  /** Returns the designator of the aircraft type that is drawn. Defaults to the reported type. */
  modelFor?(aircraft: ObservedAircraft): string;
  profileFor?(model: string): { length: number; span: number };
  kinds?: readonly MovementKind[];
  /** Returns the scene height (y) of an aircraft that stands at (x, z), or NaN if it is unknown. */
  groundHeight?(x: number, z: number): number;
  /** Whether a point lies on pavement that aircraft may use. */
  surface?(point: PlanPoint): boolean;
  occupancy?: GroundOccupancy | null;
};

export type LifecycleStep = {
  /** The moment that is drawn, in seconds of the render clock. */
  time: number;
  dt?: number;
  /** Footprints of everything that may be in the way. A function is called only when they are needed. */
  occupied?: readonly Footprint[] | (() => readonly Footprint[]);
};

export type RunwayLifecycle = {
  /**
   * Returns the pose to draw while a landing or take-off is simulated, and in the frame in which the simulation ends.
   * The pose is valid until the next call. Returns null if the aircraft follows its track.
   */
  sample(aircraft: ObservedAircraft, pose: AircraftPose | null, step: LifecycleStep): AircraftPose | null;
  /** Ends the aircraft's simulation. Returns its last pose, or null if none was running. */
  end(aircraft: ObservedAircraft, time: number): AircraftPose | null;
  retain(aircraft: ObservedAircraft, time: number): boolean;
  forget(aircraft: ObservedAircraft): void;
  /**
   * Lets simulations continue after the page was hidden. Call it when the page is visible again, and once more when the
   * first new reports have arrived. `now` is in seconds of the server's clock.
   */
  resume(aircraft: Iterable<ObservedAircraft>, now: number): void;
};

const USUAL_PROFILE = { length: 75, span: 80 };
const REMEMBERED_S = 120; // for this long after a simulation has ended, the same reports do not start another one
const RETRY_S = 2;
const GROUND_LEVEL_M = 1;
const MAX_DRAWN_AGE_S = 1;
const MIN_CONTINUED_M = 20;
const MAX_TIME_BACK_S = 1;
const GO_AROUND = { maxUnconfirmedS: 45, maxClimbMps: 4, minBeforeTouchdownM: 100 };
/** Longest time between two frames that is still simulated. After a longer one, the aircraft does not catch up. */
const MAX_PAUSE_S = { withOccupancy: 2, withoutOccupancy: 0.5 };
const MAX_FRAME_S = 0.1;
const STANDING_MPS = 0.05;
const MAX_BLOCKED_S = 90;
const MAX_BEYOND_RUNWAY_M = 6500;
const MAX_HEIGHT_M = 1000;
const RECOVERY_NOTICE_S = 8;
const MAX_RETURN_BY_TAXIING_M = 35;
const RESUME_OVERLAP_S = 2;
/**
 * After the page was hidden, a simulated movement is long over if the newest report is this much later than the last
 * one that the simulation used.
 */
const OVERTAKEN_S = 60;
const JUST_BEFORE_S = 0.001;
/** In a shorter frame, the aircraft moves too little to measure its velocity. */
const MIN_MEASURED_S = 0.001;

const PHASE_TEXTS = {
  joining: '觀測軌跡銜接',
  recovered: '地面觀測已恢復',
  lastPosition: '最後模型位置・等待觀測',
};
const SIMULATION_FLAGS_OFF = {
  modelLanding: false,
  modelTakeoff: false,
  inferredArrival: false,
  runwayTransition: false,
  runwayControlled: false,
};
const PHASES_WITH_OBSTACLES: ReadonlySet<RunwayPhase> = new Set(['flare', 'touchdown', 'rollout', 'exit', 'taxi']);
/**
 * After a gap in the reports, a simulation ends if the aircraft is drawn this far from its reported position. The
 * smaller limit applies if the aircraft is drawn past the place where its reports turn off the runway.
 */
const MAX_DISTANCE_M = { anywhere: 1000, pastTurnOff: 60 };
// Cosine of the angle to the runway. The simulation of a departure ends when the aircraft has turned further.
const MIN_TAKE_OFF_ALIGNMENT = -0.5;
const MAX_STRAIGHT_YAW = MathUtils.degToRad(5);
const MIN_TURN_OFF_YAW = 4 * MAX_STRAIGHT_YAW;
const NO_FOOTPRINTS: readonly Footprint[] = [];

/** Simulates landings and take-offs, because reports arrive too rarely to show the whole movement. */
export function createRunwayLifecycle({
  data,
  routing = null,
  modelFor = ({ model }) => model ?? '',
  profileFor = () => USUAL_PROFILE,
  kinds = ['arrival', 'departure'],
  groundHeight = () => POSE_GROUND_Y,
  surface: isPaved = nearPavedSurface(data),
  occupancy = null,
}: RunwayLifecycleOptions): RunwayLifecycle {
  const recentlyEnded = new Map<string, EndedSimulation>(); // by `flightKey`
  const attempts = new WeakMap<ObservedAircraft, { stamp: number; time: number }>();
  const owners = new WeakMap<RunwayLifecycleState, ObservedAircraft>();
  let oldestUsableReportAt = -Infinity; // set when the page becomes visible again

  const phases = createRunwayPhaseModel({
    groundHeight,
    routing,
    occupancy,
    aircraftOf: (state) => owners.get(state),
  });
  const reportFollower = createReportFollower(data.meta.bearing, groundHeight);
  const rules: StartRules = { data, kinds, modelFor, profileFor, groundHeight, isPaved };
  const observationRules = {
    bearing: data.meta.bearing,
    groundHeight,
    isPaved: (point: PlanPoint) => isPaved(point) || isOnApron(data, point),
  };
  const maxPauseS = occupancy ? MAX_PAUSE_S.withOccupancy : MAX_PAUSE_S.withoutOccupancy;

  const releaseReservation = ({ id }: ObservedAircraft) => occupancy?.release(`flight:${id}`);

  // ── Endings ──

  function removeState(aircraft: ObservedAircraft): void {
    releaseReservation(aircraft);
    aircraft.runwayLifecycle = undefined;
    aircraft.landingSimulation = undefined;
    aircraft.departureSimulation = undefined;
  }

  /** Ends the simulation. With `mayRestart`, the same reports may start another one. */
  function endLifecycle(aircraft: ObservedAircraft, time: number, { mayRestart = false } = {}): void {
    const state = aircraft.runwayLifecycle;
    if (!state) return;
    if (mayRestart) recentlyEnded.delete(state.key);
    else recentlyEnded.set(state.key, { stamp: state.lastStamp, until: time + REMEMBERED_S });
    removeState(aircraft);
  }

  /** Lets the aircraft stay at its last simulated position until there are new reports. */
  function keepLastPosition(aircraft: ObservedAircraft, { pose }: RunwayLifecycleState, time: number): void {
    aircraft.renderState = copyAircraftPose(pose);
    rememberLastPosition(aircraft, time + OBSERVATION_DISPLAY_DELAY);
  }

  function abandonLifecycle(aircraft: ObservedAircraft, state: RunwayLifecycleState, time: number): AircraftPose {
    keepLastPosition(aircraft, state, time);
    endLifecycle(aircraft, time);
    return Object.assign(copyAircraftPose(state.pose), SIMULATION_FLAGS_OFF, {
      time,
      speed: 0,
      waiting: true,
      lastObserved: true,
      positionEstimated: true,
      predicted: false,
      phase: PHASE_TEXTS.lastPosition,
    });
  }

  /**
   * Moves the aircraft for one more frame when its simulation ends, so that it does not stand still in that frame, and
   * returns its velocity. If `reported` is null, it moves straight ahead, because the simulation might turn it.
   */
  function advanceAndMeasureVelocity(
    state: RunwayLifecycleState,
    step: LifecycleStep,
    reported: ReportedMotion | null,
  ): ScenePoint {
    const previousPosition: ScenePoint = [state.x, state.pose.position[1], state.z];
    if (reported) {
      advanceSimulation(state, step, reported);
    } else {
      setTimeStep(state, step);
      moveAhead(state, state.speed * state.step);
      state.height += (state.pose.visualVerticalRate ?? 0) * MPS_PER_FPM * state.step;
    }
    phases.lifecyclePose(state, step.time); // writes `state.pose`
    return velocitySince(previousPosition, state);
  }

  /** Ends a simulation. The aircraft then follows its track again, beginning with its drawn position and velocity. */
  function handBackToObservation(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    step: LifecycleStep,
    reported: ReportedMotion | null,
  ): AircraftPose {
    const { time } = step;
    const { pose, kind, lastStamp: lastReportAt } = state;
    const velocity = advanceAndMeasureVelocity(state, step, reported);
    // The aircraft glides from this pose to its track only if the time passed here differs from that of the track's
    // newest report. That may be `lastReportAt` itself.
    const justBeforeLastReport = lastReportAt - JUST_BEFORE_S;
    seedMotionOutput(aircraft, pose, time, justBeforeLastReport);
    aircraft.motionVelocity = velocity;
    const isStillOnRunway = pose.ground && !state.runwayClear; // it may take off later
    endLifecycle(aircraft, time, { mayRestart: isStillOnRunway });
    return Object.assign(copyAircraftPose(pose), SIMULATION_FLAGS_OFF, {
      time,
      waiting: false,
      phase: PHASE_TEXTS.joining,
      departureHandoff: kind === 'departure',
      landingHandoff: kind === 'arrival',
    });
  }

  /** Ends the simulation of an aircraft that is reported elsewhere on the ground. Returns the reported position. */
  function recoverGroundObservation(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    reportedPose: AircraftPose,
    time: number,
  ) {
    const [drawnX, , drawnZ] = state.pose.position;
    const [reportedX, , reportedZ] = reportedPose.position;
    const distanceM = Math.hypot(reportedX - drawnX, reportedZ - drawnZ);
    // A nearby aircraft need not jump: it taxis to its reported position once it starts moving again.
    const mustJump = distanceM > MAX_RETURN_BY_TAXIING_M || !reportedPose.ground;
    const pose = Object.assign(copyAircraftPose(reportedPose), SIMULATION_FLAGS_OFF, {
      time,
      reanchored: mustJump,
      waiting: false,
      phase: PHASE_TEXTS.recovered,
    });
    seedMotionOutput(aircraft, pose, time, state.lastStamp);
    aircraft.groundGuide = undefined;
    aircraft.groundRecoveryNoticeUntil = time + RECOVERY_NOTICE_S;
    endLifecycle(aircraft, time);
    return pose;
  }

  // ── Beginnings ──

  /**
   * Whether the simulation must start again with the latest reports, because nothing was drawn for a while and the
   * aircraft may have moved on.
   */
  function mustRestartSimulation(
    state: RunwayLifecycleState,
    { a: previousReport, b: latestReport, fresh, connected }: RunwayEvidence,
    observedPose: AircraftPose | null,
    time: number,
  ): boolean {
    const { lastStamp: lastUsedAt, resumeEvidenceAfter: pageResumedAt } = state;
    if (!fresh || !connected || !previousReport || !latestReport || latestReport.observed_at < lastUsedAt) return false;
    const isSimulationOutdated = pageResumedAt !== undefined && previousReport.observed_at >= pageResumedAt;
    if (isSimulationOutdated) return true;
    const hasTrackJumped = observedPose?.reanchored === true && time - state.lastTime >= RETRY_S;
    return hasTrackJumped && !isLandedButReportedAirborne(state, latestReport);
  }

  /**
   * Starts a simulation if the reports show a landing or take-off. Tests that again when there is a new report, and
   * otherwise every two seconds.
   */
  function tryStartSimulation(
    aircraft: ObservedAircraft,
    observed: AircraftPose | null,
    time: number,
    evidence: RunwayEvidence,
  ): RunwayLifecycleState | null {
    const latestReportAt = evidence.b?.observed_at;
    if (latestReportAt === undefined) return null;
    const lastAttempt = attempts.get(aircraft);
    if (lastAttempt?.stamp === latestReportAt && time - lastAttempt.time < RETRY_S) return null;
    attempts.set(aircraft, { stamp: latestReportAt, time });
    return observed ? startSimulation(aircraft, observed, time, evidence) : null;
  }

  /** Starts a simulation from where the aircraft was drawn in the last frame, or from its observed pose. */
  function startSimulation(
    aircraft: ObservedAircraft,
    observed: AircraftPose,
    time: number,
    evidence: RunwayEvidence,
  ): RunwayLifecycleState | null {
    const { renderState: lastDrawn } = aircraft;
    const isLastDrawnUsable =
      lastDrawn && !lastDrawn.runwayControlled && isAtGroundLevel(lastDrawn) === isAtGroundLevel(observed);
    // After a gap in the reports, the aircraft first taxis to its reported position. No simulation starts before that.
    const isTaxiingToReport = isLastDrawnUsable && lastDrawn.lastObserved && lastDrawn.groundGuided;
    if (isTaxiingToReport) return null;

    const canContinueMotion = isLastDrawnUsable && canContinueFromLastFrame(lastDrawn, observed, time);
    const pose = canContinueMotion ? startPoseFrom(lastDrawn, observed) : observed;
    const endedSimulation = recentlyEnded.get(flightKey(aircraft));
    const state = startLifecycle(aircraft, { pose, time, evidence, endedSimulation, oldestUsableReportAt }, rules);
    if (!state) return null;
    if (canContinueMotion) continueAtDrawnSpeed(state, lastDrawn, aircraft.motionVelocity);
    return assignSimulation(aircraft, state);
  }

  /**
   * An aircraft close to the ground counts as being on it, even if it is reported as flying. Many are, long before
   * their wheels leave the runway.
   */
  const isAtGroundLevel = ({ ground, position }: AircraftPose): boolean =>
    ground || heightOf(position, groundHeight) < GROUND_LEVEL_M;

  /** Lets a new simulation move the aircraft, in place of its plan to taxi to a stand. */
  function assignSimulation(aircraft: ObservedAircraft, state: RunwayLifecycleState): RunwayLifecycleState {
    if (occupancy) {
      owners.set(state, aircraft);
      state.operationExpires = state.expires; // `expires` may become earlier
      if (aircraft.arrivalPlan) releaseReservation(aircraft);
    }
    aircraft.runwayLifecycle = state;
    aircraft.arrivalPlan = undefined;
    aircraft.groundContinuation = undefined;
    return state;
  }

  // ── Between two reports ──

  /**
   * Switches between following the reports and simulating the physics. Reports are followed while there are some from
   * before and after the drawn moment. Returns false if the physics cannot continue from here.
   */
  function switchBetweenReportsAndPhysics(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    followsReports: boolean,
  ): boolean {
    const { renderState: lastDrawn } = aircraft;
    // Between runway and taxiway, the ground guide moves a reported aircraft along the centre lines.
    const isGuided = lastDrawn?.simulationFollowsReports === true && lastDrawn.groundGuided === true;
    if (isGuided) {
      state.x = lastDrawn.position[0];
      state.z = lastDrawn.position[2];
      state.yaw = lastDrawn.yaw ?? state.yaw;
      state.speed = lastDrawn.speed / KMH_PER_MPS;
      updateDistanceAlongRunway(state);
    }
    if (followsReports === state.followsReports) return true;
    state.followsReports = followsReports;
    if (followsReports) {
      leaveRoute(aircraft, state);
      state.expires = Math.max(state.expires, state.operationExpires ?? 0);
      if (!state.pose.ground && state.step > 0) state.climbRate = (state.pose.visualVerticalRate ?? 0) * MPS_PER_FPM;
      return true;
    }

    const { phase, runwayFrame: frame } = state;
    if (phase === 'final' || phase === 'flare') {
      planTouchdown(state);
      state.descentPlannedFor = undefined;
      return state.touchAlong > state.along;
    }
    if (phase === 'entry') {
      const pose = Object.assign(copyAircraftPose(state.pose), { yaw: state.yaw, speed: state.speed * KMH_PER_MPS });
      pose.position = [state.x, pose.position[1], state.z];
      state.entry = buildRunwayEntry(pose, runwayProjection(frame.runway, pose.position, frame.yaw)!, isPaved);
      return state.entry !== null;
    }
    if (!state.pose.ground) return true;
    if (state.runwayClear || Math.abs(wrapAngle(state.yaw - frame.yaw)) > MAX_STRAIGHT_YAW) return false;
    state.yaw = frame.yaw;
    return true;
  }

  // ── Phases that only reports can show ──

  function updateGoAroundPhase(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    { rise: measuredClimb = 0, descending }: RunwayEvidence,
    time: number,
  ): 'continue' | 'end' {
    const goAround = aircraft.goAround?.phase ?? 'idle';
    // Reported heights vary even while an aircraft rolls. So a greater height does not mean a climb if later reports
    // show the aircraft on the ground.
    const isReportedRolling = state.pose.ground && state.followsReports && aircraft.on_ground;
    if (state.kind !== 'arrival' || isReportedRolling) return 'continue';

    const isFlying = !state.pose.ground || state.airEvidence > 0;
    if (goAround !== 'idle' && isFlying) {
      const phase = goAround === 'climbing' ? 'goAround' : 'goCandidate';
      if (state.phase !== phase) {
        enterPhase(state, phase);
        state.candidateSince = time;
        state.candidateVR = MathUtils.clamp(measuredClimb, 0, GO_AROUND.maxClimbMps);
        leaveRoute(aircraft, state);
      }
    } else if (state.phase === 'goCandidate' && goAround === 'idle' && descending) {
      const isTooLateToLand = state.touchAlong <= state.along + GO_AROUND.minBeforeTouchdownM;
      if (isTooLateToLand) return 'end';
      enterPhase(state, 'final');
      startFinalApproachHere(state);
    }
    const { candidateSince = time } = state;
    const isStillUnconfirmed = state.phase === 'goCandidate' && time - candidateSince > GO_AROUND.maxUnconfirmedS;
    return isStillUnconfirmed ? 'end' : 'continue';
  }

  /**
   * Removes the route to the stand, and releases the stand. Called when the aircraft flies again, or when its reports
   * follow another route.
   */
  function leaveRoute(aircraft: ObservedAircraft, state: RunwayLifecycleState): void {
    if (!state.route) return;
    state.route = state.motion = undefined;
    state.motionBlocked = state.runwayClear = false;
    releaseReservation(aircraft);
  }

  /** Sets the seconds by which the aircraft moves in this frame. A pause before the frame is not simulated. */
  function setTimeStep(state: RunwayLifecycleState, { time, dt = 0 }: LifecycleStep): void {
    const elapsed = time - state.lastTime;
    const isWithoutPause = elapsed >= 0 && elapsed <= maxPauseS;
    state.step = isWithoutPause ? elapsed : clampTimeStep(dt, MAX_FRAME_S);
    state.lastTime = time;
  }

  function advanceSimulation(state: RunwayLifecycleState, step: LifecycleStep, reported: ReportedMotion | null): void {
    const { time, occupied = NO_FOOTPRINTS } = step;
    const isAfterPause = time - state.lastTime > maxPauseS;
    setTimeStep(state, step);
    if (reported) {
      if (isAfterPause) jumpToReport(state, reported);
      if (state.step > 0) reportFollower.followReports(state, reported, state.step, time);
      return;
    }
    let occupants = NO_FOOTPRINTS;
    if (PHASES_WITH_OBSTACLES.has(state.phase)) occupants = typeof occupied === 'function' ? occupied() : occupied;
    for (let remainingS = state.step; remainingS > 1e-9; remainingS -= MAX_PHASE_STEP_S) {
      phases.stepRunwayPhase(state, Math.min(remainingS, MAX_PHASE_STEP_S), time, occupants);
    }
  }

  function updateBlockedSince(state: RunwayLifecycleState, time: number): void {
    const { kind, motion, phase, speed, motionBlocked } = state;
    const isFollowingRoute = kind === 'arrival' && motion && phase !== 'wait';
    const isBlocked = isFollowingRoute && motionBlocked && speed < STANDING_MPS;
    state.blockedSince = isBlocked ? (state.blockedSince ?? time) : undefined;
  }

  /** Whether the aircraft has been blocked for too long. Without an occupancy registry, it waits as long as it must. */
  const isStuck = ({ blockedSince }: RunwayLifecycleState, time: number): boolean =>
    occupancy !== null && blockedSince !== undefined && time - blockedSince >= MAX_BLOCKED_S;

  let prunedAt = Number.NaN;

  function forgetEndedSimulations(time: number): void {
    if (time === prunedAt) return;
    prunedAt = time;
    for (const [key, { until }] of recentlyEnded) if (time > until) recentlyEnded.delete(key);
  }

  return {
    sample(aircraft, pose, step) {
      const { time } = step;
      if (!isNumber(time)) return null;
      forgetEndedSimulations(time);
      const evidence = runwayEvidence(aircraft, data, time);
      updateGoAround(aircraft, data, time, evidence);

      const running = aircraft.runwayLifecycle;
      if (running && running.key !== flightKey(aircraft)) {
        endLifecycle(aircraft, time);
      } else if (running && mustRestartSimulation(running, evidence, pose, time)) {
        endLifecycle(aircraft, time, { mayRestart: true });
        attempts.delete(aircraft);
        aircraft.visualAttitude = undefined;
      }
      const state = aircraft.runwayLifecycle ?? tryStartSimulation(aircraft, pose, time, evidence);
      if (!state) return null;
      aircraft.landingSimulation = state.kind === 'arrival' ? state : undefined;
      aircraft.departureSimulation = state.kind === 'departure' ? state : undefined;
      if (time < state.lastTime - MAX_TIME_BACK_S) return abandonLifecycle(aircraft, state, time);
      const reported = reportFollower.reportedMotion(aircraft, state, time);
      if (time >= state.expires && !reported) return abandonLifecycle(aircraft, state, time);
      if (!switchBetweenReportsAndPhysics(aircraft, state, reported !== null))
        return handBackToObservation(aircraft, state, step, null);

      const verdict = updateLifecycleEvidence(state, evidence, time, pose, observationRules);
      const mustFollowReports =
        verdict === 'ground-recovery' || (reported && state.pose.ground && isFarFromReports(state, reported));
      if (mustFollowReports && pose) return recoverGroundObservation(aircraft, state, pose, time);
      if (verdict === 'hand-back' || (reported && hasEnded(state, reported, time)))
        return handBackToObservation(aircraft, state, step, reported);
      if (updateGoAroundPhase(aircraft, state, evidence, time) === 'end')
        return abandonLifecycle(aircraft, state, time);

      advanceSimulation(state, step, reported);
      updateBlockedSince(state, time);
      if (isStuck(state, time)) return abandonLifecycle(aircraft, state, time);
      state.finished = state.phase === 'wait';
      const modelled = phases.lifecyclePose(state, time);
      if (modelled && reported) modelled.reportedSpeed = reported.speed * KMH_PER_MPS;
      return modelled && (reported || !isFarAway(state)) ? modelled : abandonLifecycle(aircraft, state, time);
    },
    end(aircraft, time) {
      const state = aircraft.runwayLifecycle;
      return state ? abandonLifecycle(aircraft, state, time) : null;
    },
    retain: ({ runwayLifecycle: state }, time) => state !== undefined && time < state.expires,
    forget: removeState,
    resume(list, now) {
      const time = now - OBSERVATION_DISPLAY_DELAY;
      oldestUsableReportAt = time - RESUME_OVERLAP_S;
      for (const aircraft of list) {
        const state = aircraft.runwayLifecycle;
        const isOvertaken = state && aircraft.observed_at - state.lastStamp > OVERTAKEN_S;
        if (state && !isOvertaken && state.lastTime <= time && time < state.expires) {
          // Pretends that the last frame was long ago. The next frame then counts as the first after a pause, and puts
          // the aircraft at its reported position.
          state.lastTime = Math.min(state.lastTime, time - maxPauseS - JUST_BEFORE_S);
          state.resumeEvidenceAfter = oldestUsableReportAt;
        } else if (state) {
          keepLastPosition(aircraft, state, time);
          endLifecycle(aircraft, time, { mayRestart: true });
        }
        attempts.delete(aircraft);
        resetMotion(aircraft);
        aircraft.groundGuide = undefined;
        aircraft.visualAttitude = undefined;
        aircraft.goAround = undefined;
      }
    },
  };
}

/** Whether the landing was only simulated, not yet reported. A new simulation would let the aircraft fly again. */
const isLandedButReportedAirborne = (
  { kind, pose, lastStamp }: RunwayLifecycleState,
  latestReport: ObservationSample,
): boolean => kind === 'arrival' && pose.ground && !latestReport.on_ground && latestReport.observed_at === lastStamp;

const isFarAway = ({ along, height, runwayFrame }: RunwayLifecycleState): boolean =>
  along > runwayFrame.length + MAX_BEYOND_RUNWAY_M || height > MAX_HEIGHT_M;

/** Whether the simulation of a reported aircraft is over. The aircraft then follows its track again. */
function hasEnded(state: RunwayLifecycleState, reported: ReportedMotion, time: number): boolean {
  const alignment = Math.cos(state.yaw - state.runwayFrame.yaw);
  const hasTurnedAway = state.kind === 'departure' && alignment < MIN_TAKE_OFF_ALIGNMENT;
  return time >= state.expires || isFarAway(state) || hasTurnedAway || isFarFromReports(state, reported);
}

/**
 * Whether a simulation can continue from where the aircraft was drawn in the last frame. It can if that is near the
 * observed position, or if the ground guide had moved the aircraft there.
 */
function canContinueFromLastFrame(lastDrawn: AircraftPose, observed: AircraftPose, time: number): boolean {
  const age = time - lastDrawn.time;
  const isFromLastFrame = age >= 0 && age < MAX_DRAWN_AGE_S;
  if (lastDrawn.lastObserved || !isFromLastFrame) return false;
  const maxDistanceM = Math.max(MIN_CONTINUED_M, observed.speed / KMH_PER_MPS);
  return lastDrawn.groundGuided === true || planDistance(observed.position, lastDrawn.position) <= maxDistanceM;
}

/** Returns the pose for a simulation that continues from where the aircraft was drawn last. */
const startPoseFrom = (lastDrawn: AircraftPose, observed: AircraftPose): AircraftPose =>
  lastDrawn.groundGuided
    ? lastDrawn
    : Object.assign(copyAircraftPose(observed), { position: [...lastDrawn.position], yaw: lastDrawn.yaw });

/** Lets a new simulation begin with the speed and climb rate at which the aircraft was drawn in the last frame. */
function continueAtDrawnSpeed(
  state: RunwayLifecycleState,
  lastDrawn: AircraftPose,
  velocity: ScenePoint | undefined,
): void {
  state.lastTime = lastDrawn.time;
  state.speed = lastDrawn.speed / KMH_PER_MPS;
  if (!velocity || lastDrawn.ground) return;
  state.speed = Math.hypot(velocity[0], velocity[2]);
  state.climbRate = velocity[1];
}

/** Returns the velocity at which a simulation has moved the aircraft in this frame, m/s. */
function velocitySince([x, y, z]: ScenePoint, state: RunwayLifecycleState): ScenePoint {
  const { step: seconds, speed, yaw, pose } = state;
  if (seconds < MIN_MEASURED_S) return [speed * Math.cos(yaw), 0, -speed * Math.sin(yaw)];
  return [(state.x - x) / seconds, (pose.position[1] - y) / seconds, (state.z - z) / seconds];
}

/** Whether the aircraft is drawn far from its reported position, or beyond the turn-off that it took in its reports. */
function isFarFromReports({ x, z, yaw, pose }: RunwayLifecycleState, reported: ReportedMotion): boolean {
  const distanceM = Math.hypot(reported.x - x, reported.z - z);
  const metresAhead = (x - reported.x) * Math.cos(yaw) - (z - reported.z) * Math.sin(yaw);
  const areReportsTurning = Math.abs(wrapAngle(reported.yaw - yaw)) > MIN_TURN_OFF_YAW;
  const hasMissedTurnOff = pose.ground && metresAhead > MAX_DISTANCE_M.pastTurnOff && areReportsTurning;
  return distanceM > MAX_DISTANCE_M.anywhere || hasMissedTurnOff;
}
