import type { Flight } from '../flight';
import { normalRandom, seededRandom, seedOf } from '../random';
import { isCovered, type RegionPoint, turnBetween } from '../region';
import { DEMONSTRATION } from '../responses/labels';
import { MINUTE } from '../taipei';
import { SEEN_PARKED_S } from '../timetable/reservations';
import { createPose, durationOf, type Pose, poseAt, type Track } from './track';

/** An aircraft that transmits its position: a flight of the simulated day, or one that only passes Taiwan. */
export type Transponder = {
  address: string;
  callsign: string;
  type: string;
  registration?: string;
  /** Unix seconds of the track's first pose. */
  start: number;
  track(): Track;
  /** Start and end of the transmission, Unix seconds. */
  from: number;
  to: number;
  takeOff: number;
  landing: number;
  flight?: Flight;
  /**
   * Whether the aircraft still transmits the call sign of its previous flight, because its next crew has not come yet.
   */
  isIdle?: boolean;
};

/** One position of an aircraft as a receiver reports it. */
export type PositionReport = {
  /** Unix seconds. */
  at: number;
  point: RegionPoint;
  /** The transponder's ground flag, which may be wrong on the runway. */
  onGround: boolean;
  /** Metres above the sea, in steps of 25 feet. */
  height: number;
  heading?: number;
  track?: number;
  speedKmh?: number;
  /** Feet per minute, in steps of 64. */
  verticalRate?: number;
  /** Degrees, positive with the right wing down. Only set in the air. */
  roll?: number;
  source: string;
  /**
   * Whether the position is far off, or the ground flag is set in the air. Real receivers report such errors now and
   * then.
   */
  isWrong?: boolean;
};

const SLOT_S = 8; // each slot has one report, 5 to 11 s after the previous one
const FOOT_M = 0.3048;
const OFFSET_M = 0.8; // maximum constant error of an aircraft's reported positions
const JITTER_M = 0.6; // standard deviation of an additional error, which changes while the aircraft moves
const BLOCK_S = 4 * MINUTE; // each block may have one gap without reports
const GAP_SHARE = { ground: 0.12, air: 0.06 };
const GAP_S = { min: 12, max: 30 };
/**
 * Some transponders set the ground flag by speed instead of by the wheels. `share` is their share. They clear the flag
 * above these speeds.
 */
const LATE_FLAG = { share: 0.6, landingKmh: 140, takeOffKmh: 170 };
/**
 * Share of reports in which a value is missing. `standing` is the share of aircraft that report no speed while they
 * stand.
 */
const MISSING_SHARE = { speed: 0.03, course: 0.03, verticalRate: 0.03, standing: 0.15 };
/** Share of the time spans in which the backup receiver reports an aircraft. */
const BACKUP = { share: 0.1, spanS: 5 * MINUTE };
// A wrong position, far away from the aircraft. It is reported shortly after a correct one, so that pages can drop it
// without a gap.
const OUTLIER = { share: 0.0015, awayM: { air: 9000, ground: 1200 }, afterS: 2 };
/**
 * Shares of aircraft with a faulty transponder. Some repeat the speed and course of their landing until they park.
 * Others report no speed on the ground.
 */
const TRANSPONDER_FAULT_SHARE = { repeats: 0.08, noSpeed: 0.05 };
/** Share of landings with one wrong ground flag on the approach, and its time before touchdown. */
const WRONG_FLAG = { share: 0.1, beforeS: 40 };

const transponders = new WeakMap<Flight, Transponder>();

/**
 * Returns the transponder of a parked aircraft that still uses the call sign of its previous flight, if it is switched
 * on.
 */
export const idleTransponderOf = (flight: Flight): Transponder | undefined =>
  flight.idleSpan && { ...transponderOf(flight), ...flight.idleSpan, isIdle: true };

/**
 * Returns a flight's transponder. Usually it is on from shortly before the pushback until some time after the aircraft
 * has parked.
 */
export function transponderOf(flight: Flight): Transponder {
  let known = transponders.get(flight);
  if (!known) transponders.set(flight, (known = createTransponder(flight)));
  return known;
}

function createTransponder(flight: Flight): Transponder {
  return {
    address: flight.aircraft.address,
    callsign: flight.service.callsign,
    type: flight.aircraft.type,
    ...(flight.aircraft.registration && { registration: flight.aircraft.registration }),
    start: flight.start,
    track: flight.track,
    from: flight.transmitsFrom ?? flight.start - (flight.departure ? SEEN_PARKED_S.beforePushback : 0),
    to: flight.transmitsUntil ?? flight.end + (flight.arrival ? SEEN_PARKED_S.afterArrival : 0),
    takeOff: flight.takeOff,
    landing: flight.landing,
    flight,
  };
}

const pose = createPose();
const laterPose = createPose();
const GRAVITY = 9.81;
const TURN_SPAN_S = 4;

/** Returns the bank angle that the aircraft's current turn needs at its speed, in degrees. */
function bankAngleAt(transponder: Transponder, at: number, currentPose: Pose): number {
  poseAt(transponder.track(), at + TURN_SPAN_S - transponder.start, laterPose);
  const radiansPerS = (turnBetween(currentPose.track, laterPose.track) * Math.PI) / 180 / TURN_SPAN_S;
  const bankAngle = Math.atan((currentPose.speed * radiansPerS) / GRAVITY);
  return Math.round((bankAngle * 1800) / Math.PI) / 10;
}

/** Returns the reports of the last `span` seconds, newest first. */
export function reportsBefore(transponder: Transponder, now: number, span: number): PositionReport[] {
  const seed = seedOf(transponder.address);
  const reports: PositionReport[] = [];
  for (let slot = Math.floor(now / SLOT_S); slot * SLOT_S > now - span - SLOT_S; slot--) {
    const at = slot * SLOT_S + Math.round(seededRandom(seed, slot) * 30) / 10;
    if (at > now || at < now - span || at < transponder.from || at > transponder.to) continue;
    const report = createReportAt(transponder, at, seed, slot);
    if (!report) continue;
    const moves = !report.onGround || (report.speedKmh ?? 0) > 0;
    if (moves && at + OUTLIER.afterS <= now && seededRandom(seed, slot + 31) < OUTLIER.share)
      reports.push(createOutlierAfter(report));
    reports.push(report);
  }
  return reports;
}

function createOutlierAfter(report: PositionReport): PositionReport {
  const awayM = OUTLIER.awayM[report.onGround ? 'ground' : 'air'];
  return {
    ...report,
    at: report.at + OUTLIER.afterS,
    point: [report.point[0] + awayM, report.point[1] + awayM],
    isWrong: true,
  };
}

/** Whether the receivers miss the aircraft at this time. Each block of time can have one gap without reports. */
function isInReportGap(at: number, seed: number, gapShare: number): boolean {
  const block = Math.floor(at / BLOCK_S);
  const blockSeed = seed + block * 7919;
  const hasGap = seededRandom(blockSeed, 2) < gapShare;
  const gapS = GAP_S.min + seededRandom(blockSeed, 3) * (GAP_S.max - GAP_S.min);
  const gapStart = block * BLOCK_S + seededRandom(blockSeed, 1) * (BLOCK_S - gapS);
  return hasGap && at > gapStart && at < gapStart + gapS;
}

function createReportAt(transponder: Transponder, at: number, seed: number, slot: number): PositionReport | undefined {
  const isOnGround = at < transponder.takeOff || at >= transponder.landing;
  if (isInReportGap(at, seed, isOnGround ? GAP_SHARE.ground : GAP_SHARE.air)) return undefined;

  const track = transponder.track();
  poseAt(track, at - transponder.start, pose);
  if (at < transponder.start || at - transponder.start > durationOf(track)) pose.speed = 0;
  if (!isCovered([pose.east, pose.north])) return undefined;
  const moving = pose.speed > 1;
  const error = (axis: number) =>
    (2 * seededRandom(seed, axis) - 1) * OFFSET_M + (moving ? normalRandom(seed + slot, axis) * JITTER_M : 0);
  const isBackup = seededRandom(seed, 12 + 31 * Math.floor(at / BACKUP.spanS + seededRandom(seed, 13))) < BACKUP.share;
  const setsFlagBySpeed = seededRandom(seed, 14) < LATE_FLAG.share;
  const clearsFlagAboveKmh = at < transponder.takeOff ? LATE_FLAG.takeOffKmh : LATE_FLAG.landingKmh;
  const hasWrongFlag =
    seededRandom(seed, 16) < WRONG_FLAG.share &&
    slot === Math.floor((transponder.landing - WRONG_FLAG.beforeS) / SLOT_S);
  const hasClearedFlag = setsFlagBySpeed && pose.speed * 3.6 > clearsFlagAboveKmh;
  const onGround = hasWrongFlag || (isOnGround && !hasClearedFlag);
  const hasField = (field: keyof typeof MISSING_SHARE, randomIndex: number) =>
    seededRandom(seed + slot * 104_729, randomIndex) >= MISSING_SHARE[field];
  const hasCourse = !moving || hasField('course', 1);
  const hidesSpeed = onGround && seededRandom(seed, 17) < TRANSPONDER_FAULT_SHARE.noSpeed;
  const hasSpeed = moving ? !hidesSpeed && hasField('speed', 2) : seededRandom(seed, 15) >= MISSING_SHARE.standing;
  const repeatsLanding =
    moving && at >= transponder.landing && seededRandom(seed, 18) < TRANSPONDER_FAULT_SHARE.repeats;
  const reportedPose = repeatsLanding ? poseAt(track, transponder.landing - 1 - transponder.start, laterPose) : pose;
  return {
    at,
    point: [pose.east + error(7), pose.north + error(8)],
    onGround,
    height: Math.round(pose.height / (25 * FOOT_M)) * 25 * FOOT_M,
    // some transponders omit the heading in the air, others the track on the ground
    ...(hasCourse && (onGround || seededRandom(seed, 11) > 0.1) && { heading: Math.round(pose.heading * 10) / 10 }),
    ...(hasCourse && (!onGround || moving) && { track: Math.round(reportedPose.track * 10) / 10 }),
    ...(hasSpeed && { speedKmh: Math.round(reportedPose.speed / 0.514) * 1.852 }),
    ...(!onGround &&
      hasField('verticalRate', 3) && { verticalRate: Math.round((pose.climb * MINUTE) / FOOT_M / 64) * 64 }),
    ...(!onGround && { roll: bankAngleAt(transponder, at, pose) }),
    ...(hasWrongFlag && { isWrong: true }),
    source: isBackup ? DEMONSTRATION.positionsBackup : DEMONSTRATION.positions,
  };
}
