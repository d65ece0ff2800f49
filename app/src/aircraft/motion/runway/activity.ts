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
const AIRBORNE_S = 180; // time after a report from the air in which an aircraft on the runway counts as landed
const NEAR_AIRPORT = { altitude: 1300, lateral: 180, speed: 100 };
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

/** Returns the activity at a position on or near a runway. The first rule that holds decides. */
function classifyActivity(
  { runway, along, cross, length }: RunwayProjection,
  aircraft: RunwayActivityAircraft,
  altitude: number,
  now: number,
): Pick<RunwayActivity, 'kind' | 'state' | 'order'> | null {
  const { on_ground, vertical_rate, lastAirborne, groundSamples = 0, history = [] } = aircraft;
  const service = aircraft.matchedService?.kind;
  const speed = aircraft.speed_kmh ?? 0;
  const y = aircraft.position?.[1];
  const lateral = Math.abs(cross);
  const onStrip = lateral < (runway.width ?? 0) / 2 + 8;

  const recent = history.filter(
    ({ observed_at }) => now - observed_at >= RECENT_S.from && now - observed_at < RECENT_S.until,
  );
  const recentlyHigh = recent.some((sample) => !sample.on_ground && sample.position[1] > HIGH_Y);
  const recentlyOnGround = recent.some((sample) => sample.on_ground);

  if (on_ground) {
    if (groundSamples < 2 || !onStrip || along < -40 || along >= length) return null;
    if (recentlyHigh) return { kind: 'arrival', state: '落地滑跑中', order: along };
    const hasLanded = lastAirborne !== undefined && now - lastAirborne <= AIRBORNE_S;
    if (service === 'arrival' || hasLanded || (along >= 450 && speed < FAST_KMH)) return null;
    return { kind: 'departure', state: speed >= FAST_KMH ? '跑道加速中' : '跑道端低速航機', order: along };
  }

  const isNear = speed > NEAR_AIRPORT.speed && altitude < NEAR_AIRPORT.altitude && lateral < NEAR_AIRPORT.lateral;
  const isDeparting = service === 'departure' || recentlyOnGround;
  if (isNear && (vertical_rate ?? 0) > CLIMB_FPM && isDeparting && along > 300 && along < length + 3000) {
    return { kind: 'departure', state: '離場爬升中', order: along };
  }
  const isLevel = isNumber(vertical_rate) && Math.abs(vertical_rate) <= CLIMB_FPM;
  const isDescending = (vertical_rate ?? 0) < -CLIMB_FPM || (along < 0 && isLevel);
  if (isNear && service !== 'departure' && isDescending && along > -18000 && along < 0.45 * length) {
    return { kind: 'arrival', state: along < 0 ? '進場中' : '跑道接地區觀測', order: Math.abs(along) };
  }

  const isLow = isNumber(y) && y - POSE_GROUND_Y < 25;
  if (speed < FAST_KMH || !isLow || !onStrip || along < 0 || along >= length) return null;
  if (Math.abs(vertical_rate ?? 0) > CLIMB_FPM) return null;
  const kind = service === 'arrival' || recentlyHigh ? 'arrival' : isDeparting ? 'departure' : 'runway';
  return { kind, state: '跑道高速航機（起降待確認）', order: along };
}
