import type { Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { animateCrewFigure } from '../vehicles/crew-figure';
import {
  applyGroundPose,
  copyGroundPose,
  createGroundPose,
  createLaneMotion,
  followTowPose,
  groundPoseOf,
  newCrewMotion,
  offsetPose,
  setGroundPose,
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
  type CrewRole,
  requestVehicle,
  type ServiceLane,
  withdrawServiceActor,
} from './service-entries';
import { serviceSpotsOf, TOW_BAR_M } from './service-spots';
import { blocksOthers, findServiceLane, moveInLane } from './side-vehicles';
import type { ServicePlan } from './turnaround';

// Moves the tug, the marshaller and the wing walker of an aircraft from their arrival until the end of the pushback.

const TUG_TURNS = [0, 1, -1, 2, -2, 3, -3].map((sixths) => (sixths * Math.PI) / 6);
/** The straight line on which a tug approaches the nose. The line must be free at these shares of its length. */
const RUN_UP = { longM: 9, shortM: 3, testedShares: [0, 1 / 3, 2 / 3, 1] };
export const CREW_APPEARS: PlacementOptions = { nearbyWithdrawal: 'crew' };

/** Angle between the tug and its tow bar. */
const TUG_FACING_OFFSET = 0;
const NO_LANE: ServiceLane = { distance: 0, exitDirection: 1 };

const noseGearPose = createGroundPose();
const post = createGroundPose();
const walk = newCrewMotion();

/** Returns the position of the nose gear, with the aircraft's heading. The next call overwrites the result. */
const noseGearPoseOf = (entry: AircraftServiceEntry, at = entry.ownerPose): GroundPose =>
  offsetPose(at, serviceSpotsOf(entry.profile).noseGear, 0, 0, noseGearPose);

/** Returns the pose of the coupled tug when the aircraft is at the pose `at`. */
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
 * Chooses the pose of the coupled tug: as straight ahead of the aircraft as possible, with a free line to drive there.
 * If no line is free, returns any pose with room for the tug.
 */
function chooseTugPoseAtNose(noseGear: GroundPose, canStand: (pose: GroundPose) => boolean): TowPose | null {
  const poses = TUG_TURNS.map((turn) => followTowPose(null, noseGear.point, noseGear.yaw + turn, TOW_BAR_M));
  const findWithFreeLine = (metresAhead: number) =>
    poses.find((pose) => RUN_UP.testedShares.every((share) => canStand(offsetPose(pose, share * metresAhead))));
  return (
    findWithFreeLine(RUN_UP.longM) ??
    findWithFreeLine(-RUN_UP.longM) ??
    findWithFreeLine(RUN_UP.shortM) ??
    poses.findLast(canStand) ??
    null
  );
}

/**
 * Brings the tug to the aircraft's nose. Returns true when it is coupled there. `dueInS` is the number of seconds until
 * it is needed.
 */
export function serveTug(apron: Apron, entry: AircraftServiceEntry, dueInS: number | undefined, dt: number): boolean {
  // the previous tug is already leaving, so another one must come
  if (entry.tug.motion) withdrawServiceActor(apron, entry, 'tug');
  const isDueNow = dueInS === 0;
  const mustSetOutEarlier = dueInS !== undefined && apron.fleet !== null;
  const tug = isDueNow || mustSetOutEarlier ? acquireServiceVehicle(apron, entry, 'tug') : null;
  if (!tug) {
    entry.tow.visible = false;
    retreatTug(apron, entry, dt);
    return false;
  }
  const { fleet } = apron;
  const failures = fleet?.comingTo(tug)?.failures ?? 0;
  // If the tug has found no path to its place at the nose, it gets another place there.
  const hasFailedAgain = failures > entry.tugFailures;
  const needsCouplingPose = fleet?.jobs.has(tug) ? hasFailedAgain : !entry.tugPose;
  if (fleet && needsCouplingPose) entry.tugPose = findTugPoseAtNose(apron, entry, tug);
  entry.tugFailures = failures;
  const pose = coupledTugPoseAt(entry, entry.ownerPose, entry.tugPose ?? undefined);
  entry.tugPose = pose;
  const appearsAtNose = !fleet && !tug.visible;
  tug.visible = appearsAtNose
    ? apron.canPlace(pose.point, pose.yaw, 'tug', tug, entry.aircraft) && !blocksOthers(apron, entry, 'tug', pose)
    : requestVehicle(apron, entry, 'tug', pose, dueInS);
  applyGroundPose(tug, pose);
  showTowBar(entry, true);
  return tug.visible;
}

const findTugPoseAtNose = (apron: Apron, entry: AircraftServiceEntry, tug: Object3D) =>
  chooseTugPoseAtNose(copyGroundPose(noseGearPoseOf(entry)), ({ point, yaw }) =>
    apron.canPlace(point, yaw, 'tug', tug, entry.aircraft, STRICT),
  );

/**
 * Drives the tug straight away from the nose. Afterwards it finds its own way. Only used at airports without a fleet.
 */
export function retreatTug(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  const slot = entry.tug;
  const tug = slot.object;
  const isTugAtNose = entry.tugPose !== null && tug?.visible === true;
  const mustStartDrivingAway = !apron.fleet && !slot.motion && isTugAtNose;
  if (mustStartDrivingAway) {
    const pose = groundPoseOf(tug);
    slot.lane = findServiceLane(apron, entry, 'tug', pose);
    const { distance, exitDirection } = slot.lane ?? NO_LANE;
    slot.motion = createLaneMotion(pose, 0, distance, exitDirection);
  }
  entry.tugPose = null;
  if (slot.motion) moveInLane(apron, entry, 'tug', 'leave', dt);
  else withdrawServiceActor(apron, entry, 'tug');
}

/**
 * Moves the marshaller or the wing walker to the aircraft. Returns true if this person is in place, or is not needed.
 */
export function serveCrewMember(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  plan: ServicePlan,
  time: number,
  dt: number,
): boolean {
  const { layout } = plan;
  if (!plan.marshal || (layout && role === 'wing')) {
    withdrawServiceActor(apron, entry, role);
    return true;
  }
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return false;
  const slot = entry[role];
  const spots = serviceSpotsOf(entry.profile)[role];
  // A crew member that appears is placed at the first free spot. One that is visible already stays at its spot.
  for (let index = figure.visible ? slot.spotIndex : 0; index < spots.length; index++) {
    const aircraft = layout ? setGroundPose(post, layout.center[0], layout.center[1], layout.yaw) : entry.ownerPose;
    offsetPose(aircraft, spots[index][0], spots[index][1], Math.PI, post);
    stepCrewWalk(figure.visible ? slot.motion : null, post.point, post.yaw, dt, walk);
    const isFree = figure.visible
      ? apron.canPlace(walk.point, walk.yaw, role, figure, entry.aircraft)
      : apron.canPlace(walk.point, walk.yaw, role, figure, entry.aircraft, CREW_APPEARS) &&
        !blocksOthers(apron, entry, role, walk);
    if (isFree) {
      const motion = copyGroundPose(walk, (slot.motion ??= newCrewMotion())) as typeof walk;
      motion.speed = walk.speed;
      motion.walkingSpeed = walk.walkingSpeed;
      motion.distance = walk.distance;
      slot.spotIndex = index;
      figure.visible = true;
      applyGroundPose(figure, motion);
      animateCrewFigure(figure, motion, time);
      return true;
    }
    if (figure.visible) break;
  }
  if (figure.visible && slot.motion) {
    slot.motion.speed = slot.motion.walkingSpeed = 0;
    animateCrewFigure(figure, slot.motion, time);
  }
  return false;
}
