import { MathUtils } from 'three';
import { distanceToSegment, lerpPlanPoint, nearestShareOnSegment, type PlanPoint } from '../../../core/plan';
import { type AircraftPose, createAircraftPose, planDistance, type ScenePoint } from '../aircraft-pose';
import type { GuideLines, GuideSegment } from '../ground/guide-lines';
import {
  MAX_FRAME_GAP_S,
  MAX_SIDESTEP_M,
  MAX_STEP_S,
  OFF_ROUTE_M,
  type ReportPair,
  wasMovedOffTrack,
  writeGuidedPose,
} from '../ground/guide-state';
import { isNumber, KMH_PER_MPS, turnTowards, wrapAngle } from '../motion-units';
import { leadShareWhileSpeedFades, remainingOffsetShare, speedFadingTime } from '../track/join-curve';
import type { ObservedAircraft } from '../track/observed-aircraft';

const ROLL = {
  fromKmh: 80,
  alongRunway: MathUtils.degToRad(12),
  minMovedM: 10, // between the two reports
  behindM: 400, // a guided aircraft may be this far behind, because it accelerates more slowly than a take-off
  shiftM: { min: 0.2, max: 35 }, // shorter jumps are not noticed, and longer ones are no corrections of the track
  joinsS: 4, // minimum seconds of the blend from the drawn position to the track
  peakSlope: 1.875, // the steepest slope of the blend curve
  // The blend takes this × √distance seconds, with the distance in metres. So the aircraft brakes no harder than a real
  // one.
  joinsSPerRoot: 2,
  maxNoseError: MathUtils.degToRad(15), // the nose of a fast aircraft is corrected by this much at most
  canTurnBelowKmh: 10, // slower aircraft may turn on the spot, or nearly
  turnOffYaw: MathUtils.degToRad(60), // an aircraft that has turned this far is leaving the runway
  fastTurnPerS: MathUtils.degToRad(3),
  slowTurnPerS: 0.5,
};

/**
 * How an aircraft that is drawn elsewhere moves to its position on the runway. The offset and the difference in
 * velocity fade, each in its own time. In m/s, metres and seconds.
 */
type RollBlend = {
  /**
   * Speed to show in the first frame, km/h. Later, the speed is calculated from the drawn positions. In the first frame
   * this would be wrong, because the aircraft may jump to a distant position.
   */
  speed: number;
  offset: PlanPoint;
  duration: number;
  speedDifference: PlanPoint;
  speedFadesInS: number;
};

/** A blend with the state of the last frame. Times are on the render clock. */
type RollJoin = RollBlend & {
  /** Time at which the blend began. */
  at: number;
  /** Time of the last frame. */
  time: number;
  /** Time of the report that came after the last frame's moment. */
  nextReportAt: number;
  /** Time of the newest report that was known in the last frame. */
  newestReportAt: number;
  /** Position on the runway in the last frame. */
  place: PlanPoint;
};

/** One frame. `previousReportAt` and `nextReportAt` are the times of the reports before and after its moment. */
type RollStep = { time: number; dt: number; previousReportAt: number; nextReportAt: number; isAfterPause: boolean };

/** Keeps aircraft that are reported on a runway on its centre line. */
export function createRunwayRoll(lines: GuideLines) {
  const runways = lines.segments.filter(({ kind }) => kind === 'runway');
  const guided = createAircraftPose();
  const joins = new WeakMap<ObservedAircraft, RollJoin>();

  /** Returns the runway on which an aircraft rolls fast, or is about to. */
  function findRunwayUnder({ position, yaw, speed }: AircraftPose, { from, to }: ReportPair): GuideSegment | undefined {
    if (!isNumber(yaw)) return undefined;
    const [fromX, , fromZ] = from.position;
    const [toX, , toZ] = to.position;
    const movedM = (toX - fromX) * Math.cos(yaw) - (toZ - fromZ) * Math.sin(yaw);
    const nextKmh = to.speed_kmh ?? speedAfterStandingStart(movedM, to.observed_at - from.observed_at);
    // The speed of the next report counts, too, so that a take-off is recognised from its first metre.
    const isSlow = Math.max(speed, nextKmh) < ROLL.fromKmh;
    if (movedM <= ROLL.minMovedM || isSlow) return undefined;
    for (const runway of runways) {
      const isInLine = Math.abs(Math.sin(yaw - runway.direction)) <= Math.sin(ROLL.alongRunway);
      if (!isInLine || !isOnRunway(runway, from.position) || !isOnRunway(runway, to.position)) continue;
      if (isOnRunway(runway, position)) return runway;
    }
    return undefined;
  }

  /**
   * Returns the blend that moves the aircraft from where it was last drawn to its reported position on the runway.
   * Creates a new one if there is none yet, or if a new report has moved the track.
   */
  function getJoin(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    place: PlanPoint,
    step: RollStep,
  ): RollJoin {
    const { renderState: drawn, history } = aircraft;
    const newestReportAt = history[history.length - 1].observed_at;
    const { time, previousReportAt, nextReportAt } = step;
    const known = joins.get(aircraft);
    if (known && Math.abs(time - known.time) <= MAX_FRAME_GAP_S) {
      const hasSetOut = previousReportAt < time; // before its first report, the aircraft stands
      const hasNewReport = hasSetOut && newestReportAt !== known.newestReportAt;
      const isTrackCorrected = hasNewReport && wasTrackCorrected(known, pose, runway, place, time);
      const hasPredictionEnded = drawn?.predicted === true && known.nextReportAt !== nextReportAt;
      if (!isTrackCorrected && !hasPredictionEnded) {
        known.nextReportAt = nextReportAt;
        known.newestReportAt = newestReportAt;
        return known;
      }
    }
    const mayBlend = drawn && !step.isAfterPause && (!drawn.lastObserved || drawn.groundGuided);
    const blend = (mayBlend ? createBlend(drawn, pose, runway, place, step.dt) : null) ?? createNoBlend(pose.speed);
    const join: RollJoin = { nextReportAt, newestReportAt, place, time, at: time, ...blend };
    joins.set(aircraft, join);
    return join;
  }

  function rollOnRunway(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    step: RollStep,
  ): AircraftPose {
    const { time, dt } = step;
    const { a, b } = runway;
    const place = lerpPlanPoint(a, b, nearestShareOnSegment(a, b, pose.position[0], pose.position[2]));
    const join = getJoin(aircraft, pose, runway, place, step);
    const elapsed = time - join.time;
    join.time = time;
    join.place = place;

    const offsetShare = remainingOffsetShare((time - join.at) / join.duration);
    const fadingS = join.speedFadesInS * leadShareWhileSpeedFades((time - join.at) / join.speedFadesInS);
    const x = place[0] + join.offset[0] * offsetShare + join.speedDifference[0] * fadingS;
    const z = place[1] + join.offset[1] * offsetShare + join.speedDifference[1] * fadingS;
    writeGuidedPose(guided, pose, x, z);
    const { renderState: drawn } = aircraft;
    if (drawn && elapsed > 0) {
      // Calculates the speed from the drawn positions. The simulation that continues this movement needs the drawn
      // speed, not that of the track.
      guided.speed = (planDistance(drawn.position, guided.position) / elapsed) * KMH_PER_MPS;
    } else if (time === join.at) {
      guided.speed = join.speed;
    }
    guided.yaw = yawOnRunway(pose, runway, drawn, dt);
    return guided;
  }

  return { runwayUnder: findRunwayUnder, roll: rollOnRunway };
}

const isOnRunway = ({ a, b, width }: GuideSegment, [x, , z]: ScenePoint): boolean =>
  distanceToSegment(a, b, x, z) <= width / 2;

/** Returns the speed in km/h of an aircraft that has accelerated evenly from a standstill: twice its mean speed. */
const speedAfterStandingStart = (metres: number, seconds: number): number => (2 * metres * KMH_PER_MPS) / seconds;

/**
 * Whether a new report has corrected the track, because it ends a prediction or changes the curve before it. The
 * reported position has then shifted since the last frame by more than the aircraft's own movement.
 */
function wasTrackCorrected(
  known: RollJoin,
  { speed, yaw }: AircraftPose,
  { direction }: GuideSegment,
  [x, z]: PlanPoint,
  time: number,
): boolean {
  const movedM = (speed / KMH_PER_MPS) * (time - known.time);
  const course = yaw ?? direction;
  const expectedX = known.place[0] + movedM * Math.cos(course);
  const expectedZ = known.place[1] - movedM * Math.sin(course);
  const shiftM = Math.hypot(x - expectedX, z - expectedZ);
  const isNoticeable = shiftM > ROLL.shiftM.min;
  const isCorrection = shiftM < ROLL.shiftM.max;
  return isNoticeable && isCorrection;
}

/** Returns the blend of an aircraft that is drawn at its reported position at once. `speed` is in km/h. */
const createNoBlend = (speed: number): RollBlend => ({
  speed,
  offset: [0, 0],
  speedDifference: [0, 0],
  duration: 1,
  speedFadesInS: 1,
});

/**
 * Returns the blend that leads from the drawn position to the reported one. Returns null if the aircraft must jump,
 * because it is too far away or would have to roll backwards.
 */
function createBlend(
  drawn: AircraftPose,
  { speed, yaw }: AircraftPose,
  { direction }: GuideSegment,
  [x, z]: PlanPoint,
  dt: number,
): RollBlend | null {
  const drawnMps = drawn.speed / KMH_PER_MPS;
  const drawnYaw = drawn.yaw ?? direction;
  const drawnVelocityX = drawnMps * Math.cos(drawnYaw);
  const drawnVelocityZ = -drawnMps * Math.sin(drawnYaw);
  const offset: PlanPoint = [drawn.position[0] + drawnVelocityX * dt - x, drawn.position[2] + drawnVelocityZ * dt - z];
  const offsetM = Math.hypot(...offset);
  const asideM = Math.abs(offset[0] * Math.sin(direction) + offset[1] * Math.cos(direction));
  const maxOffsetM = drawn.groundGuided || wasMovedOffTrack(drawn) ? ROLL.behindM : MAX_SIDESTEP_M;
  if (asideM > MAX_SIDESTEP_M || offsetM > maxOffsetM) return null;

  const trackMps = speed / KMH_PER_MPS;
  const course = yaw ?? direction;
  const duration = Math.max(ROLL.joinsS, ROLL.joinsSPerRoot * Math.sqrt(offsetM));
  const aheadM = offset[0] * Math.cos(course) - offset[1] * Math.sin(course);
  const mustRollBackwards = (ROLL.peakSlope * aheadM) / duration > trackMps + 1;
  if (mustRollBackwards) return null;
  const speedDifference: PlanPoint = [
    drawnVelocityX - trackMps * Math.cos(course),
    drawnVelocityZ + trackMps * Math.sin(course),
  ];
  const speedFadesInS = speedFadingTime(Math.hypot(...speedDifference));
  return { speed: drawn.speed, offset, speedDifference, duration, speedFadesInS };
}

/** Returns the yaw of an aircraft on a runway. Its nose turns gradually until it points along the centre line. */
function yawOnRunway(
  { yaw, speed }: AircraftPose,
  { direction }: GuideSegment,
  drawn: AircraftPose | undefined,
  dt: number,
): number | null {
  if (!isNumber(yaw)) return yaw;
  const runwayYaw = Math.cos(yaw - direction) < 0 ? direction + Math.PI : direction;
  return speed < ROLL.fromKmh
    ? yawWhileTaxiing(yaw, speed, runwayYaw, drawn, dt)
    : yawWhileFast(yaw, runwayYaw, drawn, dt);
}

function yawWhileTaxiing(
  yaw: number,
  speed: number,
  runwayYaw: number,
  drawn: AircraftPose | undefined,
  dt: number,
): number {
  if (!drawn || !wasMovedOffTrack(drawn)) return yaw;
  // On the centre line, the nose points along the runway, even if the next report is already from the turn-off.
  const staysInLine = speed > ROLL.canTurnBelowKmh && angleBetween(yaw, runwayYaw) < ROLL.turnOffYaw;
  const wantedYaw = staysInLine ? runwayYaw : yaw;
  return turnTowards(drawn.yaw ?? wantedYaw, wantedYaw, ROLL.slowTurnPerS * dt);
}

function yawWhileFast(yaw: number, runwayYaw: number, drawn: AircraftPose | undefined, dt: number): number {
  if (angleBetween(yaw, runwayYaw) >= ROLL.maxNoseError) return yaw;
  const drawnYaw = drawn?.ground ? drawn.yaw : null;
  const isDrawnSimilarly = isNumber(drawnYaw) && angleBetween(drawnYaw, yaw) < ROLL.maxNoseError;
  const maxTurn = ROLL.fastTurnPerS * MathUtils.clamp(dt, 0, MAX_STEP_S);
  return turnTowards(isDrawnSimilarly ? drawnYaw : yaw, runwayYaw, maxTurn);
}

const angleBetween = (yaw: number, otherYaw: number): number => Math.abs(wrapAngle(yaw - otherYaw));

/** Whether the aircraft is drawn on its way to the runway, while its reports are already there. */
export function isDrawnOnGroundAwayFrom(
  { a: runwayStart, b: runwayEnd, direction: runwayYaw }: GuideSegment,
  { groundGuide, renderState: drawn }: ObservedAircraft,
): boolean {
  if (!drawn?.ground || !(groundGuide || drawn.lastObserved)) return false;
  const [x, , z] = drawn.position;
  const turnFromRunway = (drawn.yaw ?? runwayYaw) - runwayYaw;
  const isInLine = Math.abs(Math.sin(turnFromRunway)) < Math.sin(ROLL.alongRunway);
  const isBesideRunway = distanceToSegment(runwayStart, runwayEnd, x, z) > OFF_ROUTE_M;
  return isBesideRunway || !isInLine;
}
