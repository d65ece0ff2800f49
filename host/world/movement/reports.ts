import type { Flight } from '../flight';
import { normalRandom, seededRandom, seedOf } from '../random';
import { isInReceptionArea, type RegionPoint, toDegrees, toRadians, turnBetween } from '../region';
import { DEMONSTRATION } from '../responses/labels';
import { MINUTE } from '../taipei';
import { TRANSPONDER_ON_S } from '../timetable/reservations';
import { durationOf, type Pose, poseAt, type Track } from './track';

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
   * change the call sign.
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
  /** Direction in which the nose points, degrees. */
  heading?: number;
  /** Direction in which the aircraft moves, degrees. It can differ from the heading. */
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

const REPORT_INTERVAL_S = 8; // an aircraft sends one report in each interval of this length
const MAX_DELAY_S = 3; // it does so within the first 3 s of the interval, so there are 5 to 11 s between two reports
const FOOT_M = 0.3048;
const KNOT_MPS = 0.514;
const KNOT_KMH = 1.852;
/** Aircraft report their height in steps of 25 feet, and their climb rate in steps of 64 feet per minute. */
const REPORTED_STEPS = { feet: 25, feetPerMinute: 64 };
// maximum constant error: all reported positions of an aircraft are shifted by the same distance, which is at most this
const MAX_CONSTANT_ERROR_M = 0.8;
// standard deviation of a second, random error, which is different for each position of a moving aircraft
const VARYING_ERROR_M = 0.6;
const BLOCK_S = 4 * MINUTE; // each time span of this length may have one gap without reports
const GAP_SHARE = { ground: 0.12, air: 0.06 };
const GAP_S = { min: 12, max: 30 };
/**
 * Some transponders (`share`) decide by the speed alone whether the aircraft is on the ground. During the take-off run,
 * they report it as in the air as soon as it is faster than `takeOffKmh`. After touchdown, they still report it as in
 * the air until it is slower than `landingKmh`.
 */
const GROUND_FLAG_FROM_SPEED = { share: 0.6, landingKmh: 140, takeOffKmh: 170 };
// This share of the reports lacks the speed. The same share lacks the vertical rate, and the same share lacks both the
// heading and the course.
const MISSING_SHARE = 0.03;
/** Indexes of the random numbers that decide whether a report contains a field. `direction` is heading and course. */
const FIELD_RANDOM_INDEX = { direction: 1, speed: 2, verticalRate: 3 };
/** Shares of aircraft that never report a field in some situations. */
const NEVER_REPORTED_SHARE = { speedWhileStanding: 0.15, speedOnGround: 0.05, headingInAir: 0.1 };
/**
 * An aircraft is sometimes reported by the backup receiver instead of the main one: for `spanS` at a time, and in this
 * `share` of the time.
 */
const BACKUP = { share: 0.1, spanS: 5 * MINUTE };
/**
 * An additional report with a wrong position, `awayM` metres from the aircraft. It follows `afterS` seconds after a
 * correct report and replaces none, so a page that ignores it misses nothing.
 */
const OUTLIER = { share: 0.0015, awayM: { air: 9000, ground: 1200 }, afterS: 2 };
/** Share of aircraft that keep reporting their speed and course at touchdown until they have parked. */
const REPEATS_TOUCHDOWN_SHARE = 0.08;
/**
 * In a `share` of all landings, the aircraft once reports that it is on the ground while it is still in the air,
 * `beforeS` seconds before touchdown.
 */
const EARLY_GROUND_REPORT = { share: 0.1, beforeS: 40 };

/**
 * Indexes of the random numbers for properties that a transponder keeps in all its reports. The seed of these numbers
 * is the aircraft's address.
 */
const TRANSPONDER_RANDOM_INDEX = {
  eastError: 7,
  northError: 8,
  headingInAir: 11,
  backupReceiver: 12,
  backupPeriodsShift: 13,
  groundFlagFromSpeed: 14,
  speedWhileStanding: 15,
  earlyGroundReport: 16,
  speedOnGround: 17,
  repeatsTouchdown: 18,
};

/**
 * Returns the transponder of a parked aircraft for the time in which it still transmits the call sign of its previous
 * flight. Returns undefined if there is no such time.
 */
export function transponderWithPreviousCallsign(flight: Flight): Transponder | undefined {
  if (!flight.previousCallsignSpan) return undefined;
  const { from, to, callsign } = flight.previousCallsignSpan;
  return { ...transponderOf(flight), transmitsFrom: from, transmitsUntil: to, callsign, hasPreviousCallsign: true };
}

const transponders = new WeakMap<Flight, Transponder>();

/** Returns the transponder of a flight's aircraft. */
export function transponderOf(flight: Flight): Transponder {
  const stored = transponders.get(flight);
  if (stored) return stored;
  const transponder = createTransponder(flight);
  transponders.set(flight, transponder);
  return transponder;
}

/** By default, an aircraft transmits from shortly before its pushback until a few minutes after parking. */
function createTransponder(flight: Flight): Transponder {
  const { aircraft, service, start, end, departure, arrival, takeOff, landing } = flight;
  const defaultFrom = departure ? start - TRANSPONDER_ON_S.beforePushback : start;
  const defaultUntil = arrival ? end + TRANSPONDER_ON_S.afterParking : end;
  return {
    address: aircraft.address,
    callsign: service.callsign,
    type: aircraft.type,
    ...(aircraft.registration && { registration: aircraft.registration }),
    trackStartsAt: start,
    track: flight.track,
    transmitsFrom: flight.transmitsFrom ?? defaultFrom,
    transmitsUntil: flight.transmitsUntil ?? defaultUntil,
    takeOff,
    landing,
    flight,
  };
}

/** Returns an aircraft's reports of the last `spanS` seconds, with the newest first. */
export function reportsBefore(transponder: Transponder, now: number, spanS: number): PositionReport[] {
  const seed = seedOf(transponder.address);
  const newestIndex = Math.floor(now / REPORT_INTERVAL_S);
  const oldestIndex = Math.floor((now - spanS) / REPORT_INTERVAL_S);
  const reports: PositionReport[] = [];
  for (let reportIndex = newestIndex; reportIndex >= oldestIndex; reportIndex--) {
    const at = reportTimeOf(reportIndex, seed);
    const isInSpan = at >= now - spanS && at <= now;
    const isTransmitting = at >= transponder.transmitsFrom && at <= transponder.transmitsUntil;
    if (!isInSpan || !isTransmitting) continue;
    const report = createReportAt(transponder, at, reportIndex, seed);
    if (!report) continue;
    const outlier = createOutlierAfter(report, reportIndex, seed);
    if (outlier && outlier.at <= now) reports.push(outlier);
    reports.push(report);
  }
  return reports;
}

/** Returns when an aircraft sends a report, to a tenth of a second. `reportIndex` counts the intervals since 1970. */
const reportTimeOf = (reportIndex: number, seed: number): number =>
  reportIndex * REPORT_INTERVAL_S + roundToTenth(seededRandom(seed, reportIndex) * MAX_DELAY_S);

const OUTLIER_INDEX_OFFSET = 31; // so that this is another random number than the one for the time of the report

/**
 * Simulates an error of a receiver: returns a report with a wrong position that follows `report`. Returns undefined for
 * most reports, and for all aircraft that stand still.
 */
function createOutlierAfter(report: PositionReport, reportIndex: number, seed: number): PositionReport | undefined {
  const isMoving = !report.onGround || (report.speedKmh ?? 0) > 0;
  const hasOutlier = isMoving && seededRandom(seed, reportIndex + OUTLIER_INDEX_OFFSET) < OUTLIER.share;
  if (!hasOutlier) return undefined;
  const [east, north] = report.point;
  const awayM = report.onGround ? OUTLIER.awayM.ground : OUTLIER.awayM.air;
  return { ...report, at: report.at + OUTLIER.afterS, point: [east + awayM, north + awayM], isWrong: true };
}

/** Returns the report that an aircraft sends at a time. Returns undefined if no receiver hears it. */
function createReportAt(
  transponder: Transponder,
  at: number,
  reportIndex: number,
  seed: number,
): PositionReport | undefined {
  const isOnGround = at < transponder.takeOff || at >= transponder.landing;
  if (isInReportGap(at, seed, isOnGround ? GAP_SHARE.ground : GAP_SHARE.air)) return undefined;
  const pose = truePoseAt(transponder, at);
  if (!isInReceptionArea([pose.east, pose.north])) return undefined;

  const isMoving = pose.speed > 1;
  const isEarlyGroundReport = reportIndex === earlyGroundReportIndex(transponder, seed);
  const onGround =
    isEarlyGroundReport || (isOnGround && !isReportedAirborneDueToSpeed(transponder, at, pose.speed, seed));
  const hasLanded = at >= transponder.landing;
  const repeatsTouchdown =
    hasLanded && isMoving && seededRandom(seed, TRANSPONDER_RANDOM_INDEX.repeatsTouchdown) < REPEATS_TOUCHDOWN_SHARE;
  const { course, speed } = repeatsTouchdown ? truePoseAt(transponder, transponder.landing - 1) : pose;
  const { hasHeading, hasCourse, hasSpeed, hasVerticalRate } = chooseReportedFields(
    isMoving,
    onGround,
    reportIndex,
    seed,
  );
  return {
    at,
    point: addPositionError(pose, isMoving, reportIndex, seed),
    onGround,
    height: roundTo(REPORTED_STEPS.feet, pose.height / FOOT_M) * FOOT_M,
    heading: hasHeading ? roundToTenth(pose.heading) : undefined,
    course: hasCourse ? roundToTenth(course) : undefined,
    speedKmh: hasSpeed ? Math.round(speed / KNOT_MPS) * KNOT_KMH : undefined,
    verticalRate: hasVerticalRate
      ? roundTo(REPORTED_STEPS.feetPerMinute, (pose.climbRate * MINUTE) / FOOT_M)
      : undefined,
    roll: onGround ? undefined : bankAngleAt(transponder, at, pose),
    isWrong: isEarlyGroundReport,
    source: receiverNameAt(at, seed),
  };
}

const roundTo = (step: number, value: number): number => Math.round(value / step) * step;
const roundToTenth = (value: number): number => Math.round(value * 10) / 10;

/** Whether the time `at` lies in a gap during which no reports arrive. Each span of `BLOCK_S` has at most one gap. */
function isInReportGap(at: number, seed: number, gapShare: number): boolean {
  const block = Math.floor(at / BLOCK_S);
  const blockSeed = seed + block * 7919;
  const hasGap = seededRandom(blockSeed, 2) < gapShare;
  if (!hasGap) return false;
  const gapS = GAP_S.min + seededRandom(blockSeed, 3) * (GAP_S.max - GAP_S.min);
  const gapStart = block * BLOCK_S + seededRandom(blockSeed, 1) * (BLOCK_S - gapS);
  return at > gapStart && at < gapStart + gapS;
}

/** Returns where an aircraft really is. Before and after its track, it stands still. */
function truePoseAt({ track, trackStartsAt }: Transponder, at: number): Pose {
  const trackS = at - trackStartsAt;
  const pose = poseAt(track(), trackS);
  const isOnTrack = trackS >= 0 && trackS <= durationOf(track());
  return isOnTrack ? pose : { ...pose, speed: 0 };
}

/**
 * Returns the index of the report in which an aircraft says that it is on the ground, although it has not landed yet.
 * Returns undefined for most aircraft.
 */
function earlyGroundReportIndex({ landing }: Transponder, seed: number): number | undefined {
  const hasEarlyReport = seededRandom(seed, TRANSPONDER_RANDOM_INDEX.earlyGroundReport) < EARLY_GROUND_REPORT.share;
  return hasEarlyReport ? Math.floor((landing - EARLY_GROUND_REPORT.beforeS) / REPORT_INTERVAL_S) : undefined;
}

/** Whether an aircraft on the runway reports that it is in the air, because its transponder decides by the speed. */
function isReportedAirborneDueToSpeed({ takeOff }: Transponder, at: number, speedMps: number, seed: number): boolean {
  const derivesFlagFromSpeed =
    seededRandom(seed, TRANSPONDER_RANDOM_INDEX.groundFlagFromSpeed) < GROUND_FLAG_FROM_SPEED.share;
  const maxSpeedOnGroundKmh = at < takeOff ? GROUND_FLAG_FROM_SPEED.takeOffKmh : GROUND_FLAG_FROM_SPEED.landingKmh;
  return derivesFlagFromSpeed && speedMps * 3.6 > maxSpeedOnGroundKmh;
}

/** Returns which of the optional fields a report contains. */
function chooseReportedFields(isMoving: boolean, onGround: boolean, reportIndex: number, seed: number) {
  const reportSeed = seed + reportIndex * 104_729;
  const reportHas = (field: keyof typeof FIELD_RANDOM_INDEX) =>
    seededRandom(reportSeed, FIELD_RANDOM_INDEX[field]) >= MISSING_SHARE;
  const aircraftReports = (field: keyof typeof NEVER_REPORTED_SHARE) =>
    seededRandom(seed, TRANSPONDER_RANDOM_INDEX[field]) >= NEVER_REPORTED_SHARE[field];

  const hasDirection = !isMoving || reportHas('direction');
  const hasSpeedWhileMoving = reportHas('speed') && (!onGround || aircraftReports('speedOnGround'));
  return {
    hasHeading: hasDirection && (onGround || aircraftReports('headingInAir')),
    hasCourse: hasDirection && (isMoving || !onGround),
    hasSpeed: isMoving ? hasSpeedWhileMoving : aircraftReports('speedWhileStanding'),
    hasVerticalRate: !onGround && reportHas('verticalRate'),
  };
}

/** Returns an aircraft's position as it reports it, with the usual small errors. */
function addPositionError({ east, north }: Pose, isMoving: boolean, reportIndex: number, seed: number): RegionPoint {
  const positionErrorM = (axisRandomIndex: number) => {
    const constantErrorM = (2 * seededRandom(seed, axisRandomIndex) - 1) * MAX_CONSTANT_ERROR_M;
    const varyingErrorM = isMoving ? normalRandom(seed + reportIndex, axisRandomIndex) * VARYING_ERROR_M : 0;
    return constantErrorM + varyingErrorM;
  };
  return [
    east + positionErrorM(TRANSPONDER_RANDOM_INDEX.eastError),
    north + positionErrorM(TRANSPONDER_RANDOM_INDEX.northError),
  ];
}

const GRAVITY = 9.81;
const TURN_SPAN_S = 4;

/** Returns how far an aircraft leans sideways in its current turn, in degrees. */
function bankAngleAt(transponder: Transponder, at: number, pose: Pose): number {
  const laterPose = truePoseAt(transponder, at + TURN_SPAN_S);
  const radiansPerS = toRadians(turnBetween(pose.course, laterPose.course)) / TURN_SPAN_S;
  const bankAngle = Math.atan((pose.speed * radiansPerS) / GRAVITY);
  return roundToTenth(toDegrees(bankAngle));
}

const RECEIVER_NAMES = { main: DEMONSTRATION.positions, backup: DEMONSTRATION.positionsBackup };
const INDEXES_PER_PERIOD = 31; // so each period has a random number of its own

/** Returns the name of the receiver that reports the aircraft's position at the time `at`. */
function receiverNameAt(at: number, seed: number): string {
  // so that not all aircraft change to the backup receiver at the same time
  const periodsShift = seededRandom(seed, TRANSPONDER_RANDOM_INDEX.backupPeriodsShift);
  const periodIndex = Math.floor(at / BACKUP.spanS + periodsShift);
  const randomIndex = TRANSPONDER_RANDOM_INDEX.backupReceiver + INDEXES_PER_PERIOD * periodIndex;
  const isBackup = seededRandom(seed, randomIndex) < BACKUP.share;
  return isBackup ? RECEIVER_NAMES.backup : RECEIVER_NAMES.main;
}
