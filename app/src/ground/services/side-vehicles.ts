import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import type { WorkingKind } from '../fleet/sites';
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
  offsetPose,
  stepCountIn,
  stepServiceLane,
} from '../vehicles/motion';
import { addToHash } from './obstacle-version';
import type { PlacementOptions } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireServiceVehicle,
  type ExitSearch,
  leavingActorsOf,
  requestVehicle,
  type ServiceLane,
  withdrawServiceActor,
} from './service-entries';
import { type AircraftSpot, serviceSpotsOf } from './service-spots';
import type { ServicePlan } from './turnaround';

// Moves the fuel truck and the baggage train to their spots beside an aircraft. They arrive on a straight lane that
// leads through the spot. When they leave, they follow a path that a search has found.

const SIDE_KINDS = ['fuel', 'baggage'] as const;
type SideKind = (typeof SIDE_KINDS)[number];
type SideSlot = AircraftServiceEntry[SideKind];

/**
 * `turn`: direction of the vehicle, relative to the aircraft. `extent`: distance from the vehicle's reference point to
 * its farthest end, metres.
 */
const STANCE = { fuel: { turn: Math.PI, extent: 5 }, baggage: { turn: 0, extent: 12 } };
/** If a spot is not free, the vehicle may stand this many metres farther back. */
const SHIFTS_BACK_M = [0, 3, 6, 9, 12];
/** Possible distances from a spot to each end of its lane. The longest free lane is used. */
const LANE_HALF_LENGTHS_M = [12, 8, 4, 2, 1, 0.5];
const FORWARDS = 1;
const IN_REVERSE = -1;
/**
 * The baggage train of a fleet drives into its lane from behind, so there must be room for it. These distances behind
 * the lane are tested.
 */
const RUN_UPS_M = [8, 16];
const LANE_STEP_M = 2;
/** Time after which another spot is searched for a vehicle that has none. */
const LOOK_AGAIN_S = 2;
/** Minimum time between two searches for a path away from the aircraft. */
const EXIT_RETRY_S = 5;
/** A vehicle leaves its spot if it has blocked another one for this long. */
const MAX_WAIT_S = 15;
const ROOM_TO_PASS_M = 1;
/** Number of poses on a path that is as long as a baggage train. */
const POSES_IN_TRAIN_LENGTH = 26;
const WHEN_APPEARING: PlacementOptions = { nearbyWithdrawal: true, fresh: true };
const WHEN_TAKING_OVER: PlacementOptions = { nearbyWithdrawal: true };
const FOR_SEARCHES: PlacementOptions = { nearbyWithdrawal: true, strict: true };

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
 * `minStandingS` seconds count.
 */
function isOnExitPath(apron: Apron, box: OrientedBox, minStandingS = 0): boolean {
  for (const leaving of leavingActorsOf(apron)) {
    const { person: isPerson, kind, travel: elapsedS, movedAt: lastMovedAtS, route, routeIndex, knownPath } = leaving;
    const standingS = elapsedS - lastMovedAtS;
    if (isPerson || standingS < minStandingS) continue;
    const path = route ?? knownPath?.route;
    const nextIndex = route ? routeIndex : (knownPath?.index ?? 0);
    // The carts of a baggage train are still on the part of the path behind the tractor, so that must stay free, too.
    const firstOccupiedIndex = Math.max(0, nextIndex - POSES_IN_TRAIN_LENGTH);
    if (pathTouchesBox(path, kind, box, firstOccupiedIndex)) return true;
  }
  return false;
}

/** Whether a box blocks the path on which the fuel truck or the baggage train of an aircraft will leave. */
const isOnPathFromSpot = ({ motion, exit }: SideSlot, kind: SideKind, box: OrientedBox): boolean =>
  motion !== null && pathTouchesBox(exit?.search.path, kind, box);

/**
 * Whether a vehicle or person at `place` would block others: vehicles that are leaving or will leave, or the tug that
 * is coming to this aircraft.
 */
export function blocksOthers(
  apron: Apron,
  { fuel, baggage, tug }: AircraftServiceEntry,
  kind: ServiceVehicleKind,
  place: GroundPose,
): boolean {
  const box = boxWithRoomToPass(kind, place);
  const comingTug = tug.object && apron.fleet?.vehicleOnItsWayTo(tug.object);
  return (
    isOnExitPath(apron, box) ||
    pathTouchesBox(comingTug?.route, 'tug', box, comingTug?.routeIndex) ||
    isOnPathFromSpot(fuel, 'fuel', box) ||
    isOnPathFromSpot(baggage, 'baggage', box)
  );
}

/**
 * Whether a vehicle must leave its spot for a while: because another vehicle cannot get past it, or because another
 * aircraft will roll over the spot.
 */
const mustLeaveForOthers = (
  apron: Apron,
  { aircraft }: AircraftServiceEntry,
  kind: SideKind,
  place: GroundPose,
): boolean =>
  isOnExitPath(apron, boxWithRoomToPass(kind, place), MAX_WAIT_S) ||
  apron.aircraftPaths.isInPath(place, kind, aircraft);

// ── The spot beside the aircraft, and the lane through it ──

function isOnPaving({ pavement }: Apron, { point, yaw }: GroundPose, kind: WorkingKind): boolean {
  const box = serviceFootprint(point, yaw, kind, 0);
  return [-1, 0, 1].every(
    (along) => pavement.point(boxPoint(box, along, -1)) && pavement.point(boxPoint(box, along, 1)),
  );
}

/**
 * Returns the pose of a vehicle at a spot beside the aircraft, or up to 12 m behind the spot. Returns undefined if
 * there is no room.
 */
function findPoseBesideAircraft(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideKind,
  [ahead, right]: AircraftSpot,
): GroundPose | undefined {
  const canDriveAwayInTime = apron.fleet !== null;
  const isFree = (pose: GroundPose) =>
    isOnPaving(apron, pose, kind) &&
    apron.canPlace(pose.point, pose.yaw, kind, entry[kind].object, entry.aircraft, WHEN_APPEARING) &&
    (canDriveAwayInTime || !apron.aircraftPaths.isInPath(pose, kind, entry.aircraft)) &&
    !blocksOthers(apron, entry, kind, pose);
  const { turn } = STANCE[kind];
  const poses = SHIFTS_BACK_M.map((shift) => offsetPose(entry.ownerPose, ahead - shift, right, turn));
  return poses.find(isFree);
}

/**
 * Returns the longest free lane through a spot. If only the part behind the spot is free, the vehicle leaves in
 * reverse.
 */
export function findServiceLane(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: WorkingKind,
  spot: GroundPose,
): ServiceLane | undefined {
  if (!apron.pavement.available) return { spot, distance: LANE_HALF_LENGTHS_M[0], exitDirection: FORWARDS };
  const isFree = (pose: GroundPose) =>
    isOnPaving(apron, pose, kind) &&
    (!apron.fleet || apron.canPlace(pose.point, pose.yaw, kind, entry[kind].object, entry.aircraft, FOR_SEARCHES));
  for (const halfLength of LANE_HALF_LENGTHS_M) {
    const blockedAtM = findObstacleInLane(spot, halfLength, isFree);
    if (blockedAtM === undefined) return { spot, distance: halfLength, exitDirection: FORWARDS };
    const isFreeUpToSpot = blockedAtM > 0;
    if (isFreeUpToSpot) return { spot, distance: halfLength, exitDirection: IN_REVERSE };
  }
  return undefined;
}

/**
 * Returns where a lane is blocked first, in metres ahead of the spot. Negative behind the spot, and undefined if the
 * whole lane is free.
 */
function findObstacleInLane(
  spot: GroundPose,
  halfLength: number,
  isFree: (pose: GroundPose) => boolean,
): number | undefined {
  const step = Math.min(LANE_STEP_M, halfLength);
  for (let ahead = -halfLength; ahead <= halfLength; ahead += step) {
    if (!isFree(offsetPose(spot, ahead))) return ahead;
  }
  return undefined;
}

/** Whether there is room behind a lane for a baggage train to drive into it. */
const hasRunUp = ({ canPlace }: Apron, { baggage, aircraft }: AircraftServiceEntry, lane: ServiceLane) =>
  RUN_UPS_M.map((metres) => offsetPose(lane.spot, -lane.distance - metres)).every(({ point, yaw }) =>
    canPlace(point, yaw, 'baggage', baggage.object, aircraft, FOR_SEARCHES),
  );

/** Returns the lane through the first spot that the vehicle can reach and leave. */
function findLane(apron: Apron, entry: AircraftServiceEntry, kind: SideKind): ServiceLane | undefined {
  const needsRunUp = apron.fleet !== null && kind === 'baggage';
  const spots = serviceSpotsOf(entry.profile)[apron.fleet ? 'fleet' : 'pools'];
  for (const aircraftSpot of spots[kind]) {
    const pose = findPoseBesideAircraft(apron, entry, kind, aircraftSpot);
    const lane = pose && findServiceLane(apron, entry, kind, pose);
    if (lane && (!needsRunUp || hasRunUp(apron, entry, lane))) return lane;
  }
  return undefined;
}

/**
 * Chooses the lane of a vehicle. At airports without a fleet, the vehicle may only use the lane when a path away from
 * the aircraft is known, so this function also starts the search for that path.
 */
function chooseLane(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, time: number): void {
  const slot = entry[kind];
  const lane = findLane(apron, entry, kind);
  slot.lane = lane;
  const needsExitPath = !apron.fleet && apron.pavement.available;
  if (!lane || !needsExitPath) {
    slot.isLaneUsable = lane !== undefined;
    return;
  }
  if (!slot.exit || !beginsAtLane(slot.exit, entry, lane)) {
    slot.exit = startExitSearch(apron, entry, kind, lane, time);
  }
  slot.isLaneUsable = slot.exit.search.status === 'ready';
}

/** Whether the last search for a path away from the aircraft began at a lane, and the aircraft has not moved since. */
const beginsAtLane = (lastSearch: ExitSearch, entry: AircraftServiceEntry, { spot }: ServiceLane): boolean =>
  lastSearch.placementKey === entry.placementKey && isSamePose(lastSearch.spot, spot);

const isSamePose = (a: GroundPose, b: GroundPose): boolean =>
  a.point[0] === b.point[0] && a.point[1] === b.point[1] && a.yaw === b.yaw;

// ── The path away from the aircraft ──

function startExitSearch(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideKind,
  { spot, exitDirection }: ServiceLane,
  time: number,
): ExitSearch {
  const { aircraft, profile, placementKey } = entry;
  const vehicle = entry[kind].object;
  const search = createExitSearch({
    ...spot,
    direction: exitDirection,
    reverseTurns: kind !== 'baggage',
    canPoint: (point) => apron.isPointFree(point, kind, vehicle, aircraft),
    canMove: (point, yaw) => apron.canPlace(point, yaw, kind, vehicle, aircraft, FOR_SEARCHES),
    clearance: (point) => distanceToAircraft(point, aircraft, profile) - STANCE[kind].extent,
    clock: apron.clock,
  });
  const obstacleVersion = apron.getObstacleVersion(spot.point);
  return { search, spot, placementKey, obstacleVersion, retryAt: time + EXIT_RETRY_S };
}

const isSearchPending = ({ exit }: SideSlot): boolean => exit?.search.status === 'pending';

/** Whether a search for a path away from the aircraft is running. */
export const isSearchingExit = ({ fuel, baggage }: AircraftServiceEntry): boolean =>
  isSearchPending(fuel) || isSearchPending(baggage);

/**
 * Continues the search for a path on which the baggage train or the fuel truck can leave. Call only while
 * `isSearchingExit` is true.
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
  const mustLookAgain = (isTruckMissing || isTrainMissing) && time - entry.placementAt > LOOK_AGAIN_S;
  const mayChooseLanes = hasChanged || mustLookAgain;
  if (mayChooseLanes) {
    entry.placementKey = key;
    entry.placementAt = time;
  }
  for (const kind of SIDE_KINDS) {
    if (plan[kind]) updateSideVehicle(apron, entry, kind, mayChooseLanes, time, dt);
    else dismissSideVehicle(apron, entry, kind);
  }
}

function updateSideVehicle(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: SideKind,
  mayChooseLane: boolean,
  time: number,
  dt: number,
): void {
  const slot = entry[kind];
  const hasFoundNoExitPath = slot.exit?.search.status === 'blocked';
  if (hasFoundNoExitPath && slot.object) {
    withdrawServiceActor(apron, entry, kind); // the vehicle can serve other aircraft now
    return;
  }
  if (hasFoundNoExitPath) {
    const canSearchAgain = mayChooseLane && isExitSearchWorthRepeating(apron, entry, slot.exit!, time);
    if (!canSearchAgain) return;
    slot.exit = undefined;
  }
  const vehicle = acquireServiceVehicle(apron, entry, kind);
  if (!vehicle) {
    dismissSideVehicle(apron, entry, kind);
    return;
  }
  const needsLane = slot.motion === null && !isPreparing(apron, entry, kind, vehicle);
  if (mayChooseLane && needsLane) chooseLane(apron, entry, kind, time);
  const mustLeave = slot.motion !== null && !apron.fleet && mustLeaveForOthers(apron, entry, kind, slot.motion);
  const canWork = slot.isLaneUsable && !mustLeave && requestAtLane(apron, entry, kind);
  if (canWork) driveToSpot(apron, entry, kind, vehicle, dt);
  else if (slot.motion) withdrawServiceActor(apron, entry, kind);
}

/** Whether a vehicle is already driving to the aircraft, or its path away from there is being searched. */
function isPreparing({ fleet }: Apron, entry: AircraftServiceEntry, kind: SideKind, vehicle: Object3D): boolean {
  if (fleet) return fleet.jobs.has(vehicle);
  return isSearchPending(entry[kind]) && entry[kind].exit!.placementKey === entry.placementKey;
}

/**
 * Requests a vehicle at the start of its lane. If it is on the lane already, requests it where it is, so that it stays
 * assigned to the aircraft. Returns true when it is there.
 */
function requestAtLane(apron: Apron, entry: AircraftServiceEntry, kind: SideKind): boolean {
  const { motion, lane } = entry[kind];
  const target = motion ?? offsetPose(lane!.spot, -lane!.distance, 0, 0, laneStart);
  return requestVehicle(apron, entry, kind, target);
}

const laneStart = createGroundPose();

function dismissSideVehicle(apron: Apron, entry: AircraftServiceEntry, kind: SideKind): void {
  withdrawServiceActor(apron, entry, kind);
  entry[kind].isLaneUsable = false;
  entry[kind].exit = undefined;
}

export function dismissSideVehicles(apron: Apron, entry: AircraftServiceEntry): void {
  for (const kind of SIDE_KINDS) dismissSideVehicle(apron, entry, kind);
}

/** Moves a vehicle along its lane to its spot for one frame, in short steps. */
function driveToSpot(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, vehicle: Object3D, dt: number): void {
  const slot = entry[kind];
  slot.motion ??= enterLane(apron, entry, kind, vehicle);
  if (!slot.motion) return;
  const isNeededAtSpot = true;
  const seconds = clampTimeStep(dt, 1);
  const steps = stepCountIn(seconds);
  for (let step = 0; step < steps; step++) {
    const motion: LaneMotion = slot.motion;
    const next = stepServiceLane(motion, motion.point, motion.yaw, isNeededAtSpot, seconds / steps)!;
    const hasArrived = next === motion;
    if (hasArrived) return;
    if (apron.canPlace(next.point, next.yaw, kind, vehicle, entry.aircraft)) {
      moveVehicle(vehicle, next);
      slot.motion = next;
    } else motion.speed = 0;
  }
}

/** Places a vehicle at the start of its lane. Returns null if something is in the way. */
function enterLane(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, vehicle: Object3D): LaneMotion | null {
  const { spot, distance, exitDirection } = entry[kind].lane!;
  const start = createLaneMotion(spot, -distance, distance, exitDirection);
  const hasDrivenHere = apron.fleet !== null;
  const options = hasDrivenHere ? WHEN_TAKING_OVER : WHEN_APPEARING;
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
