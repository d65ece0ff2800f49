import { Object3D } from 'three';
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
  /**
   * Set for the quick test of a single point, which uses a person-sized box instead of the whole vehicle. Names the
   * real kind of the vehicle, because its height decides whether it fits under a wing.
   */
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
  bridgeSupports: readonly OrientedBox[];
  /**
   * Set at airports without a fleet. Vehicles then ignore the aircraft that they serve, and all other aircraft count as
   * rectangles.
   */
  simplifiesAircraft?: boolean;
  /** All aircraft that are on or near the ground in this frame. */
  aircraft: readonly ServicedAircraft[];
  actors: readonly Actor[];
  /** Whether a vehicle or person is on the apron. The model may be hidden, because it is far from the camera. */
  isOnApron(object: Object3D): boolean;
  /** Returns the vehicles and people that are leaving their aircraft. */
  getLeavingActors(): WithdrawalManager['records'];
};

/** The vehicle or person whose next pose is tested. */
type TestedActor = {
  /** Null if there is no model yet. */
  object: Object3D | null;
  /** The kind whose size is tested. */
  kind: ServiceVehicleKind;
  /** The real kind. Only differs from `kind` in the quick test of a single point. */
  realKind: ServiceVehicleKind;
  servedAircraft: Object3D | null;
  /** The distance by which the tested box is larger than the vehicle or person, on each side. */
  margin: number;
  /** The part of a baggage train whose box is tested. Undefined if the box is that of the whole vehicle. */
  partIndex: number | undefined;
  options: PlacementOptions;
};
type ActorWithModel = TestedActor & { object: Object3D };

/** An aircraft that may be in the way. `own` and `moving` are options of `serviceClearOfAircraft`. */
type AircraftObstacle = {
  model: Object3D;
  /** Whether the tested vehicle or person serves this aircraft. */
  own: boolean;
  /** Whether the aircraft's whole rectangle must stay free, including the ground under its wings. */
  moving: boolean;
};

export const STRICT: PlacementOptions = { strict: true };
export const EVADING: PlacementOptions = { isEvading: true };
const PLAIN: PlacementOptions = {};
/**
 * Margins for path searches, around the vehicle and towards the edge of the paving. They are larger than those of
 * moving vehicles, because searches only test a pose every half metre.
 */
const STRICT_MARGINS_M = {
  train: { box: 0.8, paving: 0.5 },
  otherVehicle: { box: 0.5, paving: 0.15 },
  person: { box: DEFAULT_MARGIN_M, paving: 0.15 },
};
const MOVING_KMH = 0.1;
/**
 * Depths of overlap with the outline of an aircraft, in metres. A vehicle that already overlaps an aircraft may move,
 * but not so far that the overlap exceeds another of these depths.
 */
const COMPARED_DEPTHS_M = [0, 0.3];
/** Maximum distance between two aircraft at neighbouring stands. */
const NEXT_STAND_WITHIN_M = 40;
/** A cached neighbourhood is used for all points that are this close to its centre. */
const CACHED_WITHIN_M = 20;
/** Objects that are farther apart than this on one axis cannot touch. Measured between their reference points. */
const REACH_M = { actor: 22, support: 10, aircraft: 75 };

/**
 * Creates the test that decides whether a vehicle or person of the ground services can be at a pose. The test must be
 * fast, because one path search calls it thousands of times. So it creates no objects, but uses the same ones again.
 */
export function createPlacementTest({
  pavement,
  bridgeSupports,
  simplifiesAircraft = false,
  aircraft: allAircraft,
  actors: allActors,
  isOnApron,
  getLeavingActors,
}: PlacementTestOptions): PlacementTest {
  const apron = { aircraft: allAircraft, actors: allActors };
  let nearby: { aircraft: readonly ServicedAircraft[]; actors: readonly Actor[] } = apron;
  const tested: TestedActor = {
    object: null,
    kind: 'tug',
    realKind: 'tug',
    servedAircraft: null,
    margin: 0,
    partIndex: undefined,
    options: PLAIN,
  };
  const outline = createOrientedBox();
  const nextTrainBoxes = newTrainBoxes();
  const here = createGroundPose();
  const standingBox = createOrientedBox();
  const trainBoxes = newTrainBoxes();
  const singleBox = [createOrientedBox()];
  const nextOutline = createOrientedBox();
  const innerBox = createOrientedBox();
  const otherInnerBox = createOrientedBox();

  const isAlreadyOnApron = (actor: TestedActor): actor is ActorWithModel =>
    actor.object !== null && isOnApron(actor.object);

  /** Returns the box that a vehicle or person covers now. A baggage train is taken as straight. */
  function currentBox(object: Object3D, kind: ServiceVehicleKind, margin: number): OrientedBox {
    const { point, yaw } = groundPoseOf(object, here);
    return serviceFootprint(point, yaw, kind, margin, standingBox);
  }

  // ── Aircraft ──

  const obstacle: AircraftObstacle = { model: new Object3D(), own: false, moving: false };

  function isClearOfAircraft(box: OrientedBox, actor: TestedActor, aircraft: ServicedAircraft): boolean {
    const isOwn = aircraft.object === actor.servedAircraft;
    const isShuttle = actor.realKind === 'bus' || actor.realKind === 'stairs';
    if (simplifiesAircraft && isOwn && !isShuttle) return true;

    const isMoving = groundSpeedOf(aircraft) > MOVING_KMH;
    const isWaitingToTaxi = !simplifiesAircraft && !isMoving && Boolean(aircraft.departurePlan);
    const isTaxiing = isMoving || isWaitingToTaxi;
    obstacle.model = aircraft.object;
    obstacle.own = isOwn;
    obstacle.moving = !isOwn && (simplifiesAircraft || isTaxiing);
    if (isClearOfObstacle(box, actor, obstacle)) return true;

    const mustKeepAway = isMoving && !actor.options.isEvading;
    if (mustKeepAway || !isAlreadyOnApron(actor)) return false;
    if (isTaxiing && isTooCloseNow(actor, obstacle, DEFAULT_MARGIN_M)) {
      // The vehicle is already within the aircraft's rectangle. It may then use the free ground there, such as under
      // the wings. Only the parts of the aircraft that are too low for it are in its way.
      obstacle.moving = false;
      if (isClearOfObstacle(box, actor, obstacle)) return true;
    }
    return isAllowedThoughTooClose(box, actor, obstacle);
  }

  /**
   * Whether a vehicle or person may move to a box that is too close to an aircraft. This is necessary when the aircraft
   * has stopped right beside or above it. It may leave with less distance than usual, but not through the fuselage, and
   * not farther under the aircraft.
   */
  function isAllowedThoughTooClose(nextBox: OrientedBox, actor: ActorWithModel, aircraft: AircraftObstacle): boolean {
    const hasAmpleRoomNow = !isTooCloseNow(actor, aircraft, strictMarginsOf(actor.realKind).box);
    if (hasAmpleRoomNow) return false; // it has no reason to come this close
    const hasUsualRoomNow = !isTooCloseNow(actor, aircraft, DEFAULT_MARGIN_M);
    if (hasUsualRoomNow) {
      const nextBoxWithUsualRoom = shrinkBox(nextBox, actor.margin - DEFAULT_MARGIN_M, innerBox);
      return isClearOfObstacle(nextBoxWithUsualRoom, actor, aircraft);
    }
    const nextBoxWithoutRoom = shrinkBox(nextBox, actor.margin, nextOutline);
    return (
      !getsUnderFuselage(nextBoxWithoutRoom, actor, aircraft.model) &&
      !getsDeeperUnderAircraft(nextBoxWithoutRoom, actor, aircraft.model)
    );
  }

  function getsUnderFuselage(nextBox: OrientedBox, { object, realKind }: ActorWithModel, aircraft: Object3D): boolean {
    if (!isUnderFuselage(nextBox, aircraft)) return false;
    const isUnderFuselageNow = isUnderFuselage(currentBox(object, realKind, 0), aircraft);
    return !isUnderFuselageNow;
  }

  function getsDeeperUnderAircraft(nextBox: OrientedBox, actor: ActorWithModel, aircraft: Object3D): boolean {
    for (const depthM of COMPARED_DEPTHS_M) {
      const wouldBeThisDeep = touchesAircraft(shrinkBox(nextBox, depthM, innerBox), actor.realKind, aircraft);
      if (!wouldBeThisDeep) return false; // so it would not be any deeper either
      if (!isThisDeepNow(depthM, actor, aircraft)) return true;
    }
    return false;
  }

  function isThisDeepNow(depthM: number, { object, realKind }: ActorWithModel, aircraft: Object3D): boolean {
    const boxes = serviceBoxesOf(object, realKind, -depthM, baggageTrainOf(object) ? trainBoxes : singleBox);
    return boxes.some((box) => touchesAircraft(box, realKind, aircraft));
  }

  /** Whether a vehicle or person has less than `margin` metres of room beside an aircraft. */
  function isTooCloseNow(actor: ActorWithModel, aircraft: AircraftObstacle, margin: number): boolean {
    const { object, realKind } = actor;
    const isTrain = baggageTrainOf(object) !== null;
    // Path searches test a train as one straight box. So does the test for aircraft whose whole rectangle must be free.
    const isTestedAsOneBox = !isTrain || aircraft.moving || margin > DEFAULT_MARGIN_M;
    if (isTestedAsOneBox && !isClearOfObstacle(currentBox(object, realKind, margin), actor, aircraft)) return true;
    if (!isTrain) return false;
    const boxesOfParts = serviceBoxesOf(object, realKind, Math.min(margin, DEFAULT_MARGIN_M), trainBoxes);
    return boxesOfParts.some((box) => !isClearOfObstacle(box, actor, aircraft));
  }

  // ── Other vehicles and people ──

  function isClearOfActor(box: OrientedBox, actor: TestedActor, other: Actor): boolean {
    // Vehicles keep the full margin from people. With less, a person would be blocked by the vehicle and could not walk
    // away.
    const needsFullMargin = actor.options.strict || isCrew(actor.kind) || isCrew(other.kind);
    for (const otherBox of boxesOf(other)) {
      const occupiedBox = shrinkBox(otherBox, needsFullMargin ? 0 : DEFAULT_MARGIN_M, otherInnerBox);
      if (orientedBoxesOverlap(box, occupiedBox) && !isMovingApart(box, actor, otherBox, occupiedBox)) return false;
    }
    return true;
  }

  /**
   * Whether a vehicle that is already too close to another one gets farther away from it, and does not touch it.
   * `otherBox` is the other vehicle with its margin, and `occupiedBox` is the part of it that must stay free.
   */
  function isMovingApart(
    nextBox: OrientedBox,
    actor: TestedActor,
    otherBox: OrientedBox,
    occupiedBox: OrientedBox,
  ): boolean {
    if (!isAlreadyOnApron(actor)) return false;
    const boxNow = currentBoxOfTestedPart(actor);
    const isTooClose = orientedBoxesOverlap(boxNow, occupiedBox);
    const getsAway = distanceBetween(nextBox, otherBox) > distanceBetween(boxNow, otherBox);
    if (!isTooClose || !getsAway) return false;
    const wouldTouch = orientedBoxesOverlap(
      shrinkBox(nextBox, actor.margin, innerBox),
      shrinkBox(otherBox, DEFAULT_MARGIN_M, otherInnerBox),
    );
    return !wouldTouch;
  }

  const currentBoxOfTestedPart = ({ object, kind, margin, partIndex }: ActorWithModel): OrientedBox =>
    partIndex === undefined
      ? currentBox(object, kind, margin)
      : serviceBoxesOf(object, kind, margin, trainBoxes)[partIndex];

  /** Whether vehicles or crew members are still leaving the served aircraft, or one at a neighbouring stand. */
  function areServicesLeavingNearby({ object, servedAircraft, options }: TestedActor): boolean {
    if (!servedAircraft) return false;
    const countsOnlyCrew = options.nearbyWithdrawal === 'crew';
    for (const leaving of getLeavingActors()) {
      if (countsOnlyCrew && !leaving.person) continue;
      if (leaving.object === object || options.exclude?.includes(leaving.object)) continue;
      const aircraftBeingLeft = aircraftPoseOf(leaving.reference);
      if (!aircraftBeingLeft) continue;
      const { point } = groundPoseOf(servedAircraft, here);
      if (distance(aircraftBeingLeft.point, point) < NEXT_STAND_WITHIN_M) return true;
    }
    return false;
  }

  // ── The whole test ──

  /** Whether a box keeps clear of aircraft, boarding bridges, and other vehicles and people. */
  function isClear(box: OrientedBox, actor: TestedActor): boolean {
    for (const aircraft of nearby.aircraft) {
      const { x, z } = aircraft.object.position;
      if (isWithinReach(box, x, z, REACH_M.aircraft) && !isClearOfAircraft(box, actor, aircraft)) return false;
    }
    for (const support of bridgeSupports) {
      const { center } = support;
      if (isWithinReach(box, center[0], center[1], REACH_M.support) && orientedBoxesOverlap(box, support)) return false;
    }
    for (const other of nearby.actors) {
      const { object } = other;
      const { x, z } = object.position;
      if (!isWithinReach(box, x, z, REACH_M.actor) || object === actor.object) continue;
      const isIgnored = !isOnApron(object) || actor.options.exclude?.includes(object);
      if (!isIgnored && !isClearOfActor(box, actor, other)) return false;
    }
    return true;
  }

  function updateNeighbourhood(place: PlanPoint, neighbourhood: Neighbourhood): Neighbourhood {
    if (neighbourhood.center && distance(neighbourhood.center, place) <= CACHED_WITHIN_M) return neighbourhood;
    const isNear = ({ position: { x, z } }: Object3D, reach: number) =>
      Math.abs(place[0] - x) <= reach + CACHED_WITHIN_M && Math.abs(place[1] - z) <= reach + CACHED_WITHIN_M;
    neighbourhood.center = [place[0], place[1]];
    neighbourhood.aircraft = allAircraft.filter(({ object }) => isNear(object, REACH_M.aircraft));
    neighbourhood.actors = allActors.filter(({ object }) => isNear(object, REACH_M.actor) && isOnApron(object));
    return neighbourhood;
  }

  /** Whether a baggage train drives to the pose, so that its carts follow the tractor in bends. */
  const isDrivingTrain = (actor: TestedActor): actor is ActorWithModel =>
    actor.kind === 'baggage' &&
    !actor.options.strict &&
    !actor.options.fresh &&
    actor.object !== null &&
    baggageTrainOf(actor.object) !== null;

  /** Whether a baggage train can drive to a pose from where it is. Tests the tractor and each cart on their way. */
  function canTrainDriveTo(point: PlanPoint, yaw: number, train: ActorWithModel): boolean {
    const move = previewBaggageTrain(train.object, point, yaw);
    if (!move) return false;
    for (const state of move.swept) {
      trainUnitBoxes(state, DEFAULT_MARGIN_M, nextTrainBoxes);
      for (let partIndex = 0; partIndex < nextTrainBoxes.length; partIndex++) {
        const box = nextTrainBoxes[partIndex];
        // Carts cut corners, so they may come right up to walls and to the edge of the paving. With the usual margin,
        // the train would get stuck in bends.
        if (!pavement.rectangle(shrinkBox(box, DEFAULT_MARGIN_M, innerBox))) return false;
        train.partIndex = partIndex;
        if (!isClear(box, train)) return false;
      }
    }
    return true;
  }

  function canStandAt(point: PlanPoint, yaw: number, actor: TestedActor): boolean {
    const { kind, margin, options } = actor;
    if (!isClear(serviceFootprint(point, yaw, kind, margin, outline), actor)) return false;
    const pavingMargin = options.strict ? strictMarginsOf(kind).paving : 0;
    if (!pavement.pose(point, yaw, kind, pavingMargin)) return false;
    // `pavement.pose` only tests some points along the outline, and may miss the corner of a wall. So the walls are
    // tested separately. That is not necessary for the small box of a single point.
    const isSinglePoint = options.aircraftKind !== undefined;
    return isSinglePoint || pavement.isClearOfWalls(serviceFootprint(point, yaw, kind, 0, outline));
  }

  return function canPlaceServiceActor(point, yaw, kind, actor, aircraft, options = PLAIN) {
    nearby = options.among ? updateNeighbourhood(point, options.among) : apron;
    tested.object = actor;
    tested.kind = kind;
    tested.realKind = options.aircraftKind ?? kind;
    tested.servedAircraft = aircraft;
    tested.margin = options.strict ? strictMarginsOf(kind).box : DEFAULT_MARGIN_M;
    tested.partIndex = undefined;
    tested.options = options;
    if (options.nearbyWithdrawal && areServicesLeavingNearby(tested)) return false;
    return isDrivingTrain(tested) ? canTrainDriveTo(point, yaw, tested) : canStandAt(point, yaw, tested);
  };
}

function strictMarginsOf(kind: ServiceVehicleKind): { box: number; paving: number } {
  if (isCrew(kind)) return STRICT_MARGINS_M.person;
  return kind === 'baggage' ? STRICT_MARGINS_M.train : STRICT_MARGINS_M.otherVehicle;
}

const isClearOfObstacle = (box: OrientedBox, { realKind }: TestedActor, aircraft: AircraftObstacle): boolean =>
  serviceClearOfAircraft(box, realKind, aircraft.model, aircraft);

/** Returns a box that is smaller by `margin` on each side. */
function shrinkBox({ center, axes, half }: OrientedBox, margin: number, into: OrientedBox): OrientedBox {
  into.center = center;
  into.axes = axes;
  into.half[0] = half[0] - margin;
  into.half[1] = half[1] - margin;
  return into;
}

const distanceBetween = (one: OrientedBox, other: OrientedBox): number => distance(one.center, other.center);

const isWithinReach = ({ center }: OrientedBox, x: number, z: number, reach: number): boolean =>
  Math.abs(center[0] - x) <= reach && Math.abs(center[1] - z) <= reach;

const fuselageBox = createOrientedBox();
const fuselagePose = createGroundPose();

function isUnderFuselage(box: OrientedBox, aircraft: Object3D): boolean {
  const { length, width }: AircraftProfile = aircraft.userData.profile;
  const { point, yaw } = groundPoseOf(aircraft, fuselagePose);
  return orientedBoxesOverlap(box, setOrientedBox(fuselageBox, point, yaw, length / 2, width / 2));
}

/**
 * Whether a box touches an aircraft. This test is exact but slow, so it is only used for vehicles that are very close
 * to an aircraft.
 */
const touchesAircraft = (box: OrientedBox, kind: ServiceVehicleKind, aircraft: Object3D): boolean =>
  footprintsOverlap(serviceObstacleFootprint(box.center, 0, kind, [box]), aircraftFootprintOf(aircraft));
