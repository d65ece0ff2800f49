import type { Flight } from '../flight';
import { normalRandom, seededRandom, seedOf } from '../random';
import { isCovered, type RegionPoint, turnBetween } from '../region';
import { DEMONSTRATION } from '../responses/labels';
import { MINUTE } from '../taipei';
import { SEEN_PARKED_S } from '../timetable/reservations';
import { createPose, durationOf, type Pose, poseAt, type Track } from './track';

/** An aircraft that transmits its position. It is on a flight of the simulated day, or only flies past Taiwan. */
export type Transponder = {
  address: string;
  callsign: string;
  type: string;
  registration?: string;
  /** Time at which the track begins, Unix seconds. */
  trackStartsAt: number;
  track(): Track;
  /** When the aircraft begins and stops transmitting, Unix seconds. */
  transmitsFrom: number;
  transmitsUntil: number;
  takeOff: number;
  landing: number;
  flight?: Flight;
  /**
   * Whether the parked aircraft still transmits the call sign of its previous flight. The crew of the next flight will
   * change it.
   */
  hasPreviousCallsign?: boolean;
};

/** One position of an aircraft as a receiver reports it. */
export type PositionReport = {
  /** Time of the report, Unix seconds. */
  at: number;
  point: RegionPoint;
  /** Whether the aircraft says that it is on the ground. This can be wrong while it is on the runway. */
  onGround: boolean;
  /** Height above the sea, metres. Aircraft report it in steps of 25 feet. */
  height: number;
  heading?: number;
  course?: number;
  speedKmh?: number;
  /** How fast the aircraft climbs, feet per minute. Aircraft report it in steps of 64. */
  verticalRate?: number;
  /** Bank angle in degrees, positive if the right wing is down. Only set in the air. */
  roll?: number;
  source: string;
  /**
   * Whether the report is a simulated error: a position far away from the aircraft, or an aircraft in the air that says
   * it is on the ground. Real receivers sometimes report such errors.
   */
  isWrong?: boolean;
};

const SLOT_S = 8; // an aircraft sends one report in each slot, so there are 5 to 11 s between two reports
const FOOT_M = 0.3048;
// maximum constant error: all reported positions of an aircraft are shifted by the same distance, which is at most this
const OFFSET_M = 0.8;
// standard deviation of the random error that is added to the constant one; it changes while the aircraft moves
const JITTER_M = 0.6;
const BLOCK_S = 4 * MINUTE; // each time span of this length may have one gap without reports
const GAP_SHARE = { ground: 0.12, air: 0.06 };
const GAP_S = { min: 12, max: 30 };
/**
 * `share` of the transponders decide by the speed whether the aircraft is on the ground. They report it as in the air
 * while it is faster than `takeOffKmh` before lift-off, or faster than `landingKmh` after touchdown.
 */
const LATE_FLAG = { share: 0.6, landingKmh: 140, takeOffKmh: 170 };
/**
 * How many reports lack a value, as a share of all reports. `standing` is the share of aircraft that report no speed
 * while they stand.
 */
const MISSING_SHARE = { speed: 0.03, course: 0.03, verticalRate: 0.03, standing: 0.15 };
/**
 * An aircraft is sometimes reported by the backup receiver instead of the main one: for `spanS` at a time, and in this
 * `share` of the time.
 */
const BACKUP = { share: 0.1, spanS: 5 * MINUTE };
// A wrong position, `awayM` metres from the aircraft. It is reported only `afterS` seconds after a correct position, so
// that there is no gap if a page ignores it.
const OUTLIER = { share: 0.0015, awayM: { air: 9000, ground: 1200 }, afterS: 2 };
/**
 * Shares of aircraft with a faulty transponder. `repeats`: after landing, it repeats the same speed and course until
 * the aircraft has parked. `noSpeed`: it reports no speed on the ground.
 */
const TRANSPONDER_FAULT_SHARE = { repeats: 0.08, noSpeed: 0.05 };
/**
 * In a `share` of all landings, the aircraft once reports that it is on the ground while it is still in the air,
 * `beforeS` seconds before touchdown.
 */
const WRONG_FLAG = { share: 0.1, beforeS: 40 };

const transponders = new WeakMap<Flight, Transponder>();

/**
 * Returns the transponder of a parked aircraft for the time in which it still transmits the call sign of its previous
 * flight. Returns undefined if there is no such time.
 */
export function transponderWithPreviousCallsign(flight: Flight): Transponder | undefined {
  if (!flight.previousCallsignSpan) return undefined;
  const { from, to, callsign } = flight.previousCallsignSpan;
  return { ...transponderOf(flight), transmitsFrom: from, transmitsUntil: to, callsign, hasPreviousCallsign: true };
}

/**
 * Returns the transponder of a flight's aircraft. By default, it transmits from shortly before the pushback until a few
 * minutes after parking.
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
    trackStartsAt: flight.start,
    track: flight.track,
    transmitsFrom: flight.transmitsFrom ?? flight.start - (flight.departure ? SEEN_PARKED_S.beforePushback : 0),
    transmitsUntil: flight.transmitsUntil ?? flight.end + (flight.arrival ? SEEN_PARKED_S.afterArrival : 0),
    takeOff: flight.takeOff,
    landing: flight.landing,
    flight,
  };
}

const pose = createPose();
const laterPose = createPose();
const GRAVITY = 9.81;
const TURN_SPAN_S = 4;

/** Returns how far an aircraft leans sideways in its current turn, in degrees. */
function bankAngleAt(transponder: Transponder, at: number, currentPose: Pose): number {
  poseAt(transponder.track(), at + TURN_SPAN_S - transponder.trackStartsAt, laterPose);
  const radiansPerS = (turnBetween(currentPose.course, laterPose.course) * Math.PI) / 180 / TURN_SPAN_S;
  const bankAngle = Math.atan((currentPose.speed * radiansPerS) / GRAVITY);
  return Math.round((bankAngle * 1800) / Math.PI) / 10;
}

/** Returns an aircraft's reports of the last `span` seconds, with the newest first. */
export function reportsBefore(transponder: Transponder, now: number, span: number): PositionReport[] {
  const seed = seedOf(transponder.address);
  const reports: PositionReport[] = [];
  for (let slot = Math.floor(now / SLOT_S); slot * SLOT_S > now - span - SLOT_S; slot--) {
    const at = slot * SLOT_S + Math.round(seededRandom(seed, slot) * 30) / 10;
    if (at > now || at < now - span || at < transponder.transmitsFrom || at > transponder.transmitsUntil) continue;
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

/** Whether an aircraft is not received for a while at this time. Each time span of `BLOCK_S` can have one such gap. */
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
  poseAt(track, at - transponder.trackStartsAt, pose);
  if (at < transponder.trackStartsAt || at - transponder.trackStartsAt > durationOf(track)) pose.speed = 0;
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
  // some aircraft do not report their heading in the air; aircraft that stand on the ground do not report a track
  const hasHeading = hasCourse && (onGround || seededRandom(seed, 11) > 0.1);
  const hasTrack = hasCourse && (!onGround || moving);
  const hidesSpeed = onGround && seededRandom(seed, 17) < TRANSPONDER_FAULT_SHARE.noSpeed;
  const hasSpeed = moving ? !hidesSpeed && hasField('speed', 2) : seededRandom(seed, 15) >= MISSING_SHARE.standing;
  const repeatsLanding =
    moving && at >= transponder.landing && seededRandom(seed, 18) < TRANSPONDER_FAULT_SHARE.repeats;
  const reportedPose = repeatsLanding
    ? poseAt(track, transponder.landing - 1 - transponder.trackStartsAt, laterPose)
    : pose;
  return {
    at,
    point: [pose.east + error(7), pose.north + error(8)],
    onGround,
    height: Math.round(pose.height / (25 * FOOT_M)) * 25 * FOOT_M,
    ...(hasHeading && { heading: Math.round(pose.heading * 10) / 10 }),
    ...(hasTrack && { course: Math.round(reportedPose.course * 10) / 10 }),
    ...(hasSpeed && { speedKmh: Math.round(reportedPose.speed / 0.514) * 1.852 }),
    ...(!onGround &&
      hasField('verticalRate', 3) && { verticalRate: Math.round((pose.climbRate * MINUTE) / FOOT_M / 64) * 64 }),
    ...(!onGround && { roll: bankAngleAt(transponder, at, pose) }),
    ...(hasWrongFlag && { isWrong: true }),
    source: isBackup ? DEMONSTRATION.positionsBackup : DEMONSTRATION.positions,
  };
}
