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
// Positions along the tractor and along a cart, in metres ahead of the reference point. `core` is half the length of
// the part that must not touch another cart.
const TRACTOR = { hitch: -1.8, rear: -1.8, front: 1.6, core: 1.3 };
const CART = { hitch: -1.1, rear: -1.35, front: 2.2, core: 1.35 };
const DRAWBAR_M = 2.2;
const HALF_WIDTH_M = 1.05;
const WIDEST_JOINT_RAD = Math.PI / 3;
const MAX_MOVE_M = 2;
const TIGHTEST_RAD_PER_M = 0.5;
const SUB_STEP = { m: 0.05, rad: 0.02 };
const YAW_APPROXIMATION_ROUNDS = 6;
const ROUNDING_RAD = 0.002;
/**
 * Limits for a cart while its train reverses along a known path: metres that the cart may move and radians that it may
 * turn for each metre of the tractor, and tolerances for both. Beyond them, the cart would jump.
 */
const CART_LIMITS = { metresPerMetre: 2, radPerMetre: 0.8, toleranceM: 0.005, toleranceRad: 0.003 };
const NEGLIGIBLE = 1e-9;

// A train has four units: unit 0 is the tractor, and units 1 to 3 are the carts.
const unitSize = (index: number) => (index === 0 ? TRACTOR : CART);
const unitOf = ({ tractor, carts }: BaggageTrainState, index: number) => (index === 0 ? tractor : carts[index - 1]);
export const newTrainBoxes = (): OrientedBox[] => Array.from({ length: CARTS + 1 }, createOrientedBox);

const newState = (revision: number): BaggageTrainState => ({
  tractor: createGroundPose(),
  carts: Array.from({ length: CARTS }, () => createGroundPose()),
  revision,
});

export function straightTrain(tractor: GroundPose): BaggageTrainState {
  const carts: GroundPose[] = [];
  for (let index = 0; index < CARTS; index++) {
    const leader = carts[index - 1] ?? tractor;
    const { hitch: leaderHitchAheadM } = unitSize(index);
    carts.push(offsetPose(leader, leaderHitchAheadM - DRAWBAR_M));
  }
  return { tractor: copyGroundPose(tractor), carts, revision: 0 };
}

/** Returns the boxes that a train covers on the ground: first the tractor's, then those of the carts. */
export function trainUnitBoxes(state: BaggageTrainState, margin: number, into = newTrainBoxes()): OrientedBox[] {
  for (let index = 0; index <= CARTS; index++) {
    const { point, yaw } = unitOf(state, index);
    const { rear, front } = unitSize(index);
    setOrientedBox(into[index], point, yaw, (front - rear) / 2 + margin, HALF_WIDTH_M + margin, (front + rear) / 2);
  }
  return into;
}

/** Moves the tractor to a pose. The carts follow like trailers. Returns null if they cannot follow. */
export function advanceBaggageTrain(state: BaggageTrainState, point: PlanPoint, yaw: number): TrainMove | null {
  const move = planMove(state, point, yaw);
  if (!move) return null;
  if (move.isNegligible) return { state, swept: [state] };
  const steps = stepCountOf(move);
  const swept: BaggageTrainState[] = [];
  let last = state;
  for (let step = 1; step <= steps; step++) {
    const next = newState(state.revision + 1);
    lerpGroundPose(state.tractor, move.to, step / steps, next.tractor);
    if (!pullCarts(last, next)) return null;
    last = next;
    swept.push(last);
  }
  return { state: last, swept };
}

const scratchStates = [newState(0), newState(0)];

/** Like `advanceBaggageTrain`, but only returns the last state. The next call overwrites it. */
function stateAfterMove(state: BaggageTrainState, { point, yaw }: GroundPose): BaggageTrainState | null {
  const move = planMove(state, point, yaw);
  if (!move) return null;
  if (move.isNegligible) return state;
  const steps = stepCountOf(move);
  let last = state;
  for (let step = 1; step <= steps; step++) {
    const next = scratchStates[step % 2];
    lerpGroundPose(state.tractor, move.to, step / steps, next.tractor);
    if (!pullCarts(last, next)) return null;
    last = next;
  }
  return last;
}

/**
 * Moves a train back to a pose through which it has come, so that it can also reverse while it is bent. `earlierState`
 * is the state that the train had there. Returns null if the carts cannot follow.
 */
export function followBaggageTrainPath(
  state: BaggageTrainState,
  earlierState: BaggageTrainState | null | undefined,
  point: PlanPoint,
  yaw: number,
): TrainMove | null {
  if (!earlierState) return null;
  const move = planMove(state, point, yaw);
  if (!move) return null;
  if (move.isNegligible) return { state, swept: [state] };
  const steps = Math.max(1, Math.ceil(move.distance / SUB_STEP.m));
  const tractorStepM = move.distance / steps;
  const maxCartStepM = CART_LIMITS.metresPerMetre * tractorStepM + CART_LIMITS.toleranceM;
  const maxCartTurnRad = CART_LIMITS.radPerMetre * tractorStepM + CART_LIMITS.toleranceRad;
  const swept: BaggageTrainState[] = [];
  let last = state;
  for (let step = 1; step <= steps; step++) {
    const tractor = lerpGroundPose(state.tractor, move.to, step / steps);
    const next = stateAfterMove(earlierState, tractor);
    const before = last.carts;
    const hasJumped = (cart: GroundPose, index: number) =>
      distance(cart.point, before[index].point) > maxCartStepM ||
      Math.abs(wrapAngle(cart.yaw - before[index].yaw)) > maxCartTurnRad;
    if (!next || next.carts.some(hasJumped)) return null;
    const carts = next.carts.map((cart) => copyGroundPose(cart));
    last = { tractor, carts, revision: state.revision + 1 };
    swept.push(last);
  }
  return { state: last, swept };
}

/** Returns the length and the turn of a move. Returns null if the move is too long or too sharp for one step. */
function planMove({ tractor }: BaggageTrainState, point: PlanPoint, yaw: number) {
  const moved = distance(tractor.point, point);
  const turn = Math.abs(wrapAngle(yaw - tractor.yaw));
  const isPossible = moved <= MAX_MOVE_M && turn <= TIGHTEST_RAD_PER_M * moved + ROUNDING_RAD;
  if (!isPossible) return null;
  return {
    to: copyGroundPose({ point, yaw }),
    distance: moved,
    turn,
    isNegligible: moved < NEGLIGIBLE && turn < NEGLIGIBLE,
  };
}

const stepCountOf = ({ distance, turn }: { distance: number; turn: number }): number =>
  Math.max(1, Math.ceil(distance / SUB_STEP.m), Math.ceil(turn / SUB_STEP.rad));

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

const hitchBefore = createGroundPose();
const hitchNow = createGroundPose();

/**
 * Lets the carts follow the tractor. `from` is the state before the step. The new poses of the carts are written to
 * `into`. Returns false if the carts cannot follow.
 */
function pullCarts(from: BaggageTrainState, into: BaggageTrainState): boolean {
  for (let index = 0; index < CARTS; index++) {
    // Cart 0 follows unit 0, the tractor. Cart 1 follows unit 1, which is cart 0, and so on.
    const leaderBefore = unitOf(from, index);
    const leaderNow = unitOf(into, index);
    const { hitch: hitchAheadM } = unitSize(index);
    offsetPose(leaderBefore, hitchAheadM, 0, 0, hitchBefore);
    offsetPose(leaderNow, hitchAheadM, 0, 0, hitchNow);
    const dx = hitchNow.point[0] - hitchBefore.point[0];
    const dz = hitchNow.point[1] - hitchBefore.point[1];
    const yaw = cartYawAfterHitchMoved(from.carts[index].yaw, dx, dz);
    const jointAngle = Math.abs(wrapAngle(yaw - leaderNow.yaw));
    if (jointAngle > WIDEST_JOINT_RAD) return false;
    // Tiny angles are set to 0. Otherwise rounding errors would grow while a straight train reverses.
    const cartYaw = jointAngle < NEGLIGIBLE ? leaderNow.yaw : yaw;
    placeCartBehindHitch(into.carts[index], hitchNow.point, cartYaw);
  }
  return !foldsIntoItself(into);
}

const placeCartBehindHitch = (cart: GroundPose, [hitchX, hitchZ]: PlanPoint, yaw: number): GroundPose =>
  setGroundPose(cart, hitchX - DRAWBAR_M * Math.cos(yaw), hitchZ + DRAWBAR_M * Math.sin(yaw), yaw);

const cores = newTrainBoxes();

function foldsIntoItself(state: BaggageTrainState): boolean {
  for (let index = 0; index <= CARTS; index++) {
    const { point, yaw } = unitOf(state, index);
    setOrientedBox(cores[index], point, yaw, unitSize(index).core, HALF_WIDTH_M);
    for (let ahead = 0; ahead < index; ahead++) if (orientedBoxesOverlap(cores[ahead], cores[index])) return true;
  }
  return false;
}
