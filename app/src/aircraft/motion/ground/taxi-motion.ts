import { MathUtils } from 'three';
import type { PlanPoint } from '../../../core/plan';
import type { Footprint } from '../../placement/footprints';
import { clampTimeStep } from '../motion-units';
import type { TaxiRoute } from './planner';
import type { RouteBlockScanner } from './route-block-scanner';

export type LocatedStation = { point: PlanPoint; yaw: number; limit: number };
export type MotionRoute = Pick<TaxiRoute, 'stations' | 'length' | 'model'>;

export type TaxiMotionRoute = MotionRoute &
  Pick<TaxiRoute, 'initialSpeed' | 'airLength'> & { layout: { center: Readonly<PlanPoint>; yaw: number } };

export type MotionSample = {
  point: Readonly<PlanPoint>;
  yaw: number;
  /** m/s */
  speed: number;
  /** Metres from the start of the route. */
  distance: number;
  remaining: number;
  /** Whether the aircraft has parked at the end of the route. It does not move again. */
  parked: boolean;
  /** Whether something ahead has slowed down or stopped the aircraft. */
  blocked: boolean;
  phase: string;
  /** Whether the landing must be given up, because the runway is occupied or the aircraft became too slow to fly. */
  aborted: boolean;
  reason: 'runway-obstructed' | 'invalid-airborne-speed' | null;
};

export type TaxiMotion = {
  /** Moves the aircraft on by up to 0.1 s. Always returns the same record with new values. */
  sample(dt: number, occupants?: readonly Footprint[]): MotionSample;
};

export type TaxiMotionOptions = {
  locate(route: MotionRoute, distance: number): LocatedStation;
  clear(
    model: string,
    point: Readonly<PlanPoint>,
    yaw: number,
    occupants: readonly Footprint[],
    distance: number,
  ): boolean;
  /** Finds the first place where the route is blocked. By default, every metre is tested, which is slower. */
  blockedAt?: RouteBlockScanner;
  /** Whether a landing is given up when something is in its way. Otherwise the aircraft would stop in the air. */
  abortAirborne?: boolean;
};

const BRAKE_MPS2 = 1.25;
const ACCELERATION_MPS2 = 0.45;
const LOOK_AHEAD = { minM: 12, seconds: 8 };
const SCAN = { minM: 15, beyondStopM: 8 };
const STOP_SHORT_M = 3;
const AT_END_M = 0.035;
const STAND_NEAR_M = 85;
const MIN_FLIGHT_MPS = 1;

/** Returns the highest speed from which an aircraft can slow down to `endSpeed` within a distance. */
export const maxSpeedBefore = (endSpeed: number, brakeMps2: number, distance: number): number =>
  Math.sqrt(endSpeed ** 2 + 2 * brakeMps2 * Math.max(0, distance));

/** Returns how many metres ahead speed limits are considered. */
export const lookAheadDistance = (speed: number, remaining: number): number =>
  Math.min(remaining, Math.max(LOOK_AHEAD.minM, LOOK_AHEAD.seconds * speed));

/** Returns how many metres ahead the route is tested for other aircraft: the braking distance and a little more. */
export const scanDistance = (speed: number, brakeMps2: number): number =>
  Math.max(SCAN.minM, speed ** 2 / (2 * brakeMps2) + SCAN.beyondStopM);

/** Returns the highest speed from which an aircraft can still stop three metres before an obstacle. */
export const maxStoppingSpeed = (blocked: number, brakeMps2: number): number =>
  maxSpeedBefore(0, brakeMps2, blocked - STOP_SHORT_M);

export const nextSpeed = (speed: number, target: number, brakeMps2: number, dt: number): number =>
  Math.max(0, speed + MathUtils.clamp(target - speed, -brakeMps2 * dt, ACCELERATION_MPS2 * dt));

/** Moves an aircraft along a route to its end. It slows down in bends and stops before other aircraft. */
export function createTaxiMotion(
  route: TaxiMotionRoute,
  {
    locate,
    clear,
    blockedAt = createBlockedDistanceFinder(route, { locate, clear }),
    abortAirborne = false,
  }: TaxiMotionOptions,
): TaxiMotion {
  const { length, layout, airLength = 0, initialSpeed = 0, model = '' } = route;
  let distance = 0;
  let speed = initialSpeed;
  let parked = false;
  const result: MotionSample = {
    point: layout.center,
    yaw: layout.yaw,
    speed,
    distance,
    remaining: length,
    parked,
    blocked: false,
    phase: '',
    aborted: false,
    reason: null,
  };

  function writeSample(
    point: Readonly<PlanPoint>,
    yaw: number,
    blocked: boolean,
    reason: MotionSample['reason'] = null,
  ) {
    result.point = point;
    result.yaw = yaw;
    result.speed = speed;
    result.distance = distance;
    result.remaining = length - distance;
    result.parked = parked;
    result.blocked = blocked;
    result.phase = phaseOf(result);
    result.aborted = reason !== null;
    result.reason = reason;
    return result;
  }

  return {
    sample(dt, occupants = []) {
      if (parked) return writeSample(layout.center, layout.yaw, false);
      const step = clampTimeStep(dt);
      const currentPose = locate(route, distance);
      const mayAbort = abortAirborne && distance < airLength;
      const lookAheadM = lookAheadDistance(speed, length - distance);
      let target = Math.min(
        currentPose.limit,
        maxSpeedBefore(locate(route, distance + lookAheadM).limit, BRAKE_MPS2, lookAheadM),
      );
      let blocked = false;

      if (occupants.length) {
        const end = Math.min(length, distance + scanDistance(speed, BRAKE_MPS2));
        const block = blockedAt(distance, end, occupants);
        if (block !== null && mayAbort) {
          if (block <= airLength + STOP_SHORT_M)
            return writeSample(currentPose.point, currentPose.yaw, true, 'runway-obstructed');
        } else if (block !== null) {
          blocked = true;
          target = Math.min(target, maxStoppingSpeed(block - distance - speed * step, BRAKE_MPS2));
        }
      }
      if (mayAbort && target < MIN_FLIGHT_MPS) {
        return writeSample(currentPose.point, currentPose.yaw, false, 'invalid-airborne-speed');
      }

      const newSpeed = nextSpeed(speed, target, BRAKE_MPS2, step);
      const nextDistance = Math.min(length, distance + ((speed + newSpeed) / 2) * step);
      let nextPose = locate(route, nextDistance);
      if (clear(model, nextPose.point, nextPose.yaw, occupants, nextDistance)) {
        distance = nextDistance;
        speed = newSpeed;
      } else {
        if (mayAbort) return writeSample(currentPose.point, currentPose.yaw, true, 'runway-obstructed');
        nextPose = currentPose;
        speed = 0;
        blocked = true;
      }
      if (length - distance < AT_END_M && clear(model, layout.center, layout.yaw, occupants, length)) {
        distance = length;
        speed = 0;
        parked = true;
        return writeSample(layout.center, layout.yaw, false);
      }
      return writeSample(nextPose.point, nextPose.yaw, blocked);
    },
  };
}

/**
 * Returns the next whole metre. Obstacles are searched for only at whole metres, so that they are found at the same
 * distance in every frame and the aircraft brakes evenly.
 */
export const nextWholeMetre = (distance: number): number => Math.floor(distance) + 1;

function createBlockedDistanceFinder(
  route: MotionRoute,
  { locate, clear: isPositionClear }: Pick<TaxiMotionOptions, 'locate' | 'clear'>,
): RouteBlockScanner {
  return (from, to, occupants) => {
    for (let distance = from; distance <= to; distance = nextWholeMetre(distance)) {
      const { point, yaw } = locate(route, distance);
      if (!isPositionClear(route.model ?? '', point, yaw, occupants, distance)) return distance;
    }
    return null;
  };
}

function phaseOf({ parked, blocked, remaining }: MotionSample): string {
  if (parked) return '停妥（模型估算）';
  if (blocked) return '滑行等待（模型估算）';
  return remaining < STAND_NEAR_M ? '進位（模型估算）' : '滑行（模型估算）';
}
