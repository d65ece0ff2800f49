import { MathUtils } from 'three';
import { distancesAlong, type PlanPoint, type Polyline, type WritablePoint } from '../../../core/plan';
import { type Footprint, footprintPart } from '../../placement/footprints';
import type { AircraftProfile } from '../../types/profiles';
import { clampTimeStep, wrapAngle } from '../motion-units';
import { filletPolyline } from './path-fillets';
import { stationIndexAfter } from './route-stations';

/** A position and a yaw in radians. The direction is [cos yaw, −sin yaw]. */
export type GroundPose = { point: PlanPoint; yaw: number };

export type DispatchActorKey = 'tug' | 'marshal' | 'wing' | 'rightWing';
type DispatchActorKind = 'tug' | 'marshal';

/**
 * A route that the caller has already tested for collisions. `exitRoute` can be any value that the caller needs later.
 * It is copied to the state of the tug or marshaller that takes the route.
 */
type CheckedActorRoute = { stations: readonly GroundPose[]; exitRoute?: unknown };

/** Distances in metres. Pairs are [ahead, to the right], as seen from the aircraft. */
export type DispatchOptions = {
  /** The side to which the tug and the crew leave: −1 is left, 1 is right. */
  exitSide?: -1 | 1;
  /** The sides on which wing walkers stand. */
  crewSides?: readonly (-1 | 1)[];
  /** Where the tug starts, in metres ahead of the nose gear. */
  tugDistance?: number;
  /** π for a tug that drives away backwards. */
  tugFacingOffset?: number;
  /** Position of a tug that is drawn already. */
  tugStart?: GroundPose | null;
  /** Where the marshaller starts, measured from the nose. */
  marshalOffset?: PlanPoint;
  /** How far ahead of the aircraft's centre the wing walker starts, as a share of the aircraft's length. */
  wingFraction?: number;
  /** How far outside the wing tip the wing walker starts, metres. */
  wingOffset?: number;
  actorRoutes?: Partial<Record<'tug' | 'marshal' | 'wing', CheckedActorRoute | null>> | null;
};

type ActorStation = { point: PlanPoint; distance: number; yaw?: number };

type DispatchActor = {
  kind: DispatchActorKind;
  stations: readonly ActorStation[];
  length: number;
  /** Seconds from the start of the route to its end. */
  duration: number;
  /** Seconds that this vehicle or person waits after the crew has begun to leave the aircraft. */
  delay: number;
  /** Whether the caller has tested the route for collisions. */
  checked: boolean;
  exitRoute?: unknown;
  facingOffset: number;
};

export type GroundDispatchPlan = {
  origin: GroundPose;
  cockpit: PlanPoint;
  profile: Pick<AircraftProfile, 'length' | 'span'>;
  actors: Partial<Record<DispatchActorKey, DispatchActor>>;
  // Seconds
  detach: number;
  withdraw: number;
  confirm: number;
  salute: number;
  duration: number;
  positionKind: 'model_estimated';
  atcClearance: false;
};

export type DispatchActorState = GroundPose & {
  point: WritablePoint;
  kind: DispatchActorKind;
  /** Metres along the route. */
  distance: number;
  /** m/s */
  speed: number;
  walkingSpeed: number;
  /** Whether the actor has reached the end of its route. */
  clear: boolean;
  /** Whether the route was tested before, so that only moving things can block it. */
  checked: boolean;
  signal: 'hold' | 'salute';
  opacity: number;
  exitRoute?: unknown;
  /** Whether the actor may be removed from the scene. */
  retiring: boolean;
};

const DISPATCH_PHASE_LABELS = {
  detach: '拖桿脫離・煞車確認（模型推估）',
  withdraw: '人車撤離中（模型推估）',
  confirm: '地勤確認・原地等待（模型推估）',
  salute: '地勤敬禮放行（模型推估）',
  released: '地勤已放行（模型推估）',
} as const;

export type GroundDispatchState = {
  /** "planning" is set only by `departure-motion.ts`, together with `label`, while the crew's routes are searched. */
  phase: keyof typeof DISPATCH_PHASE_LABELS | 'planning';
  label: string;
  /** Seconds since the aircraft stopped after its pushback. */
  time: number;
  actors: Partial<Record<DispatchActorKey, DispatchActorState>>;
  /** Whether the tow bar is still attached. */
  coupled: boolean;
  /** Whether the tug and all members of the crew have reached the ends of their routes. */
  allClear: boolean;
  /** Whether the aircraft may taxi. */
  cleared: boolean;
  /** Whether something is in the way of the crew. */
  blocked?: boolean;
  positionKind?: 'model_estimated';
  atcClearance?: false;
};

/** Whether the position of an actor is free of other vehicles and aircraft. */
type ActorPositionTest = (actor: DispatchActorState, key: DispatchActorKey) => boolean;

export type GroundDispatch = {
  plan: GroundDispatchPlan;
  /**
   * Advances the ground crew by `dt` seconds. Always returns the same record with new values. `clear` is false
   * while the aircraft touches something. `actorClear` returns false for a vehicle or member of the crew that does.
   */
  sample(dt: number, options?: { clear?: boolean; actorClear?: ActorPositionTest }): GroundDispatchState;
};

const NOSE_GEAR = 0.34; // ahead of the aircraft's centre, as a share of its length
const DETACH_S = 4;
const CONFIRM_S = 2;
const SALUTE_S = 3;
const TOW_BAR_OFF_S = 2;
const TURN_S = 1.2; // time in which a member of the crew turns to the cockpit, or back to the route
const LEAVES_AFTER_S = 8;
const MIN_WALK_S = 2;
const BETWEEN_ACTORS_S = 1;
const TUG_STARTS_STRAIGHT_M = 5;
const PACE = {
  tug: { speed: 1.8, turnRadius: 3 },
  marshal: { speed: 1.6, turnRadius: 1 },
} satisfies Record<DispatchActorKind, { speed: number; turnRadius: number }>;
const POINT_SPACING_M = 0.5;

/** Plans how the tow bar is removed and how tug and crew withdraw, after a pushback has ended at `origin`. */
export function planGroundDispatch(
  origin: GroundPose,
  { length, span }: Pick<AircraftProfile, 'length' | 'span'>,
  {
    exitSide = -1,
    crewSides = [exitSide],
    tugDistance = 5.8,
    tugFacingOffset = 0,
    tugStart,
    marshalOffset = [9, 0],
    wingFraction = -0.12,
    wingOffset = 3,
    actorRoutes,
  }: DispatchOptions = {},
): GroundDispatchPlan {
  const nose = length / 2;
  const wing = span / 2;
  const toScene = createLocalToScene(origin);
  const planUncheckedPath = (kind: DispatchActorKind, corners: Polyline, facingOffset = 0): DispatchActor => {
    const rounded = filletPolyline(corners, { radius: PACE[kind].turnRadius, spacing: POINT_SPACING_M });
    // If the corners cannot be rounded, the route keeps them. A tug whose route begins behind it then turns on the
    // spot.
    const stations = withDistances((rounded ?? corners).map((point) => ({ point: toScene(point) })));
    return { ...createActorPath(kind, stations), delay: 0, checked: false, facingOffset };
  };

  const tugPath = tugStart
    ? tugPathStartInAircraftFrame(origin, tugStart, tugStart.yaw - origin.yaw - tugFacingOffset)
    : [[NOSE_GEAR * length + tugDistance, 0] as PlanPoint];
  const actors: GroundDispatchPlan['actors'] = {
    tug: planUncheckedPath('tug', [...tugPath, [nose + 13, 0], [nose + 19, exitSide * (wing + 20)]], tugFacingOffset),
    marshal: planUncheckedPath('marshal', [
      [nose + marshalOffset[0], marshalOffset[1]],
      [nose + marshalOffset[0], exitSide * (wing + 12)],
    ]),
  };
  for (const side of crewSides) {
    actors[side < 0 ? 'wing' : 'rightWing'] = planUncheckedPath('marshal', [
      [wingFraction * length, side * (wing + wingOffset)],
      [wingFraction * length, side * (wing + 12)],
      [nose + 3, side * (wing + 12)],
    ]);
  }

  let delay = 0;
  for (const key of ['tug', 'marshal', 'wing'] as const) {
    const route = actorRoutes?.[key];
    if (!route) continue;
    const actor = createActorPath(key === 'tug' ? 'tug' : 'marshal', withDistances(route.stations));
    actors[key] = { ...actor, delay, checked: true, exitRoute: route.exitRoute, facingOffset: 0 };
    delay += actor.duration + BETWEEN_ACTORS_S;
  }

  const withdraw = Math.max(...Object.values(actors).map((actor) => actor.delay + actor.duration));
  return {
    origin: { point: [...origin.point], yaw: origin.yaw },
    cockpit: toScene([nose - 3, 0]),
    profile: { length, span },
    actors,
    detach: DETACH_S,
    withdraw,
    confirm: CONFIRM_S,
    salute: SALUTE_S,
    duration: DETACH_S + withdraw + CONFIRM_S + SALUTE_S,
    positionKind: 'model_estimated',
    atcClearance: false,
  };
}

/** Returns a function that converts points given as [ahead, to the right] of a pose into points of the scene. */
function createLocalToScene({ point: [x, z], yaw }: GroundPose) {
  const [cos, sin] = [Math.cos(yaw), Math.sin(yaw)];
  return ([ahead, right]: readonly [number, number]): PlanPoint => [
    x + cos * ahead + sin * right,
    z - sin * ahead + cos * right,
  ];
}

/**
 * Returns where the tug stands and a point ahead of it, so that it first drives straight on. The points are [ahead, to
 * the right] of the aircraft. `relativeYaw` is the tug's direction, measured from the aircraft's.
 */
function tugPathStartInAircraftFrame(aircraft: GroundPose, tug: GroundPose, relativeYaw: number): PlanPoint[] {
  const [dx, dz] = [tug.point[0] - aircraft.point[0], tug.point[1] - aircraft.point[1]];
  const [cos, sin] = [Math.cos(aircraft.yaw), Math.sin(aircraft.yaw)];
  const start: PlanPoint = [dx * cos - dz * sin, dx * sin + dz * cos];
  const endOfStraightPiece: PlanPoint = [
    start[0] + TUG_STARTS_STRAIGHT_M * Math.cos(relativeYaw),
    start[1] - TUG_STARTS_STRAIGHT_M * Math.sin(relativeYaw),
  ];
  return [start, endOfStraightPiece];
}

function withDistances(points: readonly { point: PlanPoint; yaw?: number }[]): ActorStation[] {
  const distances = distancesAlong(points.map(({ point }) => point));
  return points.map(({ point, yaw }, index) => {
    const distance = distances[index];
    return yaw === undefined ? { point, distance } : { point, distance, yaw };
  });
}

/** Actors speed up and slow down gently. Their highest speed is this many times the mean one. */
const PEAK_SPEED_RATIO = 1.5;

function createActorPath(
  kind: DispatchActorKind,
  stations: ActorStation[],
): Pick<DispatchActor, 'kind' | 'stations' | 'length' | 'duration'> {
  const { distance: length } = stations[stations.length - 1];
  const duration = Math.max(MIN_WALK_S, (length * PEAK_SPEED_RATIO) / PACE[kind].speed);
  return { kind, stations, length, duration };
}

const smooth = (x: number): number => MathUtils.smoothstep(x, 0, 1);

/**
 * Returns the positions and the progress of the withdrawing crew at a time after the end of the pushback.
 * `dispatchState` is an earlier result for the same plan that can be overwritten.
 */
export function sampleGroundDispatch(
  plan: GroundDispatchPlan,
  time: number,
  dispatchState: GroundDispatchState = createState(plan),
): GroundDispatchState {
  const sinceStopS = Math.max(0, time);
  const phase = phaseAt(plan, sinceStopS);
  const isReleased = phase === 'released';
  const isTowBarAttached = sinceStopS < TOW_BAR_OFF_S;
  let haveAllLeft = true;
  for (const key in plan.actors) {
    const actor = plan.actors[key as DispatchActorKey]!;
    const actorState = dispatchState.actors[key as DispatchActorKey]!;
    sampleActor(plan, actor, sinceStopS, actorState);
    const isSaluting = key === 'marshal' && (phase === 'salute' || isReleased);
    actorState.signal = isSaluting ? 'salute' : 'hold';
    const { clear: hasLeft } = actorState;
    if (!hasLeft) haveAllLeft = false;
  }
  dispatchState.phase = phase;
  dispatchState.label = DISPATCH_PHASE_LABELS[phase];
  dispatchState.time = sinceStopS;
  dispatchState.coupled = isTowBarAttached;
  dispatchState.allClear = haveAllLeft;
  dispatchState.cleared = isReleased && haveAllLeft;
  return dispatchState;
}

function phaseAt(plan: GroundDispatchPlan, sinceStopS: number) {
  const { detach: detachS, withdraw: withdrawS, confirm: confirmS, duration: totalS } = plan;
  const sinceDetachedS = sinceStopS - detachS;
  if (sinceStopS < detachS) return 'detach';
  if (sinceDetachedS < withdrawS) return 'withdraw';
  if (sinceDetachedS < withdrawS + confirmS) return 'confirm';
  return sinceStopS < totalS ? 'salute' : 'released';
}

function sampleActor(plan: GroundDispatchPlan, actor: DispatchActor, t: number, state: DispatchActorState): void {
  const { stations, length, duration, kind } = actor;
  const sinceStartS = t - plan.detach - actor.delay;
  const timeShare = MathUtils.clamp(sinceStartS / duration, 0, 1);
  const distance = length * smooth(timeShare);

  const index = stationIndexAfter(stations, distance);
  const to = stations[index];
  const from = stations[Math.max(0, index - 1)];
  const [dx, dz] = [to.point[0] - from.point[0], to.point[1] - from.point[1]];
  const segmentShare = MathUtils.clamp((distance - from.distance) / (to.distance - from.distance || 1), 0, 1);
  state.point[0] = from.point[0] + dx * segmentShare;
  state.point[1] = from.point[1] + dz * segmentShare;
  let yaw = actor.checked
    ? (from.yaw ?? 0) + wrapAngle((to.yaw ?? 0) - (from.yaw ?? 0)) * segmentShare
    : Math.atan2(-dz, dx) + actor.facingOffset;
  if (kind === 'marshal') {
    const toCockpit = Math.atan2(state.point[1] - plan.cockpit[1], plan.cockpit[0] - state.point[0]);
    const turnShare = sinceStartS < 0 ? 1 - smooth(t / TURN_S) : smooth((sinceStartS - duration) / TURN_S);
    yaw += wrapAngle(toCockpit - yaw) * turnShare;
  }
  state.yaw = yaw;
  state.distance = distance;
  state.speed = timeShare > 0 && timeShare < 1 ? (length * 6 * timeShare * (1 - timeShare)) / duration : 0;
  state.walkingSpeed = state.speed;
  state.clear = timeShare === 1;
  state.retiring = (actor.checked && kind === 'tug' && state.clear) || t >= plan.duration + LEAVES_AFTER_S;
}

function createState(plan: GroundDispatchPlan): GroundDispatchState {
  const actors: GroundDispatchState['actors'] = {};
  for (const [key, { kind, exitRoute, checked }] of Object.entries(plan.actors)) {
    actors[key as DispatchActorKey] = {
      point: [0, 0],
      yaw: 0,
      kind,
      distance: 0,
      speed: 0,
      walkingSpeed: 0,
      clear: false,
      checked,
      signal: 'hold',
      opacity: 1,
      exitRoute,
      retiring: false,
    };
  }
  return {
    phase: 'detach',
    label: DISPATCH_PHASE_LABELS.detach,
    time: 0,
    actors,
    coupled: true,
    allClear: false,
    cleared: false,
    positionKind: plan.positionKind,
    atcClearance: plan.atcClearance,
  };
}

/**
 * Simulates how the tug and the ground crew leave the aircraft after a pushback. They wait while anything is in the
 * way. As soon as the aircraft is allowed to taxi, they no longer wait for obstacles.
 */
export function createGroundDispatch(
  origin: GroundPose,
  profile: Pick<AircraftProfile, 'length' | 'span'>,
  options?: DispatchOptions,
): GroundDispatch {
  const plan = planGroundDispatch(origin, profile, options);
  const withdrawnAtS = plan.detach + plan.withdraw;
  const nextState = createState(plan);
  const state = createState(plan);
  let time = 0;
  let mayTaxi = false;

  function areActorPositionsFree(atTime: number, isPositionFree: ActorPositionTest): boolean {
    sampleGroundDispatch(plan, atTime, nextState);
    for (const key in nextState.actors) {
      const actor = nextState.actors[key as DispatchActorKey]!;
      if (!actor.retiring && !isPositionFree(actor, key as DispatchActorKey)) return false;
    }
    return true;
  }

  return {
    plan,
    sample(dt, { clear: isAircraftFree = true, actorClear: isPositionFree } = {}) {
      const nextTime = time + clampTimeStep(dt);
      const isFree = isAircraftFree && (mayTaxi || !isPositionFree || areActorPositionsFree(nextTime, isPositionFree));
      if (mayTaxi || isFree) time = nextTime;
      else if (time >= withdrawnAtS) time = withdrawnAtS; // back to the withdrawal's end, to repeat the final check

      sampleGroundDispatch(plan, time, state);
      if (state.cleared && isFree) mayTaxi = true;
      state.cleared = mayTaxi;
      state.blocked = !mayTaxi && !isFree;
      return state;
    },
  };
}

const ACTOR_SIZE_M = {
  tug: { halfLength: 2.4, halfWidth: 1.3, height: 2.5 },
  marshal: { halfLength: 0.45, halfWidth: 0.45, height: 1.9 },
} satisfies Record<DispatchActorKind, object>;

/** Returns the ground that a tug or a member of the crew covers. */
export function serviceActorFootprint({ kind, point, yaw }: GroundPose & { kind: string }): Footprint {
  const { halfLength, halfWidth, height } = ACTOR_SIZE_M[kind === 'tug' ? 'tug' : 'marshal'];
  const corners: PlanPoint[] = [
    [-halfLength, -halfWidth],
    [halfLength, -halfWidth],
    [halfLength, halfWidth],
    [-halfLength, halfWidth],
  ];
  const part = footprintPart(corners, { minY: 0, maxY: height }, createLocalToScene({ point, yaw }));
  return {
    model: 'SERVICE',
    center: [...point],
    u: [Math.cos(yaw), -Math.sin(yaw)],
    bounds: part.bounds,
    wheels: part.polygon,
    parts: [part],
  };
}
