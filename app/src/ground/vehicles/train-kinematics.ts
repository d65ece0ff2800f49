import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { distance, type PlanPoint } from '../../core/plan';
import { createOrientedBox, type OrientedBox, orientedBoxesOverlap, setOrientedBox } from '../routing/boxes';
import { copyGroundPose, createGroundPose, lerpGroundPose, offsetPose, setGroundPose } from './motion';

/** The poses of the tractor and the carts of a baggage train. A move creates a new state. */
export type BaggageTrainState = {
  tractor: GroundPose;
  /** From front to back. */
  carts: GroundPose[];
  /** Number of moves so far. */
  revision: number;
};
/** A move of a baggage train. `swept` has all states on the way, and `state` is the last one. */
export type TrainMove = { state: BaggageTrainState; swept: BaggageTrainState[] };

export const CARTS = 3;
/**
 * Measures of the tractor or of a cart. `hitch`, `rear` and `front` are positions, in metres ahead of its reference
 * point. `halfBody` is half the length of the body, which must not touch another cart.
 */
type VehicleMeasures = { hitch: number; rear: number; front: number; halfBody: number };
const TRACTOR: VehicleMeasures = { hitch: -1.8, rear: -1.8, front: 1.6, halfBody: 1.3 };
const CART: VehicleMeasures = { hitch: -1.1, rear: -1.35, front: 2.2, halfBody: 1.35 };
const DRAWBAR_M = 2.2;
const HALF_WIDTH_M = 1.05;
const WIDEST_JOINT_RAD = Math.PI / 3;
const MAX_MOVE_M = 2;
const TIGHTEST_RAD_PER_M = 0.5;
const SUB_STEP = { m: 0.05, rad: 0.02 };
const YAW_APPROXIMATION_ROUNDS = 6;
const ROUNDING_RAD = 0.002;
/**
 * Limits for a cart while its train reverses along a known path: how far it may move and turn while the tractor drives
 * one metre. A cart that exceeds them would visibly jump. The tolerances allow for rounding errors.
 */
const CART_LIMITS = { metresPerMetre: 2, radPerMetre: 0.8, toleranceM: 0.005, toleranceRad: 0.003 };
const NEGLIGIBLE = 1e-9;

export const newTrainBoxes = (): OrientedBox[] => Array.from({ length: CARTS + 1 }, createOrientedBox);

const newState = (revision: number): BaggageTrainState => ({
  tractor: createGroundPose(),
  carts: Array.from({ length: CARTS }, () => createGroundPose()),
  revision,
});

export function straightTrain(tractor: GroundPose): BaggageTrainState {
  const firstCart = offsetPose(tractor, TRACTOR.hitch - DRAWBAR_M);
  const carts = [firstCart];
  while (carts.length < CARTS) carts.push(offsetPose(carts[carts.length - 1], CART.hitch - DRAWBAR_M));
  return { tractor: copyGroundPose(tractor), carts, revision: 0 };
}

/** Returns the boxes that a train covers on the ground: first the tractor's, then those of the carts. */
export function boxesOfTrain(state: BaggageTrainState, margin: number, into = newTrainBoxes()): OrientedBox[] {
  setVehicleBox(into[0], state.tractor, TRACTOR, margin);
  for (let index = 0; index < CARTS; index++) setVehicleBox(into[index + 1], state.carts[index], CART, margin);
  return into;
}

/** Writes the box that the tractor or a cart covers at a pose. */
function setVehicleBox(into: OrientedBox, pose: GroundPose, { rear, front }: VehicleMeasures, margin: number): void {
  const halfLength = (front - rear) / 2 + margin;
  const centerAheadM = (front + rear) / 2;
  setOrientedBox(into, pose.point, pose.yaw, halfLength, HALF_WIDTH_M + margin, centerAheadM);
}

/** A move of the tractor. The train makes it in several small steps. */
type PlannedMove = { to: GroundPose; metres: number; isNegligible: boolean; stepCount: number };

/** Plans a move of the tractor. Returns null if the move is too long or too sharp for one call. */
function planMove({ tractor }: BaggageTrainState, point: PlanPoint, yaw: number): PlannedMove | null {
  const metres = distance(tractor.point, point);
  const turn = Math.abs(wrapAngle(yaw - tractor.yaw));
  const isPossible = metres <= MAX_MOVE_M && turn <= TIGHTEST_RAD_PER_M * metres + ROUNDING_RAD;
  if (!isPossible) return null;
  return {
    to: copyGroundPose({ point, yaw }),
    metres,
    isNegligible: metres < NEGLIGIBLE && turn < NEGLIGIBLE,
    stepCount: Math.max(1, Math.ceil(metres / SUB_STEP.m), Math.ceil(turn / SUB_STEP.rad)),
  };
}

/** Moves the tractor to a pose. The carts follow like trailers. Returns null if they cannot follow. */
export function advanceBaggageTrain(state: BaggageTrainState, point: PlanPoint, yaw: number): TrainMove | null {
  const move = planMove(state, point, yaw);
  if (!move) return null;
  if (move.isNegligible) return { state, swept: [state] };
  const swept = Array.from({ length: move.stepCount }, () => newState(state.revision + 1));
  const lastState = moveTrainInSteps(state, move, swept);
  return lastState ? { state: lastState, swept } : null;
}

/**
 * Makes a planned move. Writes the state after each step to one of `statesToOverwrite`, and begins again with the first
 * of them when all have been used. Returns the last state, or null if the carts cannot follow.
 */
function moveTrainInSteps(
  start: BaggageTrainState,
  { to, stepCount }: PlannedMove,
  statesToOverwrite: BaggageTrainState[],
): BaggageTrainState | null {
  let last = start;
  for (let step = 1; step <= stepCount; step++) {
    const next = statesToOverwrite[(step - 1) % statesToOverwrite.length];
    lerpGroundPose(start.tractor, to, step / stepCount, next.tractor);
    const haveCartsFollowed = pullCarts(last, next);
    if (!haveCartsFollowed) return null;
    last = next;
  }
  return last;
}

/**
 * Moves a train back on the path on which it came, so that it can also reverse while it is bent.
 * `recordedStateAtTarget` is the recorded state of the train at the point to which it is reversing. Returns null if the
 * carts cannot follow.
 */
export function followBaggageTrainPath(
  currentState: BaggageTrainState,
  recordedStateAtTarget: BaggageTrainState | null | undefined,
  point: PlanPoint,
  yaw: number,
): TrainMove | null {
  if (!recordedStateAtTarget) return null;
  const move = planMove(currentState, point, yaw);
  if (!move) return null;
  if (move.isNegligible) return { state: currentState, swept: [currentState] };
  const steps = Math.max(1, Math.ceil(move.metres / SUB_STEP.m));
  const swept: BaggageTrainState[] = [];
  let last = currentState;
  for (let step = 1; step <= steps; step++) {
    const tractor = lerpGroundPose(currentState.tractor, move.to, step / steps);
    const carts = cartPosesAfterTractorMovesTo(tractor, recordedStateAtTarget);
    if (!carts || hasCartJumped(last.carts, carts, move.metres / steps)) return null;
    last = { tractor, carts, revision: currentState.revision + 1 };
    swept.push(last);
  }
  return { state: last, swept };
}

const scratchStates = [newState(0), newState(0)];

/**
 * Returns where the carts are after the tractor has driven from its recorded pose to another one. Returns null if they
 * cannot follow it there.
 */
function cartPosesAfterTractorMovesTo(
  { point, yaw }: GroundPose,
  recordedState: BaggageTrainState,
): GroundPose[] | null {
  const move = planMove(recordedState, point, yaw);
  if (!move) return null;
  const stateThen = move.isNegligible ? recordedState : moveTrainInSteps(recordedState, move, scratchStates);
  if (!stateThen) return null;
  return stateThen.carts.map((cart) => copyGroundPose(cart));
}

/** Whether a cart has moved or turned too much while the tractor drove `tractorMetres`. */
function hasCartJumped(before: readonly GroundPose[], after: readonly GroundPose[], tractorMetres: number): boolean {
  const maxMetres = CART_LIMITS.metresPerMetre * tractorMetres + CART_LIMITS.toleranceM;
  const maxTurnRad = CART_LIMITS.radPerMetre * tractorMetres + CART_LIMITS.toleranceRad;
  for (let index = 0; index < CARTS; index++) {
    const metres = distance(after[index].point, before[index].point);
    const turnRad = Math.abs(wrapAngle(after[index].yaw - before[index].yaw));
    if (metres > maxMetres || turnRad > maxTurnRad) return true;
  }
  return false;
}

const hitchBefore = createGroundPose();
const hitchAfter = createGroundPose();

/**
 * Lets the carts follow the tractor. `before` is the state before the step. In `after`, the tractor has already moved,
 * and this function sets the poses of the carts. Returns false if the carts cannot follow.
 */
function pullCarts(before: BaggageTrainState, after: BaggageTrainState): boolean {
  for (let index = 0; index < CARTS; index++) {
    writeHitchOfCart(before, index, hitchBefore);
    writeHitchOfCart(after, index, hitchAfter);
    const hitchDx = hitchAfter.point[0] - hitchBefore.point[0];
    const hitchDz = hitchAfter.point[1] - hitchBefore.point[1];
    const pulledYaw = cartYawAfterHitchMoved(before.carts[index].yaw, hitchDx, hitchDz);
    const leaderYaw = hitchAfter.yaw;
    const jointAngle = Math.abs(wrapAngle(pulledYaw - leaderYaw));
    if (jointAngle > WIDEST_JOINT_RAD) return false;
    // Tiny angles are set to 0. Otherwise rounding errors would grow while a straight train reverses.
    const cartYaw = jointAngle < NEGLIGIBLE ? leaderYaw : pulledYaw;
    placeCartBehindHitch(after.carts[index], hitchAfter.point, cartYaw);
  }
  return !foldsIntoItself(after);
}

/** Writes the pose of the hitch that pulls a cart. It is at the rear of the tractor or of the cart ahead. */
function writeHitchOfCart({ tractor, carts }: BaggageTrainState, cartIndex: number, into: GroundPose): void {
  if (cartIndex === 0) offsetPose(tractor, TRACTOR.hitch, 0, 0, into);
  else offsetPose(carts[cartIndex - 1], CART.hitch, 0, 0, into);
}

/**
 * Returns the yaw of a cart after its hitch, the front end of its drawbar, has moved by `hitchDx` and `hitchDz` metres.
 * The wheels do not slip sideways, so only the sideways part of this movement turns the cart.
 */
function cartYawAfterHitchMoved(oldYaw: number, hitchDx: number, hitchDz: number): number {
  // The sideways part is measured at the mean of the old and the new yaw. The new yaw is not known yet, so it is
  // approximated: each round calculates it again with the result of the last one.
  let newYaw = oldYaw;
  for (let round = 0; round < YAW_APPROXIMATION_ROUNDS; round++) {
    const meanYaw = (oldYaw + newYaw) / 2;
    const sidewaysM = hitchDx * Math.sin(meanYaw) + hitchDz * Math.cos(meanYaw);
    const turnRad = sidewaysM / DRAWBAR_M; // an angle is the length of its arc divided by the radius
    newYaw = oldYaw - turnRad;
  }
  return newYaw;
}

const placeCartBehindHitch = (cart: GroundPose, [hitchX, hitchZ]: PlanPoint, yaw: number): GroundPose =>
  setGroundPose(cart, hitchX - DRAWBAR_M * Math.cos(yaw), hitchZ + DRAWBAR_M * Math.sin(yaw), yaw);

const bodyBoxes = newTrainBoxes();

/** Whether the tractor or a cart touches another cart. */
function foldsIntoItself({ tractor, carts }: BaggageTrainState): boolean {
  setOrientedBox(bodyBoxes[0], tractor.point, tractor.yaw, TRACTOR.halfBody, HALF_WIDTH_M);
  for (let index = 0; index < CARTS; index++) {
    const { point, yaw } = carts[index];
    setOrientedBox(bodyBoxes[index + 1], point, yaw, CART.halfBody, HALF_WIDTH_M);
  }
  for (let rear = 1; rear <= CARTS; rear++) {
    for (let ahead = 0; ahead < rear; ahead++) {
      if (orientedBoxesOverlap(bodyBoxes[ahead], bodyBoxes[rear])) return true;
    }
  }
  return false;
}
