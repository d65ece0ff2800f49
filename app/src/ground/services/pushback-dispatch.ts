import type { Object3D } from 'three';
import type { PendingDispatchOptions } from '../../aircraft/motion/ground/departure-motion';
import type { GroundDispatchState, GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { createDispatchRouting, DISPATCH_ROLES, type DispatchRole } from '../routing/dispatch-routing';
import { animateCrewFigure } from '../vehicles/crew-figure';
import { applyGroundPose, copyGroundPose, createGroundPose, groundPoseOf, offsetPose } from '../vehicles/motion';
import { CREW_APPEARS, coupledTugPoseAt, showTowBar } from './nose-crew';
import type { PlacementOptions } from './placement-rules';
import {
  type AircraftServiceEntry,
  type Apron,
  acquireCrewMember,
  acquireServiceVehicle,
  type CrewRole,
  requestVehicle,
  withdrawServiceActor,
} from './service-entries';
import { serviceSpotsOf } from './service-spots';
import { moveInLane, SIDE_KINDS } from './side-vehicles';

// Moves the tug, the marshaller and the wing walker of an aircraft from the end of its pushback until it may taxi.

const CREW_ROLES = ['marshal', 'wing'] as const;
const WAITING_LABELS = { blocked: '地勤撤離路徑待確認（推估）', pending: '地勤撤離路徑準備中（推估）' };
const STANDING_BY = { signal: 'hold', walkingSpeed: 0 } as const;

/**
 * Minimum distance between people and the bays of vehicles. A person in a bay would block the vehicle that comes home.
 */
const BAY_M = 5;

const pose = createGroundPose();

/**
 * Plans the paths on which the tug, the marshaller and the wing walker leave an aircraft after its pushback.
 * `reference` is the aircraft's pose. The result is pending until all paths are known.
 */
export function dispatchOptionsFor(
  apron: Apron,
  entry: AircraftServiceEntry,
  reference: GroundPose,
): PendingDispatchOptions {
  if (entry.dispatchRouting?.failed && entry.dispatchVersion !== apron.getObstacleVersion(reference.point))
    entry.dispatchRouting = null;
  if (!entry.dispatchRouting) {
    const [tug, marshal, wing] = DISPATCH_ROLES.map((role) => entry[role].object);
    if (!tug?.visible || !marshal?.visible || !wing?.visible) return { pending: true };
    const starts = { tug: groundPoseOf(tug), marshal: groundPoseOf(marshal), wing: groundPoseOf(wing) };
    const entersBay = (bay: PlanPoint, point: PlanPoint, from: PlanPoint) =>
      distance(bay, point) < BAY_M && distance(bay, from) >= BAY_M;
    const wouldEnterVehicleBay = (point: PlanPoint, kind: DispatchRole) =>
      kind !== 'tug' && apron.fleet?.units.some(({ home }) => entersBay(home.point, point, starts[kind].point));
    // The paths are planned in the order tug, marshaller, wing walker. Those who have already left are no obstacles to
    // the next.
    const placementOptions: Record<DispatchRole, PlacementOptions> = {
      tug: { strict: true },
      marshal: { strict: true, exclude: [tug] },
      wing: { strict: true, exclude: [tug, marshal] },
    };
    entry.dispatchVersion = apron.getObstacleVersion(reference.point);
    entry.dispatchRouting = createDispatchRouting({
      starts,
      reference: copyGroundPose(reference),
      profile: entry.profile,
      pointBesideLane: entry.standPose.point,
      canMove: (point, yaw, kind) =>
        !wouldEnterVehicleBay(point, kind) &&
        apron.canPlace(point, yaw, kind, entry[kind].object, entry.aircraft, placementOptions[kind]),
      clock: apron.clock,
    });
  }
  const { status, routes, starts } = entry.dispatchRouting;
  if (status === 'ready') return { actorRoutes: routes, tugStart: starts.tug };
  return { pending: true, label: WAITING_LABELS[status], actors: starts };
}

/**
 * Whether another aircraft will roll over a member of the crew. This can happen, because the pushed aircraft stands on
 * a taxiway.
 */
const isInAircraftPath = (
  { aircraftPaths }: Apron,
  { aircraft }: AircraftServiceEntry,
  role: CrewRole,
  place: GroundPose,
): boolean => aircraftPaths.isInPath(place, role, aircraft);

/**
 * Lets the tug, the marshaller and the wing walker wait while their paths are planned. Brings those that are missing.
 */
export function standByForDispatch(apron: Apron, entry: AircraftServiceEntry, time: number): void {
  const isRoutingStarted = entry.dispatchRouting !== null;
  for (const role of CREW_ROLES) {
    if (!isRoutingStarted && !entry[role].object?.visible) bringCrewMember(apron, entry, role);
    const figure = entry[role].object;
    if (!figure?.visible) continue;
    if (isInAircraftPath(apron, entry, role, groundPoseOf(figure, pose))) withdrawServiceActor(apron, entry, role);
    else animateCrewFigure(figure, STANDING_BY, time);
  }
  const tug = acquireServiceVehicle(apron, entry, 'tug');
  if (tug?.visible)
    requestVehicle(apron, entry, 'tug', groundPoseOf(tug, pose)); // without this request, the tug would drive home
  else if (tug && !isRoutingStarted) bringTug(apron, entry, tug);
  showTowBar(entry, true);
}

/** Requests a tug. Shows it at the aircraft's nose when it has arrived. */
function bringTug(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): void {
  const coupledPose = coupledTugPoseAt(entry, entry.ownerPose);
  const hasArrived = requestVehicle(apron, entry, 'tug', coupledPose);
  if (!hasArrived || !apron.canPlace(coupledPose.point, coupledPose.yaw, 'tug', tug, entry.aircraft)) return;
  entry.tugPose = coupledPose;
  tug.visible = true;
  applyGroundPose(tug, coupledPose);
}

function bringCrewMember(apron: Apron, entry: AircraftServiceEntry, role: CrewRole): void {
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return;
  for (const [ahead, right] of serviceSpotsOf(entry.profile)[role]) {
    offsetPose(entry.ownerPose, ahead, right, Math.PI, pose);
    figure.visible =
      apron.canPlace(pose.point, pose.yaw, role, figure, entry.aircraft) && !isInAircraftPath(apron, entry, role, pose);
    if (figure.visible) {
      applyGroundPose(figure, pose);
      return;
    }
  }
}

/**
 * Moves the tug, the marshaller or the wing walker to the pose in the aircraft's departure plan. Returns false while
 * that pose is not free.
 */
export function followDispatch(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: DispatchRole,
  dispatch: GroundDispatchState,
  time: number,
): boolean {
  const actor = dispatch.actors[role];
  if (actor) entry[role].exitRoute = actor.exitRoute as GroundPose[] | undefined;
  if (!actor || actor.retiring) {
    withdrawServiceActor(apron, entry, role);
    return true;
  }
  if (role !== 'tug' && isInAircraftPath(apron, entry, role, actor)) {
    withdrawServiceActor(apron, entry, role);
    return false;
  }
  const object = role === 'tug' ? acquireServiceVehicle(apron, entry, role) : acquireCrewMember(apron, entry, role);
  if (!object) return false;
  const isThere =
    role === 'tug'
      ? requestVehicle(apron, entry, role, actor)
      : apron.canPlace(actor.point, actor.yaw, role, object, entry.aircraft, object.visible ? undefined : CREW_APPEARS);
  if (!isThere) return false;
  object.visible = true;
  applyGroundPose(object, actor);
  if (role !== 'tug') animateCrewFigure(object, dispatch.blocked ? { ...actor, walkingSpeed: 0 } : actor, time);
  return true;
}

export function dismissSideVehicles(apron: Apron, entry: AircraftServiceEntry, dt: number): void {
  for (const kind of SIDE_KINDS) moveInLane(apron, entry, kind, 'leave', dt);
}
