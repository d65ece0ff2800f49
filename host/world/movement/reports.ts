import type { Flight } from '../flight';
import { chance, deviation, seedOf } from '../random';
import { isCovered, type RegionPoint, turnBetween } from '../region';
import { DEMONSTRATION } from '../responses/labels';
import { MINUTE } from '../taipei';
import { SEEN_PARKED_S } from '../timetable/reservations';
import { createPose, durationOf, poseAt, type Track } from './track';

/** Anything that sends its position: a flight of the plan, or one that only passes by. */
export type Transponder = {
  address: string;
  callsign: string;
  type: string;
  registration?: string;
  /** Unix seconds of the track's first pose. */
  start: number;
  track(): Track;
  /** While it sends. */
  from: number;
  to: number;
  takeOff: number;
  landing: number;
  flight?: Flight;
  /** Nobody has told it yet which flight it will be. */
  isIdle?: boolean;
};

/** One position as a receiver got it. */
export type Fix = {
  /** Unix seconds. */
  at: number;
  point: RegionPoint;
  /** As the transponder says it, which may be wrong on the runway. */
  onGround: boolean;
  /** Metres above the sea, in steps of 25 feet. */
  height: number;
  heading?: number;
  track?: number;
  speedKmh?: number;
  /** Feet a minute, in steps of 64. */
  verticalRate?: number;
  /** Degrees, right wing down; only in the air. */
  roll?: number;
  source: string;
  /** Far from where the aircraft is, or on the ground while it flies, as receivers now and then report. */
  wrong?: boolean;
};

const SLOT_S = 8; // one fix in each, 5 to 11 s after the one before
const FOOT_M = 0.3048;
const OFFSET_M = 0.8; // error that an aircraft's receiver keeps, at most
const JITTER_M = 0.6; // and one that comes and goes while it moves
const BLOCK_S = 4 * MINUTE; // silences are drawn for such spans
const SILENT_SHARE = { ground: 0.12, air: 0.06 };
const SILENCE_S = { min: 12, max: 30 };
/** Many transponders go by their speed, not by their wheels: km/h above which they say that they fly. */
const LATE_FLAG = { share: 0.6, landingKmh: 140, takeOffKmh: 170 };
/** Of single fixes, and of aircraft that tell no speed while they stand. */
const MISSING_SHARE = { speed: 0.03, course: 0.03, verticalRate: 0.03, standing: 0.15 };
/** Of the spans in which the other receiver has an aircraft. */
const BACKUP = { share: 0.1, spanS: 5 * MINUTE };
const OUTLIER = { share: 0.0015, awayM: { air: 9000, ground: 1200 }, afterS: 2 }; // besides a true fix, so that leaving it out leaves no gap
/** Of aircraft: those that repeat speed and course from the air until they park, and those that tell no speed on the ground. */
const GROUND_SHARE = { repeats: 0.08, noSpeed: 0.05 };
/** Of landings: those with one ground flag on the approach, so long before the touchdown. */
const SLIP = { share: 0.1, beforeS: 40 };

const transponders = new WeakMap<Flight, Transponder>();

/** An aircraft at its stand, long before its flight. */
export const idleTransponderOf = (flight: Flight): Transponder | undefined =>
  flight.stood && { ...transponderOf(flight), ...flight.stood, isIdle: true };

/** A flight's transponder is on from shortly before the pushback until some time after it has parked. */
export function transponderOf(flight: Flight): Transponder {
  let known = transponders.get(flight);
  if (!known) transponders.set(flight, (known = newTransponder(flight)));
  return known;
}

function newTransponder(flight: Flight): Transponder {
  return {
    address: flight.aircraft.address,
    callsign: flight.service.callsign,
    type: flight.aircraft.type,
    ...(flight.aircraft.registration && { registration: flight.aircraft.registration }),
    start: flight.start,
    track: flight.track,
    from: flight.sendsFrom ?? flight.start - (flight.departure ? SEEN_PARKED_S.beforePushback : 0),
    to: flight.sendsUntil ?? flight.end + (flight.arrival ? SEEN_PARKED_S.afterArrival : 0),
    takeOff: flight.takeOff,
    landing: flight.landing,
    flight,
  };
}

const pose = createPose();
const soon = createPose();
const GRAVITY = 9.81;
const TURN_LOOK_S = 4;

/** The bank that a level turn needs at this speed. */
function rollAt(transponder: Transponder, at: number): number {
  poseAt(transponder.track(), at + TURN_LOOK_S - transponder.start, soon);
  const turn = (turnBetween(pose.track, soon.track) * Math.PI) / 180 / TURN_LOOK_S;
  return Math.round((Math.atan((pose.speed * turn) / GRAVITY) * 1800) / Math.PI) / 10;
}

/** The fixes of the last `span` seconds that have reached the receivers by now, newest first. */
export function fixesBefore(transponder: Transponder, now: number, span: number): Fix[] {
  const seed = seedOf(transponder.address);
  const fixes: Fix[] = [];
  for (let slot = Math.floor(now / SLOT_S); slot * SLOT_S > now - span - SLOT_S; slot--) {
    const at = slot * SLOT_S + Math.round(chance(seed, slot) * 30) / 10;
    if (at > now || at < now - span || at < transponder.from || at > transponder.to) continue;
    const fix = fixAt(transponder, at, seed, slot);
    if (!fix) continue;
    const moves = !fix.onGround || (fix.speedKmh ?? 0) > 0;
    if (moves && at + OUTLIER.afterS <= now && chance(seed, slot + 31) < OUTLIER.share) fixes.push(outlierAfter(fix));
    fixes.push(fix);
  }
  return fixes;
}

function outlierAfter(fix: Fix): Fix {
  const awayM = OUTLIER.awayM[fix.onGround ? 'ground' : 'air'];
  return { ...fix, at: fix.at + OUTLIER.afterS, point: [fix.point[0] + awayM, fix.point[1] + awayM], wrong: true };
}

function fixAt(transponder: Transponder, at: number, seed: number, slot: number): Fix | undefined {
  const isDown = at < transponder.takeOff || at >= transponder.landing;
  const block = Math.floor(at / BLOCK_S);
  const blockSeed = seed + block * 7919;
  const silenceS = SILENCE_S.min + chance(blockSeed, 3) * (SILENCE_S.max - SILENCE_S.min);
  const silentFrom = block * BLOCK_S + chance(blockSeed, 1) * (BLOCK_S - silenceS);
  const silent = chance(blockSeed, 2) < (isDown ? SILENT_SHARE.ground : SILENT_SHARE.air);
  if (silent && at > silentFrom && at < silentFrom + silenceS) return undefined;

  const track = transponder.track();
  poseAt(track, at - transponder.start, pose);
  if (at < transponder.start || at - transponder.start > durationOf(track)) pose.speed = 0;
  if (!isCovered([pose.east, pose.north])) return undefined;
  const moving = pose.speed > 1;
  const error = (axis: number) =>
    (2 * chance(seed, axis) - 1) * OFFSET_M + (moving ? deviation(seed + slot, axis) * JITTER_M : 0);
  const isBackup = chance(seed, 12 + 31 * Math.floor(at / BACKUP.spanS + chance(seed, 13))) < BACKUP.share;
  const flagKmh = at < transponder.takeOff ? LATE_FLAG.takeOffKmh : LATE_FLAG.landingKmh;
  const slips = chance(seed, 16) < SLIP.share && slot === Math.floor((transponder.landing - SLIP.beforeS) / SLOT_S);
  const onGround = slips || (isDown && !(chance(seed, 14) < LATE_FLAG.share && pose.speed * 3.6 > flagKmh));
  const tells = (field: keyof typeof MISSING_SHARE, n: number) =>
    chance(seed + slot * 104_729, n) >= MISSING_SHARE[field];
  const tellsCourse = !moving || tells('course', 1);
  const isMute = onGround && chance(seed, 17) < GROUND_SHARE.noSpeed;
  const tellsSpeed = moving ? !isMute && tells('speed', 2) : chance(seed, 15) >= MISSING_SHARE.standing;
  const repeats = moving && at >= transponder.landing && chance(seed, 18) < GROUND_SHARE.repeats;
  const told = repeats ? poseAt(track, transponder.landing - 1 - transponder.start, soon) : pose;
  return {
    at,
    point: [pose.east + error(7), pose.north + error(8)],
    onGround,
    height: Math.round(pose.height / (25 * FOOT_M)) * 25 * FOOT_M,
    // some transponders leave out the nose's course in the air, others the track on the ground
    ...(tellsCourse && (onGround || chance(seed, 11) > 0.1) && { heading: Math.round(pose.heading * 10) / 10 }),
    ...(tellsCourse && (!onGround || moving) && { track: Math.round(told.track * 10) / 10 }),
    ...(tellsSpeed && { speedKmh: Math.round(told.speed / 0.514) * 1.852 }),
    ...(!onGround &&
      tells('verticalRate', 3) && { verticalRate: Math.round((pose.climb * MINUTE) / FOOT_M / 64) * 64 }),
    ...(!onGround && { roll: rollAt(transponder, at) }),
    ...(slips && { wrong: true }),
    source: isBackup ? DEMONSTRATION.positionsBackup : DEMONSTRATION.positions,
  };
}
