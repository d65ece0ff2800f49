import { MathUtils, type Object3D, Vector3 } from 'three';
import { animationStep, createRigStore } from '../animation-rigs';
import type { GearBay } from './bays';
import type { DoorKind, LegPlan } from './legs';

export type RigLeg = LegPlan & { bogie: Object3D; steering: Object3D; strut: Object3D; brace: Object3D | null };
export type RigDoor = {
  hinge: Object3D; // turns about x
  kind: DoorKind;
  side: number;
  bay: GearBay;
  leg: RigLeg;
  angle?: number;
  section?: number;
};
/** Plan position and yaw of a model. */
type ModelPose = { x: number; z: number; yaw: number };
export type GearRig = {
  root: Object3D;
  legs: RigLeg[];
  doors: RigDoor[];
  bays: GearBay[];
  hasCenter: boolean;
  fixed: boolean;
  amount: number; // 0 stowed … 1 down
  target: number;
  lastTime: number | null;
  lastHeight: number | null;
  airborneFor: number; // seconds
  poseAmount: number | null;
  lastPose: ModelPose | null;
};
/**
 * Stored as `gearState` in a model's userData. All of it is an estimate, because aircraft do not report their landing
 * gear.
 */
export type GearState = {
  amount: number;
  down: boolean;
  moving: boolean;
  fixed: boolean;
  estimated: boolean;
  doorOpen: number;
  steering: number; // radians, positive to the left
  steeringEstimated: true;
};
export type GearStep = {
  ground?: boolean;
  /** Metres above the ground. */
  height?: number;
  /** Time in seconds, from any clock that runs steadily. Used only if `dt` is missing. */
  time?: number;
  dt?: number;
  /** Extends (true) or retracts (false) the gear. By default, height and climb decide. */
  down?: boolean;
  /** Hides the gear. */
  occluded?: boolean;
};

export const gearRigs = createRigStore<GearRig>('airport.aircraftGear');

const EXTENSION_S = 6.5;
const RETRACTION_S = 5.5;
const CENTRE_LEG_SHARE = 0.43; // share of the retraction in which the centre leg folds, before the other main legs
const DOOR_TRAVEL_SHARE = 0.16; // share of a leg's travel in which its doors open, and again in which they close
const OPEN_ANGLE = {
  nose: Math.PI / 2,
  body: 0.62 * Math.PI,
  hydraulic: 0.62 * Math.PI,
  strut: 0.6 * Math.PI,
  'atr-fold': Math.PI / 2,
} satisfies Record<DoorKind, number>;
// rotation of each section of a folding door, relative to the angle of the door
const FOLD_FACTORS = [1, -1.9, 1.8];
const BRACE_FOOT_SHARE = 0.6; // where the brace meets the strut, as a share of the strut's length from its top

const MAX_GAP_S = 2; // between two updates; after a longer gap, climb rate and steering are unknown
const MIN_CLIMB_M_S = 0.35; // minimum rate that counts as a climb or descent
const HEIGHTS_M = { alwaysDown: 12, retractAbove: 25, firstSeenDown: 240, extendBelow: 420, alwaysUp: 520 };
const MIN_AIRBORNE_S = 2; // minimum time in the air before the gear retracts

const MAX_STEERING = MathUtils.degToRad(75);
const STEERING_RAD_S = 3;
const MIN_MOVE_M = 0.002;
const JUMP = { metres: 40, radians: 0.4 };

const UP = new Vector3(0, 1, 0);
// reused in every frame, so that none is allocated
const scratchStart = new Vector3();
const scratchEnd = new Vector3();
const scratchDirection = new Vector3();

/** Rises smoothly from 0 to 1 while `t` does, and is constant outside this range. */
const ease = (t: number) => MathUtils.smoothstep(t, 0, 1);
const doorOpening = (extension: number) =>
  Math.min(ease(extension / DOOR_TRAVEL_SHARE), ease((1 - extension) / DOOR_TRAVEL_SHARE));

/** Moves every leg and door to an extension between 0 (stowed) and 1 (down). */
export function poseLandingGear(model: Object3D, amount: number): void {
  const rig = gearRigs.of(model);
  if (!rig) return;
  const existingState = model.userData.gearState as GearState | undefined;
  if (existingState && rig.poseAmount === amount) return;
  rig.poseAmount = amount;
  for (const leg of rig.legs) poseLeg(leg, swungOutShare(legExtension(rig, leg, amount)));
  for (const door of rig.doors) poseDoor(door, legExtension(rig, door.leg, amount));

  const state = existingState ?? (model.userData.gearState = {} as GearState);
  state.amount = amount;
  state.down = amount >= 0.999;
  state.moving = Math.abs(amount - rig.target) > 0.001;
  state.fixed = rig.fixed;
  state.estimated = !rig.fixed;
  state.doorOpen = doorOpening(amount);
  state.steering ??= 0;
  state.steeringEstimated = true;
}

/** Returns the extension of one leg. A centre leg retracts before the other main legs and extends after them. */
function legExtension({ hasCenter }: GearRig, { nose, center }: RigLeg, amount: number): number {
  if (!hasCenter || nose) return amount;
  const retraction = 1 - amount;
  const legRetraction = center
    ? retraction / CENTRE_LEG_SHARE
    : (retraction - CENTRE_LEG_SHARE) / (1 - CENTRE_LEG_SHARE);
  return 1 - MathUtils.clamp(legRetraction, 0, 1);
}

/** Returns how far a leg has swung out, from 0 to 1. Its doors open before it swings, and close after that. */
const swungOutShare = (extension: number) => ease((extension - 0.18) / 0.64);

function poseLeg(leg: RigLeg, swungOut: number): void {
  const { bogie, strut, brace, extendedPosition, stowedPosition, strutTop, braceTop, isWingMain, side, bay } = leg;
  // A stowed leg is not drawn: its doors hide it, and its strut would stick out of a thin wing.
  const isStowed = swungOut === 0;
  strut.visible = !isStowed;
  bogie.visible = !isStowed || Boolean(bay?.exposed);
  const swingAngle = ((1 - swungOut) * Math.PI) / 2;
  const horizontalShare = Math.sin(swingAngle);
  const verticalShare = (1 - Math.cos(swingAngle)) ** 1.7; // the wheels swing sideways before they rise
  bogie.position.set(
    extendedPosition[0] + (stowedPosition[0] - extendedPosition[0]) * horizontalShare,
    extendedPosition[1] + (stowedPosition[1] - extendedPosition[1]) * verticalShare,
    extendedPosition[2] + (stowedPosition[2] - extendedPosition[2]) * horizontalShare,
  );
  if (isWingMain) bogie.rotation.x = swingAngle * side;
  bogie.updateMatrix();
  scratchStart.set(...strutTop);
  stretchBetween(strut, scratchStart, bogie.position);
  if (!brace || !braceTop) return;
  brace.visible = !isStowed;
  scratchEnd.lerpVectors(scratchStart, bogie.position, BRACE_FOOT_SHARE);
  stretchBetween(brace, scratchStart.set(...braceTop), scratchEnd);
}

/** Stretches a part of unit height from one point to another. */
function stretchBetween(part: Object3D, start: Vector3, end: Vector3): void {
  const direction = scratchDirection.subVectors(end, start);
  const length = direction.length();
  part.position.lerpVectors(start, end, 0.5);
  part.quaternion.setFromUnitVectors(UP, direction.divideScalar(length || 1));
  part.scale.y = length;
  part.updateMatrix();
}

function poseDoor({ hinge, kind, side, angle = OPEN_ANGLE[kind], section = 0 }: RigDoor, extension: number): void {
  const closesBehindLeg = kind === 'hydraulic';
  let opening = doorOpening(extension); // closed both when the gear is up and when it is down
  if (kind === 'strut') opening = swungOutShare(extension);
  else if (!closesBehindLeg) opening = Math.max(opening, swungOutShare(extension));
  hinge.rotation.x = -side * opening * angle * FOLD_FACTORS[section];
  hinge.updateMatrix();
}

/**
 * Advances the gear by one frame. Ground contact, height and climb decide whether it extends or retracts, and the nose
 * wheel turns with the aircraft's path.
 */
export function animateLandingGear(
  model: Object3D,
  { ground = true, height = 0, time = 0, dt, down, occluded = false }: GearStep = {},
): GearState | undefined {
  const rig = gearRigs.of(model);
  if (!rig) return undefined;
  const isFirstUpdate = rig.lastTime === null;
  const elapsed = dt ?? (isFirstUpdate ? 0 : time - rig.lastTime!);
  const step = animationStep(elapsed);
  const isClimbKnown = rig.lastHeight !== null && elapsed > 0 && elapsed <= MAX_GAP_S;
  const climb = isClimbKnown ? (height - rig.lastHeight!) / elapsed : 0;
  rig.lastTime = time;
  rig.lastHeight = height;
  rig.airborneFor = ground ? 0 : rig.airborneFor + step;

  if (rig.fixed) rig.target = 1;
  else if (down !== undefined) rig.target = Number(down);
  else if (ground || height < HEIGHTS_M.alwaysDown) rig.target = 1;
  else if (isFirstUpdate) rig.target = height < HEIGHTS_M.firstSeenDown ? 1 : 0;
  else rig.target = targetInFlight(rig, height, climb);
  if (isFirstUpdate && down === undefined) rig.amount = rig.target;
  const travel = step / (rig.target > rig.amount ? EXTENSION_S : RETRACTION_S);
  rig.amount = moveTowards(rig.amount, rig.target, travel);
  poseLandingGear(model, rig.amount);

  const state = model.userData.gearState as GearState;
  state.moving = Math.abs(rig.amount - rig.target) > 0.001;
  state.steering = steerNoseWheel(rig, model, ground && elapsed >= 0 && elapsed <= MAX_GAP_S, step);
  rig.root.visible = !occluded;
  return state;
}

function targetInFlight({ target, airborneFor }: GearRig, height: number, climb: number): number {
  if (climb < -MIN_CLIMB_M_S && height < HEIGHTS_M.extendBelow) return 1;
  const isClimbingOut = climb > MIN_CLIMB_M_S && height > HEIGHTS_M.retractAbove && airborneFor > MIN_AIRBORNE_S;
  return isClimbingOut || height > HEIGHTS_M.alwaysUp ? 0 : target;
}

const moveTowards = (value: number, target: number, step: number) =>
  value + MathUtils.clamp(target - value, -step, step);

function steerNoseWheel(rig: GearRig, model: Object3D, isRolling: boolean, step: number): number {
  const currentPose = sparePose;
  currentPose.x = model.position.x;
  currentPose.z = model.position.z;
  currentPose.yaw = yawOf(model);

  const { steering, extendedPosition } = rig.legs[0];
  const { rotation } = steering;
  const canSteer = isRolling && rig.amount >= 0.99;
  const targetAngle = canSteer
    ? noseSteeringAngle(rig.lastPose, currentPose, extendedPosition[0], extendedPosition[2])
    : 0;
  const keepsAngle = targetAngle === null;
  if (!keepsAngle && rotation.y !== targetAngle) {
    const limited = MathUtils.clamp(targetAngle, -MAX_STEERING, MAX_STEERING);
    rotation.y = moveTowards(rotation.y, limited, STEERING_RAD_S * step);
    steering.updateMatrix();
  }

  const outdatedPose = rig.lastPose;
  rig.lastPose = currentPose;
  sparePose = outdatedPose ?? { x: 0, z: 0, yaw: 0 };
  return rotation.y;
}
// spare record, exchanged with that of the model in each frame, so that none is allocated
let sparePose: ModelPose = { x: 0, z: 0, yaw: 0 };

/** Returns the yaw whatever the order of the model's Euler angles. */
function yawOf({ quaternion: { x, y, z, w } }: Object3D): number {
  return Math.atan2(2 * (w * y - x * z), 1 - 2 * (y * y + z * z));
}

/**
 * Returns the angle at which a wheel at (legX, legZ) rolls without sliding while the model moves from one pose to the
 * next. It is the same for both directions of travel. Null while the model stands still.
 */
export function noseSteeringAngle(
  previous: ModelPose | null,
  current: ModelPose,
  legX: number,
  legZ: number,
): number | null {
  if (!previous) return null;
  const dx = current.x - previous.x;
  const dz = current.z - previous.z;
  const turn = Math.atan2(Math.sin(current.yaw - previous.yaw), Math.cos(current.yaw - previous.yaw));
  const distance = Math.hypot(dx, dz);
  if (distance < MIN_MOVE_M) return null;
  if (distance > JUMP.metres || Math.abs(turn) > JUMP.radians) return 0;
  const yaw = previous.yaw + turn / 2;
  // the path is an arc, which is longer than its chord
  const arcFactor = Math.abs(turn) < 1e-7 ? 1 : turn / (2 * Math.sin(turn / 2));
  const forward = (dx * Math.cos(yaw) - dz * Math.sin(yaw)) * arcFactor + turn * legZ;
  const sideways = (dx * Math.sin(yaw) + dz * Math.cos(yaw)) * arcFactor - turn * legX;
  const angle = Math.atan2(-sideways, forward);
  if (angle > Math.PI / 2) return angle - Math.PI;
  return angle < -Math.PI / 2 ? angle + Math.PI : angle;
}
