import { MathUtils } from 'three';
import { distanceToSegment, lerpPlanPoint, type PlanPoint, shareAtNearestPoint } from '../../../core/plan';
import { type AircraftPose, createAircraftPose, planDistance, type ScenePoint } from '../aircraft-pose';
import type { GuideLines, GuideSegment } from '../ground/guide-lines';
import {
  MAX_FRAME_GAP_S,
  MAX_SIDEWAYS_MOVE_M,
  MAX_STEP_S,
  OFF_ROUTE_M,
  type ReportPair,
  wasMovedByGuideOrSimulation,
  writeGuidedPose,
} from '../ground/guide-state';
import { isNumber, KMH_PER_MPS, turnTowards, wrapAngle } from '../motion-units';
import {
  MAX_OFFSET_SLOPE,
  offsetShareFromSpeedDifference,
  remainingOffsetShare,
  speedFadingTime,
} from '../track/join-curve';
import type { ObservedAircraft } from '../track/observed-aircraft';

const ROLL = {
  fromKmh: 80,
  maxAngleToRunway: MathUtils.degToRad(12),
  minMovedM: 10, // between the reports before and after the drawn moment
  // If an aircraft was still drawn taxiing when it really took off, it may be this far behind its reported position.
  maxBehindM: 400,
  // If a new report shifts the track by a distance in this range, it only corrects the track, and the shift is blended
  // away. Smaller shifts are invisible, and larger ones are no corrections.
  blendableShiftM: { min: 0.2, max: 35 },
  minBlendS: 4, // duration of the blend from the drawn position to the reported one
  // Longer blends take this × √distance seconds, with the distance in metres. So the aircraft brakes no harder than a
  // real one.
  blendSPerRootM: 2,
  maxNoseError: MathUtils.degToRad(15), // a fast aircraft whose heading differs more from the runway's keeps it
  canTurnBelowKmh: 10, // slower aircraft may turn on the spot, or nearly
  turnOffYaw: MathUtils.degToRad(60), // an aircraft that has turned this far is leaving the runway
  fastTurnPerS: MathUtils.degToRad(3),
  slowTurnPerS: 0.5,
};

/**
 * Moves an aircraft smoothly from where it is drawn to its reported position on the runway. The differences in position
 * and in velocity shrink to zero, each in its own time. In metres, seconds and m/s, unless noted.
 */
type RunwayBlend = {
  /**
   * Speed to show in the first frame, km/h. Later, the speed is calculated from the drawn positions. In the first frame
   * this would be wrong, because the aircraft may jump to a distant position.
   */
  speed: number;
  /** Drawn position minus reported position when the blend began, and the time in which this offset fades. */
  offset: PlanPoint;
  duration: number;
  /** Drawn velocity minus reported velocity when the blend began, and the time in which this difference fades. */
  velocityDifference: PlanPoint;
  velocityFadeS: number;
};

/** A running blend, and what was drawn with it in the last frame. Times are on the render clock. */
type RunwayBlendState = RunwayBlend & {
  /** Time at which the blend began. */
  at: number;
  /** Time of the last frame. */
  time: number;
  /** Time of the first report after the render time of the last frame. */
  nextReportAt: number;
  /** Time of the newest report that was known in the last frame. */
  newestReportAt: number;
  /** Position on the runway in the last frame. */
  positionOnRunway: PlanPoint;
};

/** The current frame. `previousReportAt` and `nextReportAt` are the times of the reports before and after `time`. */
type RollStep = { time: number; dt: number; previousReportAt: number; nextReportAt: number; isAfterPause: boolean };

/** Keeps aircraft that are reported on a runway on its centre line. */
export function createRunwayRoll(lines: GuideLines) {
  const runways = lines.segments.filter(({ kind }) => kind === 'runway');
  const guided = createAircraftPose();
  const runningBlends = new WeakMap<ObservedAircraft, RunwayBlendState>();

  /** Returns the runway on which an aircraft rolls fast, or is about to. */
  function findRunwayForRoll(
    { position, yaw, speed }: AircraftPose,
    { from, to }: ReportPair,
  ): GuideSegment | undefined {
    if (!isNumber(yaw)) return undefined;
    const [fromX, , fromZ] = from.position;
    const [toX, , toZ] = to.position;
    const movedM = (toX - fromX) * Math.cos(yaw) - (toZ - fromZ) * Math.sin(yaw);
    const nextKmh = to.speed_kmh ?? speedAfterStandingStart(movedM, to.observed_at - from.observed_at);
    // The speed of the next report counts, too, so that a take-off is recognised from its first metre.
    const isSlow = Math.max(speed, nextKmh) < ROLL.fromKmh;
    if (movedM <= ROLL.minMovedM || isSlow) return undefined;
    for (const runway of runways) {
      const isInLine = Math.abs(Math.sin(yaw - runway.direction)) <= Math.sin(ROLL.maxAngleToRunway);
      if (!isInLine || !isOnRunway(runway, from.position) || !isOnRunway(runway, to.position)) continue;
      if (isOnRunway(runway, position)) return runway;
    }
    return undefined;
  }

  /**
   * Returns the blend that moves the aircraft from where it was last drawn to its reported position on the runway.
   * Creates a new one if there is none yet, or if a new report has moved the track.
   */
  function getBlend(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    positionOnRunway: PlanPoint,
    step: RollStep,
  ): RunwayBlendState {
    const { renderState: lastDrawn, history } = aircraft;
    const newestReportAt = history[history.length - 1].observed_at;
    const { time, previousReportAt, nextReportAt } = step;
    const running = runningBlends.get(aircraft);
    if (running && Math.abs(time - running.time) <= MAX_FRAME_GAP_S) {
      const hasSetOut = previousReportAt < time; // before the time of its first report, the aircraft is drawn standing
      const hasNewReport = hasSetOut && newestReportAt !== running.newestReportAt;
      const mustBlendShift = hasNewReport && hasShiftToBlend(running, pose, runway, positionOnRunway, time);
      const hasPredictionEnded = lastDrawn?.predicted === true && running.nextReportAt !== nextReportAt;
      if (!mustBlendShift && !hasPredictionEnded) {
        running.nextReportAt = nextReportAt;
        running.newestReportAt = newestReportAt;
        return running;
      }
    }
    const mayBlend = lastDrawn && !step.isAfterPause && (!lastDrawn.lastObserved || lastDrawn.groundGuided);
    const blend = mayBlend ? createBlend(lastDrawn, pose, runway, positionOnRunway, step.dt) : null;
    const lastFrame = { nextReportAt, newestReportAt, positionOnRunway, time };
    const newBlend: RunwayBlendState = { ...lastFrame, at: time, ...(blend ?? createEmptyBlend(pose.speed)) };
    runningBlends.set(aircraft, newBlend);
    return newBlend;
  }

  function rollOnRunway(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    step: RollStep,
  ): AircraftPose {
    const { time, dt } = step;
    const { a, b } = runway;
    const positionOnRunway = lerpPlanPoint(a, b, shareAtNearestPoint(a, b, pose.position[0], pose.position[2]));
    const blend = getBlend(aircraft, pose, runway, positionOnRunway, step);
    const elapsed = time - blend.time;
    blend.time = time;
    blend.positionOnRunway = positionOnRunway;

    const blendedS = time - blend.at;
    const offsetShare = remainingOffsetShare(blendedS / blend.duration);
    const fadingS = blend.velocityFadeS * offsetShareFromSpeedDifference(blendedS / blend.velocityFadeS);
    const x = positionOnRunway[0] + blend.offset[0] * offsetShare + blend.velocityDifference[0] * fadingS;
    const z = positionOnRunway[1] + blend.offset[1] * offsetShare + blend.velocityDifference[1] * fadingS;
    writeGuidedPose(pose, x, z, guided);
    const { renderState: lastDrawn } = aircraft;
    if (lastDrawn && elapsed > 0) {
      // Calculates the speed from the drawn positions. The simulation that continues this movement needs the drawn
      // speed, not that of the track.
      guided.speed = (planDistance(lastDrawn.position, guided.position) / elapsed) * KMH_PER_MPS;
    } else if (time === blend.at) {
      guided.speed = blend.speed;
    }
    guided.yaw = yawOnRunway(pose, runway, lastDrawn, dt);
    return guided;
  }

  return { findRunwayForRoll, roll: rollOnRunway };
}

const isOnRunway = ({ a, b, width }: GuideSegment, [x, , z]: ScenePoint): boolean =>
  distanceToSegment(a, b, x, z) <= width / 2;

/** Returns the speed in km/h of an aircraft that has accelerated evenly from a standstill: twice its mean speed. */
const speedAfterStandingStart = (metres: number, seconds: number): number => (2 * metres * KMH_PER_MPS) / seconds;

/**
 * Whether a new report has shifted the track by a distance that should be blended away. The reported position is then
 * not where the aircraft's speed would have taken it since the last frame. This happens when a report replaces a
 * prediction, or changes the curve that leads to it.
 */
function hasShiftToBlend(
  lastFrame: RunwayBlendState,
  { speed, yaw }: AircraftPose,
  { direction }: GuideSegment,
  [x, z]: PlanPoint,
  time: number,
): boolean {
  const movedM = (speed / KMH_PER_MPS) * (time - lastFrame.time);
  const course = yaw ?? direction;
  const expectedX = lastFrame.positionOnRunway[0] + movedM * Math.cos(course);
  const expectedZ = lastFrame.positionOnRunway[1] - movedM * Math.sin(course);
  const shiftM = Math.hypot(x - expectedX, z - expectedZ);
  return shiftM > ROLL.blendableShiftM.min && shiftM < ROLL.blendableShiftM.max;
}

/** Returns a blend without any effect: the aircraft is drawn exactly at its reported position. `speed` is in km/h. */
const createEmptyBlend = (speed: number): RunwayBlend => ({
  speed,
  offset: [0, 0],
  velocityDifference: [0, 0],
  duration: 1,
  velocityFadeS: 1,
});

/**
 * Returns the blend that leads from the drawn position to the reported one. Returns null if the aircraft must jump,
 * because it is too far away or would have to roll backwards.
 */
function createBlend(
  lastDrawn: AircraftPose,
  { speed, yaw }: AircraftPose,
  { direction }: GuideSegment,
  [x, z]: PlanPoint,
  dt: number,
): RunwayBlend | null {
  const drawnMps = lastDrawn.speed / KMH_PER_MPS;
  const drawnYaw = lastDrawn.yaw ?? direction;
  const drawnVelocityX = drawnMps * Math.cos(drawnYaw);
  const drawnVelocityZ = -drawnMps * Math.sin(drawnYaw);
  const offset: PlanPoint = [
    lastDrawn.position[0] + drawnVelocityX * dt - x,
    lastDrawn.position[2] + drawnVelocityZ * dt - z,
  ];
  const offsetM = Math.hypot(...offset);
  const asideM = Math.abs(offset[0] * Math.sin(direction) + offset[1] * Math.cos(direction));
  const maxOffsetM =
    lastDrawn.groundGuided || wasMovedByGuideOrSimulation(lastDrawn) ? ROLL.maxBehindM : MAX_SIDEWAYS_MOVE_M;
  if (asideM > MAX_SIDEWAYS_MOVE_M || offsetM > maxOffsetM) return null;

  const trackMps = speed / KMH_PER_MPS;
  const course = yaw ?? direction;
  const duration = Math.max(ROLL.minBlendS, ROLL.blendSPerRootM * Math.sqrt(offsetM));
  const aheadM = offset[0] * Math.cos(course) - offset[1] * Math.sin(course);
  const mustRollBackwards = (MAX_OFFSET_SLOPE * aheadM) / duration > trackMps + 1;
  if (mustRollBackwards) return null;
  const velocityDifference: PlanPoint = [
    drawnVelocityX - trackMps * Math.cos(course),
    drawnVelocityZ + trackMps * Math.sin(course),
  ];
  const velocityFadeS = speedFadingTime(Math.hypot(...velocityDifference));
  return { speed: lastDrawn.speed, offset, velocityDifference, duration, velocityFadeS };
}

/** Returns the yaw of an aircraft on a runway. Its nose turns gradually until it points along the centre line. */
function yawOnRunway(
  { yaw, speed }: AircraftPose,
  { direction }: GuideSegment,
  lastDrawn: AircraftPose | undefined,
  dt: number,
): number | null {
  if (!isNumber(yaw)) return yaw;
  const runwayYaw = Math.cos(yaw - direction) < 0 ? direction + Math.PI : direction;
  return speed < ROLL.fromKmh
    ? yawWhileTaxiing(yaw, speed, runwayYaw, lastDrawn, dt)
    : turnNoseTowardsRunway(yaw, runwayYaw, lastDrawn, dt);
}

function yawWhileTaxiing(
  reportedYaw: number,
  speedKmh: number,
  runwayYaw: number,
  lastDrawn: AircraftPose | undefined,
  dt: number,
): number {
  const isDrawnAtReportedPosition = !lastDrawn || !wasMovedByGuideOrSimulation(lastDrawn);
  if (isDrawnAtReportedPosition) return reportedYaw;
  // On the centre line, the nose points along the runway, even if the next report is already from the turn-off.
  const mustStayInLine = speedKmh > ROLL.canTurnBelowKmh && angleBetween(reportedYaw, runwayYaw) < ROLL.turnOffYaw;
  const wantedYaw = mustStayInLine ? runwayYaw : reportedYaw;
  return turnTowards(lastDrawn.yaw ?? wantedYaw, wantedYaw, ROLL.slowTurnPerS * dt);
}

function turnNoseTowardsRunway(
  reportedYaw: number,
  runwayYaw: number,
  lastDrawn: AircraftPose | undefined,
  dt: number,
): number {
  if (angleBetween(reportedYaw, runwayYaw) >= ROLL.maxNoseError) return reportedYaw;
  const drawnYaw = lastDrawn?.ground ? lastDrawn.yaw : null;
  const isDrawnYawClose = isNumber(drawnYaw) && angleBetween(drawnYaw, reportedYaw) < ROLL.maxNoseError;
  const startYaw = isDrawnYawClose ? drawnYaw : reportedYaw;
  return turnTowards(startYaw, runwayYaw, ROLL.fastTurnPerS * MathUtils.clamp(dt, 0, MAX_STEP_S));
}

const angleBetween = (yaw: number, otherYaw: number): number => Math.abs(wrapAngle(yaw - otherYaw));

/**
 * Whether a taxiing aircraft is drawn beside the runway or still turning onto it, although it is already reported on
 * it.
 */
export function isDrawnOffRunway(
  { a: runwayStart, b: runwayEnd, direction: runwayYaw }: GuideSegment,
  { groundGuide, renderState: lastDrawn }: ObservedAircraft,
): boolean {
  if (!lastDrawn?.ground) return false;
  const isTaxiingToReport = Boolean(groundGuide || lastDrawn.lastObserved);
  if (!isTaxiingToReport) return false;
  const [x, , z] = lastDrawn.position;
  const turnFromRunway = (lastDrawn.yaw ?? runwayYaw) - runwayYaw;
  const isInLine = Math.abs(Math.sin(turnFromRunway)) < Math.sin(ROLL.maxAngleToRunway);
  const isBesideRunway = distanceToSegment(runwayStart, runwayEnd, x, z) > OFF_ROUTE_M;
  return isBesideRunway || !isInLine;
}
