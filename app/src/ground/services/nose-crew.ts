import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import { animateCrewFigure } from '../vehicles/crew-figure';
import {
  applyGroundPose,
  type CrewMotion,
  copyGroundPose,
  createGroundPose,
  createLaneMotion,
  followTowPose,
  groundPoseOf,
  type LaneMotion,
  newCrewMotion,
  nextLaneMotion,
  offsetPose,
  setGroundPose,
  stepCountIn,
  stepCrewWalk,
  type TowPose,
} from '../vehicles/motion';
import { placeTowBar } from '../vehicles/service-models';
import { type PlacementOptions, STRICT } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireCrewMember,
  acquireServiceVehicle,
  approachingTugOf,
  type CrewRole,
  type Readiness,
  requestVehicle,
  withdrawServiceActor,
} from './service-entries';
import { serviceSpotsOf, TOW_BAR_M } from './service-spots';
import { blocksOthers, FORWARDS, findServiceLane } from './side-vehicles';
import type { ServicePlan } from './turnaround';

// Moves the tug, the marshaller and the wing walker of an aircraft from their arrival until the end of the pushback.

/**
 * Possible directions from the nose gear to the tug, relative to the aircraft: first straight ahead, last to the side.
 */
const TUG_TURNS = [0, 1, -1, 2, -2, 3, -3].map((sixths) => (sixths * Math.PI) / 6);
/**
 * The tug needs room to drive to its place at the nose in a straight line of this length. `short` is only used if there
 * is no room for `long`.
 */
const ROOM_TO_DRIVE_M = { long: 9, short: 3 };
const AHEAD_OF_TUG = 1;
const BEHIND_TUG = -1;
/** There must be room for the tug at these points of that straight line, given as shares of its length. */
const TESTED_SHARES = [0, 1 / 3, 2 / 3, 1];
/** Rules for placing a new crew member beside an aircraft: the previous crew must have left. */
export const WAIT_FOR_PREVIOUS_CREW: PlacementOptions = { nearbyWithdrawal: 'crew' };

/** Angle between the tug and its tow bar. */
const TUG_FACING_OFFSET = 0;

/** Used if no lane is free. The tug then stays at the nose until a path away from there has been found. */
const NO_LANE = { distance: 0, exitDirection: FORWARDS };

const scratchNoseGearPose = createGroundPose();

/** Returns the position of the nose gear, with the aircraft's heading. The next call overwrites the result. */
const noseGearPoseOf = (entry: AircraftServiceEntry, aircraftPose = entry.ownerPose): GroundPose =>
  offsetPose(aircraftPose, serviceSpotsOf(entry.profile).noseGearAheadM, 0, 0, scratchNoseGearPose);

// ── The tug ──

/** Returns where the tug stands at the nose when the aircraft is at `aircraftPose`. */
export function tugPoseAtNose(entry: AircraftServiceEntry, aircraftPose: GroundPose, into?: TowPose): TowPose {
  const previousTugPose = entry.tugPose;
  const noseGear = noseGearPoseOf(entry, aircraftPose).point;
  return followTowPose(previousTugPose, noseGear, aircraftPose.yaw, TOW_BAR_M, TUG_FACING_OFFSET, into);
}

/** Shows the tow bar between the nose gear and the tug. Hides it if there is no tug. */
export function showTowBar(entry: AircraftServiceEntry): void {
  const { tow: towBar } = entry;
  const tug = entry.tug.object;
  towBar.visible = tug?.visible === true;
  if (towBar.visible) placeTowBar(towBar, noseGearPoseOf(entry).point, tug!);
}

export function hideTowBar({ tow: towBar }: AircraftServiceEntry): void {
  towBar.visible = false;
}

/**
 * Chooses the pose of the coupled tug: as straight ahead of the aircraft as possible, with room to drive there in a
 * straight line. If no pose has such room, chooses the free one that is farthest to the side, because it is farthest
 * from the obstacles ahead of the nose. Returns null if the tug does not fit anywhere.
 */
function chooseTugPoseAtNose(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): TowPose | null {
  const { point: noseGear, yaw } = noseGearPoseOf(entry);
  const posesFromNoseToSide = TUG_TURNS.map((turn) => followTowPose(null, noseGear, yaw + turn, TOW_BAR_M));
  const canStand = (pose: GroundPose) => apron.canPlace(pose.point, pose.yaw, 'tug', tug, entry.aircraft, STRICT);
  const hasRoomToDrive = (start: GroundPose, direction: number, lengthM: number) =>
    TESTED_SHARES.every((share) => canStand(offsetPose(start, direction * share * lengthM)));
  const findPoseWithRoomToDrive = (direction: number, lengthM: number) =>
    posesFromNoseToSide.find((pose) => hasRoomToDrive(pose, direction, lengthM));
  const findFreePoseFarthestToSide = () => posesFromNoseToSide.findLast(canStand);
  return (
    findPoseWithRoomToDrive(AHEAD_OF_TUG, ROOM_TO_DRIVE_M.long) ??
    findPoseWithRoomToDrive(BEHIND_TUG, ROOM_TO_DRIVE_M.long) ??
    findPoseWithRoomToDrive(AHEAD_OF_TUG, ROOM_TO_DRIVE_M.short) ??
    findFreePoseFarthestToSide() ??
    null
  );
}

/**
 * Brings the tug to the aircraft's nose, or sends it away if the plan needs none. The tow bar is visible while the tug
 * is coupled. A tug of the fleet must drive to the nose, so it sets out before the plan needs it. Any other tug appears
 * there as soon as there is room.
 */
export function updateTug(apron: Apron, entry: AircraftServiceEntry, plan: ServicePlan, dt: number): void {
  const isPreviousTugStillLeaving = entry.tug.motion !== null;
  if (isPreviousTugStillLeaving) withdrawServiceActor(apron, entry, 'tug'); // the aircraft can then get another tug
  const tug = isTugNeeded(apron, plan) ? acquireServiceVehicle(apron, entry, 'tug') : null;
  if (tug) {
    showTugAtNoseWhenReady(apron, entry, plan, tug);
  } else {
    hideTowBar(entry);
    retreatTug(apron, entry, dt);
  }
}

/** Shows the tug at the aircraft's nose as soon as it has driven there, or can appear there. */
function showTugAtNoseWhenReady(apron: Apron, entry: AircraftServiceEntry, plan: ServicePlan, tug: Object3D): void {
  const pose = updateTugPose(apron, entry, tug);
  const mustArriveInS = plan.tug ? 0 : plan.tugMustArriveInS;
  const isTugAtNose = apron.fleet
    ? requestVehicle(apron, entry, 'tug', pose, mustArriveInS) === 'ready'
    : tug.visible || canTugAppearAt(apron, entry, tug, pose);
  tug.visible = isTugAtNose;
  applyGroundPose(tug, pose);
  if (isTugAtNose) showTowBar(entry);
  else hideTowBar(entry);
}

function isTugNeeded({ fleet }: Apron, plan: ServicePlan): boolean {
  const mustFleetTugSetOut = fleet !== null && plan.tugMustArriveInS !== undefined;
  return plan.tug === true || mustFleetTugSetOut;
}

const canTugAppearAt = (apron: Apron, entry: AircraftServiceEntry, tug: Object3D, pose: GroundPose): boolean =>
  apron.canPlace(pose.point, pose.yaw, 'tug', tug, entry.aircraft) && !blocksOthers(apron, entry, 'tug', pose);

/**
 * Whether a new pose at the nose must be chosen for the tug. This is so before the tug of a fleet sets out, and
 * whenever it finds no path to the pose.
 */
function mustChooseTugPose(
  { fleet }: Apron,
  { tugPose }: AircraftServiceEntry,
  tug: Object3D,
  hasTugFoundNoPath: boolean,
): boolean {
  if (!fleet) return false;
  const hasTugSetOut = fleet.jobs.has(tug);
  return hasTugSetOut ? hasTugFoundNoPath : tugPose === null;
}

/** Returns the pose of the tug at the aircraft's nose. The pose moves with the aircraft. */
function updateTugPose(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): TowPose {
  const failedSearches = approachingTugOf(apron, entry)?.failures ?? 0;
  const hasTugFoundNoPath = failedSearches > entry.tugFailures;
  entry.tugFailures = failedSearches;
  if (mustChooseTugPose(apron, entry, tug, hasTugFoundNoPath)) entry.tugPose = chooseTugPoseAtNose(apron, entry, tug);
  // The aircraft may have moved since the pose was chosen.
  const recordToOverwrite = entry.tugPose ?? undefined;
  entry.tugPose = tugPoseAtNose(entry, entry.ownerPose, recordToOverwrite);
  return entry.tugPose;
}

/**
 * Sends the tug away from the nose. The tug of a fleet drives home. At other airports, it first drives away in a
 * straight line, and then follows a path of its own.
 */
export function retreatTug(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  const { tug } = entry;
  const isAtNose = entry.tugPose !== null && tug.object?.visible === true;
  entry.tugPose = null;
  if (apron.fleet) {
    withdrawServiceActor(apron, entry, 'tug');
    return;
  }
  if (isAtNose && tug.motion === null) startDrivingTugAway(apron, entry, tug.object!);
  const isDrivingAway = tug.motion !== null;
  if (isDrivingAway) driveTugAway(apron, entry, dt);
  else withdrawServiceActor(apron, entry, 'tug');
}

function startDrivingTugAway(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): void {
  const pose = groundPoseOf(tug);
  const lane = findServiceLane(apron, entry, 'tug', pose);
  const { distance: halfLaneLength, exitDirection } = lane ?? NO_LANE;
  const metresAheadOfSpot = 0;
  entry.tug.lane = lane;
  entry.tug.motion = createLaneMotion(pose, metresAheadOfSpot, halfLaneLength, exitDirection);
}

/**
 * Moves the tug away from the nose for one frame, in short steps. After some seconds in the lane, or if something is in
 * the way, a search finds the path on which the tug continues.
 */
function driveTugAway(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  const { tug } = entry;
  const seconds = clampTimeStep(dt, 1);
  const steps = stepCountIn(seconds);
  for (let step = 0; step < steps; step++) {
    const next = nextMotionUnlessFading(tug.motion!, seconds / steps);
    const canDriveOn = next !== null && apron.canPlace(next.point, next.yaw, 'tug', tug.object, entry.aircraft);
    if (!canDriveOn) {
      withdrawServiceActor(apron, entry, 'tug');
      return;
    }
    tug.motion = next;
    applyGroundPose(tug.object!, next);
  }
}

/**
 * Returns the state of a tug after another step away from the nose, or null if it would begin to fade. It must not
 * disappear there: the caller must find a path for it.
 */
function nextMotionUnlessFading(motion: LaneMotion, seconds: number): LaneMotion | null {
  const isStillNeeded = false;
  const next = nextLaneMotion(motion, isStillNeeded, seconds);
  const isFading = next !== null && next.opacity < 1;
  return isFading ? null : next;
}

// ── The marshaller and the wing walker ──

const standPose = createGroundPose();
const spotPose = createGroundPose();
const nextMotion = newCrewMotion();

/**
 * Brings the marshaller or the wing walker to the aircraft, or sends them away. The result is 'not ready' if this
 * person is needed, but there is no free spot to appear at, or something is in their way.
 */
export function updateCrewMember(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  plan: ServicePlan,
  time: number,
  dt: number,
): Readiness {
  if (!isCrewMemberNeeded(role, plan)) {
    withdrawServiceActor(apron, entry, role);
    return 'ready';
  }
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return 'not ready';
  const parkingPose = aircraftParkingPoseOf(entry, plan);
  const isUnhindered = figure.visible
    ? walkTowardsSpot(apron, entry, role, parkingPose, dt)
    : appearAtFreeSpot(apron, entry, role, parkingPose);
  const { motion } = entry[role];
  if (figure.visible && motion) animateCrewFigure(figure, motion, time);
  return isUnhindered ? 'ready' : 'not ready';
}

function isCrewMemberNeeded(role: CrewRole, { marshal: isCrewNeeded = false, layout }: ServicePlan): boolean {
  const isAircraftArriving = layout !== undefined; // an arriving aircraft only needs the marshaller
  return isCrewNeeded && (role === 'marshal' || !isAircraftArriving);
}

/**
 * Returns the pose of the parked aircraft. If the aircraft is still taxiing to its stand, returns its future pose
 * there. The next call may overwrite the result.
 */
function aircraftParkingPoseOf(
  { ownerPose: aircraftPose }: AircraftServiceEntry,
  { layout: arrivalStand }: ServicePlan,
): GroundPose {
  if (!arrivalStand) return aircraftPose;
  const { center, yaw } = arrivalStand;
  return setGroundPose(standPose, center[0], center[1], yaw);
}

/** Returns the pose of a crew member at one of the possible spots. The next call overwrites the result. */
function spotPoseOf(
  { profile }: AircraftServiceEntry,
  role: CrewRole,
  spotIndex: number,
  parkingPose: GroundPose,
): GroundPose {
  const [ahead, right] = serviceSpotsOf(profile)[role][spotIndex];
  return offsetPose(parkingPose, ahead, right, Math.PI, spotPose);
}

/** Shows a crew member at the first free spot. Returns false if there is none. */
function appearAtFreeSpot(apron: Apron, entry: AircraftServiceEntry, role: CrewRole, parkingPose: GroundPose): boolean {
  const slot = entry[role];
  const figure = slot.object!;
  const spotCount = serviceSpotsOf(entry.profile)[role].length;
  for (let spotIndex = 0; spotIndex < spotCount; spotIndex++) {
    const spot = spotPoseOf(entry, role, spotIndex, parkingPose);
    const isFree =
      apron.canPlace(spot.point, spot.yaw, role, figure, entry.aircraft, WAIT_FOR_PREVIOUS_CREW) &&
      !blocksOthers(apron, entry, role, spot);
    if (!isFree) continue;
    slot.spotIndex = spotIndex;
    slot.motion = { ...newCrewMotion(), ...copyGroundPose(spot) };
    figure.visible = true;
    applyGroundPose(figure, spot);
    return true;
  }
  return false;
}

/** Moves a crew member towards their spot for one frame. Returns false if something is in the way. */
function walkTowardsSpot(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  parkingPose: GroundPose,
  dt: number,
): boolean {
  const slot = entry[role];
  const figure = slot.object!;
  const spot = spotPoseOf(entry, role, slot.spotIndex, parkingPose);
  const next = stepCrewWalk(slot.motion, spot.point, spot.yaw, dt, nextMotion);
  if (!apron.canPlace(next.point, next.yaw, role, figure, entry.aircraft)) {
    if (slot.motion) stopWalking(slot.motion);
    return false;
  }
  if (!slot.motion) slot.motion = newCrewMotion();
  copyCrewMotion(next, slot.motion);
  applyGroundPose(figure, next);
  return true;
}

function stopWalking(motion: CrewMotion): void {
  motion.speed = 0;
  motion.walkingSpeed = 0;
}

function copyCrewMotion(from: CrewMotion, into: CrewMotion): void {
  copyGroundPose(from, into);
  into.speed = from.speed;
  into.walkingSpeed = from.walkingSpeed;
  into.distance = from.distance;
}
