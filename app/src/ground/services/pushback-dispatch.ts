import type { Object3D } from 'three';
import type { PendingDispatchOptions } from '../../aircraft/motion/ground/departure-motion';
import type { DispatchActorState, GroundDispatchState, GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { distance, type PlanPoint } from '../../core/plan';
import { createDispatchRouting, type DispatchRole, type DispatchRouting } from '../routing/dispatch-routing';
import { animateCrewFigure } from '../vehicles/crew-figure';
import { applyGroundPose, copyGroundPose, createGroundPose, groundPoseOf, offsetPose } from '../vehicles/motion';
import { showTowBar, tugPoseAtNose, WAIT_FOR_PREVIOUS_CREW } from './nose-crew';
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

// Moves the tug, the marshaller and the wing walker of an aircraft from the end of its pushback until it may taxi. In
// names, this part of a departure is the "dispatch".

const CREW_ROLES = ['marshal', 'wing'] as const;
const WAITING_LABELS = { blocked: '地勤撤離路徑待確認（推估）', pending: '地勤撤離路徑準備中（推估）' };
const STANDING_BY = { signal: 'hold', walkingSpeed: 0 } as const;

/**
 * Minimum distance between people and the bays of vehicles. A person in a bay would block the vehicle that comes home.
 */
const BAY_M = 5;

const scratchPose = createGroundPose();

/**
 * Returns the paths on which the tug, the marshaller and the wing walker leave an aircraft after its pushback. The
 * result is pending until all paths are known.
 */
export function dispatchOptionsFor(
  apron: Apron,
  entry: AircraftServiceEntry,
  aircraftPose: GroundPose,
): PendingDispatchOptions {
  startExitSearchOfTeamIfNeeded(apron, entry, aircraftPose);
  const exitSearchOfTeam = entry.dispatchRouting;
  if (!exitSearchOfTeam) return { pending: true }; // the tug or a crew member is missing
  const { status, routes, starts } = exitSearchOfTeam;
  if (status === 'ready') return { actorRoutes: routes, tugStart: starts.tug };
  return { pending: true, label: WAITING_LABELS[status], actors: starts };
}

/**
 * Starts the search for the paths on which the tug and the crew leave, if there has been none yet. Repeats a failed
 * search as soon as an obstacle has moved.
 */
function startExitSearchOfTeamIfNeeded(apron: Apron, entry: AircraftServiceEntry, aircraftPose: GroundPose): void {
  const { dispatchRouting: lastSearch, dispatchVersion: lastObstacleVersion } = entry;
  const mustRepeat = lastSearch?.failed && lastObstacleVersion !== apron.getObstacleVersion(aircraftPose.point);
  if (!lastSearch || mustRepeat) entry.dispatchRouting = startExitSearchOfTeam(apron, entry, aircraftPose);
}

/**
 * Starts the search for the paths on which the tug and the crew leave the aircraft. Returns null while one of them is
 * missing.
 */
function startExitSearchOfTeam(
  apron: Apron,
  entry: AircraftServiceEntry,
  aircraftPose: GroundPose,
): DispatchRouting | null {
  const tug = entry.tug.object;
  const marshal = entry.marshal.object;
  const wing = entry.wing.object;
  if (!tug?.visible || !marshal?.visible || !wing?.visible) return null;
  const starts = { tug: groundPoseOf(tug), marshal: groundPoseOf(marshal), wing: groundPoseOf(wing) };
  // The tug leaves first, then the marshaller, then the wing walker. Each of them is no obstacle to those that leave
  // later.
  const placementOptions: Record<DispatchRole, PlacementOptions> = {
    tug: { strict: true },
    marshal: { strict: true, exclude: [tug] },
    wing: { strict: true, exclude: [tug, marshal] },
  };
  entry.dispatchVersion = apron.getObstacleVersion(aircraftPose.point);
  return createDispatchRouting({
    starts,
    reference: copyGroundPose(aircraftPose),
    profile: entry.profile,
    pointBesideLane: entry.standPose.point,
    canMove: (point, yaw, role) => {
      if (role !== 'tug' && entersVehicleBay(apron, point, starts[role].point)) return false;
      return apron.canPlace(point, yaw, role, entry[role].object, entry.aircraft, placementOptions[role]);
    },
    clock: apron.clock,
  });
}

/** Whether the crew's walk from `start` to `point` leads into the bay of a vehicle. */
function entersVehicleBay({ fleet }: Apron, point: PlanPoint, start: PlanPoint): boolean {
  if (!fleet) return false;
  for (const { home: bay } of fleet.units) {
    const isPointInBay = distance(bay.point, point) < BAY_M;
    if (!isPointInBay) continue;
    const isStartInBay = distance(bay.point, start) < BAY_M;
    if (!isStartInBay) return true;
  }
  return false;
}

/**
 * Whether a crew member is in the predicted path of another aircraft. This can happen, because the pushback ends on a
 * taxiway.
 */
const isInAircraftPath = (apron: Apron, entry: AircraftServiceEntry, role: CrewRole, crewPose: GroundPose): boolean =>
  apron.aircraftPaths.isInPath(crewPose, role, entry.aircraft);

// ── While the paths are being planned ──

/**
 * Keeps the tug, the marshaller and the wing walker at the aircraft until the paths on which they will leave are known.
 * Brings those that are missing.
 */
export function keepPushbackTeamAtAircraft(apron: Apron, entry: AircraftServiceEntry, time: number): void {
  // The search for the exit paths starts from where the tug, the marshaller and the wing walker stand. A replacement
  // that came later would stand elsewhere, and could not follow its path.
  const hasExitSearchBegun = entry.dispatchRouting !== null;
  const mayBringReplacements = !hasExitSearchBegun;
  for (const role of CREW_ROLES) {
    const isMissing = !entry[role].object?.visible;
    if (isMissing && mayBringReplacements) bringCrewMember(apron, entry, role);
    letCrewMemberWait(apron, entry, role, time);
  }
  const tug = acquireServiceVehicle(apron, entry, 'tug');
  if (tug?.visible) keepTug(apron, entry, tug);
  else if (tug && mayBringReplacements) bringTug(apron, entry, tug);
  showTowBar(entry);
}

/** Lets a crew member wait at the aircraft, or sends them away if they are in the path of another aircraft. */
function letCrewMemberWait(apron: Apron, entry: AircraftServiceEntry, role: CrewRole, time: number): void {
  const figure = entry[role].object;
  if (!figure?.visible) return;
  const mustGetAway = isInAircraftPath(apron, entry, role, groundPoseOf(figure, scratchPose));
  if (mustGetAway) withdrawServiceActor(apron, entry, role);
  else animateCrewFigure(figure, STANDING_BY, time);
}

/** Requests the tug where it already stands. Without this request, the tug of a fleet would drive home. */
function keepTug(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): void {
  requestVehicle(apron, entry, 'tug', groundPoseOf(tug, scratchPose));
}

/** Requests a tug. Shows it at the aircraft's nose when it has arrived. */
function bringTug(apron: Apron, entry: AircraftServiceEntry, tug: Object3D): void {
  const { ownerPose: aircraftPose } = entry;
  const poseAtNose = tugPoseAtNose(entry, aircraftPose);
  const hasArrived = requestVehicle(apron, entry, 'tug', poseAtNose) === 'ready';
  if (!hasArrived || !apron.canPlace(poseAtNose.point, poseAtNose.yaw, 'tug', tug, entry.aircraft)) return;
  entry.tugPose = poseAtNose;
  tug.visible = true;
  applyGroundPose(tug, poseAtNose);
}

/** Shows a crew member at the first free spot. */
function bringCrewMember(apron: Apron, entry: AircraftServiceEntry, role: CrewRole): void {
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return;
  const { ownerPose: aircraftPose, profile } = entry;
  for (const [ahead, right] of serviceSpotsOf(profile)[role]) {
    const spot = offsetPose(aircraftPose, ahead, right, Math.PI, scratchPose);
    const isFree =
      apron.canPlace(spot.point, spot.yaw, role, figure, entry.aircraft) && !isInAircraftPath(apron, entry, role, spot);
    if (!isFree) continue;
    figure.visible = true;
    applyGroundPose(figure, spot);
    return;
  }
}

// ── When the paths are known ──

/**
 * Moves the tug, the marshaller or the wing walker to the pose that the simulation (`pushback`) has planned for them,
 * or sends them away when it is time to leave. Returns whether this has succeeded. If not, the pose is occupied, or all
 * models are in use, and the simulation must wait.
 */
export function tryToFollowPushbackPlan(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: DispatchRole,
  pushback: GroundDispatchState,
  time: number,
): boolean {
  const planned = pushback.actors[role];
  // The cast is safe, because `dispatchOptionsFor` has put this route into the plan.
  if (planned) entry[role].exitRoute = planned.exitRoute as GroundPose[] | undefined;
  const mustLeave = !planned || planned.retiring;
  if (mustLeave) {
    withdrawServiceActor(apron, entry, role);
    return true;
  }
  if (role === 'tug') return showTugAsPlanned(apron, entry, planned);
  const mustStandStill = pushback.blocked === true;
  const plannedMotion = mustStandStill ? { ...planned, walkingSpeed: 0 } : planned;
  return showCrewMemberAsPlanned(apron, entry, role, plannedMotion, time);
}

/** Shows the tug at a planned pose. Returns false while there is no tug. */
function showTugAsPlanned(apron: Apron, entry: AircraftServiceEntry, planned: DispatchActorState): boolean {
  const tug = acquireServiceVehicle(apron, entry, 'tug');
  const hasArrived = tug !== null && requestVehicle(apron, entry, 'tug', planned) === 'ready';
  if (!hasArrived) return false;
  tug.visible = true;
  applyGroundPose(tug, planned);
  return true;
}

/** Shows a crew member at a planned pose. Returns false while the pose is not free, or all figures are in use. */
function showCrewMemberAsPlanned(
  apron: Apron,
  entry: AircraftServiceEntry,
  role: CrewRole,
  planned: DispatchActorState,
  time: number,
): boolean {
  if (isInAircraftPath(apron, entry, role, planned)) {
    withdrawServiceActor(apron, entry, role);
    return false;
  }
  const figure = acquireCrewMember(apron, entry, role);
  if (!figure) return false;
  const options = figure.visible ? undefined : WAIT_FOR_PREVIOUS_CREW;
  if (!apron.canPlace(planned.point, planned.yaw, role, figure, entry.aircraft, options)) return false;
  figure.visible = true;
  applyGroundPose(figure, planned);
  animateCrewFigure(figure, planned, time);
  return true;
}
