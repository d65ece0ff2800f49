import { MathUtils, type Object3D, Vector3 } from 'three';
import { animationStep, createRigStore, getOrCreateState } from '../animation-rigs';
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
  poseAmount: number | null; // the `amount` to which the parts were last moved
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
const CENTRE_LEG_RETRACTED_AT = 0.43; // share of the whole retraction; the other main legs begin to fold then
const DOOR_TRAVEL_SHARE = 0.16; // share of a leg's travel in which its doors open, and again in which they close
const SWING = { start: 0.18, length: 0.64 }; // share of a leg's travel in which the leg itself swings
const LATE_RISE_EXPONENT = 1.7; // above 1, so that the wheels swing sideways before they rise
const OPEN_ANGLE = {
  nose: Math.PI / 2,
  body: 0.62 * Math.PI,
  'self-closing': 0.62 * Math.PI,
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
const strutTopPoint = new Vector3();
const braceTopPoint = new Vector3();
const braceFootPoint = new Vector3();
const directionBetween = new Vector3();

/** Moves every leg and door to an extension between 0 (stowed) and 1 (down). */
export function poseLandingGear(model: Object3D, extension: number): void {
  const rig = gearRigs.of(model);
  if (!rig || rig.poseAmount === extension) return;
  rig.poseAmount = extension;
  for (const leg of rig.legs) poseLeg(leg, legExtensionAt(extension, rig, leg));
  for (const door of rig.doors) poseDoor(door, legExtensionAt(extension, rig, door.leg));
  writeGearState(model, rig, extension);
}

function writeGearState(model: Object3D, rig: GearRig, extension: number): void {
  const state = getOrCreateState<GearState>(model, 'gearState');
  state.amount = extension;
  state.down = extension >= 0.999;
  state.moving = isMoving(rig, extension);
  state.fixed = rig.fixed;
  state.estimated = !rig.fixed;
  state.doorOpen = doorOpenShareWhileMoving(extension);
  state.steering ??= 0;
  state.steeringEstimated = true;
}

const isMoving = ({ target }: GearRig, extension: number): boolean => Math.abs(extension - target) > 0.001;

/** Returns the extension of one leg. A centre leg retracts before the other main legs and extends after them. */
function legExtensionAt(gearExtension: number, { hasCenter }: GearRig, leg: RigLeg): number {
  const movesWithWholeGear = !hasCenter || leg.nose;
  if (movesWithWholeGear) return gearExtension;
  const gearRetraction = 1 - gearExtension;
  const legRetraction = leg.center
    ? gearRetraction / CENTRE_LEG_RETRACTED_AT
    : (gearRetraction - CENTRE_LEG_RETRACTED_AT) / (1 - CENTRE_LEG_RETRACTED_AT);
  return 1 - MathUtils.clamp(legRetraction, 0, 1);
}

/** Rises smoothly from 0 to 1 while `t` does, and is constant outside this range. */
const ease = (t: number) => MathUtils.smoothstep(t, 0, 1);

/** Returns how far a leg has swung out, from 0 to 1. Its doors open before it swings, and close after that. */
const swungOutShare = (extension: number) => ease((extension - SWING.start) / SWING.length);

/** Returns how far a door is open, from 0 to 1, if it opens only while the gear moves. */
const doorOpenShareWhileMoving = (extension: number) =>
  Math.min(ease(extension / DOOR_TRAVEL_SHARE), ease((1 - extension) / DOOR_TRAVEL_SHARE));

function poseLeg(leg: RigLeg, extension: number): void {
  const { bogie, strut, brace, strutTop, braceTop, bay } = leg;
  const swungOut = swungOutShare(extension);
  // A stowed leg is not drawn: its doors hide it, and its strut would stick out of a thin wing.
  const isStowed = swungOut === 0;
  bogie.visible = !isStowed || Boolean(bay?.exposed);
  strut.visible = !isStowed;
  placeBogie(leg, swungOut);
  strutTopPoint.set(...strutTop);
  stretchBetween(strut, strutTopPoint, bogie.position);
  if (!brace || !braceTop) return;
  brace.visible = !isStowed;
  braceTopPoint.set(...braceTop);
  braceFootPoint.lerpVectors(strutTopPoint, bogie.position, BRACE_FOOT_SHARE);
  stretchBetween(brace, braceTopPoint, braceFootPoint);
}

/** Moves the wheels on their way between the stowed and the extended position. */
function placeBogie({ bogie, extendedPosition, stowedPosition, foldsInwards, side }: RigLeg, swungOut: number): void {
  const swingAngle = ((1 - swungOut) * Math.PI) / 2; // 0 when extended, a quarter turn when stowed
  const horizontalShare = Math.sin(swingAngle);
  const verticalShare = (1 - Math.cos(swingAngle)) ** LATE_RISE_EXPONENT;
  bogie.position.set(
    extendedPosition[0] + (stowedPosition[0] - extendedPosition[0]) * horizontalShare,
    extendedPosition[1] + (stowedPosition[1] - extendedPosition[1]) * verticalShare,
    extendedPosition[2] + (stowedPosition[2] - extendedPosition[2]) * horizontalShare,
  );
  if (foldsInwards) bogie.rotation.x = swingAngle * side;
  bogie.updateMatrix();
}

/** Stretches a part of unit height from one point to another. */
function stretchBetween(part: Object3D, start: Vector3, end: Vector3): void {
  const direction = directionBetween.subVectors(end, start);
  const length = direction.length();
  part.position.lerpVectors(start, end, 0.5);
  part.quaternion.setFromUnitVectors(UP, direction.divideScalar(length || 1));
  part.scale.y = length;
  part.updateMatrix();
}

function poseDoor({ hinge, kind, side, angle = OPEN_ANGLE[kind], section = 0 }: RigDoor, legExtension: number): void {
  hinge.rotation.x = -side * doorOpenShare(kind, legExtension) * angle * FOLD_FACTORS[section];
  hinge.updateMatrix();
}

/** Returns how far a door is open, from 0 to 1, at an extension of its leg. */
function doorOpenShare(kind: DoorKind, legExtension: number): number {
  const isFixedToLeg = kind === 'strut';
  if (isFixedToLeg) return swungOutShare(legExtension);
  const openShareWhileMoving = doorOpenShareWhileMoving(legExtension);
  const staysOpenWithGearDown = kind !== 'self-closing';
  return staysOpenWithGearDown ? Math.max(openShareWhileMoving, swungOutShare(legExtension)) : openShareWhileMoving;
}

/**
 * Advances the gear by one frame. Ground contact, height and climb decide whether it extends or retracts, and the nose
 * wheel turns with the aircraft's path.
 */
export function animateLandingGear(
  model: Object3D,
  { ground: isOnGround = true, height = 0, time = 0, dt, down, occluded = false }: GearStep = {},
): GearState | undefined {
  const rig = gearRigs.of(model);
  if (!rig) return undefined;
  const isFirstUpdate = rig.lastTime === null;
  const elapsed = dt ?? time - (rig.lastTime ?? time);
  const step = animationStep(elapsed);
  const climb = climbRate(rig, height, elapsed);
  rig.lastTime = time;
  rig.lastHeight = height;
  rig.airborneFor = isOnGround ? 0 : rig.airborneFor + step;

  if (rig.fixed) rig.target = 1;
  else if (down !== undefined) rig.target = down ? 1 : 0;
  else if (isOnGround || height < HEIGHTS_M.alwaysDown) rig.target = 1;
  else if (isFirstUpdate) rig.target = height < HEIGHTS_M.firstSeenDown ? 1 : 0;
  else rig.target = targetInFlight(rig, height, climb);
  if (isFirstUpdate && down === undefined) rig.amount = rig.target;
  const travelS = rig.target > rig.amount ? EXTENSION_S : RETRACTION_S;
  rig.amount = moveTowards(rig.amount, rig.target, step / travelS);
  poseLandingGear(model, rig.amount);

  const isPathKnown = elapsed >= 0 && elapsed <= MAX_GAP_S;
  const canSteer = isOnGround && isPathKnown && rig.amount >= 0.99;
  steerNoseWheel(rig, model, canSteer, step);
  rig.root.visible = !occluded;
  const state = getOrCreateState<GearState>(model, 'gearState');
  state.moving = isMoving(rig, rig.amount);
  state.steering = rig.legs[0].steering.rotation.y;
  return state;
}

/** Returns the climb rate since the previous frame in m/s, or 0 if it is unknown. */
function climbRate({ lastHeight }: GearRig, height: number, elapsed: number): number {
  const isKnown = lastHeight !== null && elapsed > 0 && elapsed <= MAX_GAP_S;
  return isKnown ? (height - lastHeight) / elapsed : 0;
}

/** Returns the extension that the gear moves to: 1 down, 0 stowed. */
function targetInFlight({ target, airborneFor }: GearRig, height: number, climb: number): number {
  const isApproaching = climb < -MIN_CLIMB_M_S && height < HEIGHTS_M.extendBelow;
  if (isApproaching) return 1;
  const isClimbingOut = climb > MIN_CLIMB_M_S && height > HEIGHTS_M.retractAbove && airborneFor > MIN_AIRBORNE_S;
  return isClimbingOut || height > HEIGHTS_M.alwaysUp ? 0 : target;
}

const moveTowards = (value: number, target: number, step: number) =>
  value + MathUtils.clamp(target - value, -step, step);

/** Turns the nose wheel towards the direction in which it rolls, or straight ahead if it cannot steer. */
function steerNoseWheel(rig: GearRig, model: Object3D, canSteer: boolean, step: number): void {
  currentPose.x = model.position.x;
  currentPose.z = model.position.z;
  currentPose.yaw = yawOf(model);
  const { steering, extendedPosition } = rig.legs[0];
  const angle = canSteer ? noseSteeringAngle(rig.lastPose, currentPose, extendedPosition[0], extendedPosition[2]) : 0;
  if (angle !== null) turnNoseWheel(steering, angle, step);

  rig.lastPose ??= { x: 0, z: 0, yaw: 0 };
  rig.lastPose.x = currentPose.x;
  rig.lastPose.z = currentPose.z;
  rig.lastPose.yaw = currentPose.yaw;
}
const currentPose: ModelPose = { x: 0, z: 0, yaw: 0 }; // reused in every frame, so that none is allocated

function turnNoseWheel(steering: Object3D, angle: number, step: number): void {
  if (steering.rotation.y === angle) return;
  const allowedAngle = MathUtils.clamp(angle, -MAX_STEERING, MAX_STEERING);
  steering.rotation.y = moveTowards(steering.rotation.y, allowedAngle, STEERING_RAD_S * step);
  steering.updateMatrix();
}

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
  const distance = Math.hypot(dx, dz);
  const turn = Math.atan2(Math.sin(current.yaw - previous.yaw), Math.cos(current.yaw - previous.yaw));
  if (distance < MIN_MOVE_M) return null;
  const hasJumped = distance > JUMP.metres || Math.abs(turn) > JUMP.radians;
  if (hasJumped) return 0;

  // How far the model's origin has moved forwards and sideways, relative to the mean of the old and the new heading.
  const yaw = previous.yaw + turn / 2;
  const arcFactor = Math.abs(turn) < 1e-7 ? 1 : turn / (2 * Math.sin(turn / 2)); // an arc is longer than its chord
  const forward = (dx * Math.cos(yaw) - dz * Math.sin(yaw)) * arcFactor;
  const sideways = (dx * Math.sin(yaw) + dz * Math.cos(yaw)) * arcFactor;
  // the wheel also moves around the model's origin
  const wheelForward = forward + turn * legZ;
  const wheelSideways = sideways - turn * legX;
  const angle = Math.atan2(-wheelSideways, wheelForward);
  if (angle > Math.PI / 2) return angle - Math.PI;
  return angle < -Math.PI / 2 ? angle + Math.PI : angle;
}
