import { MathUtils } from 'three';
import { distanceToSegment, lerpPlanPoint, type PlanPoint, projectOntoSegment } from '../../../core/plan';
import { type AircraftPose, createAircraftPose } from '../aircraft-pose';
import type { GuideLines, GuideSegment } from '../ground/guide-lines';
import {
  MAX_FRAME_S,
  MAX_SIDESTEP_M,
  MAX_SPAN_S,
  OFF_ROUTE_M,
  type ReportPair,
  wasPositionSimulated,
  writeGuidedPose,
} from '../ground/guide-state';
import { isNumber, KMH_PER_MPS, turnTowards, wrapAngle } from '../motion-units';
import { offsetWhileSpeedFades, remainingOffsetShare, speedFadingTime } from '../track/join-curve';
import type { ObservedAircraft } from '../track/observed-aircraft';

const ROLL = {
  fromKmh: 80,
  alongRunway: MathUtils.degToRad(12),
  movedM: 10,
  behindM: 400, // a guided aircraft may be this far behind, because it accelerates more slowly than a take-off
  movedBy: { minM: 0.2, maxM: 35 }, // shorter jumps are not noticed, and longer ones are no corrections of the track
  joinsS: 4, // minimum seconds of the blend from the drawn position to the track
  peakSlope: 1.875, // the steepest slope of the blend curve
  // The blend takes this × √distance seconds, with the distance in metres. So the aircraft brakes no harder than a real
  // one.
  joinsSPerRoot: 2,
  nose: MathUtils.degToRad(15),
  turnsBelowKmh: 10, // slower aircraft may turn on the spot, or nearly
  turnsOff: MathUtils.degToRad(60),
  turnPerS: MathUtils.degToRad(3),
  slowTurnPerS: 0.5,
};

/**
 * How an aircraft that is drawn elsewhere moves to its position on the runway, in m/s, metres and seconds of the render
 * clock.
 */
type RollJoin = {
  /** Time of the last frame. */
  time: number;
  /** Time of the report that came after the last frame's moment. */
  stamp: number;
  /** Time of the newest report that was known in the last frame. */
  newest: number;
  /** Position on the runway in the last frame. */
  place: PlanPoint;
  at: number;
  /**
   * Speed to show in the first frame, km/h. Later, the speed is calculated from the drawn positions. In the first frame
   * this would be wrong, because the aircraft may jump to a distant position.
   */
  speed: number;
  offset: PlanPoint;
  speedDifference: PlanPoint;
  duration: number;
  speedFadesInS: number;
};

/** `since` and `stamp` are the times of the reports before and after the current moment. */
type RollStep = { time: number; dt: number; since: number; stamp: number; isAfterPause: boolean };

/** Keeps aircraft that are reported on a runway on its centre line. */
export function createRunwayRoll(lines: GuideLines) {
  const runways = lines.segments.filter(({ kind }) => kind === 'runway');
  const guided = createAircraftPose();
  const joins = new WeakMap<ObservedAircraft, RollJoin>();

  function findRunwayUnder(
    { position: [x, , z], yaw, speed }: AircraftPose,
    reports: ReportPair,
  ): GuideSegment | undefined {
    if (!isNumber(yaw)) return undefined;
    const [fromX, , fromZ] = reports.from.position;
    const [toX, , toZ] = reports.to.position;
    const moved = (toX - fromX) * Math.cos(yaw) - (toZ - fromZ) * Math.sin(yaw);
    const averageKmh = (2 * moved * KMH_PER_MPS) / (reports.to.observed_at - reports.from.observed_at);
    // The speed of the next report counts, too, so that a take-off is recognised from its first metre.
    if (moved <= ROLL.movedM || Math.max(speed, reports.to.speed_kmh ?? averageKmh) < ROLL.fromKmh) return undefined;
    for (const segment of runways) {
      const { a, b, direction, width } = segment;
      if (Math.abs(Math.sin(yaw - direction)) > Math.sin(ROLL.alongRunway)) continue;
      if (distanceToSegment(a, b, fromX, fromZ) > width / 2) continue;
      if (distanceToSegment(a, b, toX, toZ) > width / 2 || distanceToSegment(a, b, x, z) > width / 2) continue;
      return segment;
    }
    return undefined;
  }

  /**
   * Returns the blend that moves the aircraft from where it was last drawn to its reported position on the runway.
   * Creates a new one if there is none yet, or if a new report has moved the track.
   */
  function getJoin(
    aircraft: ObservedAircraft,
    { speed, yaw }: AircraftPose,
    { direction }: GuideSegment,
    [x, z]: PlanPoint,
    { time, dt, since, stamp, isAfterPause }: RollStep,
  ): RollJoin {
    const known = joins.get(aircraft);
    const { renderState: drawn, history } = aircraft;
    const newest = history[history.length - 1].observed_at;
    const [trackMps, course] = [speed / KMH_PER_MPS, yaw ?? direction];
    if (known && Math.abs(time - known.time) <= MAX_SPAN_S) {
      // A new report may move the track, because it ends a prediction or changes the curve before it.
      const movedX = x - known.place[0] - trackMps * Math.cos(course) * (time - known.time);
      const movedZ = z - known.place[1] + trackMps * Math.sin(course) * (time - known.time);
      const movedM = Math.hypot(movedX, movedZ);
      const hasNewReport = newest !== known.newest && since < time; // before its first report, the aircraft stands
      const isMoved = hasNewReport && movedM > ROLL.movedBy.minM && movedM < ROLL.movedBy.maxM;
      if (!isMoved && !(drawn?.predicted && known.stamp !== stamp)) {
        known.stamp = stamp;
        known.newest = newest;
        return known;
      }
    }
    const join: RollJoin = {
      stamp,
      newest,
      place: [x, z],
      time,
      at: time,
      speed,
      offset: [0, 0],
      speedDifference: [0, 0],
      duration: 1,
      speedFadesInS: 1,
    };
    joins.set(aircraft, join);
    if (!drawn || isAfterPause || (drawn.lastObserved && !drawn.groundGuided)) return join;
    const drawnMps = drawn.speed / KMH_PER_MPS;
    const before = drawn.yaw ?? direction;
    const [wasX, wasZ] = [drawnMps * Math.cos(before), -drawnMps * Math.sin(before)];
    const offset: PlanPoint = [drawn.position[0] + wasX * dt - x, drawn.position[2] + wasZ * dt - z];
    const asideM = Math.abs(offset[0] * Math.sin(direction) + offset[1] * Math.cos(direction));
    if (
      asideM > MAX_SIDESTEP_M ||
      Math.hypot(...offset) > (drawn.groundGuided || wasPositionSimulated(drawn) ? ROLL.behindM : MAX_SIDESTEP_M)
    )
      return join;
    const duration = Math.max(ROLL.joinsS, ROLL.joinsSPerRoot * Math.sqrt(Math.hypot(...offset)));
    const aheadM = offset[0] * Math.cos(course) - offset[1] * Math.sin(course);
    // the aircraft would have to roll backwards, so it jumps instead
    if ((ROLL.peakSlope * aheadM) / duration > trackMps + 1) return join;
    join.offset = offset;
    join.speed = drawn.speed;
    join.duration = duration;
    join.speedDifference = [wasX - trackMps * Math.cos(course), wasZ + trackMps * Math.sin(course)];
    join.speedFadesInS = speedFadingTime(Math.hypot(...join.speedDifference));
    return join;
  }

  function rollOnRunway(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    step: RollStep,
  ): AircraftPose {
    const { time, dt } = step;
    const { a, b, direction } = runway;
    const t = projectOntoSegment(a, b, pose.position[0], pose.position[2]);
    const onLine = lerpPlanPoint(a, b, t);
    const join = getJoin(aircraft, pose, runway, onLine, step);
    const elapsed = time - join.time;
    join.time = time;
    join.place = onLine;
    const remainingShare = remainingOffsetShare((time - join.at) / join.duration);
    const driftS = join.speedFadesInS * offsetWhileSpeedFades((time - join.at) / join.speedFadesInS);
    const [awayX, awayZ] = join.offset;
    const [driftX, driftZ] = join.speedDifference;
    writeGuidedPose(
      guided,
      pose,
      onLine[0] + awayX * remainingShare + driftX * driftS,
      onLine[1] + awayZ * remainingShare + driftZ * driftS,
      false,
    );
    const { renderState } = aircraft;
    if (renderState && elapsed > 0) {
      // Calculates the speed from the drawn positions. The simulation that continues this movement needs the drawn
      // speed, not that of the track.
      const [x, , z] = renderState.position;
      guided.speed = (Math.hypot(guided.position[0] - x, guided.position[2] - z) / elapsed) * KMH_PER_MPS;
    } else if (time === join.at) {
      guided.speed = join.speed;
    }
    const { yaw, speed } = pose;
    if (!isNumber(yaw)) return guided;
    const along = Math.cos(yaw - direction) < 0 ? direction + Math.PI : direction;
    const turnToRunway = Math.abs(wrapAngle(along - yaw));
    if (speed < ROLL.fromKmh) {
      // On the centre line, the nose points along the runway, even if the next report is already from the turn-off.
      const nose = speed > ROLL.turnsBelowKmh && turnToRunway < ROLL.turnsOff ? along : yaw;
      if (renderState && wasPositionSimulated(renderState))
        guided.yaw = turnTowards(renderState.yaw ?? nose, nose, ROLL.slowTurnPerS * dt);
      return guided;
    }
    if (turnToRunway >= ROLL.nose) return guided;
    const drawn = renderState?.ground ? renderState.yaw : null;
    const before = isNumber(drawn) && Math.abs(wrapAngle(drawn - yaw)) < ROLL.nose ? drawn : yaw;
    const max = ROLL.turnPerS * MathUtils.clamp(dt, 0, MAX_FRAME_S);
    guided.yaw = turnTowards(before, along, max);
    return guided;
  }

  return { runwayUnder: findRunwayUnder, roll: rollOnRunway };
}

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
