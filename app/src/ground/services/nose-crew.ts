import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { clampTimeStep } from '../../aircraft/motion/motion-units';
import type { StandFit } from '../../aircraft/placement/stand-placement';
import type { ServiceFleet } from '../fleet/service-fleet';
import { animateCrewFigure } from '../vehicles/crew-figure';
import {
  applyGroundPose,
  type CrewMotion,
  copyGroundPose,
  createGroundPose,
  createLaneMotion,
  followTowPose,
  groundPoseOf,
  newCrewMotion,
  offsetPose,
  setGroundPose,
  stepCountIn,
  stepCrewWalk,
  stepServiceLane,
  type TowPose,
} from '../vehicles/motion';
import { placeTowBar } from '../vehicles/service-models';
import { type PlacementOptions, STRICT } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireCrewMember,
  acquireServiceVehicle,
  type CrewRole,
  requestVehicle,
  withdrawServiceActor,
} from './service-entries';
import { serviceSpotsOf, TOW_BAR_M } from './service-spots';
import { blocksOthers, findServiceLane } from './side-vehicles';
import type { ServicePlan } from './turnaround';

// Moves the tug, the marshaller and the wing walker of an aircraft from their arrival until the end of the pushback.

/** Possible directions from the nose gear to the tug, relative to the aircraft. The straightest ones come first. */
const TUG_TURNS = [0, 1, -1, 2, -2, 3, -3].map((sixths) => (sixths * Math.PI) / 6);
/** Length of the straight line on which a tug approaches its place at the nose. */
const RUN_UP_M = { long: 9, short: 3 };
/** There must be room for the tug at these points of the straight line, given as shares of its length. */
const TESTED_SHARES = [0, 1 / 3, 2 / 3, 1];
/** Rules for placing a new crew member beside an aircraft: the previous crew must have left. */
export const CREW_APPEARS: PlacementOptions = { nearbyWithdrawal: 'crew' };

/** Angle between the tug and its tow bar. */
const TUG_FACING_OFFSET = 0;

const noseGearPose = createGroundPose();

/** Returns the position of the nose gear, with the aircraft's heading. The next call overwrites the result. */
const noseGearPoseOf = (entry: AircraftServiceEntry, aircraftPose = entry.ownerPose): GroundPose =>
  offsetPose(aircraftPose, serviceSpotsOf(entry.profile).noseGear, 0, 0, noseGearPose);

// ── The tug ──

/** Returns where the coupled tug stands when the aircraft is at `aircraftPose`. */
export const coupledTugPoseAt = (entry: AircraftServiceEntry, aircraftPose: GroundPose, into?: TowPose): TowPose =>
  followTowPose(
    entry.tugPose,
    noseGearPoseOf(entry, aircraftPose).point,
    aircraftPose.yaw,
    TOW_BAR_M,
    TUG_FACING_OFFSET,
    into,
  );

export function showTowBar(entry: AircraftServiceEntry, coupled: boolean): void {
  const tug = entry.tug.object;
  entry.tow.visible = coupled && tug?.visible === true;
  if (entry.tow.visible) placeTowBar(entry.tow, noseGearPoseOf(entry).point, tug!);
}

/**
 * Chooses the pose of the coupled tug: as straight ahead of the aircraft as possible, with room to drive there in a
 * straight line. If no pose has such room, chooses the free one that is farthest to the side, because it is farthest
 * from the obstacles ahead of the nose. Returns null if the tug does not fit anywhere.
 */
function chooseTugPoseAtNose(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): TowPose | null {
  const { point: noseGear, yaw } = noseGearPoseOf(entry);
  const poses = TUG_TURNS.map((turn) => followTowPose(null, noseGear, yaw + turn, TOW_BAR_M));
  const canStand = (pose: GroundPose) => apron.canPlace(pose.point, pose.yaw, 'tug', tug, entry.aircraft, STRICT);
  const hasRoomAhead = (pose: GroundPose, metres: number) =>
    TESTED_SHARES.every((share) => canStand(offsetPose(pose, share * metres)));
  const hasRoomBehind = (pose: GroundPose, metres: number) => hasRoomAhead(pose, -metres);
  const findFarthestToSide = () => poses.findLast(canStand);
  return (
    poses.find((pose) => hasRoomAhead(pose, RUN_UP_M.long)) ??
    poses.find((pose) => hasRoomBehind(pose, RUN_UP_M.long)) ??
    poses.find((pose) => hasRoomAhead(pose, RUN_UP_M.short)) ??
    findFarthestToSide() ??
    null
  );
}

/**
 * Brings the tug to the aircraft's nose, or sends it away if the plan needs none. Returns true while the tug is coupled
 * there. The tug of a fleet sets out before the plan needs it.
 */
export function updateTug(apron: Apron, entry: AircraftServiceEntry, plan: ServicePlan, dt: number): boolean {
  const isPreviousTugLeaving = entry.tug.motion !== null;
  if (isPreviousTugLeaving) withdrawServiceActor(apron, entry, 'tug'); // so that another one can come
  const tug = isTugNeeded(apron, plan) ? acquireServiceVehicle(apron, entry, 'tug') : null;
  if (!tug) {
    entry.tow.visible = false;
    retreatTug(apron, entry, dt);
    return false;
  }
  const pose = updateTugPose(apron, entry, tug);
  tug.visible = requestTugAtNose(apron, entry, plan, tug, pose);
  applyGroundPose(tug, pose);
  showTowBar(entry, true);
  return tug.visible;
}

/** Whether the aircraft needs a tug now, or a tug of the fleet must set out now to be there in time. */
const isTugNeeded = ({ fleet }: Apron, { tug: isNeededNow, secondsUntilTugIsNeeded }: ServicePlan): boolean =>
  isNeededNow === true || (fleet !== null && secondsUntilTugIsNeeded !== undefined);

/**
 * Returns true once the tug is at the nose. A tug of the fleet must drive there. Any other tug appears as soon as there
 * is room.
 */
function requestTugAtNose(
  apron: Apron,
  entry: AircraftServiceEntry,
  plan: ServicePlan,
  tug: Object3D,
  pose: GroundPose,
): boolean {
  if (apron.fleet) {
    const dueInS = plan.tug ? 0 : plan.secondsUntilTugIsNeeded;
    return requestVehicle(apron, entry, 'tug', pose, dueInS);
  }
  return tug.visible || canTugAppearAt(apron, entry, tug, pose);
}

const canTugAppearAt = (apron: Apron, entry: AircraftServiceEntry, tug: Object3D, pose: GroundPose): boolean =>
  apron.canPlace(pose.point, pose.yaw, 'tug', tug, entry.aircraft) && !blocksOthers(apron, entry, 'tug', pose);

/** Returns the pose of the tug at the aircraft's nose. The pose moves with the aircraft. */
function updateTugPose(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): TowPose {
  if (apron.fleet) updatePoseOfFleetTug(apron, apron.fleet, entry, tug);
  entry.tugPose = coupledTugPoseAt(entry, entry.ownerPose, entry.tugPose ?? undefined);
  return entry.tugPose;
}

/** Chooses a pose for the tug of a fleet before the tug sets out, and another one whenever it finds no path there. */
function updatePoseOfFleetTug(apron: Apron, fleet: ServiceFleet, entry: AircraftServiceEntry, tug: Object3D): void {
  const isRequested = fleet.jobs.has(tug);
  const tugOnItsWay = fleet.vehicleOnItsWayTo(tug);
  const failures = tugOnItsWay?.failures ?? 0;
  const hasFailedAgain = failures > entry.tugFailures;
  const needsPose = isRequested ? hasFailedAgain : entry.tugPose === null;
  if (needsPose) entry.tugPose = chooseTugPoseAtNose(apron, entry, tug);
  entry.tugFailures = failures;
}

/**
 * Sends the tug away from the nose. The tug of a fleet drives home. At other airports, it first drives away in a
 * straight line, and then follows a path of its own.
 */
export function retreatTug(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  const { object: tug, motion } = entry.tug;
  const isAtNose = entry.tugPose !== null && tug?.visible === true;
  if (!apron.fleet && isAtNose && !motion) startDrivingAway(apron, entry, tug);
  entry.tugPose = null;
  if (entry.tug.motion) driveAwayInLane(apron, entry, dt);
  else withdrawServiceActor(apron, entry, 'tug');
}

function startDrivingAway(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): void {
  const pose = groundPoseOf(tug);
  const lane = findServiceLane(apron, entry, 'tug', pose);
  const distance = lane?.distance ?? 0; // without a free lane, the tug stays at the nose until a path has been found
  entry.tug.lane = lane;
  entry.tug.motion = createLaneMotion(pose, 0, distance, lane?.exitDirection ?? 1);
}

/**
 * Moves the tug away from the nose for one frame, in short steps. At the end of its lane, or if something is in the
 * way, a search finds the path on which the tug continues.
 */
function driveAwayInLane(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  const { tug } = entry;
  const isNeededAtNose = false;
  const seconds = clampTimeStep(dt, 1);
  const steps = stepCountIn(seconds);
  for (let step = 0; step < steps; step++) {
    const { point, yaw } = tug.motion!;
    const next = stepServiceLane(tug.motion, point, yaw, isNeededAtNose, seconds / steps);
    const hasLeftLane = next === null || next.opacity < 1; // after some seconds on its lane, a vehicle begins to fade
    if (hasLeftLane || !apron.canPlace(next.point, next.yaw, 'tug', tug.object, entry.aircraft)) {
      withdrawServiceActor(apron, entry, 'tug');
      return;
    }
    tug.motion = next;
    applyGroundPose(tug.object!, next);
  }
}

// ── The marshaller and the wing walker ──

const spotPose = createGroundPose();
const nextMotion = newCrewMotion();

/**
 * Brings the marshaller or the wing walker to the aircraft, or sends them away. Returns whether the aircraft has what
 * it needs: false while this person is needed, but cannot appear beside the aircraft or walk on to their spot.
 */
export function updateCrewMember(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  plan: ServicePlan,
  time: number,
  dt: number,
): boolean {
  const { marshal: needsCrew, layout: standAhead } = plan;
  const isAircraftArriving = standAhead !== undefined;
  const isNeeded = role === 'wing' ? needsCrew && !isAircraftArriving : needsCrew;
  if (!isNeeded) {
    withdrawServiceActor(apron, entry, role);
    return true;
  }
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return false;
  const isReady = figure.visible
    ? stepTowardsSpot(apron, entry, role, figure, standAhead, dt)
    : appearAtFreeSpot(apron, entry, role, figure, standAhead);
  const { motion } = entry[role];
  if (figure.visible && motion) animateCrewFigure(figure, motion, time);
  return isReady;
}

/**
 * Returns where a crew member stands. `standAhead` is the parking position of an aircraft that is still taxiing to it.
 * The next call overwrites the result.
 */
function spotPoseOf(entry: AircraftServiceEntry, role: CrewRole, index: number, standAhead?: StandFit): GroundPose {
  const [ahead, right] = serviceSpotsOf(entry.profile)[role][index];
  const aircraftPose = standAhead
    ? setGroundPose(spotPose, standAhead.center[0], standAhead.center[1], standAhead.yaw)
    : entry.ownerPose;
  return offsetPose(aircraftPose, ahead, right, Math.PI, spotPose);
}

/** Shows a crew member at the first free spot. Returns false if there is none. */
function appearAtFreeSpot(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  figure: Object3D,
  standAhead?: StandFit,
): boolean {
  const slot = entry[role];
  const spotCount = serviceSpotsOf(entry.profile)[role].length;
  for (let index = 0; index < spotCount; index++) {
    const spot = spotPoseOf(entry, role, index, standAhead);
    const isFree =
      apron.canPlace(spot.point, spot.yaw, role, figure, entry.aircraft, CREW_APPEARS) &&
      !blocksOthers(apron, entry, role, spot);
    if (!isFree) continue;
    slot.spotIndex = index;
    slot.motion = { ...newCrewMotion(), ...copyGroundPose(spot) };
    figure.visible = true;
    applyGroundPose(figure, spot);
    return true;
  }
  return false;
}

/** Moves a crew member towards their spot for one frame. Returns false if something is in the way. */
function stepTowardsSpot(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  figure: Object3D,
  standAhead: StandFit | undefined,
  dt: number,
): boolean {
  const slot = entry[role];
  const spot = spotPoseOf(entry, role, slot.spotIndex, standAhead);
  const next = stepCrewWalk(slot.motion, spot.point, spot.yaw, dt, nextMotion);
  if (!apron.canPlace(next.point, next.yaw, role, figure, entry.aircraft)) {
    if (slot.motion) stopWalking(slot.motion);
    return false;
  }
  slot.motion ??= newCrewMotion();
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
