import type { Object3D } from 'three';
import { footprintsOverlap } from '../../aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../aircraft/placement/model-placement';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import { distance, type PlanPoint } from '../../core/plan';
import type { WithdrawalManager } from '../fleet/withdrawal';
import { aircraftPoseOf, serviceClearOfAircraft } from '../routing/aircraft-clearance';
import {
  createOrientedBox,
  DEFAULT_MARGIN_M,
  type OrientedBox,
  orientedBoxesOverlap,
  serviceFootprint,
  serviceObstacleFootprint,
  setOrientedBox,
} from '../routing/boxes';
import type { PavementMap } from '../routing/pavement-map';
import { baggageTrainOf, previewBaggageTrain, serviceBoxesOf } from '../vehicles/baggage-train';
import { isCrew, type ServiceVehicleKind } from '../vehicles/kinds';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { newTrainBoxes, trainUnitBoxes } from '../vehicles/train-kinematics';
import { type Actor, boxesOf } from './actors';
import { groundSpeedOf, type ServicedAircraft } from './serviced-aircraft';

export type PlacementOptions = {
  /** Set by path searches. The margins are then wider, and a baggage train is tested as one straight box. */
  strict?: boolean;
  /**
   * If set, the pose counts as occupied while vehicles or crew members are still leaving this aircraft or a
   * neighbouring one. 'crew' ignores the vehicles.
   */
  nearbyWithdrawal?: boolean | 'crew';
  /** Set if only a small part of a vehicle is tested. The kind of the vehicle decides whether it fits under a wing. */
  aircraftKind?: ServiceVehicleKind;
  exclude?: readonly (Object3D | null)[];
  /**
   * Set if the vehicle appears at the pose, instead of driving there. The carts of a baggage train are then straight
   * behind the tractor.
   */
  fresh?: boolean;
  /** Caches the surroundings of a point. Makes the test faster for many poses that are close together. */
  among?: Neighbourhood;
  /**
   * Whether the vehicle or person is getting out of the way of an aircraft. It may then pass close to that aircraft.
   */
  isEvading?: boolean;
};

/** The aircraft, vehicles and people around a point. */
export type Neighbourhood = { center: PlanPoint | null; aircraft: ServicedAircraft[]; actors: Actor[] };

/** Whether a vehicle or person (`actor`) can be at a pose. `aircraft` is the one that it serves. */
export type PlacementTest = (
  point: PlanPoint,
  yaw: number,
  kind: ServiceVehicleKind,
  actor: Object3D | null,
  aircraft: Object3D | null,
  options?: PlacementOptions,
) => boolean;

export type PlacementTestOptions = {
  pavement: PavementMap;
  /** The columns of the boarding bridges. */
  supports: readonly OrientedBox[];
  /**
   * Set at airports without a fleet. Vehicles then ignore the aircraft that they serve, and all other aircraft count as
   * rectangles.
   */
  coarse?: boolean;
  /** All aircraft that are on or near the ground in this frame. */
  aircraft: readonly ServicedAircraft[];
  actors: readonly Actor[];
  /** Whether a vehicle or person is on the apron. The model may be hidden, because it is far from the camera. */
  isPresent(object: Object3D): boolean;
  leaving(): WithdrawalManager['records'];
};

export const STRICT: PlacementOptions = { strict: true };
export const EVADING: PlacementOptions = { isEvading: true };
const PLAIN: PlacementOptions = {};
/**
 * Margins for path searches. They are larger than those of moving vehicles, because searches only test a pose every
 * half metre.
 */
const STRICT_MARGIN_M = { trainBox: 0.8, box: 0.5, trainPaving: 0.5, paving: 0.15 };
const WHOLE_VEHICLE = -1;
const MOVING_KMH = 0.1;
/**
 * How far a vehicle may overlap the outline of an aircraft, in metres. If it overlaps the aircraft already, it may still
 * move, as long as it does not exceed the next of these limits.
 */
const COMPARED_DEPTHS_M = [0, 0.3];
const NEIGHBOUR_M = 40;
/** The cache is used for all points that are this close to its centre. */
const NEIGHBOURHOOD_M = 20;
/** Objects that are farther apart than this on one axis cannot touch. Measured between their reference points. */
const REACH_M = { actor: 22, support: 10, aircraft: 75 };

/**
 * Creates the test that decides whether a vehicle or person of the ground services can be at a pose. The test must be
 * fast, because one path search calls it thousands of times.
 */
export function createPlacementTest({
  pavement,
  supports,
  coarse: usesSimplifiedTest = false,
  aircraft: allAircraft,
  actors: allActors,
  isPresent,
  leaving,
}: PlacementTestOptions): PlacementTest {
  const apron = { aircraft: allAircraft, actors: allActors };
  let nearby: { aircraft: readonly ServicedAircraft[]; actors: readonly Actor[] } = apron;
  const outline = createOrientedBox();
  const nextTrainBoxes = newTrainBoxes();
  const here = createGroundPose();
  const standingBox = createOrientedBox();
  const trainBoxes = newTrainBoxes();
  const singleBox = [createOrientedBox()];
  const innerBox = createOrientedBox();
  const otherInnerBox = createOrientedBox();
  const clearance = { own: false, moving: false };

  /** `margin` is the distance by which the box is larger than the vehicle or person, on each side. */
  function isClearOfAircraft(
    box: OrientedBox,
    kind: ServiceVehicleKind,
    actor: Object3D | null,
    served: Object3D | null,
    margin: number,
    isEvading = false,
  ): boolean {
    for (const aircraft of nearby.aircraft) {
      const { object } = aircraft;
      if (isOutOfReach(box, object.position.x, object.position.z, REACH_M.aircraft)) continue;
      clearance.own = object === served;
      if (clearance.own && usesSimplifiedTest && kind !== 'bus' && kind !== 'stairs') continue;
      const isMoving = groundSpeedOf(aircraft) > MOVING_KMH;
      // The aircraft is ready to taxi, so its whole rectangle must stay free.
      const isWaitingToTaxi = !usesSimplifiedTest && !isMoving && Boolean(aircraft.departurePlan);
      clearance.moving = !clearance.own && (usesSimplifiedTest || isMoving || isWaitingToTaxi);
      if (serviceClearOfAircraft(box, kind, object, clearance)) continue;
      if ((isMoving && !isEvading) || !actor || !isPresent(actor)) return false;
      if ((isMoving || isWaitingToTaxi) && isTooClose(actor, kind, object, DEFAULT_MARGIN_M)) {
        // The vehicle is already within the aircraft's rectangle. It then only has to keep clear of the parts that it
        // would touch.
        clearance.moving = false;
        if (serviceClearOfAircraft(box, kind, object, clearance)) continue;
      }
      if (!isMovingOutOfAircraft(box, kind, actor, object, margin)) return false;
    }
    return true;
  }

  /**
   * Whether a vehicle or person that is too close to an aircraft may move to `nextBox`. This happens when an aircraft
   * stops right beside or above it. It may leave with less distance than usual, but not through the fuselage, and not
   * farther under the aircraft.
   */
  function isMovingOutOfAircraft(
    nextBox: OrientedBox,
    kind: ServiceVehicleKind,
    actor: Object3D,
    aircraft: Object3D,
    margin: number,
  ): boolean {
    const isCloseNow = isTooClose(actor, kind, aircraft, strictMarginOf(kind));
    if (!isCloseNow) return false;
    const hasUsualRoomNow = !isTooClose(actor, kind, aircraft, DEFAULT_MARGIN_M);
    if (hasUsualRoomNow) return keepsUsualRoom(nextBox, kind, aircraft, margin);
    return (
      !getsUnderBody(nextBox, kind, actor, aircraft, margin) &&
      !getsDeeperUnderAircraft(nextBox, kind, actor, aircraft, margin)
    );
  }

  function keepsUsualRoom(nextBox: OrientedBox, kind: ServiceVehicleKind, aircraft: Object3D, margin: number): boolean {
    const boxWithUsualRoom = shrinkBox(nextBox, margin - DEFAULT_MARGIN_M, innerBox);
    return serviceClearOfAircraft(boxWithUsualRoom, kind, aircraft, clearance);
  }

  function getsUnderBody(
    nextBox: OrientedBox,
    kind: ServiceVehicleKind,
    actor: Object3D,
    aircraft: Object3D,
    margin: number,
  ): boolean {
    const wouldBeUnderBody = isUnderBody(shrinkBox(nextBox, margin, innerBox), aircraft);
    if (!wouldBeUnderBody) return false;
    const { point, yaw } = groundPoseOf(actor, here);
    const boxNow = serviceFootprint(point, yaw, kind, 0, standingBox);
    return !isUnderBody(boxNow, aircraft);
  }

  function getsDeeperUnderAircraft(
    nextBox: OrientedBox,
    kind: ServiceVehicleKind,
    actor: Object3D,
    aircraft: Object3D,
    margin: number,
  ): boolean {
    for (const depthM of COMPARED_DEPTHS_M) {
      const wouldBeThisDeep = touches(shrinkBox(nextBox, margin + depthM, innerBox), kind, aircraft);
      if (!wouldBeThisDeep) return false;
      const boxesNow = serviceBoxesOf(actor, kind, -depthM, baggageTrainOf(actor) ? trainBoxes : singleBox);
      const isThisDeepNow = boxesNow.some((boxNow) => touches(boxNow, kind, aircraft));
      if (!isThisDeepNow) return true;
    }
    return false;
  }

  /**
   * Whether a vehicle or person is too close to an aircraft now. With a large `margin`, a baggage train is tested as
   * one straight box, as in path searches.
   */
  function isTooClose(actor: Object3D, kind: ServiceVehicleKind, aircraft: Object3D, margin: number): boolean {
    const { point, yaw } = groundPoseOf(actor, here);
    serviceFootprint(point, yaw, kind, margin, standingBox);
    if (!baggageTrainOf(actor)) return !serviceClearOfAircraft(standingBox, kind, aircraft, clearance);
    const isTestedAsOneStraightBox = clearance.moving || margin > DEFAULT_MARGIN_M;
    if (isTestedAsOneStraightBox && !serviceClearOfAircraft(standingBox, kind, aircraft, clearance)) return true;
    const boxesOfParts = serviceBoxesOf(actor, kind, Math.min(margin, DEFAULT_MARGIN_M), trainBoxes);
    return boxesOfParts.some((box) => !serviceClearOfAircraft(box, kind, aircraft, clearance));
  }

  /**
   * Whether a box keeps clear of other vehicles and people. Two vehicles that are already too close to each other may
   * move apart.
   */
  function isClearOfActors(
    box: OrientedBox,
    kind: ServiceVehicleKind,
    self: Object3D | null,
    { exclude, strict }: PlacementOptions,
    margin: number,
    partIndex: number,
  ): boolean {
    for (const actor of nearby.actors) {
      const { object } = actor;
      if (isOutOfReach(box, object.position.x, object.position.z, REACH_M.actor)) continue;
      if (object === self || !isPresent(object) || exclude?.includes(object)) continue;
      // Vehicles keep the full margin from people. With less, a person would be blocked by the vehicle and could not
      // walk away.
      const removedMargin = strict || isCrew(kind) || isCrew(actor.kind) ? 0 : DEFAULT_MARGIN_M;
      for (const other of boxesOf(actor)) {
        if (!orientedBoxesOverlap(box, shrinkBox(other, removedMargin, otherInnerBox))) continue;
        const ownBox = self && isPresent(self) ? boxOfVehicleOrPart(self, kind, margin, partIndex) : null;
        const isMovingApart =
          ownBox &&
          orientedBoxesOverlap(ownBox, otherInnerBox) &&
          distanceBetween(box, other) > distanceBetween(ownBox, other);
        if (!isMovingApart) return false;
        const boxWithoutMargin = shrinkBox(box, margin, innerBox);
        const wouldTouch = orientedBoxesOverlap(boxWithoutMargin, shrinkBox(other, DEFAULT_MARGIN_M, otherInnerBox));
        if (wouldTouch) return false;
      }
    }
    return true;
  }

  /**
   * Returns the box that a vehicle covers now. For a baggage train, returns the box of one part: the tractor or a cart.
   */
  function boxOfVehicleOrPart(
    self: Object3D,
    kind: ServiceVehicleKind,
    margin: number,
    partIndex: number,
  ): OrientedBox {
    if (partIndex !== WHOLE_VEHICLE) return serviceBoxesOf(self, kind, margin, trainBoxes)[partIndex];
    const { point, yaw } = groundPoseOf(self, here);
    return serviceFootprint(point, yaw, kind, margin, standingBox);
  }

  function isClear(
    box: OrientedBox,
    kind: ServiceVehicleKind,
    actor: Object3D | null,
    served: Object3D | null,
    options: PlacementOptions,
    margin: number,
    partIndex = WHOLE_VEHICLE,
  ) {
    if (!isClearOfAircraft(box, options.aircraftKind ?? kind, actor, served, margin, options.isEvading)) return false;
    for (const support of supports) {
      if (
        !isOutOfReach(box, support.center[0], support.center[1], REACH_M.support) &&
        orientedBoxesOverlap(box, support)
      )
        return false;
    }
    return isClearOfActors(box, kind, actor, options, margin, partIndex);
  }

  function updateNeighbourhood(place: PlanPoint, neighbourhood: Neighbourhood): Neighbourhood {
    if (neighbourhood.center && distance(neighbourhood.center, place) <= NEIGHBOURHOOD_M) return neighbourhood;
    const isNear = ({ position: { x, z } }: Object3D, reach: number) =>
      Math.abs(place[0] - x) <= reach + NEIGHBOURHOOD_M && Math.abs(place[1] - z) <= reach + NEIGHBOURHOOD_M;
    neighbourhood.center = [place[0], place[1]];
    neighbourhood.aircraft = allAircraft.filter(({ object }) => isNear(object, REACH_M.aircraft));
    neighbourhood.actors = allActors.filter(({ object }) => isNear(object, REACH_M.actor) && isPresent(object));
    return neighbourhood;
  }

  function areServicesLeavingNearby(
    servedAircraft: Object3D,
    actor: Object3D | null,
    { nearbyWithdrawal, exclude }: PlacementOptions,
  ) {
    for (const { object, person: isPerson, reference: aircraftBeingLeft } of leaving()) {
      if (object === actor || exclude?.includes(object) || (nearbyWithdrawal === 'crew' && !isPerson)) continue;
      const aircraftPoint = aircraftPoseOf(aircraftBeingLeft)?.point;
      if (!aircraftPoint) continue;
      if (distance(aircraftPoint, groundPoseOf(servedAircraft, here).point) < NEIGHBOUR_M) return true;
    }
    return false;
  }

  function canTrainDriveTo(
    point: PlanPoint,
    yaw: number,
    actor: Object3D,
    aircraft: Object3D | null,
    options: PlacementOptions,
  ): boolean {
    const move = previewBaggageTrain(actor, point, yaw);
    if (!move) return false;
    for (const state of move.swept) {
      trainUnitBoxes(state, DEFAULT_MARGIN_M, nextTrainBoxes);
      for (let partIndex = 0; partIndex < nextTrainBoxes.length; partIndex++) {
        const box = nextTrainBoxes[partIndex];
        // Carts cut corners, so they may come right up to walls and to the edge of the paving. With the usual margin,
        // the train would get stuck in bends.
        if (!pavement.rectangle(shrinkBox(box, DEFAULT_MARGIN_M, innerBox))) return false;
        if (!isClear(box, 'baggage', actor, aircraft, options, DEFAULT_MARGIN_M, partIndex)) return false;
      }
    }
    return true;
  }

  return function canPlaceServiceActor(point, yaw, kind, actor, aircraft, options = PLAIN) {
    const { strict, fresh, among } = options;
    nearby = among ? updateNeighbourhood(point, among) : apron;
    if (options.nearbyWithdrawal && aircraft && areServicesLeavingNearby(aircraft, actor, options)) return false;
    const isTrain = kind === 'baggage';
    const testsEachCart = isTrain && !strict && !fresh;
    if (testsEachCart && actor && baggageTrainOf(actor)) return canTrainDriveTo(point, yaw, actor, aircraft, options);
    const margin = strict ? strictMarginOf(kind) : DEFAULT_MARGIN_M;
    serviceFootprint(point, yaw, kind, margin, outline);
    const paving = strict ? (isTrain ? STRICT_MARGIN_M.trainPaving : STRICT_MARGIN_M.paving) : 0;
    if (!isClear(outline, kind, actor, aircraft, options, margin) || !pavement.pose(point, yaw, kind, paving))
      return false;
    // `pavement.pose` only tests some points along the outline, and may miss the corner of a wall. So the walls are
    // tested separately. That is not necessary for a small part of a vehicle.
    const isSmallPartOfVehicle = options.aircraftKind !== undefined;
    return isSmallPartOfVehicle || pavement.isClearOfWalls(serviceFootprint(point, yaw, kind, 0, outline));
  };
}

function strictMarginOf(kind: ServiceVehicleKind): number {
  if (isCrew(kind)) return DEFAULT_MARGIN_M;
  return kind === 'baggage' ? STRICT_MARGIN_M.trainBox : STRICT_MARGIN_M.box;
}

/** Returns a box that is smaller by `margin` on each side. */
function shrinkBox({ center, axes, half }: OrientedBox, margin: number, into: OrientedBox): OrientedBox {
  into.center = center;
  into.axes = axes;
  into.half[0] = half[0] - margin;
  into.half[1] = half[1] - margin;
  return into;
}

const distanceBetween = (one: OrientedBox, other: OrientedBox): number => distance(one.center, other.center);

const isOutOfReach = ({ center }: OrientedBox, x: number, z: number, reach: number): boolean =>
  Math.abs(center[0] - x) > reach || Math.abs(center[1] - z) > reach;

const bodyBox = createOrientedBox();
const bodyPose = createGroundPose();

function isUnderBody(box: OrientedBox, aircraft: Object3D): boolean {
  const { length, width }: AircraftProfile = aircraft.userData.profile;
  const { point, yaw } = groundPoseOf(aircraft, bodyPose);
  return orientedBoxesOverlap(box, setOrientedBox(bodyBox, point, yaw, length / 2, width / 2));
}

/**
 * Whether a box touches an aircraft. This test is exact but slow, so it is only used for vehicles that are very close
 * to an aircraft.
 */
const touches = (box: OrientedBox, kind: ServiceVehicleKind, aircraft: Object3D): boolean =>
  footprintsOverlap(serviceObstacleFootprint(box.center, 0, kind, [box]), aircraftFootprintOf(aircraft));
