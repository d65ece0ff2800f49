import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import type { PlanPoint } from '../../core/plan';
import { type AircraftExtent, type AircraftReference, distanceToAircraft } from '../routing/aircraft-clearance';
import { boxRadius, createOrientedBox, DEFAULT_MARGIN_M, type OrientedBox, serviceFootprint } from '../routing/boxes';
import type { ServiceVehicleKind } from './kinds';
import {
  applyGroundPose,
  copyGroundPose,
  createGroundPose,
  groundPoseOf,
  metresAheadOf,
  metresRightOf,
  offsetPose,
} from './motion';
import {
  advanceBaggageTrain,
  type BaggageTrainState,
  boxesOfTrain,
  CARTS,
  followBaggageTrainPath,
  newTrainBoxes,
  straightTrain,
  type TrainMove,
} from './train-kinematics';

// Moves the carts of a baggage train's model. First, a move is previewed, and the boxes that the train would cover are
// tested. Then `moveBaggageTrain` makes the move.

type BaggageTrain = {
  /** From front to back. */
  cartModels: Object3D[];
  state: BaggageTrainState;
  /** The last move that was calculated, but not made yet. `move` is null if the carts cannot follow to this pose. */
  preview: { pose: GroundPose; move: TrainMove | null } | null;
};

const BENT_RAD = 0.01;
const trains = new WeakMap<Object3D, BaggageTrain>();

/** Returns null if the model is not a baggage train. */
export function baggageTrainOf(model: Object3D): BaggageTrain | null {
  if (!model.userData.baggageTrain) return null;
  const knownTrain = trains.get(model);
  if (knownTrain) return knownTrain;
  const train = readTrain(model);
  trains.set(model, train);
  return train;
}

function readTrain(model: Object3D): BaggageTrain {
  const cartModels = model.children
    .filter(({ userData }) => Number.isInteger(userData.baggageCart))
    .sort((a, b) => a.userData.baggageCart - b.userData.baggageCart);
  const state = straightTrain(groundPoseOf(model));
  if (cartModels.length === CARTS) {
    state.carts = cartModels.map(({ position, rotation }) =>
      offsetPose(state.tractor, position.x, position.z, rotation.y),
    );
  }
  return { cartModels, state, preview: null };
}

/** Converts a pose from scene coordinates to coordinates relative to the tractor. */
const toTractorFrame = (tractor: GroundPose, { point, yaw }: GroundPose): GroundPose => ({
  point: [metresAheadOf(tractor, point), metresRightOf(tractor, point)],
  yaw: yaw - tractor.yaw,
});

function applyState(train: BaggageTrain, state: BaggageTrainState): void {
  train.state = state;
  train.preview = null;
  for (const [index, cartModel] of train.cartModels.entries()) {
    applyGroundPose(cartModel, toTractorFrame(state.tractor, state.carts[index]));
  }
}

export function resetBaggageTrain(model: Object3D): void {
  const train = baggageTrainOf(model);
  if (train) applyState(train, straightTrain(groundPoseOf(model)));
}

export const baggageTrainState = (model: Object3D): BaggageTrainState | null => baggageTrainOf(model)?.state ?? null;

/** Whether the carts are straight behind the tractor. Always true for other vehicles. */
export function isBaggageTrainStraight(model: Object3D): boolean {
  const state = baggageTrainState(model);
  if (!state) return true;
  return state.carts.every(({ yaw }) => Math.abs(wrapAngle(yaw - state.tractor.yaw)) <= BENT_RAD);
}

export const baggageTrainRevision = (model: Object3D): number => baggageTrainState(model)?.revision ?? 0;

const isSamePose = (pose: GroundPose, point: PlanPoint, yaw: number): boolean =>
  pose.yaw === yaw && pose.point[0] === point[0] && pose.point[1] === point[1];

/**
 * Calculates how the carts would follow their tractor to a pose. Moves nothing. Returns null if they cannot follow, or
 * if the model is not a baggage train.
 */
export function previewBaggageTrain(model: Object3D, point: PlanPoint, yaw: number): TrainMove | null {
  const train = baggageTrainOf(model);
  if (!train) return null;
  const { preview: lastPreview } = train;
  if (lastPreview && isSamePose(lastPreview.pose, point, yaw)) return lastPreview.move;
  const move = advanceBaggageTrain(train.state, point, yaw);
  train.preview = { pose: copyGroundPose({ point, yaw }), move };
  return move;
}

/**
 * Whether a baggage train can reverse to a pose on the path on which it came, so that its carts go back the way they
 * came, too. `recordedStateAtTarget` is the recorded state of the train at the point to which it is reversing. If the
 * result is true, `moveBaggageTrain` with the same pose makes this move. Always returns true for other vehicles.
 */
export function previewBaggageTrainPath(
  model: Object3D,
  recordedStateAtTarget: BaggageTrainState | null | undefined,
  point: PlanPoint,
  yaw: number,
): boolean {
  const train = baggageTrainOf(model);
  if (!train) return true;
  const move = followBaggageTrainPath(train.state, recordedStateAtTarget, point, yaw);
  train.preview = { pose: copyGroundPose({ point, yaw }), move };
  const canCartsFollow = move !== null;
  return canCartsFollow;
}

/**
 * Moves the carts of a baggage train to match a new pose of its tractor. The caller moves the tractor. Returns false if
 * the carts cannot follow. Always returns true for other vehicles.
 */
export function moveBaggageTrain(model: Object3D, point: PlanPoint, yaw: number): boolean {
  const train = baggageTrainOf(model);
  if (!train) return true;
  const move = previewBaggageTrain(model, point, yaw);
  if (move && move.state !== train.state) applyState(train, move.state);
  const canCartsFollow = move !== null;
  return canCartsFollow;
}

/** Bends the baggage train `to` in the same way as the train `from`. `tractor` is the pose of the tractor of `to`. */
export function copyBaggageTrainState(from: Object3D, to: Object3D, tractor = groundPoseOf(to)): void {
  const stateToCopy = baggageTrainState(from);
  const train = baggageTrainOf(to);
  if (!stateToCopy || !train) return;
  const carts = stateToCopy.carts.map((cart) => {
    const { point: aheadAndRight, yaw: turn } = toTractorFrame(stateToCopy.tractor, cart);
    return offsetPose(tractor, aheadAndRight[0], aheadAndRight[1], turn);
  });
  applyState(train, { tractor: copyGroundPose(tractor), carts, revision: stateToCopy.revision });
}

export function baggageTrainBoxes(model: Object3D, margin = DEFAULT_MARGIN_M): OrientedBox[] | null {
  const state = baggageTrainState(model);
  return state && boxesOfTrain(state, margin);
}

const scratchPose = createGroundPose();

/**
 * Returns the boxes that a vehicle or person covers on the ground. A baggage train has four, all others have one. The
 * boxes are written to `into`.
 */
export function serviceBoxesOf(
  model: Object3D,
  kind: ServiceVehicleKind,
  margin = DEFAULT_MARGIN_M,
  into = baggageTrainOf(model) ? newTrainBoxes() : [createOrientedBox()],
): OrientedBox[] {
  const state = baggageTrainState(model);
  if (state) return boxesOfTrain(state, margin, into);
  const { point, yaw } = groundPoseOf(model, scratchPose);
  serviceFootprint(point, yaw, kind, margin, into[0]);
  return into;
}

const scratch = { train: newTrainBoxes(), single: [createOrientedBox()] };

/**
 * Returns the distance in metres between an aircraft and the nearest part of a vehicle. The real distance may be
 * slightly larger.
 */
export function serviceClearance(
  vehicle: Object3D,
  kind: ServiceVehicleKind,
  aircraft: AircraftReference,
  profile: AircraftExtent,
): number {
  const boxes = serviceBoxesOf(vehicle, kind, 0, baggageTrainOf(vehicle) ? scratch.train : scratch.single);
  let minMetres = Infinity;
  for (const box of boxes) {
    const metresToAircraft = distanceToAircraft(box.center, aircraft, profile) - boxRadius(box);
    minMetres = Math.min(minMetres, metresToAircraft);
  }
  return minMetres;
}
