import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import type { PlanPoint } from '../../core/plan';
import type { WorkingKind } from '../fleet/sites';
import type { WithdrawalRecord } from '../fleet/withdrawal-moves';
import { distanceToAircraft } from '../routing/aircraft-clearance';
import {
  boxPoint,
  createOrientedBox,
  DEFAULT_MARGIN_M,
  type OrientedBox,
  orientedBoxesOverlap,
  serviceFootprint,
} from '../routing/boxes';
import { createExitSearch } from '../routing/exit-search';
import { moveBaggageTrain, resetBaggageTrain } from '../vehicles/baggage-train';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import {
  applyGroundPose,
  createGroundPose,
  createLaneMotion,
  type LaneMotion,
  nextLaneMotion,
  offsetPose,
  stepCountIn,
} from '../vehicles/motion';
import { addToHash } from './obstacle-version';
import type { PlacementOptions } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireServiceVehicle,
  approachingTugOf,
  type ExitSearch,
  type Readiness,
  requestVehicle,
  type ServiceLane,
  withdrawServiceActor,
} from './service-entries';
import { type AircraftSpot, serviceSpotsOf } from './service-spots';
import type { ServicePlan } from './turnaround';

// Moves the fuel truck and the baggage train to their spots beside an aircraft. They arrive on a straight lane that
// leads through the spot. When they leave, they follow a path that a search has found.

const SIDE_KINDS = ['fuel', 'baggage'] as const;
type SideVehicle = (typeof SIDE_KINDS)[number];
type SideSlot = AircraftServiceEntry[SideVehicle];

/** Direction of the vehicle at its spot, relative to the aircraft. */
const TURN_AT_SPOT = { fuel: Math.PI, baggage: 0 };
/** Distance from the vehicle's reference point to its farthest end. */
const FARTHEST_END_M = { fuel: 5, baggage: 12 };
/** If a spot is not free, the vehicle may stand this many metres farther back. */
const SHIFTS_BACK_M = [0, 3, 6, 9, 12];
/**
 * A vehicle drives to its spot on a straight lane, with the spot in the middle. These are the possible distances from
 * the spot to each end of the lane. The longest free lane is used.
 */
const LANE_HALF_LENGTHS_M = [12, 8, 4, 2, 1, 0.5];
export const FORWARDS = 1;
const IN_REVERSE = -1;
/**
 * At airports with a fleet, a baggage train drives to the beginning of its lane. There must be room for it at these
 * distances before the lane.
 */
const ROOM_BEFORE_LANE_M = [8, 16];
const LANE_STEP_M = 2;
/** If there was no free spot for a vehicle, the next search for one begins after this time. */
const LOOK_AGAIN_S = 2;
/** Minimum time between two searches for a path away from the aircraft. */
const EXIT_RETRY_S = 5;
/** A vehicle leaves its spot if it has blocked another one for this long. */
const MAX_WAIT_S = 15;
const ROOM_TO_PASS_M = 1;
/** Number of poses on a path that is as long as a baggage train. */
const POSES_IN_TRAIN_LENGTH = 26;
const WHEN_APPEARING: PlacementOptions = { nearbyWithdrawal: true, fresh: true };
const WHEN_ARRIVING: PlacementOptions = { nearbyWithdrawal: true };
const FOR_PATH_SEARCH: PlacementOptions = { nearbyWithdrawal: true, strict: true };

// ── Room for other vehicles ──

const standingBox = createOrientedBox();
const passingBox = createOrientedBox();

/**
 * Returns the box of a vehicle or person, enlarged by the distance at which other vehicles can pass. The next call
 * overwrites it.
 */
const boxWithRoomToPass = (kind: ServiceVehicleKind, { point, yaw }: GroundPose): OrientedBox =>
  serviceFootprint(point, yaw, kind, ROOM_TO_PASS_M, standingBox);

/** Whether a vehicle would touch a box while it drives along a path. */
function pathTouchesBox(
  path: readonly GroundPose[] | null | undefined,
  kind: ServiceVehicleKind,
  box: OrientedBox,
  fromIndex = 0,
): boolean {
  if (!path) return false;
  for (let index = fromIndex; index < path.length; index++) {
    const { point, yaw } = path[index];
    if (orientedBoxesOverlap(box, serviceFootprint(point, yaw, kind, DEFAULT_MARGIN_M, passingBox))) return true;
  }
  return false;
}

/**
 * Whether a box blocks the path of a vehicle that is leaving its aircraft. Only vehicles that have not moved for
 * `minVehicleStandingS` seconds count.
 */
function blocksLeavingVehicle(box: OrientedBox, apron: Apron, minVehicleStandingS = 0): boolean {
  for (const leaving of apron.leavingActors.records) {
    const { person: isPerson, travel: secondsSinceStart, lastMovedAtS } = leaving;
    const standingS = secondsSinceStart - lastMovedAtS;
    if (isPerson || standingS < minVehicleStandingS) continue;
    if (blocksRemainingPath(box, leaving)) return true;
  }
  return false;
}

/** Whether a box blocks the rest of the path on which a vehicle is leaving its aircraft. */
function blocksRemainingPath(box: OrientedBox, { kind, route, routeIndex, initialRoute }: WithdrawalRecord): boolean {
  const path = route ?? initialRoute?.poses;
  const vehicleIndex = route ? routeIndex : (initialRoute?.nextIndex ?? 0);
  // The carts of a baggage train are still on the part of the path behind the tractor, so that must stay free, too.
  const lastCartIndex = Math.max(0, vehicleIndex - POSES_IN_TRAIN_LENGTH);
  return pathTouchesBox(path, kind, box, lastCartIndex);
}

/** Whether a box blocks the path on which the fuel truck or the baggage train beside an aircraft will leave. */
function blocksPlannedExit(box: OrientedBox, { motion, exit }: SideSlot, kind: SideVehicle): boolean {
  const isVehicleBesideAircraft = motion !== null;
  return isVehicleBesideAircraft && pathTouchesBox(exit?.search.path, kind, box);
}

/**
 * Whether a vehicle or person at `place` would block others: vehicles that are leaving or will leave, or the tug that
 * is coming to this aircraft.
 */
export function blocksOthers(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: ServiceVehicleKind,
  place: GroundPose,
): boolean {
  const box = boxWithRoomToPass(kind, place);
  const approachingTug = approachingTugOf(apron, entry);
  return (
    blocksLeavingVehicle(box, apron) ||
    pathTouchesBox(approachingTug?.route, 'tug', box, approachingTug?.routeIndex) ||
    blocksPlannedExit(box, entry.fuel, 'fuel') ||
    blocksPlannedExit(box, entry.baggage, 'baggage')
  );
}

/**
 * Whether a vehicle must leave its spot for a while: because another vehicle cannot get past it, or because another
 * aircraft will roll over the spot.
 */
const mustLeaveForOthers = (
  apron: Apron,
  { aircraft }: AircraftServiceEntry,
  kind: SideVehicle,
  place: GroundPose,
): boolean =>
  blocksLeavingVehicle(boxWithRoomToPass(kind, place), apron, MAX_WAIT_S) ||
  apron.aircraftPaths.isInPath(place, kind, aircraft);

// ── The spot beside the aircraft, and the lane through it ──

/** Whether a vehicle stands on paving. Tests the rear, the middle and the front of both its sides. */
function isOnPaving({ pavement: { point: isPaved } }: Apron, { point, yaw }: GroundPose, kind: WorkingKind): boolean {
  const box = serviceFootprint(point, yaw, kind, 0);
  return [-1, 0, 1].every((halfLengthsAhead) => {
    const leftPoint = boxPoint(box, halfLengthsAhead, -1);
    const rightPoint = boxPoint(box, halfLengthsAhead, 1);
    return isPaved(leftPoint) && isPaved(rightPoint);
  });
}

/**
 * Returns the pose of a vehicle at a spot beside the aircraft, or up to 12 m behind the spot. Returns undefined if
 * there is no room.
 */
function findPoseBesideAircraft(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideVehicle,
  [ahead, right]: AircraftSpot,
): GroundPose | undefined {
  for (const shiftBackM of SHIFTS_BACK_M) {
    const pose = offsetPose(entry.ownerPose, ahead - shiftBackM, right, TURN_AT_SPOT[kind]);
    if (canWorkAt(apron, entry, kind, pose)) return pose;
  }
  return undefined;
}

/** Whether a vehicle can work at a pose beside the aircraft, without being in the way of others. */
function canWorkAt(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle, pose: GroundPose): boolean {
  const hasRoom =
    isOnPaving(apron, pose, kind) &&
    apron.canPlace(pose.point, pose.yaw, kind, entry[kind].object, entry.aircraft, WHEN_APPEARING);
  if (!hasRoom) return false;
  // The vehicles of a fleet drive out of the way when an aircraft comes. Others must not stand in its path at all.
  const mustAvoidAircraftPaths = apron.fleet === null;
  if (mustAvoidAircraftPaths && apron.aircraftPaths.isInPath(pose, kind, entry.aircraft)) return false;
  return !blocksOthers(apron, entry, kind, pose);
}

/** Returns the longest free lane through a spot. */
export function findServiceLane(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: WorkingKind,
  spot: GroundPose,
): ServiceLane | undefined {
  if (!apron.pavement.available) {
    const untestedLane = { spot, distance: LANE_HALF_LENGTHS_M[0], exitDirection: FORWARDS };
    return untestedLane;
  }
  // Vehicles of a fleet need a lane without obstacles. All others test for obstacles while they drive along the lane.
  const mustAvoidObstacles = apron.fleet !== null;
  const isClearOfObstacles = ({ point, yaw }: GroundPose) =>
    apron.canPlace(point, yaw, kind, entry[kind].object, entry.aircraft, FOR_PATH_SEARCH);
  const isPoseUsable = (pose: GroundPose) =>
    isOnPaving(apron, pose, kind) && (!mustAvoidObstacles || isClearOfObstacles(pose));
  for (const halfLength of LANE_HALF_LENGTHS_M) {
    const exitDirection = findExitDirection(spot, halfLength, isPoseUsable);
    if (exitDirection !== undefined) return { spot, distance: halfLength, exitDirection };
  }
  return undefined;
}

/**
 * Returns the direction in which a vehicle can leave its spot along a lane: forwards if the whole lane is free, and in
 * reverse if it is only free up to the spot. Returns undefined if the vehicle cannot even reach the spot.
 */
function findExitDirection(
  spot: GroundPose,
  halfLength: number,
  isPoseUsable: (pose: GroundPose) => boolean,
): number | undefined {
  const stepM = Math.min(LANE_STEP_M, halfLength);
  const isLaneFree = (fromM: number, toM: number) => {
    for (let metresPastSpot = fromM; metresPastSpot <= toM; metresPastSpot += stepM) {
      if (!isPoseUsable(offsetPose(spot, metresPastSpot))) return false;
    }
    return true;
  };
  const canReachSpot = isLaneFree(-halfLength, 0);
  if (!canReachSpot) return undefined;
  const canDriveOn = isLaneFree(stepM, halfLength);
  return canDriveOn ? FORWARDS : IN_REVERSE;
}

/** Whether there is room before the beginning of a lane, so that a baggage train can drive into it. */
const hasRoomBeforeLane = (
  apron: Apron,
  { baggage, aircraft }: AircraftServiceEntry,
  { spot, distance: halfLaneLength }: ServiceLane,
): boolean =>
  ROOM_BEFORE_LANE_M.every((metresBeforeLane) => {
    const { point, yaw } = offsetPose(spot, -halfLaneLength - metresBeforeLane);
    return apron.canPlace(point, yaw, 'baggage', baggage.object, aircraft, FOR_PATH_SEARCH);
  });

/** Returns the lane through the first spot that the vehicle can reach and leave. */
function findLane(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle): ServiceLane | undefined {
  const { fleet: spotsToDriveTo, pools: spotsToAppearAt } = serviceSpotsOf(entry.profile);
  const drivesToAircraft = apron.fleet !== null;
  const needsRoomBeforeLane = drivesToAircraft && kind === 'baggage';
  const spots = drivesToAircraft ? spotsToDriveTo : spotsToAppearAt;
  for (const spot of spots[kind]) {
    const pose = findPoseBesideAircraft(apron, entry, kind, spot);
    const lane = pose && findServiceLane(apron, entry, kind, pose);
    if (!lane) continue;
    const canEnterLane = !needsRoomBeforeLane || hasRoomBeforeLane(apron, entry, lane);
    if (canEnterLane) return lane;
  }
  return undefined;
}

/**
 * Chooses the lane of a vehicle. At airports without a fleet, this function also starts the search for the path on
 * which the vehicle will leave. The vehicle may not use the lane before this search has succeeded.
 */
function chooseLaneAndExitPath(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle, time: number): void {
  const slot = entry[kind];
  const lane = findLane(apron, entry, kind);
  slot.lane = lane;
  const doesFleetPlanExit = apron.fleet !== null;
  const needsExitPath = !doesFleetPlanExit && apron.pavement.available;
  if (!lane || !needsExitPath) {
    slot.isLaneUsable = lane !== undefined;
    return;
  }
  if (!slot.exit || !isSearchFromLane(slot.exit, entry, lane)) {
    slot.exit = startExitSearch(apron, entry, kind, lane, time);
  }
  slot.isLaneUsable = slot.exit.search.status === 'ready';
}

/**
 * Whether the last search for a path away from the aircraft began at the spot in the middle of this lane, and the
 * aircraft has not moved since.
 */
const isSearchFromLane = (lastSearch: ExitSearch, entry: AircraftServiceEntry, { spot }: ServiceLane): boolean =>
  lastSearch.placementKey === entry.placementKey && isSamePose(lastSearch.spot, spot);

const isSamePose = (a: GroundPose, b: GroundPose): boolean =>
  a.point[0] === b.point[0] && a.point[1] === b.point[1] && a.yaw === b.yaw;

// ── The path away from the aircraft ──

function startExitSearch(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideVehicle,
  { spot, exitDirection }: ServiceLane,
  time: number,
): ExitSearch {
  const { aircraft, profile, placementKey } = entry;
  const vehicle = entry[kind].object;
  const mayTurnInReverse = kind !== 'baggage';
  const isPointFree = (point: PlanPoint) => apron.isPointFree(point, kind, vehicle, aircraft);
  const isPoseFree = (point: PlanPoint, yaw: number) =>
    apron.canPlace(point, yaw, kind, vehicle, aircraft, FOR_PATH_SEARCH);
  const search = createExitSearch({
    ...spot,
    direction: exitDirection,
    reverseTurns: mayTurnInReverse,
    canPoint: isPointFree,
    canMove: isPoseFree,
    clearance: (point) => distanceToAircraft(point, aircraft, profile) - FARTHEST_END_M[kind],
    clock: apron.clock,
  });
  const obstacleVersion = apron.getObstacleVersion(spot.point);
  return { search, spot, placementKey, obstacleVersion, retryAt: time + EXIT_RETRY_S };
}

const isSearchPending = ({ exit }: SideSlot): boolean => exit?.search.status === 'pending';

/** Whether a search for a path away from the aircraft is running. */
export const isSearchingForExit = ({ fuel, baggage }: AircraftServiceEntry): boolean =>
  isSearchPending(fuel) || isSearchPending(baggage);

/**
 * Continues the search for a path on which the baggage train or the fuel truck can leave. Call only while
 * `isSearchingForExit` is true.
 */
export function advanceExitSearch({ fuel, baggage }: AircraftServiceEntry, maxIterations: number): void {
  const slot = isSearchPending(baggage) ? baggage : fuel;
  const status = slot.exit!.search.step(maxIterations);
  // If the aircraft has moved during the search, and there was no free lane at its new place, `lane` is missing.
  const hasLane = slot.lane !== undefined;
  slot.isLaneUsable = hasLane && status === 'ready';
}

/** Whether a failed search for a path away from the aircraft may succeed now, because something has moved. */
function isExitSearchWorthRepeating(
  apron: Apron,
  { placementKey }: AircraftServiceEntry,
  { spot, placementKey: searchedKey, obstacleVersion, retryAt }: ExitSearch,
  time: number,
): boolean {
  const hasAircraftMoved = searchedKey !== placementKey;
  return hasAircraftMoved || (time >= retryAt && obstacleVersion !== apron.getObstacleVersion(spot.point));
}

// ── One frame ──

function placementKeyOf({ ownerPose: { point, yaw }, profile }: AircraftServiceEntry, plan: ServicePlan): number {
  // `addToHash` rounds to integers, so the yaw and the length need smaller units.
  const yawMilliradians = yaw * 1000;
  const lengthCm = profile.length * 100;
  const neededServices = (plan.fuel ? 1 : 0) + (plan.baggage ? 2 : 0);
  const hashWithX = addToHash(neededServices, point[0]);
  const hashWithPoint = addToHash(hashWithX, point[1]);
  const hashWithPose = addToHash(hashWithPoint, yawMilliradians);
  return addToHash(hashWithPose, lengthCm);
}

/** Moves the fuel truck and the baggage train of an aircraft by one frame. */
export function updateSideVehicles(
  apron: Apron,
  entry: AircraftServiceEntry,
  plan: ServicePlan,
  time: number,
  dt: number,
): void {
  const key = placementKeyOf(entry, plan);
  const hasChanged = key !== entry.placementKey;
  const isTruckMissing = plan.fuel === true && entry.fuel.motion === null;
  const isTrainMissing = plan.baggage === true && entry.baggage.motion === null;
  const isVehicleMissing = isTruckMissing || isTrainMissing;
  const mustLookAgain = isVehicleMissing && time - entry.placementAt > LOOK_AGAIN_S;
  const mayChooseLanes = hasChanged || mustLookAgain;
  if (mayChooseLanes) {
    entry.placementKey = key;
    entry.placementAt = time;
  }
  for (const kind of SIDE_KINDS) {
    if (plan[kind]) updateSideVehicle(apron, entry, kind, mayChooseLanes, time, dt);
    else withdrawSideVehicle(apron, entry, kind);
  }
}

function updateSideVehicle(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideVehicle,
  mayChooseLane: boolean,
  time: number,
  dt: number,
): void {
  const slot = entry[kind];
  const hasFoundNoExitPath = slot.exit?.search.status === 'blocked';
  if (hasFoundNoExitPath) {
    if (slot.object) {
      withdrawServiceActor(apron, entry, kind); // makes the vehicle available for other aircraft
      return;
    }
    const canSearchAgain = mayChooseLane && isExitSearchWorthRepeating(apron, entry, slot.exit!, time);
    if (!canSearchAgain) return;
    slot.exit = undefined;
  }
  const vehicle = acquireServiceVehicle(apron, entry, kind);
  if (!vehicle) {
    withdrawSideVehicle(apron, entry, kind);
    return;
  }
  const poseOnLane = slot.motion;
  const needsLane = poseOnLane === null && !isPreparing(apron, entry, kind, vehicle);
  if (mayChooseLane && needsLane) chooseLaneAndExitPath(apron, entry, kind, time);
  // The vehicles of a fleet give way to others by themselves.
  const mustLeave = !apron.fleet && poseOnLane !== null && mustLeaveForOthers(apron, entry, kind, poseOnLane);
  const canWork = slot.isLaneUsable && !mustLeave && requestVehicleOnLane(apron, entry, kind) === 'ready';
  if (canWork) driveTowardsSpot(apron, entry, kind, vehicle, dt);
  else if (poseOnLane) withdrawServiceActor(apron, entry, kind);
}

/**
 * Whether a vehicle is not ready yet. A vehicle of a fleet is still driving to the aircraft. For any other one, the
 * search for its path away from the aircraft is still running.
 */
function isPreparing({ fleet }: Apron, entry: AircraftServiceEntry, kind: SideVehicle, vehicle: Object3D): boolean {
  if (fleet) return fleet.jobs.has(vehicle);
  return isSearchPending(entry[kind]) && entry[kind].exit!.placementKey === entry.placementKey;
}

const scratchPose = createGroundPose();

/**
 * Requests a vehicle at the start of its lane. The vehicle is ready when it has arrived there. A vehicle that is
 * already on the lane must be requested again in each frame, where it is now. Otherwise it would be sent home.
 */
function requestVehicleOnLane(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle): Readiness {
  const { motion: poseOnLane, lane } = entry[kind];
  if (poseOnLane) return requestVehicle(apron, entry, kind, poseOnLane);
  const { spot, distance: halfLaneLength } = lane!;
  const startOfLane = offsetPose(spot, -halfLaneLength, 0, 0, scratchPose);
  return requestVehicle(apron, entry, kind, startOfLane);
}

function withdrawSideVehicle(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle): void {
  withdrawServiceActor(apron, entry, kind);
  entry[kind].isLaneUsable = false;
  entry[kind].exit = undefined;
}

export function withdrawSideVehicles(apron: Apron, entry: AircraftServiceEntry): void {
  for (const kind of SIDE_KINDS) withdrawSideVehicle(apron, entry, kind);
}

/** Moves a vehicle along its lane to its spot for one frame, in short steps. */
function driveTowardsSpot(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideVehicle,
  vehicle: Object3D,
  dt: number,
): void {
  const slot = entry[kind];
  if (!slot.motion) slot.motion = enterLane(apron, entry, kind, vehicle);
  if (!slot.motion) return;
  const seconds = clampTimeStep(dt, 1);
  const steps = stepCountIn(seconds);
  for (let step = 0; step < steps; step++) {
    const motion: LaneMotion = slot.motion;
    const isAtSpot = motion.offset === 0 && motion.speed === 0;
    if (isAtSpot) return;
    const next = stepTowardsSpot(motion, seconds / steps);
    if (apron.canPlace(next.point, next.yaw, kind, vehicle, entry.aircraft)) {
      moveVehicle(vehicle, next);
      slot.motion = next;
    } else {
      motion.speed = 0;
    }
  }
}

function stepTowardsSpot(motion: LaneMotion, seconds: number): LaneMotion {
  const isNeeded = true; // so the result is never null
  return nextLaneMotion(motion, isNeeded, seconds)!;
}

/** Places a vehicle at the start of its lane. Returns null if something is in the way. */
function enterLane(apron: Apron, entry: AircraftServiceEntry, kind: SideVehicle, vehicle: Object3D): LaneMotion | null {
  const { spot, distance: halfLaneLength, exitDirection } = entry[kind].lane!;
  const start = createLaneMotion(spot, -halfLaneLength, halfLaneLength, exitDirection);
  const hasDrivenHere = apron.fleet !== null;
  const options = hasDrivenHere ? WHEN_ARRIVING : WHEN_APPEARING;
  if (!apron.canPlace(start.point, start.yaw, kind, vehicle, entry.aircraft, options)) return null;
  if (hasDrivenHere) moveVehicle(vehicle, start);
  else {
    applyGroundPose(vehicle, start);
    resetBaggageTrain(vehicle);
  }
  vehicle.visible = true;
  return start;
}

/** Moves a vehicle to a pose that `canPlace` has just allowed. */
function moveVehicle(vehicle: Object3D, pose: GroundPose): void {
  if (!moveBaggageTrain(vehicle, pose.point, pose.yaw)) throw new Error('Baggage pose changed after clearance');
  applyGroundPose(vehicle, pose);
}
