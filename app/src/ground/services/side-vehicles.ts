import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import { MAX_STEP_S } from '../../runtime/page/frame-time';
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
import { applyGroundPose, createGroundPose, type LaneMotion, offsetPose, stepServiceLane } from '../vehicles/motion';
import { addToHash } from './obstacle-version';
import type { PlacementOptions } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireServiceVehicle,
  requestVehicle,
  type ServiceLane,
  withdrawServiceActor,
} from './service-entries';
import { type AircraftSpot, serviceSpotsOf } from './service-spots';
import type { ServicePlan } from './turnaround';

// Moves the fuel truck and the baggage train beside an aircraft. They arrive and leave on a straight lane through their
// spot.

export const SIDE_KINDS = ['fuel', 'baggage'] as const;
type SideKind = (typeof SIDE_KINDS)[number];

/**
 * `turn`: direction of the vehicle, relative to the aircraft. `extent`: distance from the vehicle's reference point to
 * its farthest end, metres.
 */
const STANCE = { fuel: { turn: Math.PI, extent: 5 }, baggage: { turn: 0, extent: 12 } };
const SHIFTS_BACK_M = [0, 3, 6, 9, 12];
const LANES_M = [12, 8, 4, 2, 1, 0.5];
const RUN_UPS_M = [8, 16];
const LANE_STEP_M = 2;
const LOOK_AGAIN_S = 2;
const EXIT_RETRY_S = 5;
const MAKES_ROOM_S = 15;
const ROOM_TO_PASS_M = 1;
/** Number of poses on a path that is as long as a baggage train. */
const POSES_IN_TRAIN_LENGTH = 26;
const WHEN_APPEARING: PlacementOptions = { nearbyWithdrawal: true, fresh: true };
const WHEN_TAKING_OVER: PlacementOptions = { nearbyWithdrawal: true };
const FOR_SEARCHES: PlacementOptions = { nearbyWithdrawal: true, strict: true };

const laneStart = createGroundPose();

function isOnPaving({ pavement }: Apron, { point, yaw }: GroundPose, kind: WorkingKind): boolean {
  const box = serviceFootprint(point, yaw, kind, 0);
  return [-1, 0, 1].every(
    (along) => pavement.point(boxPoint(box, along, -1)) && pavement.point(boxPoint(box, along, 1)),
  );
}

const standingBox = createOrientedBox();
const passingBox = createOrientedBox();

/** Returns the box of a vehicle or person, with a margin in which others can pass. The next call overwrites it. */
const boxWithRoomToPass = (kind: ServiceVehicleKind, { point, yaw }: GroundPose): OrientedBox =>
  serviceFootprint(point, yaw, kind, ROOM_TO_PASS_M, standingBox);

/** Whether a vehicle would touch a box while it drives a route. */
function routeTouchesBox(
  route: readonly GroundPose[] | null | undefined,
  kind: ServiceVehicleKind,
  box: OrientedBox,
  fromIndex = 0,
): boolean {
  for (let index = fromIndex; route && index < route.length; index++) {
    const { point, yaw } = route[index];
    if (orientedBoxesOverlap(box, serviceFootprint(point, yaw, kind, DEFAULT_MARGIN_M, passingBox))) return true;
  }
  return false;
}

/**
 * Whether a box blocks the path of a vehicle that is leaving its aircraft. Only vehicles that have not moved for
 * `minStandingS` seconds count.
 */
function isOnExitPath({ retirement }: Apron, box: OrientedBox, minStandingS = 0): boolean {
  for (const { person, route, routeIndex, knownPath, kind, travel: elapsedS, movedAt } of retirement.records) {
    const standingS = elapsedS - movedAt;
    if (person || standingS < minStandingS) continue;
    const tractorIndex = route ? routeIndex : (knownPath?.index ?? 0);
    // the carts are still behind the tractor, so the last part of the path must stay free, too
    const lastCartIndex = Math.max(0, tractorIndex - POSES_IN_TRAIN_LENGTH);
    const exitPath = route ?? knownPath?.route;
    if (routeTouchesBox(exitPath, kind, box, lastCartIndex)) return true;
  }
  return false;
}

/**
 * Whether a vehicle or person at `place` would block others: vehicles that are leaving, or the tug that is coming to
 * this aircraft.
 */
export function blocksOthers(
  apron: Apron,
  { fuel, baggage, tug }: AircraftServiceEntry,
  kind: ServiceVehicleKind,
  place: GroundPose,
): boolean {
  const box = boxWithRoomToPass(kind, place);
  const comingTug = tug.object && apron.fleet?.comingTo(tug.object);
  return (
    isOnExitPath(apron, box) ||
    routeTouchesBox(comingTug?.route, 'tug', box, comingTug?.routeIndex) ||
    (fuel.motion !== null && routeTouchesBox(fuel.exit?.search.path, 'fuel', box)) ||
    (baggage.motion !== null && routeTouchesBox(baggage.exit?.search.path, 'baggage', box))
  );
}

/**
 * Whether a vehicle must leave its spot for a while: because it blocks a vehicle that is leaving, or because another
 * aircraft will roll over the spot.
 */
const mustMakeRoom = (apron: Apron, { aircraft }: AircraftServiceEntry, kind: SideKind, place: GroundPose): boolean =>
  isOnExitPath(apron, boxWithRoomToPass(kind, place), MAKES_ROOM_S) ||
  apron.aircraftPaths.isInPath(place, kind, aircraft);

/**
 * Places a vehicle at a spot beside the aircraft, or up to 12 m behind the spot. Returns its pose. Returns undefined if
 * there is no room.
 */
function placeBesideAircraft(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, [ahead, right]: AircraftSpot) {
  const vehicle = entry[kind].object!;
  const canDriveAwayInTime = apron.fleet !== null;
  const isFreePlace = (place: GroundPose) =>
    isOnPaving(apron, place, kind) &&
    apron.canPlace(place.point, place.yaw, kind, vehicle, entry.aircraft, WHEN_APPEARING) &&
    (canDriveAwayInTime || !apron.aircraftPaths.isInPath(place, kind, entry.aircraft)) &&
    !blocksOthers(apron, entry, kind, place);
  const places = SHIFTS_BACK_M.map((shift) => offsetPose(entry.ownerPose, ahead - shift, right, STANCE[kind].turn));
  const pose = places.find(isFreePlace);
  if (!pose) return undefined;
  applyGroundPose(vehicle, pose);
  resetBaggageTrain(vehicle);
  return pose;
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
  if (!apron.pavement.available) return { distance: LANES_M[0], exitDirection: 1 };
  const isFree = (pose: GroundPose) =>
    isOnPaving(apron, pose, kind) &&
    (!apron.fleet || apron.canPlace(pose.point, pose.yaw, kind, entry[kind].object, entry.aircraft, FOR_SEARCHES));
  for (const distance of LANES_M) {
    const step = Math.min(LANE_STEP_M, distance);
    let freeUpToM = -distance; // metres ahead of the spot
    while (freeUpToM <= distance && isFree(offsetPose(spot, freeUpToM))) freeUpToM += step;
    const isFreeBehindSpot = freeUpToM > 0;
    const isFreeAhead = freeUpToM > distance;
    if (isFreeBehindSpot) return { distance, exitDirection: isFreeAhead ? 1 : -1 };
  }
  return undefined;
}

/** Whether the ground is also free behind the lane. Baggage trains of a fleet need this room to drive into the lane. */
const hasRunUp = (
  { canPlace }: Apron,
  { baggage, aircraft }: AircraftServiceEntry,
  spot: GroundPose,
  lane: ServiceLane,
) =>
  RUN_UPS_M.map((metres) => offsetPose(spot, -lane.distance - metres)).every(({ point, yaw }) =>
    canPlace(point, yaw, 'baggage', baggage.object, aircraft, FOR_SEARCHES),
  );

function findSpot(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, time: number): void {
  const slot = entry[kind];
  const needsRunUp = apron.fleet !== null && kind === 'baggage';
  slot.hasFreeSpot = false;
  for (const candidate of serviceSpotsOf(entry.profile)[apron.fleet ? 'fleet' : 'pools'][kind]) {
    const spot = placeBesideAircraft(apron, entry, kind, candidate);
    const lane = spot && findServiceLane(apron, entry, kind, spot);
    slot.spot = spot;
    slot.lane = lane;
    slot.hasFreeSpot = lane !== undefined && (!needsRunUp || hasRunUp(apron, entry, spot!, lane));
    if (slot.hasFreeSpot) break;
  }
  const needsKnownExitPath = !apron.fleet && apron.pavement.available;
  if (slot.hasFreeSpot && needsKnownExitPath) slot.hasFreeSpot = hasExitPathOrStartsSearch(apron, entry, kind, time);
}

/** Whether a path away from the aircraft is known. Starts the search for it, if necessary. */
function hasExitPathOrStartsSearch(apron: Apron, entry: AircraftServiceEntry, kind: SideKind, time: number): boolean {
  const { aircraft, profile, placementKey: placement = 0 } = entry;
  const slot = entry[kind];
  const { exit, spot, lane } = slot;
  const poseKey = [placement, ...spot!.point, spot!.yaw].join('|');
  if (exit?.poseKey === poseKey) return exit.search.status === 'ready';
  const search = createExitSearch({
    ...spot!,
    direction: lane!.exitDirection,
    reverseTurns: kind !== 'baggage',
    canPoint: (point) => apron.isPointFree(point, kind, slot.object, aircraft),
    canMove: (point, yaw) => apron.canPlace(point, yaw, kind, slot.object, aircraft, FOR_SEARCHES),
    clearance: (point) => distanceToAircraft(point, aircraft, profile) - STANCE[kind].extent,
    clock: apron.clock,
  });
  const version = apron.getObstacleVersion(spot!.point);
  slot.exit = { search, poseKey, placement, version, retryAt: time + EXIT_RETRY_S };
  return false;
}

/**
 * Continues the search for a path on which the baggage train or the fuel truck can leave. Call only while
 * `isSearchingExit` is true.
 */
export function advanceExitSearch({ fuel, baggage }: AircraftServiceEntry, maxIterations: number): void {
  const slot = isSearchPending(baggage) ? baggage : fuel;
  const status = slot.exit!.search.step(maxIterations);
  const hasSpot = slot.lane !== undefined; // something may have stopped there during the search
  slot.hasFreeSpot = hasSpot && status === 'ready';
}

/** Whether a search for a path away from the aircraft is running. */
export const isSearchingExit = ({ fuel, baggage }: AircraftServiceEntry): boolean =>
  isSearchPending(fuel) || isSearchPending(baggage);

const isSearchPending = ({ exit }: AircraftServiceEntry[SideKind]): boolean => exit?.search.status === 'pending';

/**
 * Whether something has moved since the last search for a path away from the aircraft. A new search may then succeed.
 */
function hasAnythingMovedSinceSearch(
  apron: Apron,
  { placementKey }: AircraftServiceEntry,
  { exit, spot }: AircraftServiceEntry[SideKind],
  time: number,
): boolean {
  const hasAircraftMoved = exit!.placement !== placementKey;
  return hasAircraftMoved || (time >= exit!.retryAt && exit!.version !== apron.getObstacleVersion(spot!.point));
}

function placementKeyOf({ ownerPose: { point, yaw }, profile }: AircraftServiceEntry, plan: ServicePlan): number {
  const neededServices = (plan.fuel ? 1 : 0) + (plan.baggage ? 2 : 0);
  // `addToHash` rounds to integers, so the yaw and the length need smaller units.
  const yawMilliradians = yaw * 1000;
  const lengthCm = profile.length * 100;
  const placeKey = addToHash(addToHash(neededServices, point[0]), point[1]);
  return addToHash(addToHash(placeKey, yawMilliradians), lengthCm);
}

/** Moves the fuel truck and the baggage train of an aircraft by one frame. */
export function serveSideVehicles(
  apron: Apron,
  entry: AircraftServiceEntry,
  plan: ServicePlan,
  time: number,
  dt: number,
): void {
  const key = placementKeyOf(entry, plan);
  const isWaitingForVehicle = (plan.fuel && !entry.fuel.motion) || (plan.baggage && !entry.baggage.motion);
  const updatesPlacement =
    key !== entry.placementKey || (isWaitingForVehicle && time - entry.placementAt > LOOK_AGAIN_S);
  if (updatesPlacement) {
    entry.placementKey = key;
    entry.placementAt = time;
  }
  for (const kind of SIDE_KINDS) {
    const slot = entry[kind];
    const hasNoExitPath = slot.exit?.search.status === 'blocked';
    if (plan[kind] && hasNoExitPath) {
      const mayRetry = !slot.object && updatesPlacement && hasAnythingMovedSinceSearch(apron, entry, slot, time);
      if (slot.object) withdrawServiceActor(apron, entry, kind); // the vehicle can serve other aircraft now
      if (!mayRetry) continue;
      slot.exit = undefined;
    }
    const vehicle = plan[kind] ? acquireServiceVehicle(apron, entry, kind) : null;
    if (!vehicle && !slot.motion) {
      slot.hasFreeSpot = false;
      slot.exit = undefined;
      // the vehicle is still on its way, and can serve other aircraft instead
      if (slot.object) withdrawServiceActor(apron, entry, kind);
      continue;
    }
    if (updatesPlacement && vehicle && !slot.motion && !isBusy(apron, entry, kind, vehicle))
      findSpot(apron, entry, kind, time);
    const { spot, lane } = slot;
    if (slot.motion && !apron.fleet && mustMakeRoom(apron, entry, kind, slot.motion)) slot.hasFreeSpot = false;
    const canWork =
      vehicle !== null &&
      slot.hasFreeSpot &&
      requestVehicle(apron, entry, kind, slot.motion ?? offsetPose(spot!, -lane!.distance, 0, 0, laneStart));
    moveInLane(apron, entry, kind, canWork ? 'serve' : 'leave', dt);
  }
}

function isBusy({ fleet }: Apron, entry: AircraftServiceEntry, kind: SideKind, vehicle: Object3D): boolean {
  const { exit } = entry[kind];
  return fleet ? fleet.jobs.has(vehicle) : exit?.search.status === 'pending' && exit.placement === entry.placementKey;
}

/** Moves a vehicle along its lane for one frame, in short steps. */
export function moveInLane(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: WorkingKind,
  goal: 'serve' | 'leave',
  dt: number,
): void {
  const slot = entry[kind];
  let remainingS = clampTimeStep(dt, 1);
  do {
    const { motion, spot, lane } = slot;
    if (!motion && goal === 'leave') return;
    const { point, yaw } = motion ?? spot!;
    const step = motion ? Math.min(remainingS, MAX_STEP_S) : 0; // a new vehicle appears at the start of its lane
    const next = stepServiceLane(motion, point, yaw, goal === 'serve', step, lane?.distance, lane?.exitDirection);
    const hasNotMoved = next === motion;
    if (hasNotMoved) return;
    applyLaneMotion(apron, entry, kind, next);
    remainingS -= step;
  } while (remainingS > 1e-9 && slot.motion);
}

function applyLaneMotion(
  apron: Apron,
  entry: AircraftServiceEntry,
  kind: WorkingKind,
  motion: LaneMotion | null,
): void {
  const slot = entry[kind];
  const { object: vehicle, motion: previousMotion } = slot;
  const isDrivingOut = motion?.phase === 'out';
  // Vehicles leave the lane as soon as they drive off, and follow a path of their own. Only a tug stays on its lane
  // until it begins to fade.
  if (!vehicle || !motion || (isDrivingOut && (kind !== 'tug' || motion.opacity < 1))) {
    withdrawServiceActor(apron, entry, kind);
    return;
  }
  const isFirstMotion = !previousMotion;
  const appears = isFirstMotion && !apron.fleet; // vehicles of a fleet do not appear, because they have driven here
  const firstOptions = appears ? WHEN_APPEARING : WHEN_TAKING_OVER;
  const { point, yaw } = motion;
  if (!apron.canPlace(point, yaw, kind, vehicle, entry.aircraft, isFirstMotion ? firstOptions : undefined)) {
    if (isDrivingOut) withdrawServiceActor(apron, entry, kind);
    else if (previousMotion) previousMotion.speed = 0;
    return;
  }
  if (!appears && !moveBaggageTrain(vehicle, point, yaw)) throw new Error('Baggage pose changed after clearance');
  slot.motion = motion;
  vehicle.visible = true;
  applyGroundPose(vehicle, motion);
  if (appears) resetBaggageTrain(vehicle);
}
