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
import { boxesOfTrain, newTrainBoxes } from '../vehicles/train-kinematics';
import { type Actor, boxesOf } from './actors';
import { groundSpeedOf, type ServicedAircraft } from './serviced-aircraft';

export type PlacementOptions = {
  /** Set by path searches. The margins are then wider, and a baggage train is tested as one straight box. */
  strict?: boolean;
  /**
   * If set, no pose counts as free until all vehicles and crew members have left the served aircraft and its
   * neighbours. With 'crew', only the crew members must have left.
   */
  nearbyWithdrawal?: boolean | 'crew';
  /**
   * The kind of the vehicle, if the test uses the outline of a person instead of the vehicle's. Path searches do that
   * as a quick first test. The kind still matters, because the vehicle's height decides whether it fits under a wing.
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
   * Whether vehicles may drive under the wings of standing aircraft. If false, they stay out of the whole rectangle
   * around each aircraft, except the one that they serve. Defaults to true.
   */
  mayDriveUnderWings?: boolean;
  /** All aircraft that are on or near the ground in this frame. */
  aircraft: readonly ServicedAircraft[];
  actors: readonly Actor[];
  /** Whether a vehicle or person is on the apron. Its model may be hidden because the camera is far away. */
  isPresent(object: Object3D): boolean;
  /** Returns the vehicles and people that are leaving their aircraft. */
  getLeavingActors(): WithdrawalManager['records'];
};

/** The vehicle or person whose next pose is tested. */
type TestedActor = {
  /** Null if there is no model yet. */
  object: Object3D | null;
  /** Whether this is the quick first test, which only checks whether a person would have room at the pose. */
  isQuickTest: boolean;
  actualKind: ServiceVehicleKind;
  /** The kind whose size is tested: `actualKind`, or a person in the quick test. */
  testedKind: ServiceVehicleKind;
  servedAircraft: Object3D | null;
  /** The distance by which the tested box is larger than the vehicle or person, on each side. */
  margin: number;
  /** The part of a baggage train whose box is tested. Undefined if the box is that of the whole vehicle. */
  partIndex: number | undefined;
  /** Set by path searches, which need wide margins. */
  isForPathSearch: boolean;
  /** Whether the vehicle appears at the pose, instead of driving there. */
  appearsAtPose: boolean;
  options: PlacementOptions;
};
type ActorWithModel = TestedActor & { object: Object3D };

/** An aircraft that may be in the way. */
type AircraftObstacle = {
  model: Object3D;
  /** Whether the tested vehicle or person serves this aircraft. */
  isServed: boolean;
  /**
   * Whether vehicles must keep out of the whole rectangle around the aircraft, as if it were moving. Otherwise they may
   * be under its wings.
   */
  isTreatedAsMoving: boolean;
};

export const STRICT: PlacementOptions = { strict: true };
export const EVADING: PlacementOptions = { isEvading: true };
const PLAIN: PlacementOptions = {};
/**
 * Wide margins for path searches, around the vehicle and towards the edge of the paving. Moving vehicles need less, but
 * searches only test a pose every half metre.
 */
const WIDE_MARGINS_M = {
  train: { box: 0.8, paving: 0.5 },
  otherVehicle: { box: 0.5, paving: 0.15 },
  person: { box: DEFAULT_MARGIN_M, paving: 0.15 },
};
const MOVING_KMH = 0.1;
/**
 * A vehicle whose outline already overlaps that of an aircraft may move, as long as the overlap does not become deeper
 * than this.
 */
const DEEP_OVERLAP_M = 0.3;
/** Maximum distance between two aircraft at neighbouring stands. */
const NEXT_STAND_WITHIN_M = 40;
/** The list of objects near a point (`Neighbourhood`) is used for all points within this distance, too. */
const CACHED_WITHIN_M = 20;
/**
 * An obstacle whose reference point is farther than this from the tested vehicle, in x or in z, cannot touch it. By
 * kind of obstacle.
 */
const REACH_M = { actor: 22, support: 10, aircraft: 75 };

/**
 * Creates the test that decides whether a vehicle or person of the ground services can be at a pose. The test must be
 * fast, because one path search calls it thousands of times. So it creates no objects, but uses the same ones again.
 */
export function createPlacementTest({
  pavement: { pose: isPosePaved, rectangle: isBoxPaved, isClearOfWalls },
  bridgeSupports,
  mayDriveUnderWings = true,
  aircraft: allAircraft,
  actors: allActors,
  isPresent,
  getLeavingActors,
}: PlacementTestOptions): PlacementTest {
  const apron = { aircraft: allAircraft, actors: allActors };
  let nearby: { aircraft: readonly ServicedAircraft[]; actors: readonly Actor[] } = apron;
  const tested: TestedActor = {
    object: null,
    isQuickTest: false,
    actualKind: 'tug',
    testedKind: 'tug',
    servedAircraft: null,
    margin: 0,
    partIndex: undefined,
    isForPathSearch: false,
    appearsAtPose: false,
    options: PLAIN,
  };
  /** The functions below write their intermediate results into these objects. */
  const scratch = {
    obstacle: { model: new Object3D(), isServed: false, isTreatedAsMoving: false },
    pose: createGroundPose(),
    currentBox: createOrientedBox(),
    currentBoxes: [createOrientedBox()],
    currentTrainBoxes: newTrainBoxes(),
    nextBox: createOrientedBox(),
    nextTrainBoxes: newTrainBoxes(),
    nextOutline: createOrientedBox(),
    nextCore: createOrientedBox(),
    otherOutline: createOrientedBox(),
  };

  const isAlreadyPresent = (actor: TestedActor): actor is ActorWithModel =>
    actor.object !== null && isPresent(actor.object);

  /** Returns the box that a vehicle or person covers now. For a baggage train, it is the box of a straight train. */
  function currentBoxIfStraight(object: Object3D, kind: ServiceVehicleKind, margin: number): OrientedBox {
    const { point, yaw } = groundPoseOf(object, scratch.pose);
    return serviceFootprint(point, yaw, kind, margin, scratch.currentBox);
  }

  // ── Aircraft ──

  /**
   * Whether vehicles must treat an aircraft as taxiing. Where they may drive under wings, this includes an aircraft
   * that only waits to taxi, because it could start while a vehicle is under it.
   */
  const countsAsTaxiing = (aircraft: ServicedAircraft): boolean =>
    isMoving(aircraft) || (mayDriveUnderWings && Boolean(aircraft.departurePlan));

  /**
   * Where vehicles must keep out of the rectangles around aircraft, they ignore the aircraft that they serve, because
   * they work inside its rectangle. Buses and stairs do not: they are tested against the aircraft's real shape.
   */
  const worksInsideRectangle = ({ actualKind }: TestedActor): boolean =>
    !mayDriveUnderWings && actualKind !== 'bus' && actualKind !== 'stairs';

  /** Whether a vehicle or person may move so that it covers `nextBox`, which is near an aircraft. */
  function isMoveAllowedNear(aircraft: ServicedAircraft, nextBox: OrientedBox, actor: TestedActor): boolean {
    const isServed = aircraft.object === actor.servedAircraft;
    if (isServed && worksInsideRectangle(actor)) return true;
    const { obstacle } = scratch;
    obstacle.model = aircraft.object;
    obstacle.isServed = isServed;
    obstacle.isTreatedAsMoving = !isServed && (!mayDriveUnderWings || countsAsTaxiing(aircraft));
    return isClearOfObstacle(nextBox, actor, obstacle) || mayMoveAlthoughTooClose(aircraft, obstacle, nextBox, actor);
  }

  /**
   * Whether a vehicle or person may move although `nextBox` is too close to an aircraft. This is only allowed if they
   * are too close already, for example because the aircraft has stopped right beside them. Otherwise they could not get
   * away.
   */
  function mayMoveAlthoughTooClose(
    aircraft: ServicedAircraft,
    obstacle: AircraftObstacle,
    nextBox: OrientedBox,
    actor: TestedActor,
  ): boolean {
    const mustKeepAway = isMoving(aircraft) && !actor.options.isEvading;
    if (mustKeepAway || !isAlreadyPresent(actor)) return false;
    const isAlreadyInsideRectangle = countsAsTaxiing(aircraft) && !hasDefaultMarginNow(actor, obstacle);
    if (!isAlreadyInsideRectangle) return comesNoCloser(nextBox, actor, obstacle);
    // So that the vehicle can get out of the rectangle around the taxiing aircraft, it may move as if the aircraft
    // stood still: also under parts that are high enough.
    obstacle.isTreatedAsMoving = false;
    return isClearOfObstacle(nextBox, actor, obstacle) || comesNoCloser(nextBox, actor, obstacle);
  }

  /**
   * Whether a vehicle or person at `nextBox` still has the margin from an aircraft that it has now. Call only if
   * `nextBox` has failed the usual test.
   */
  function comesNoCloser(nextBox: OrientedBox, actor: ActorWithModel, obstacle: AircraftObstacle): boolean {
    switch (currentMargin(actor, obstacle)) {
      case 'wide':
        return false; // `nextBox` has failed the usual test, so this margin would be lost
      case 'default': {
        const nextBoxWithDefaultMargin = shrinkBox(nextBox, actor.margin - DEFAULT_MARGIN_M, scratch.nextOutline);
        return isClearOfObstacle(nextBoxWithDefaultMargin, actor, obstacle);
      }
      case 'belowDefault': {
        const nextOutline = shrinkBox(nextBox, actor.margin, scratch.nextOutline);
        return (
          !getsUnderFuselage(nextOutline, actor, obstacle.model) &&
          !overlapsMoreThanAllowed(nextOutline, actor, obstacle.model)
        );
      }
    }
  }

  /** Returns the margin that a vehicle or person has from an aircraft now. 'wide' is the margin of path searches. */
  function currentMargin(actor: ActorWithModel, obstacle: AircraftObstacle): 'wide' | 'default' | 'belowDefault' {
    if (hasWideMarginNow(actor, obstacle)) return 'wide';
    return hasDefaultMarginNow(actor, obstacle) ? 'default' : 'belowDefault';
  }

  const isTrain = ({ object }: ActorWithModel): boolean => Boolean(baggageTrainOf(object));

  function hasWideMarginNow(actor: ActorWithModel, obstacle: AircraftObstacle): boolean {
    const wideMargin = wideMarginsOf(actor.actualKind).box;
    if (!isClearNowIfStraight(actor, obstacle, wideMargin)) return false;
    return !isTrain(actor) || areTrainPartsClearNow(actor, obstacle);
  }

  function hasDefaultMarginNow(actor: ActorWithModel, obstacle: AircraftObstacle): boolean {
    if (!isTrain(actor)) return isClearNowIfStraight(actor, obstacle, DEFAULT_MARGIN_M);
    // The carts may stand in a bend, outside the box around a straight train. So the tractor and each cart are tested
    // on their own. Only if vehicles must keep out of the aircraft's whole rectangle, that box must be outside as well.
    const mustStraightBoxBeOutside = obstacle.isTreatedAsMoving;
    if (mustStraightBoxBeOutside && !isClearNowIfStraight(actor, obstacle, DEFAULT_MARGIN_M)) return false;
    return areTrainPartsClearNow(actor, obstacle);
  }

  /** Tests one box around the whole vehicle or person. For a baggage train, it is the box of a straight train. */
  const isClearNowIfStraight = (actor: ActorWithModel, obstacle: AircraftObstacle, margin: number): boolean =>
    isClearOfObstacle(currentBoxIfStraight(actor.object, actor.actualKind, margin), actor, obstacle);

  /** Whether the tractor and all carts of a baggage train keep the default margin. */
  function areTrainPartsClearNow(train: ActorWithModel, obstacle: AircraftObstacle): boolean {
    const parts = serviceBoxesOf(train.object, train.actualKind, DEFAULT_MARGIN_M, scratch.currentTrainBoxes);
    return parts.every((box) => isClearOfObstacle(box, train, obstacle));
  }

  function getsUnderFuselage(nextOutline: OrientedBox, actor: ActorWithModel, aircraft: Object3D): boolean {
    if (!isUnderFuselage(nextOutline, aircraft)) return false;
    const currentOutline = currentBoxIfStraight(actor.object, actor.actualKind, 0);
    const isUnderFuselageNow = isUnderFuselage(currentOutline, aircraft);
    return !isUnderFuselageNow;
  }

  /** Whether a vehicle or person would begin to overlap an aircraft, or to overlap it by more than DEEP_OVERLAP_M. */
  function overlapsMoreThanAllowed(nextOutline: OrientedBox, actor: ActorWithModel, aircraft: Object3D): boolean {
    const wouldOverlap = touchesAircraft(nextOutline, actor.actualKind, aircraft);
    if (!wouldOverlap) return false;
    const overlapsAlready = overlapsNowByAtLeast(0, actor, aircraft);
    if (!overlapsAlready) return true;
    const nextCore = shrinkBox(nextOutline, DEEP_OVERLAP_M, scratch.nextCore);
    const wouldOverlapDeeply = touchesAircraft(nextCore, actor.actualKind, aircraft);
    return wouldOverlapDeeply && !overlapsNowByAtLeast(DEEP_OVERLAP_M, actor, aircraft);
  }

  function overlapsNowByAtLeast(minOverlapM: number, actor: ActorWithModel, aircraft: Object3D): boolean {
    const { object, actualKind: kind } = actor;
    const reusedBoxes = isTrain(actor) ? scratch.currentTrainBoxes : scratch.currentBoxes;
    const shrinkingMargin = -minOverlapM;
    const shrunkBoxes = serviceBoxesOf(object, kind, shrinkingMargin, reusedBoxes);
    return shrunkBoxes.some((box) => touchesAircraft(box, kind, aircraft));
  }

  // ── Other vehicles and people ──

  function isClearOfActor(nextBox: OrientedBox, actor: TestedActor, other: Actor): boolean {
    // A person can only move while the full margin around them is free. So vehicles must keep this margin from people,
    // too. Otherwise the person could not walk away.
    const needsFullMargin = actor.isForPathSearch || isCrew(actor.testedKind) || isCrew(other.kind);
    for (const otherBoxWithMargin of boxesOf(other)) {
      const otherOutline = shrinkBox(otherBoxWithMargin, DEFAULT_MARGIN_M, scratch.otherOutline);
      const areaToKeepFree = needsFullMargin ? otherBoxWithMargin : otherOutline;
      const isTooClose = orientedBoxesOverlap(nextBox, areaToKeepFree);
      if (isTooClose && !isGettingAway(nextBox, actor, areaToKeepFree, otherOutline)) return false;
    }
    return true;
  }

  /**
   * Whether a vehicle or person that is already too close to another one moves away from it, without touching it.
   * `areaToKeepFree` is the area around the other one.
   */
  function isGettingAway(
    nextBox: OrientedBox,
    actor: TestedActor,
    areaToKeepFree: OrientedBox,
    otherOutline: OrientedBox,
  ): boolean {
    if (!isAlreadyPresent(actor)) return false;
    const boxNow = currentBoxOfVehicleOrCart(actor);
    const isTooCloseNow = orientedBoxesOverlap(boxNow, areaToKeepFree);
    const movesAway = distanceBetweenCenters(nextBox, areaToKeepFree) > distanceBetweenCenters(boxNow, areaToKeepFree);
    if (!isTooCloseNow || !movesAway) return false;
    const nextOutline = shrinkBox(nextBox, actor.margin, scratch.nextOutline);
    return !orientedBoxesOverlap(nextOutline, otherOutline);
  }

  /**
   * Returns the box that the tested vehicle or person covers now. For a baggage train whose parts are tested one by
   * one, returns the box of the tested part.
   */
  const currentBoxOfVehicleOrCart = ({ object, testedKind, margin, partIndex }: ActorWithModel): OrientedBox =>
    partIndex === undefined
      ? currentBoxIfStraight(object, testedKind, margin)
      : serviceBoxesOf(object, testedKind, margin, scratch.currentTrainBoxes)[partIndex];

  /** Whether vehicles or crew members are still leaving the served aircraft, or one at a neighbouring stand. */
  function areServicesLeavingNearby({ object, servedAircraft, options }: TestedActor): boolean {
    if (!servedAircraft) return false;
    const { point: servedPoint } = groundPoseOf(servedAircraft, scratch.pose);
    const waitsOnlyForCrew = options.nearbyWithdrawal === 'crew';
    for (const { object: leavingObject, person: isPerson, reference: aircraftBeingLeft } of getLeavingActors()) {
      const isIgnored =
        leavingObject === object || options.exclude?.includes(leavingObject) || (waitsOnlyForCrew && !isPerson);
      if (isIgnored) continue;
      const otherPose = aircraftPoseOf(aircraftBeingLeft);
      if (otherPose && distance(otherPose.point, servedPoint) < NEXT_STAND_WITHIN_M) return true;
    }
    return false;
  }

  // ── The whole test ──

  /** Whether a box keeps clear of aircraft, boarding bridges, and other vehicles and people. */
  function isClear(box: OrientedBox, actor: TestedActor): boolean {
    for (const aircraft of nearby.aircraft) {
      const { x, z } = aircraft.object.position;
      if (isWithinReach(box, x, z, REACH_M.aircraft) && !isMoveAllowedNear(aircraft, box, actor)) return false;
    }
    for (const support of bridgeSupports) {
      const { center } = support;
      if (isWithinReach(box, center[0], center[1], REACH_M.support) && orientedBoxesOverlap(box, support)) return false;
    }
    for (const other of nearby.actors) {
      const { object } = other;
      const { x, z } = object.position;
      if (!isWithinReach(box, x, z, REACH_M.actor) || object === actor.object) continue;
      const isIgnored = !isPresent(object) || actor.options.exclude?.includes(object);
      if (!isIgnored && !isClearOfActor(box, actor, other)) return false;
    }
    return true;
  }

  /** Lists the aircraft, vehicles and people near a point. Keeps the list if it was made for a point close by. */
  function updateNeighbourhood(place: PlanPoint, neighbourhood: Neighbourhood): Neighbourhood {
    if (neighbourhood.center && distance(neighbourhood.center, place) <= CACHED_WITHIN_M) return neighbourhood;
    const isNear = ({ position: { x, z } }: Object3D, reach: number) =>
      Math.abs(place[0] - x) <= reach + CACHED_WITHIN_M && Math.abs(place[1] - z) <= reach + CACHED_WITHIN_M;
    neighbourhood.center = [place[0], place[1]];
    neighbourhood.aircraft = allAircraft.filter(({ object }) => isNear(object, REACH_M.aircraft));
    neighbourhood.actors = allActors.filter(({ object }) => isNear(object, REACH_M.actor) && isPresent(object));
    return neighbourhood;
  }

  /**
   * Whether the test is for a baggage train that drives to the pose. Its carts follow the tractor in bends, so each of
   * them must be tested. In all other cases, the train is tested as one straight box.
   */
  function isTrainDrivingToPose(actor: TestedActor): actor is ActorWithModel {
    const { object, testedKind, isForPathSearch, appearsAtPose } = actor;
    if (testedKind !== 'baggage' || isForPathSearch || appearsAtPose) return false;
    return object !== null && baggageTrainOf(object) !== null;
  }

  /** Whether a baggage train can drive to a pose from where it is. Tests the tractor and each cart on their way. */
  function canTrainDriveTo(point: PlanPoint, yaw: number, train: ActorWithModel): boolean {
    const move = previewBaggageTrain(train.object, point, yaw);
    if (!move) return false;
    const { swept: statesOnTheWay } = move;
    const { nextTrainBoxes } = scratch;
    for (const state of statesOnTheWay) {
      boxesOfTrain(state, DEFAULT_MARGIN_M, nextTrainBoxes);
      for (let partIndex = 0; partIndex < nextTrainBoxes.length; partIndex++) {
        train.partIndex = partIndex; // so that the next box is compared with where this part of the train is now
        if (!canTrainPartMoveTo(nextTrainBoxes[partIndex], train)) return false;
      }
    }
    return true;
  }

  /** Whether the tractor or a cart of a baggage train can move so that it covers `nextBox`. */
  function canTrainPartMoveTo(nextBox: OrientedBox, train: ActorWithModel): boolean {
    // Carts cut corners. So no margin is required between them and walls or the edge of the paving. With one, the train
    // would get stuck in bends.
    const nextOutline = shrinkBox(nextBox, DEFAULT_MARGIN_M, scratch.nextOutline);
    return isBoxPaved(nextOutline) && isClear(nextBox, train);
  }

  function canStandAt(point: PlanPoint, yaw: number, actor: TestedActor): boolean {
    const { testedKind, margin, isForPathSearch, isQuickTest } = actor;
    if (!isClear(serviceFootprint(point, yaw, testedKind, margin, scratch.nextBox), actor)) return false;
    const pavingMargin = isForPathSearch ? wideMarginsOf(testedKind).paving : 0;
    if (!isPosePaved(point, yaw, testedKind, pavingMargin)) return false;
    // `isPosePaved` also rejects ground inside buildings, but it only tests some points of the outline, and can miss
    // the corner of a wall. So the whole box is tested against walls. The small box of the quick test does not need
    // this.
    return isQuickTest || isClearOfWalls(serviceFootprint(point, yaw, testedKind, 0, scratch.nextBox));
  }

  return function canPlaceServiceActor(point, yaw, kind, actor, aircraft, options = PLAIN) {
    nearby = options.among ? updateNeighbourhood(point, options.among) : apron;
    tested.object = actor;
    tested.isQuickTest = options.aircraftKind !== undefined; // only the quick test sets this option
    tested.actualKind = options.aircraftKind ?? kind;
    tested.testedKind = kind;
    tested.servedAircraft = aircraft;
    tested.isForPathSearch = options.strict === true;
    tested.appearsAtPose = options.fresh === true;
    tested.margin = tested.isForPathSearch ? wideMarginsOf(kind).box : DEFAULT_MARGIN_M;
    tested.partIndex = undefined;
    tested.options = options;
    if (options.nearbyWithdrawal && areServicesLeavingNearby(tested)) return false;
    return isTrainDrivingToPose(tested) ? canTrainDriveTo(point, yaw, tested) : canStandAt(point, yaw, tested);
  };
}

function wideMarginsOf(kind: ServiceVehicleKind): { box: number; paving: number } {
  if (isCrew(kind)) return WIDE_MARGINS_M.person;
  return kind === 'baggage' ? WIDE_MARGINS_M.train : WIDE_MARGINS_M.otherVehicle;
}

const isMoving = (aircraft: ServicedAircraft): boolean => groundSpeedOf(aircraft) > MOVING_KMH;

const clearanceOptions = { own: false, moving: false };

function isClearOfObstacle(box: OrientedBox, { actualKind }: TestedActor, obstacle: AircraftObstacle): boolean {
  clearanceOptions.own = obstacle.isServed;
  clearanceOptions.moving = obstacle.isTreatedAsMoving;
  return serviceClearOfAircraft(box, actualKind, obstacle.model, clearanceOptions);
}

/** Returns a box that is smaller by `margin` on each side. */
function shrinkBox({ center, axes, half }: OrientedBox, margin: number, into: OrientedBox): OrientedBox {
  into.center = center;
  into.axes = axes;
  into.half[0] = half[0] - margin;
  into.half[1] = half[1] - margin;
  return into;
}

const distanceBetweenCenters = (one: OrientedBox, other: OrientedBox): number => distance(one.center, other.center);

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
