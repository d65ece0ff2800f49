import { distance, type PlanPoint, type Polyline } from '../../../core/plan';
import { parseTaipeiTime } from '../../../core/taipei-time';
import { flightSeenInObservations, type ObservedCodes } from '../../../flights/boards';
import { expectedTimeMs, isTodayOrNearNow } from '../../../flights/flight-day';
import type { SchedulePayload, ScheduleRow } from '../../../flights/schedule-payload';
import type { MovementKind, ScenePoint } from '../aircraft-pose';
import { KMH_PER_MPS } from '../motion-units';

// ── Which flight the demonstration shows ──

const SCHEDULE_AGE_S = { min: -120, max: 300 }; // negative if the clocks differ
const DUE_IN_S = { min: -900, max: 5400 };
const OVER: readonly unknown[] = ['cancelled', 'departed', 'arrived'];

export const isStillToFly = ({ cancelled, completed, status_code }: ScheduleRow): boolean =>
  !cancelled && !completed && !OVER.includes(status_code);

/**
 * Returns the Kaohsiung arrival or departure whose expected time is closest to `now` (Unix seconds). Flights with a
 * reported aircraft do not count.
 */
export function pickLiveDemoService(
  schedule: SchedulePayload | null | undefined,
  kind: MovementKind,
  now: number,
  observations: readonly ObservedCodes[] = [],
): ScheduleRow | null {
  if (!Number.isFinite(now) || (kind !== 'arrival' && kind !== 'departure')) return null;
  if (!schedule || !isCurrentKaohsiungSchedule(schedule, now)) return null;
  let closestFlight: ScheduleRow | null = null;
  let smallestDifferenceS = Infinity;
  for (const flight of schedule.services ?? schedule.flights ?? []) {
    if (flight.airport !== 'RCKH' || flight.kind !== kind) continue;
    if (!isStillToFly(flight) || !isTodayOrNearNow(flight, now * 1000)) continue;
    const dueInS = expectedTimeMs(flight) / 1000 - now;
    const isDue = dueInS >= DUE_IN_S.min && dueInS <= DUE_IN_S.max;
    if (!isDue || Math.abs(dueInS) >= smallestDifferenceS) continue;
    if (flightSeenInObservations(flight, observations)) continue;
    closestFlight = flight;
    smallestDifferenceS = Math.abs(dueInS);
  }
  return closestFlight;
}

function isCurrentKaohsiungSchedule(schedule: SchedulePayload, now: number): boolean {
  if (schedule.airport !== 'RCKH' || schedule.status !== 'live' || schedule.service_date_verified !== true)
    return false;
  const ageS = now - parseTaipeiTime(schedule.fetched_at);
  return ageS >= SCHEDULE_AGE_S.min && ageS <= SCHEDULE_AGE_S.max;
}

// ── How the aircraft moves ──

type DemoRunway = {
  points: Polyline;
  thresholds?: readonly { ref: string; point: PlanPoint }[] | undefined;
};

export type RunwayDemoPose = {
  /** Here y is the height above the ground. */
  position: ScenePoint;
  yaw: number;
  height: number;
  /** km/h */
  speed: number;
  ground: boolean;
  phase: '降落進場示意' | '落地減速示意' | '降落示意結束' | '起飛滑跑示意' | '離地爬升示意';
  finished: boolean;
};

/** `station` is in metres from the runway's first point, `speed` in m/s. */
type Progress = Pick<RunwayDemoPose, 'height' | 'speed' | 'phase' | 'finished'> & { station: number };

const LANDING = { speedMps: 65, approachM: 2400, touchdownM: 300, rollM: 1000, slope: Math.tan((3 * Math.PI) / 180) };
const APPROACH_S = LANDING.approachM / LANDING.speedMps;
const BRAKING_S = (2 * LANDING.rollM) / LANDING.speedMps;
const TAKEOFF = { startM: 60, accelerationMps2: 2.3, rollS: 32, gradient: 0.08, beyondEndM: 1200 };
const ON_GROUND_M = 0.01;

/**
 * Returns the pose `elapsed` seconds after the start of a demonstrated landing or take-off. The aircraft moves from the
 * runway's first point to its second.
 */
export function demoRunwayMovement(
  { points: [from, to], thresholds }: DemoRunway,
  kind: MovementKind,
  elapsed: number,
  { thresholdRef = '09' } = {},
): RunwayDemoPose {
  const length = distance(to, from);
  const ux = (to[0] - from[0]) / length;
  const uz = (to[1] - from[1]) / length;
  const threshold = thresholds?.find(({ ref }) => ref === thresholdRef)?.point ?? from;
  const touchdown = (threshold[0] - from[0]) * ux + (threshold[1] - from[1]) * uz + LANDING.touchdownM;
  const t = Math.max(0, elapsed);
  const { station, height, speed, phase, finished } =
    kind === 'arrival' ? landingProgressAt(t, touchdown) : takeoffProgressAt(t, length);
  return {
    position: [from[0] + ux * station, height, from[1] + uz * station],
    yaw: Math.atan2(-uz, ux),
    height,
    speed: speed * KMH_PER_MPS,
    ground: height < ON_GROUND_M,
    phase,
    finished,
  };
}

function landingProgressAt(t: number, touchdown: number): Progress {
  const { speedMps, approachM, slope } = LANDING;
  if (t < APPROACH_S) {
    const remainingM = approachM - speedMps * t;
    return {
      station: touchdown - remainingM,
      height: remainingM * slope,
      speed: speedMps,
      phase: '降落進場示意',
      finished: false,
    };
  }
  const brakedS = Math.min(BRAKING_S, t - APPROACH_S);
  const speed = speedMps * (1 - brakedS / BRAKING_S);
  return {
    station: touchdown + ((speedMps + speed) / 2) * brakedS,
    height: 0,
    speed,
    phase: speed > 0 ? '落地減速示意' : '降落示意結束',
    finished: t >= APPROACH_S + BRAKING_S,
  };
}

function takeoffProgressAt(t: number, runwayLength: number): Progress {
  const { startM, accelerationMps2, rollS, gradient, beyondEndM } = TAKEOFF;
  const rolledS = Math.min(t, rollS);
  const speed = accelerationMps2 * rolledS;
  const rolledM = (speed * rolledS) / 2;
  const flownM = speed * (t - rolledS);
  const station = startM + rolledM + flownM;
  return {
    station,
    height: flownM * gradient,
    speed,
    phase: t < rollS ? '起飛滑跑示意' : '離地爬升示意',
    finished: station >= runwayLength + beyondEndM,
  };
}
