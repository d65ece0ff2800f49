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
   * actual kind of the vehicle, because the vehicle's height decides whether it fits under a wing.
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
  /** Whether a vehicle or person is on the apron. Its model may be hidden because the camera is far away. */
  isOnApron(object: Object3D): boolean;
  /** Returns the vehicles and people that are leaving their aircraft. */
  getLeavingActors(): WithdrawalManager['records'];
};

/** The vehicle or person whose next pose is tested. */
type TestedActor = {
  /** Null if there is no model yet. */
  object: Object3D | null;
  /** Whether only a single point is tested, quickly. The tested size is then that of a person, for all vehicles. */
  isQuickTest: boolean;
  /** The kind whose size is tested. */
  kind: ServiceVehicleKind;
  /** The actual kind of the vehicle or person. */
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
  /**
   * Whether the aircraft counts as moving. The whole rectangle around it must then stay free, even the ground under its
   * wings.
   */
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
 * A vehicle whose outline already overlaps that of an aircraft may move, as long as the overlap does not become deeper
 * than this.
 */
const DEEP_OVERLAP_M = 0.3;
/** Maximum distance between two aircraft at neighbouring stands. */
const NEXT_STAND_WITHIN_M = 40;
/** The list of objects near a point (`Neighbourhood`) is used for all points within this distance, too. */
const CACHED_WITHIN_M = 20;
/** Objects that are farther apart than this on one axis cannot touch. Measured between their reference points. */
const REACH_M = { actor: 22, support: 10, aircraft: 75 };

/**
 * Creates the test that decides whether a vehicle or person of the ground services can be at a pose. The test must be
 * fast, because one path search calls it thousands of times. So it creates no objects, but uses the same ones again.
 */
export function createPlacementTest({
  pavement: { pose: isPosePaved, rectangle: isBoxPaved, isClearOfWalls },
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
    isQuickTest: false,
    kind: 'tug',
    realKind: 'tug',
    servedAircraft: null,
    margin: 0,
    partIndex: undefined,
    options: PLAIN,
  };
  // The functions below write their intermediate results into these objects.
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

  /** Returns the box that a vehicle or person covers now. A baggage train counts as straight. */
  function currentBox(object: Object3D, kind: ServiceVehicleKind, margin: number): OrientedBox {
    const { point, yaw } = groundPoseOf(object, here);
    return serviceFootprint(point, yaw, kind, margin, standingBox);
  }

  // ── Aircraft ──

  const obstacle: AircraftObstacle = { model: new Object3D(), own: false, moving: false };
  const standingObstacle: AircraftObstacle = { ...obstacle };

  /** Whether an aircraft is taxiing. At airports with a fleet, one that waits to taxi counts, too. */
  const isTaxiing = (aircraft: ServicedAircraft): boolean =>
    isMoving(aircraft) || (!simplifiesAircraft && Boolean(aircraft.departurePlan));

  function isClearOfAircraft(box: OrientedBox, actor: TestedActor, aircraft: ServicedAircraft): boolean {
    const isOwn = aircraft.object === actor.servedAircraft;
    const isShuttle = actor.realKind === 'bus' || actor.realKind === 'stairs';
    const ignoresOwnAircraft = simplifiesAircraft && !isShuttle;
    if (isOwn && ignoresOwnAircraft) return true;

    obstacle.model = aircraft.object;
    obstacle.own = isOwn;
    obstacle.moving = !isOwn && (simplifiesAircraft || isTaxiing(aircraft));
    if (isClearOfObstacle(box, actor, obstacle)) return true;

    const mustKeepAway = isMoving(aircraft) && !actor.options.isEvading;
    if (mustKeepAway || !isAlreadyOnApron(actor)) return false;
    const isInsideRectangle = isTaxiing(aircraft) && isTooCloseNow(actor, obstacle, DEFAULT_MARGIN_M);
    if (!isInsideRectangle) return isAllowedThoughTooClose(box, actor, obstacle);
    // The vehicle is already inside the rectangle around a taxiing aircraft. It may then use the free ground there, as
    // if the aircraft stood still. Only the parts of the aircraft that are too low for it are in its way.
    standingObstacle.model = aircraft.object;
    standingObstacle.own = isOwn;
    return isClearOfObstacle(box, actor, standingObstacle) || isAllowedThoughTooClose(box, actor, standingObstacle);
  }

  /**
   * Whether a vehicle or person may move to a box that is too close to an aircraft. This is necessary when the aircraft
   * has stopped right beside or above them: they may then drive or walk away with less room than usual.
   */
  function isAllowedThoughTooClose(nextBox: OrientedBox, actor: ActorWithModel, aircraft: AircraftObstacle): boolean {
    switch (marginKeptNow(actor, aircraft)) {
      case 'wide':
        return false; // the vehicle or person has no reason to come closer
      case 'usual': {
        const nextBoxWithUsualMargin = shrinkBox(nextBox, actor.margin - DEFAULT_MARGIN_M, innerBox);
        return isClearOfObstacle(nextBoxWithUsualMargin, actor, aircraft);
      }
      case 'none': {
        const nextBoxWithoutMargin = shrinkBox(nextBox, actor.margin, nextOutline);
        return (
          !getsUnderFuselage(nextBoxWithoutMargin, actor, aircraft.model) &&
          !getsDeeperUnderAircraft(nextBoxWithoutMargin, actor, aircraft.model)
        );
      }
    }
  }

  /**
   * Returns the largest margin that a vehicle or person keeps from an aircraft now: the wide one of path searches, the
   * usual one, or none of them.
   */
  function marginKeptNow(actor: ActorWithModel, aircraft: AircraftObstacle): 'wide' | 'usual' | 'none' {
    if (!isTooCloseNow(actor, aircraft, strictMarginsOf(actor.realKind).box)) return 'wide';
    return isTooCloseNow(actor, aircraft, DEFAULT_MARGIN_M) ? 'none' : 'usual';
  }

  function getsUnderFuselage(nextBox: OrientedBox, { object, realKind }: ActorWithModel, aircraft: Object3D): boolean {
    if (!isUnderFuselage(nextBox, aircraft)) return false;
    const isUnderFuselageNow = isUnderFuselage(currentBox(object, realKind, 0), aircraft);
    return !isUnderFuselageNow;
  }

  /** Whether a vehicle or person would begin to overlap an aircraft, or to overlap it by more than DEEP_OVERLAP_M. */
  function getsDeeperUnderAircraft(nextBox: OrientedBox, actor: ActorWithModel, aircraft: Object3D): boolean {
    const wouldOverlap = touchesAircraft(nextBox, actor.realKind, aircraft);
    if (!wouldOverlap) return false;
    if (!overlapsNow(0, actor, aircraft)) return true;
    const wouldOverlapDeeply = touchesAircraft(shrinkBox(nextBox, DEEP_OVERLAP_M, innerBox), actor.realKind, aircraft);
    return wouldOverlapDeeply && !overlapsNow(DEEP_OVERLAP_M, actor, aircraft);
  }

  /** Whether a vehicle or person overlaps an aircraft by at least `metres` now. */
  function overlapsNow(metres: number, { object, realKind }: ActorWithModel, aircraft: Object3D): boolean {
    const boxes = serviceBoxesOf(object, realKind, -metres, baggageTrainOf(object) ? trainBoxes : singleBox);
    return boxes.some((box) => touchesAircraft(box, realKind, aircraft));
  }

  /** Whether a vehicle or person has less than `margin` metres of room beside an aircraft. */
  function isTooCloseNow(actor: ActorWithModel, aircraft: AircraftObstacle, margin: number): boolean {
    if (!baggageTrainOf(actor.object)) return isOutlineTooClose(actor, aircraft, margin);
    // Path searches test the next poses of a train as one straight box with a wide margin. The present pose must be
    // judged by the same box, and so it is beside aircraft whose whole rectangle must stay free.
    const isForPathSearch = margin > DEFAULT_MARGIN_M;
    const mustTestStraightBox = isForPathSearch || aircraft.moving;
    if (mustTestStraightBox && isOutlineTooClose(actor, aircraft, margin)) return true;
    const marginOfParts = isForPathSearch ? DEFAULT_MARGIN_M : margin;
    return isPartOfTrainTooClose(actor, aircraft, marginOfParts);
  }

  const isOutlineTooClose = (actor: ActorWithModel, aircraft: AircraftObstacle, margin: number): boolean =>
    !isClearOfObstacle(currentBox(actor.object, actor.realKind, margin), actor, aircraft);

  const isPartOfTrainTooClose = (train: ActorWithModel, aircraft: AircraftObstacle, margin: number): boolean =>
    serviceBoxesOf(train.object, train.realKind, margin, trainBoxes).some(
      (box) => !isClearOfObstacle(box, train, aircraft),
    );

  // ── Other vehicles and people ──

  function isClearOfActor(nextBox: OrientedBox, actor: TestedActor, other: Actor): boolean {
    // Vehicles keep the full margin from people. With less, a person would be blocked by the vehicle and could not walk
    // away.
    const needsFullMargin = actor.options.strict || isCrew(actor.kind) || isCrew(other.kind);
    for (const otherBoxWithMargin of boxesOf(other)) {
      const areaToKeepFree = shrinkBox(otherBoxWithMargin, needsFullMargin ? 0 : DEFAULT_MARGIN_M, otherInnerBox);
      const keepsMargin = !orientedBoxesOverlap(nextBox, areaToKeepFree);
      if (keepsMargin) continue;
      const mayBeTooClose =
        isAlreadyOnApron(actor) &&
        movesAwayFrom(otherBoxWithMargin, areaToKeepFree, nextBox, actor) &&
        !wouldTouch(nextBox, actor.margin, otherBoxWithMargin);
      if (!mayBeTooClose) return false;
    }
    return true;
  }

  /** Whether a vehicle or person is in the area that another one needs, and moves away from the other one. */
  function movesAwayFrom(
    otherBox: OrientedBox,
    areaOfOther: OrientedBox,
    nextBox: OrientedBox,
    actor: ActorWithModel,
  ): boolean {
    const boxNow = currentBoxOfTestedPart(actor);
    const isInAreaNow = orientedBoxesOverlap(boxNow, areaOfOther);
    return isInAreaNow && distanceBetween(nextBox, otherBox) > distanceBetween(boxNow, otherBox);
  }

  /** Whether two vehicles would touch each other. `margin` is that of `nextBox`. */
  function wouldTouch(nextBox: OrientedBox, margin: number, otherBoxWithMargin: OrientedBox): boolean {
    const nextBoxWithoutMargin = shrinkBox(nextBox, margin, innerBox);
    const otherBoxWithoutMargin = shrinkBox(otherBoxWithMargin, DEFAULT_MARGIN_M, otherInnerBox);
    return orientedBoxesOverlap(nextBoxWithoutMargin, otherBoxWithoutMargin);
  }

  /** Returns the box around the tested vehicle where it is now. Of a baggage train, only around the tested part. */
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
      const poseOfAircraftBeingLeft = aircraftPoseOf(leaving.reference);
      if (!poseOfAircraftBeingLeft) continue;
      const { point } = groundPoseOf(servedAircraft, here);
      if (distance(poseOfAircraftBeingLeft.point, point) < NEXT_STAND_WITHIN_M) return true;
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

  /** Whether the test is for the next pose of a baggage train that drives, with carts that follow it in bends. */
  function isDrivingTrain(actor: TestedActor): actor is ActorWithModel {
    const { object, kind, options } = actor;
    const isForPathSearch = options.strict === true;
    const appearsAtPose = options.fresh === true;
    const countsAsStraight = isForPathSearch || appearsAtPose;
    return kind === 'baggage' && !countsAsStraight && object !== null && baggageTrainOf(object) !== null;
  }

  /** Whether a baggage train can drive to a pose from where it is. Tests the tractor and each cart on their way. */
  function canTrainDriveTo(point: PlanPoint, yaw: number, train: ActorWithModel): boolean {
    const move = previewBaggageTrain(train.object, point, yaw);
    if (!move) return false;
    const { swept: statesOnTheWay } = move;
    for (const state of statesOnTheWay) {
      trainUnitBoxes(state, DEFAULT_MARGIN_M, nextTrainBoxes);
      for (let partIndex = 0; partIndex < nextTrainBoxes.length; partIndex++) {
        const box = nextTrainBoxes[partIndex];
        // Carts cut corners, so they may come right up to walls and to the edge of the paving. With the usual margin,
        // the train would get stuck in bends.
        if (!isBoxPaved(shrinkBox(box, DEFAULT_MARGIN_M, innerBox))) return false;
        train.partIndex = partIndex; // `isClear` compares the box with where this part of the train is now
        if (!isClear(box, train)) return false;
      }
    }
    return true;
  }

  function canStandAt(point: PlanPoint, yaw: number, actor: TestedActor): boolean {
    const { kind, margin, options, isQuickTest } = actor;
    if (!isClear(serviceFootprint(point, yaw, kind, margin, outline), actor)) return false;
    const pavingMargin = options.strict ? strictMarginsOf(kind).paving : 0;
    if (!isPosePaved(point, yaw, kind, pavingMargin)) return false;
    // `isPosePaved` only tests some points along the outline, and may miss the corner of a wall. So the walls are
    // tested separately. That is not necessary in the quick test of a single point, because its box is small.
    return isQuickTest || isClearOfWalls(serviceFootprint(point, yaw, kind, 0, outline));
  }

  return function canPlaceServiceActor(point, yaw, kind, actor, aircraft, options = PLAIN) {
    nearby = options.among ? updateNeighbourhood(point, options.among) : apron;
    tested.object = actor;
    tested.isQuickTest = options.aircraftKind !== undefined; // the option is only set for this test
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

const isMoving = (aircraft: ServicedAircraft): boolean => groundSpeedOf(aircraft) > MOVING_KMH;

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
