import type { PlanPoint } from '../../../core/plan';
import type { Footprint } from '../../placement/footprints';
import { aircraftProfileFor } from '../../types/profiles';
import { clampTimeStep, isNumber } from '../motion-units';
import type { DeparturePlan } from './departure-segments';
import type { TaxiRoute } from './planner';
import {
  createGroundDispatch,
  type DispatchActorKey,
  type DispatchActorState,
  type DispatchOptions,
  type GroundDispatch,
  type GroundDispatchState,
  type GroundPose,
} from './pushback-crew';
import {
  type LocatedStation,
  lookAheadDistance,
  type MotionSample,
  maxSpeedBefore,
  maxStoppingSpeed,
  nextSpeed,
  nextWholeMetre,
  scanDistance,
} from './taxi-motion';

export type DepartureSample = Omit<MotionSample, 'parked' | 'phase' | 'aborted' | 'reason'> & {
  parked: false;
  /**
   * Status text. Undefined while the paths of the withdrawing ground crew are planned. `groundDispatch.label` is shown
   * then.
   */
  phase?: string;
  reverse: boolean;
  /** Whether the aircraft stands at the holding point. */
  finished: boolean;
  /** Whether the pushback is over, but the ground crew is still withdrawing. */
  pushStopped: boolean;
  groundDispatch: GroundDispatchState | null;
};

export type DepartureMotion = {
  /** Moves the aircraft on by up to 0.1 s. Always returns the same record with new values. */
  sample(dt: number, occupants?: readonly Footprint[]): DepartureSample;
};

export type PendingDispatchOptions = DispatchOptions & {
  /**
   * Whether the other options are still incomplete. If so, the departure motion requests them again when `sample` is
   * next called.
   */
  pending?: boolean;
  label?: string;
  /** Where the ground crew is drawn while `pending` is set, that is, while its routes are still being searched. */
  actors?: Partial<Record<DispatchActorKey, GroundPose>>;
};
export type DepartureMotionOptions = {
  locate(route: Pick<TaxiRoute, 'stations'>, distance: number): LocatedStation;
  clear(model: string, point: PlanPoint, yaw: number, occupants: readonly Footprint[]): boolean;
  serviceClear?(actor: DispatchActorState, occupants: readonly Footprint[]): boolean;
  serviceReady?(): boolean;
  dispatchOptions?: PendingDispatchOptions | ((pose: GroundPose) => PendingDispatchOptions);
};

const BRAKE_MPS2 = 0.8;
const MAX_START_MPS = 1.8;
const LIMIT_ERROR_MPS = 1e-8;
const AT_END = { distance: 0.035, speed: Infinity };
const EXACTLY_AT_END = { distance: 1e-4, speed: 0.08 };
const PLANNING_LABEL = '地勤撤離路徑準備中（推估）';

/**
 * Pushes an aircraft back, lets the crew withdraw, and taxis the aircraft to its holding point. With `start`, continues
 * a pushback that other code began. Throws if `start` has a position or speed that a pushback cannot have.
 */
export function createDepartureMotion(
  plan: DeparturePlan,
  { locate, clear, serviceClear = () => true, serviceReady = () => true, dispatchOptions = {} }: DepartureMotionOptions,
  start?: { distance: number; speed: number },
): DepartureMotion {
  const { model, pushLength, length } = plan;
  const [pushback, taxi] = plan.segments.map((segment) => ({ ...segment, model }));
  const pushEnd = pushback.stations[pushback.stations.length - 1];
  if (start && !isSafeStart(start)) throw new RangeError('Unsafe departure start');
  const end = start ? EXACTLY_AT_END : AT_END;

  let segment = pushback;
  let distance = start?.distance ?? 0;
  let speed = start?.speed ?? 0;
  let pushStopped = false;
  let finished = false;
  let crew: GroundDispatch | null = null;
  let crewState: GroundDispatchState | null = null;

  function isSafeStart(from: { distance: number; speed: number }): boolean {
    if (!isNumber(from.distance) || from.distance < 0 || from.distance >= pushLength) return false;
    if (!isNumber(from.speed) || from.speed < 0 || from.speed > MAX_START_MPS) return false;
    return from.speed <= locate(pushback, from.distance).limit + LIMIT_ERROR_MPS;
  }

  const result: DepartureSample = {
    point: pushback.stations[0].point,
    yaw: pushback.stations[0].yaw,
    speed,
    distance,
    remaining: length - distance,
    parked: false,
    blocked: false,
    reverse: true,
    finished,
    pushStopped,
    groundDispatch: null,
  };

  let others: readonly Footprint[] = [];
  const isFreeForAircraft = ({ point, yaw }: GroundPose) => clear(model, point, yaw, others);
  const isFreeForCrew = (crewMember: DispatchActorState) => serviceClear(crewMember, others);

  /** Moves the aircraft along its segment. Returns whether something is in the way. */
  function moveAircraft(dt: number): boolean {
    const remaining = segment.length - distance;
    const lookAheadM = lookAheadDistance(speed, remaining);
    const limitAhead = locate(segment, distance + lookAheadM).limit;
    let target = Math.min(locate(segment, distance).limit, maxSpeedBefore(limitAhead, BRAKE_MPS2, lookAheadM));
    if (start) target = Math.min(target, maxSpeedBefore(0, BRAKE_MPS2, remaining - speed * dt));
    let blocked = false;
    if (others.length) {
      const scanned = distance + Math.min(remaining, scanDistance(speed, BRAKE_MPS2));
      for (let metre = distance; metre <= scanned && !blocked; metre = nextWholeMetre(metre)) {
        if (isFreeForAircraft(locate(segment, metre))) continue;
        blocked = true;
        target = Math.min(target, maxStoppingSpeed(metre - distance - speed * dt, BRAKE_MPS2));
      }
    }

    const nextSpeedMps = nextSpeed(speed, target, BRAKE_MPS2, dt);
    const nextDistance = Math.min(segment.length, distance + ((speed + nextSpeedMps) / 2) * dt);
    if (isFreeForAircraft(locate(segment, nextDistance))) {
      distance = nextDistance;
      speed = nextSpeedMps;
    } else {
      speed = 0;
      blocked = true;
    }

    if (segment.length - distance >= end.distance || speed > end.speed) return blocked;
    if (!isFreeForAircraft(segment.stations[segment.stations.length - 1])) return blocked;
    distance = segment.length;
    speed = 0;
    if (segment === pushback) pushStopped = true;
    else finished = true;
    return blocked;
  }

  /** Returns the ground crew when it can leave the aircraft. Returns null while its routes are being searched. */
  function createCrew(): GroundDispatch | null {
    const options = typeof dispatchOptions === 'function' ? dispatchOptions(pushEnd) : dispatchOptions;
    const { pending: areRoutesPending } = options;
    if (!areRoutesPending) return createGroundDispatch(pushEnd, aircraftProfileFor(model), options);
    crewState = crewStateWhilePlanning(options);
    return null;
  }

  /**
   * Lets the ground crew leave the aircraft. Returns "blocked" while something is in its way or its routes are still
   * being searched, and "may-taxi" when the aircraft may taxi.
   */
  function advanceCrew(dt: number): 'crew-leaving' | 'blocked' | 'may-taxi' {
    crew ??= createCrew();
    if (!crew) return 'blocked';
    const mayCrewLeave = isFreeForAircraft(pushEnd) && serviceReady();
    crewState = crew.sample(dt, { clear: mayCrewLeave, actorClear: isFreeForCrew });
    const { cleared: mayTaxi, blocked: isCrewBlocked } = crewState;
    if (mayTaxi) return 'may-taxi';
    return isCrewBlocked ? 'blocked' : 'crew-leaving';
  }

  function startTaxiing(): void {
    pushStopped = false;
    segment = taxi;
    distance = 0;
  }

  function statusText(isBlocked: boolean): string | undefined {
    if (finished) return '等待點停止（模型估算）';
    if (pushStopped && crewState) return crewStatusText(crewState);
    if (isBlocked) return '航機占用等待（模型估算）';
    if (pushStopped) return '推出完成，停穩（模型估算）'; // the crew begins to leave in the next frame
    return segment === pushback ? '推出（模型估算）' : '前向滑行（模型估算）';
  }

  return {
    sample(dt, occupants = []) {
      others = occupants;
      const step = clampTimeStep(dt);
      let blocked = false;
      if (pushStopped) {
        const progress = advanceCrew(step);
        if (progress === 'may-taxi') startTaxiing();
        blocked = progress === 'blocked';
      } else {
        if (crew) crewState = crew.sample(step); // the crew may still be walking away
        if (!finished) blocked = moveAircraft(step);
      }

      const isStanding = pushStopped || finished;
      const { point, yaw } = isStanding ? segment.stations[segment.stations.length - 1] : locate(segment, distance);
      result.point = point;
      result.yaw = yaw;
      result.speed = speed;
      const distanceFromStand = segment === taxi ? pushLength + distance : distance;
      result.distance = finished ? length : distanceFromStand;
      result.remaining = length - result.distance;
      result.blocked = blocked;
      result.phase = statusText(blocked);
      result.reverse = segment === pushback;
      result.finished = finished;
      result.pushStopped = pushStopped;
      result.groundDispatch = crewState;
      return result;
    },
  };
}

const crewStatusText = ({ phase, label }: GroundDispatchState): string | undefined =>
  phase === 'planning' ? undefined : label;

/** Returns the state of a ground crew that still waits beside the aircraft, because its routes are being searched. */
const crewStateWhilePlanning = ({
  label = PLANNING_LABEL,
  actors = {},
}: PendingDispatchOptions): GroundDispatchState => ({
  phase: 'planning',
  label,
  time: 0,
  actors: actors as GroundDispatchState['actors'], // only their positions are known yet
  coupled: true,
  allClear: false,
  cleared: false,
  blocked: true,
});
