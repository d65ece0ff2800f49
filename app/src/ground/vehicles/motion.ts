import { MathUtils, type Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep, wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint, type WritablePoint } from '../../core/plan';
import { MAX_STEP_S } from '../../runtime/page/frame-time';
import { serviceFadeOut } from './material-fade';

// Movements of ground vehicles and people.
// Functions return a new record and do not change the old one. Code that runs in every frame passes a record as the
// last argument, `into`, which is overwritten instead.
// An object with a yaw θ faces (cos θ, −sin θ).

export const WALK = { speedMps: 1.65, turnRadS: 2.4, accelerationMps2: 2, brakingMps2: 4 };

/** Steps may be longer than `MAX_STEP_S` by this share. Otherwise a rounding error could cause an extra step. */
const STEP_TOLERANCE = 0.001;

/**
 * Returns the number of steps into which the time since the last frame is divided. All steps must be equally long. A
 * shorter last step can pass the collision test where a full step fails, and a blocked vehicle would then creep ahead
 * in every frame.
 */
export const stepCountIn = (seconds: number): number =>
  seconds > 0 ? Math.max(1, Math.ceil(seconds / MAX_STEP_S - STEP_TOLERANCE)) : 0;

export const createGroundPose = (): GroundPose => ({ point: [0, 0], yaw: 0 });

export function setGroundPose<Pose extends GroundPose>(into: Pose, x: number, z: number, yaw: number): Pose {
  const point = into.point as WritablePoint;
  point[0] = x;
  point[1] = z;
  into.yaw = yaw;
  return into;
}

export const copyGroundPose = ({ point, yaw }: GroundPose, into = createGroundPose()): GroundPose =>
  setGroundPose(into, point[0], point[1], yaw);

export const groundPoseOf = ({ position, rotation }: Object3D, into = createGroundPose()): GroundPose =>
  setGroundPose(into, position.x, position.z, rotation.y);

/**
 * Returns a pose that lies `ahead` metres in front of another pose and `right` metres to its right. Its yaw is changed
 * by `turn`.
 */
export function offsetPose(
  { point, yaw }: GroundPose,
  ahead: number,
  right = 0,
  turn = 0,
  into = createGroundPose(),
): GroundPose {
  const cos = Math.cos(yaw);
  const sin = Math.sin(yaw);
  return setGroundPose(into, point[0] + ahead * cos + right * sin, point[1] - ahead * sin + right * cos, yaw + turn);
}

/** Returns how many metres a point lies ahead of a pose. Negative behind it. */
export const metresAheadOf = ({ point: [x, z], yaw }: GroundPose, point: PlanPoint): number =>
  (point[0] - x) * Math.cos(yaw) - (point[1] - z) * Math.sin(yaw);

/** Returns how many metres a point lies to the right of a pose. Negative to its left. */
export const metresRightOf = ({ point: [x, z], yaw }: GroundPose, point: PlanPoint): number =>
  (point[0] - x) * Math.sin(yaw) + (point[1] - z) * Math.cos(yaw);

/** Returns a pose between two others. `share` is 0 at `from` and 1 at `to`. */
export const lerpGroundPose = (
  from: GroundPose,
  to: GroundPose,
  share: number,
  into = createGroundPose(),
): GroundPose =>
  setGroundPose(
    into,
    MathUtils.lerp(from.point[0], to.point[0], share),
    MathUtils.lerp(from.point[1], to.point[1], share),
    from.yaw + wrapAngle(to.yaw - from.yaw) * share,
  );

export function applyGroundPose(object: Object3D, { point, yaw }: GroundPose): void {
  object.position.x = point[0];
  object.position.z = point[1];
  if (object.rotation.y !== yaw) object.rotation.y = yaw;
}

export const yawTowards = (from: PlanPoint, to: PlanPoint): number => Math.atan2(from[1] - to[1], to[0] - from[0]);

// ── A tug with its tow bar ──

/**
 * The pose of a tug with a tow bar. `anchor` is the position of the nose gear, and `heading` is the direction from
 * there to the tug.
 */
export type TowPose = GroundPose & { anchor: [number, number]; heading: number };

const TOW = { jumpM: 20, stepM: 0.1 };

/**
 * Returns the pose of a tug after the nose gear of its aircraft has moved. The tug follows like a trailer on its tow
 * bar. At first, and after a jump of the aircraft, it stands straight ahead of the nose gear. `tugFacingOffset` is the
 * angle between the tow bar and the direction in which the tug faces.
 */
export function followTowPose(
  before: TowPose | null | undefined,
  noseGear: PlanPoint,
  aircraftYaw: number,
  barLength: number,
  tugFacingOffset = 0,
  into: TowPose = { ...createGroundPose(), anchor: [0, 0], heading: 0 },
): TowPose {
  const hasJumped = !before || distance(before.anchor, noseGear) > TOW.jumpM;
  const barHeading = hasJumped ? aircraftYaw : barHeadingAfterMove(before, noseGear, barLength);
  into.anchor[0] = noseGear[0];
  into.anchor[1] = noseGear[1];
  into.heading = barHeading;
  const tugX = noseGear[0] + barLength * Math.cos(barHeading);
  const tugZ = noseGear[1] - barLength * Math.sin(barHeading);
  return setGroundPose(into, tugX, tugZ, barHeading + tugFacingOffset);
}

/** Returns the direction of the tow bar, from the nose gear to the tug, after the nose gear has moved. */
function barHeadingAfterMove(before: TowPose, noseGearAfter: PlanPoint, barLength: number): number {
  const { anchor: noseGearBefore } = before;
  const dx = noseGearAfter[0] - noseGearBefore[0];
  const dz = noseGearAfter[1] - noseGearBefore[1];
  const steps = Math.max(1, Math.ceil(Math.hypot(dx, dz) / TOW.stepM));
  let { heading } = before;
  for (let step = 0; step < steps; step++) {
    // The turn depends on the heading, which changes during the step. So it is computed with the heading halfway.
    const roughTurn = metresToRight(heading, dx, dz) / (steps * barLength);
    const headingHalfway = heading + roughTurn / 2;
    heading += metresToRight(headingHalfway, dx, dz) / (steps * barLength);
  }
  return heading;
}

/**
 * Returns the sideways part of a movement: how far it leads to the right of a yaw. Only this part turns a tow bar.
 */
const metresToRight = (yaw: number, dx: number, dz: number): number => dx * Math.sin(yaw) + dz * Math.cos(yaw);

// ── Driving to an aircraft, and away from it ──

/**
 * The state of a vehicle on its lane: a straight line beside an aircraft. In the middle of the lane is the spot at
 * which the vehicle works.
 */
export type LaneMotion = GroundPose & {
  /** The spot: the point beside the aircraft where the vehicle works. */
  anchor: PlanPoint;
  /** Position of the vehicle on its lane, in metres ahead of its spot. Negative behind the spot. */
  offset: number;
  /** Distance from the spot to each end of the lane. */
  distance: number;
  /** Direction in which the vehicle leaves its spot: 1 forwards, −1 in reverse. */
  exitDirection: number;
  speed: number;
  phase: 'in' | 'out';
  /** Seconds since the vehicle began to leave. */
  exitTime: number;
  opacity: number;
  visible: true; // always, because the movement ends when the vehicle has faded
};

const LANE = { speedMps: 1.2, accelerationMps2: 1.2 };

/** Creates the state of a vehicle on its lane, `metresAheadOfSpot` from the spot at which it works. */
export const createLaneMotion = (
  spot: GroundPose,
  metresAheadOfSpot: number,
  halfLaneLength: number,
  exitDirection: number,
): LaneMotion => ({
  ...offsetPose(spot, metresAheadOfSpot),
  anchor: [...spot.point],
  offset: metresAheadOfSpot,
  distance: halfLaneLength,
  exitDirection,
  speed: 0,
  phase: 'in',
  exitTime: 0,
  opacity: 1,
  visible: true,
});

/**
 * Moves a vehicle by one step along its lane. `isNeeded` says whether the vehicle is needed at its spot. Without a
 * `state`, the vehicle appears at the rear end of the lane. Returns null when the vehicle has left. Returns `state`
 * itself while the vehicle stands at its spot.
 */
export function stepServiceLane(
  state: LaneMotion | null | undefined,
  spot: PlanPoint,
  yaw: number,
  isNeeded: boolean,
  dt: number,
  halfLaneLength = 12,
  exitDirection = 1,
): LaneMotion | null {
  if (!state && !isNeeded) return null;
  const before = state ?? createLaneMotion({ point: spot, yaw }, -halfLaneLength, halfLaneLength, exitDirection);
  const phase = isNeeded ? before.phase : 'out';
  const standsAtSpot = before.offset === 0 && before.speed === 0;
  if (phase === 'in' && standsAtSpot) return before;

  const seconds = clampTimeStep(dt);
  const secondsLeaving = phase === 'out' ? before.exitTime + seconds : 0;
  const opacity = phase === 'out' ? serviceFadeOut(secondsLeaving) : 1;
  const hasLeft = opacity === 0;
  if (hasLeft) return null;

  const exitEndOfLane = before.distance * before.exitDirection; // in metres ahead of the spot, like `offset`
  const targetOffset = phase === 'in' ? 0 : exitEndOfLane;
  const remainingM = Math.abs(targetOffset - before.offset);
  const speed = laneSpeedAfter(seconds, before.speed, remainingM);
  const direction = Math.sign(targetOffset - before.offset);
  const offset = before.offset + direction * Math.min(remainingM, speed * seconds);
  const [x, z] = before.anchor;
  const point: [number, number] = [x + offset * Math.cos(before.yaw), z - offset * Math.sin(before.yaw)];
  return { ...before, phase, speed, offset, exitTime: secondsLeaving, opacity, point };
}

/** Returns the state of a vehicle after another step on its lane, or null when it has left. */
export const nextLaneMotion = (motion: LaneMotion, isNeeded: boolean, seconds: number): LaneMotion | null =>
  stepServiceLane(motion, motion.point, motion.yaw, isNeeded, seconds);

/** Returns the speed of a vehicle after `seconds`. It accelerates, or brakes so that it stops after `remainingM`. */
function laneSpeedAfter(seconds: number, speedBefore: number, remainingM: number): number {
  const speedToStopInTime = Math.sqrt(2 * LANE.accelerationMps2 * remainingM);
  const wantedSpeed = Math.min(LANE.speedMps, speedToStopInTime);
  const maxChange = LANE.accelerationMps2 * seconds;
  return speedBefore + MathUtils.clamp(wantedSpeed - speedBefore, -maxChange, maxChange);
}

// ── On foot ──

export type CrewMotion = GroundPose & {
  speed: number;
  /** Actual speed in the last step, m/s. Lower than `speed` while the figure turns. */
  walkingSpeed: number;
  /** Total distance that the figure has walked, metres. */
  distance: number;
  signal?: 'hold' | 'salute';
};

const ARRIVED_M = 0.15;
const WALKS_WITHIN_RAD = 0.35; // a figure only walks if its target is at most this far to the side

export const newCrewMotion = (): CrewMotion => ({ ...createGroundPose(), speed: 0, walkingSpeed: 0, distance: 0 });

/**
 * Moves a walking figure by one step. The figure turns to the target first, and then walks. Without a `state`, it
 * appears at the target and faces `yaw`.
 */
export function stepCrewWalk(
  state: CrewMotion | null | undefined,
  target: PlanPoint,
  yaw: number,
  dt: number,
  into = newCrewMotion(),
): CrewMotion {
  if (!state) {
    into.speed = 0;
    into.walkingSpeed = 0;
    into.distance = 0;
    return setGroundPose(into, target[0], target[1], yaw);
  }
  const seconds = clampTimeStep(dt);
  const remainingM = distance(state.point, target);
  const hasArrived = remainingM <= ARRIVED_M;

  const angleToTarget = hasArrived ? 0 : wrapAngle(yawTowards(state.point, target) - state.yaw);
  const maxTurn = WALK.turnRadS * seconds;
  const turn = MathUtils.clamp(angleToTarget, -maxTurn, maxTurn);
  const newYaw = state.yaw + turn;

  const facesTarget = Math.abs(angleToTarget - turn) < WALKS_WITHIN_RAD;
  const speedToStopInTime = 2 * remainingM;
  const wantedSpeed = !hasArrived && facesTarget ? Math.min(WALK.speedMps, speedToStopInTime) : 0;
  const maxBraking = WALK.brakingMps2 * seconds;
  const maxAcceleration = WALK.accelerationMps2 * seconds;
  const speed = state.speed + MathUtils.clamp(wantedSpeed - state.speed, -maxBraking, maxAcceleration);

  const shareTowardsTarget = Math.max(0, Math.cos(angleToTarget)); // a figure that still turns takes shorter steps
  const coveredM = Math.min(remainingM, speed * seconds) * shareTowardsTarget;
  const [x, z] = state.point;
  into.speed = speed;
  into.walkingSpeed = seconds > 0 ? coveredM / seconds : 0;
  into.distance = state.distance + coveredM;
  return setGroundPose(into, x + coveredM * Math.cos(newYaw), z - coveredM * Math.sin(newYaw), newYaw);
}
