import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { POSE_GROUND_Y } from '../aircraft-pose';
import { isNumber, wrapAngle, yawOfHeading } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { runwayEndInUse } from './end';
import { type RunwayProjection, runwayProjection } from './evidence';
import { runwaysOf } from './runways';

type RunwayActivity = {
  id: string;
  code?: string;
  /** Designator of the runway end in use. */
  runway: string;
  /** "runway" means: fast on the runway, but neither landing nor take-off is certain. */
  kind: 'departure' | 'arrival' | 'runway';
  state: string;
  /** Sort key: metres along the runway in the direction of travel. */
  order: number;
};

export type RunwayActivityAirport = Pick<AirportSceneData, 'features'> & {
  meta: Pick<AirportSceneData['meta'], 'bearing'>;
};
export type RunwayActivityAircraft = Pick<ObservedAircraft, 'id'> & Partial<ObservedAircraft>;

const MAX_TURN = (15 * Math.PI) / 180; // maximum difference from the runway's direction
const RECENT_S = { from: -15, until: 120 };
const HIGH_Y = 65; // scene height above which an aircraft was certainly flying
const MAX_SINCE_FLIGHT_S = 180; // an aircraft on the runway has landed if it was reported flying within this time
const NEAR_AIRPORT = { maxAltitudeM: 1300, maxCrossM: 180, minKmh: 100 };
const CLIMB_FPM = 100;
const FAST_KMH = 80;

/**
 * Returns what an aircraft does on a runway and which end it uses, or null if it uses none. `now` is the server's time.
 */
export function classifyRunwayActivity(
  airport: RunwayActivityAirport,
  aircraft: RunwayActivityAircraft,
  now: number,
): RunwayActivity | null {
  const { id, code, track, altitude_m, position } = aircraft;
  if (!isNumber(track) || !isNumber(altitude_m) || !Array.isArray(position)) return null;
  const yaw = yawOfHeading(track, airport.meta.bearing);
  for (const runway of runwaysOf(airport)) {
    const projection = runwayProjection(runway, position, yaw);
    if (!projection || Math.abs(wrapAngle(projection.yaw - yaw)) > MAX_TURN) continue;
    const activity = classifyActivity(projection, aircraft, altitude_m, now);
    if (activity) return { id, code, runway: runwayEndInUse(runway.name ?? '', track), ...activity };
  }
  return null;
}

// Limits for the position relative to the runway. Shares are of its length.
const BESIDE_M = 8;
const BEFORE_RUNWAY_M = 40;
/** Slow aircraft within this distance from the start of the runway count as departing. Others only cross it. */
const LINE_UP_M = 450;
const CLIMB_OUT = { fromM: 300, beyondM: 3000 };
const APPROACH = { beforeM: 18000, runwayShare: 0.45 };
const JUST_ABOVE_M = 25;

type Activity = Pick<RunwayActivity, 'kind' | 'state' | 'order'>;

/** Returns the activity at a position on or near a runway, or null if the aircraft only passes by. */
function classifyActivity(
  projection: RunwayProjection,
  aircraft: RunwayActivityAircraft,
  altitude: number,
  now: number,
): Activity | null {
  const recentReports = (aircraft.history ?? []).filter(
    ({ observed_at }) => now - observed_at >= RECENT_S.from && now - observed_at < RECENT_S.until,
  );
  const recently: RecentMovement = {
    wasHigh: recentReports.some(({ on_ground, position }) => !on_ground && position[1] > HIGH_Y),
    wasOnGround: recentReports.some(({ on_ground }) => on_ground),
  };
  if (aircraft.on_ground) return classifyRolling(projection, aircraft, recently, now);
  return (
    classifyClimbOrApproach(projection, aircraft, recently, altitude) ??
    classifyFastAircraftOverRunway(projection, aircraft, recently)
  );
}

/** What earlier reports show. */
type RecentMovement = { wasHigh: boolean; wasOnGround: boolean };

const isOverRunway = ({ runway, along, cross, length }: RunwayProjection, { maxBeforeStartM = 0 } = {}): boolean =>
  Math.abs(cross) < (runway.width ?? 0) / 2 + BESIDE_M && along >= -maxBeforeStartM && along < length;

/** Classifies an aircraft that is reported on the ground. */
function classifyRolling(
  projection: RunwayProjection,
  { groundSamples = 0, lastAirborne, matchedService, speed_kmh }: RunwayActivityAircraft,
  { wasHigh }: RecentMovement,
  now: number,
): Activity | null {
  const { along } = projection;
  const speed = speed_kmh ?? 0;
  if (groundSamples < 2 || !isOverRunway(projection, { maxBeforeStartM: BEFORE_RUNWAY_M })) return null;
  if (wasHigh) return { kind: 'arrival', state: '落地滑跑中', order: along };
  const hasLanded = lastAirborne !== undefined && now - lastAirborne <= MAX_SINCE_FLIGHT_S;
  const isTaxiingAcross = along >= LINE_UP_M && speed < FAST_KMH;
  if (matchedService?.kind === 'arrival' || hasLanded || isTaxiingAcross) return null;
  return { kind: 'departure', state: speed >= FAST_KMH ? '跑道加速中' : '跑道端低速航機', order: along };
}

/** Classifies a flying aircraft near the runway that climbs or descends. */
function classifyClimbOrApproach(
  { along, cross, length }: RunwayProjection,
  { matchedService, speed_kmh, vertical_rate }: RunwayActivityAircraft,
  { wasOnGround }: RecentMovement,
  altitude: number,
): Activity | null {
  const isNear =
    (speed_kmh ?? 0) > NEAR_AIRPORT.minKmh &&
    altitude < NEAR_AIRPORT.maxAltitudeM &&
    Math.abs(cross) < NEAR_AIRPORT.maxCrossM;
  if (!isNear) return null;
  const service = matchedService?.kind;
  const isClimbing = (vertical_rate ?? 0) > CLIMB_FPM && along > CLIMB_OUT.fromM && along < length + CLIMB_OUT.beyondM;
  if (isClimbing && (service === 'departure' || wasOnGround)) {
    return { kind: 'departure', state: '離場爬升中', order: along };
  }
  const isDescending = (vertical_rate ?? 0) < -CLIMB_FPM;
  const isLevelBeforeRunway = along < 0 && isNumber(vertical_rate) && Math.abs(vertical_rate) <= CLIMB_FPM;
  const isWithinApproach = along > -APPROACH.beforeM && along < APPROACH.runwayShare * length;
  const isApproaching = isWithinApproach && (isDescending || isLevelBeforeRunway);
  if (service === 'departure' || !isApproaching) return null;
  return { kind: 'arrival', state: along < 0 ? '進場中' : '跑道接地區觀測', order: Math.abs(along) };
}

/** Classifies a fast aircraft that is reported as flying just above the runway. Perhaps it is in fact rolling on it. */
function classifyFastAircraftOverRunway(
  projection: RunwayProjection,
  { matchedService, speed_kmh, vertical_rate, position }: RunwayActivityAircraft,
  { wasHigh, wasOnGround }: RecentMovement,
): Activity | null {
  const y = position?.[1];
  const isLow = isNumber(y) && y - POSE_GROUND_Y < JUST_ABOVE_M;
  const isLevel = Math.abs(vertical_rate ?? 0) <= CLIMB_FPM;
  if ((speed_kmh ?? 0) < FAST_KMH || !isLow || !isLevel || !isOverRunway(projection)) return null;
  const activity = { state: '跑道高速航機（起降待確認）', order: projection.along };
  const service = matchedService?.kind;
  if (service === 'arrival' || wasHigh) return { kind: 'arrival', ...activity };
  return { kind: service === 'departure' || wasOnGround ? 'departure' : 'runway', ...activity };
}
