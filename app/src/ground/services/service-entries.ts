import { Group, type Mesh, type Object3D } from 'three';
import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint } from '../../core/plan';
import type { ScheduleRow } from '../../flights/schedule-payload';
import { updateMatricesOnlyWhileVisible } from '../../scene/contracts/frozen-matrices';
import type { FleetUnit } from '../fleet/fleet-unit';
import type { FleetRequest, ServiceFleet } from '../fleet/service-fleet';
import type { ServicePool } from '../fleet/service-pool';
import type { WorkingKind } from '../fleet/sites';
import type { WithdrawalManager } from '../fleet/withdrawal';
import type { AircraftPaths } from '../routing/aircraft-paths';
import type { DispatchRouting } from '../routing/dispatch-routing';
import type { PavementMap } from '../routing/pavement-map';
import type { Clock, PathSearch } from '../routing/search';
import { APRON_HEIGHT_M, isCrew, SERVICE_KINDS, type ServiceVehicleKind } from '../vehicles/kinds';
import { type CrewMotion, createGroundPose, type LaneMotion, type TowPose } from '../vehicles/motion';
import { createTowBar } from '../vehicles/service-models';
import { type AircraftTags, type ApronActors, tagWithAircraft } from './actors';
import type { PlacementTest } from './placement-rules';

export const SERVICE_ROLES = ['tug', 'fuel', 'baggage', 'marshal', 'wing'] as const;
export type ServiceRole = (typeof SERVICE_ROLES)[number];
/** The marshaller and the wing walker. */
export type CrewRole = 'marshal' | 'wing';
/** Whether the work at an aircraft can go on, or must wait for a vehicle or crew member. */
export type Readiness = 'ready' | 'not ready';

/** The straight lane on which a vehicle drives to its spot at an aircraft. */
export type ServiceLane = {
  /** The pose in which the vehicle works, in the middle of the lane. */
  spot: GroundPose;
  /** Metres from the spot to each end of the lane. */
  distance: number;
  /** Direction in which the vehicle leaves its spot: 1 forwards, −1 in reverse. */
  exitDirection: number;
};

/**
 * A search for the path on which a vehicle will leave its aircraft. `spot`, `placementKey` and `obstacleVersion` are
 * the values from when the search began. If they have changed, the path may be out of date.
 */
export type ExitSearch = {
  search: PathSearch;
  /** The pose beside the aircraft from which the vehicle will leave. */
  spot: GroundPose;
  /** Changes when the aircraft has moved. See `AircraftServiceEntry`. */
  placementKey: number | undefined;
  /** Changes when something near the spot has moved. See `Apron.getObstacleVersion`. */
  obstacleVersion: string;
  /** Time from which a failed search may be repeated. */
  retryAt: number;
};

type Slot = {
  /** Null while no vehicle or person is assigned. */
  object: Object3D | null;
  /** Identifies this slot in the pool that lends the model. */
  poolKey: string;
  /** The path on which the vehicle or person leaves the aircraft after a pushback. */
  exitRoute?: readonly GroundPose[];
};
type VehicleSlot = Slot & {
  motion: LaneMotion | null;
  lane?: ServiceLane;
  /**
   * Whether the vehicle may drive to its spot. There must be a free lane. At airports where vehicles appear beside the
   * aircraft (see `Apron`), the path on which the vehicle will leave must be known, too.
   */
  isLaneUsable: boolean;
  /**
   * The search for the path on which the vehicle will leave. Only used at airports where vehicles appear beside the
   * aircraft. They do not appear before this search has succeeded.
   */
  exit?: ExitSearch;
};
/** `spotIndex` is the position of the person's spot in the list of possible spots. */
type CrewSlot = Slot & { motion: CrewMotion | null; spotIndex: number };

/**
 * The vehicles and people that serve one aircraft. The entry belongs to the flight, and is kept when the 3D object of
 * the aircraft is replaced.
 */
export type AircraftServiceEntry = Record<WorkingKind, VehicleSlot> &
  Record<CrewRole, CrewSlot> & {
    key: string;
    /** Identifies the aircraft that a tap on a vehicle selects. */
    owner: AircraftTags;
    /** The group that holds the models of vehicles and people. */
    root: Group;
    /** The tow bar. */
    tow: Mesh;
    /** The model of the aircraft. */
    aircraft: Object3D;
    profile: AircraftProfile;
    serviceRow: ScheduleRow | undefined;
    /** Pose of the aircraft at the last update of this entry. */
    ownerPose: GroundPose;
    /** Pose of the aircraft on its stand, before its pushback. */
    standPose: GroundPose;
    /** Time of the last update of this entry, on the page clock in seconds. */
    lastTime: number | undefined;
    /** Whether the aircraft has needed services in this frame. */
    isServedInThisFrame: boolean;
    /** The pose of the tug at the aircraft's nose. Null while there is no tug. */
    tugPose: TowPose | null;
    /**
     * How many path searches of the tug had failed by the last frame. When one more fails, the tug gets a new pose.
     */
    tugFailures: number;
    /**
     * Hash of the aircraft's pose, its size and the services that it needs. When it changes, the fuel truck and the
     * baggage train get new spots.
     */
    placementKey: number | undefined;
    /** Time at which spots for the fuel truck and the baggage train were last chosen. */
    placementAt: number;
    /** The search for the paths on which the tug and the crew leave after the pushback. */
    dispatchRouting: DispatchRouting | null;
    /** The result of `Apron.getObstacleVersion` when the search in `dispatchRouting` began. */
    dispatchVersion?: string;
  };

/**
 * Everything that the services at all aircraft share. An airport has either a `fleet`, whose vehicles drive to the
 * aircraft from their bays, or `vehiclePools`, whose vehicles appear beside the aircraft.
 */
export type Apron = {
  pavement: PavementMap;
  canPlace: PlacementTest;
  /**
   * Whether there is room for a person-sized box at a point. Path searches use this quick test first: where it fails,
   * no vehicle fits either.
   */
  isPointFree(point: PlanPoint, kind: ServiceVehicleKind, actor: Object3D | null, aircraft: Object3D | null): boolean;
  aircraftPaths: AircraftPaths;
  actors: ApronActors;
  fleet: ServiceFleet | null;
  vehiclePools: Record<WorkingKind, ServicePool> | null;
  crew: ServicePool;
  /** Moves the vehicles and people that are leaving their aircraft. Its `records` list them. */
  leavingActors: WithdrawalManager;
  /** Returns a text that changes whenever something near the point has moved. Failed searches are then repeated. */
  getObstacleVersion(about: PlanPoint): string;
  clock: Clock | undefined;
  /**
   * Whether the page has just become visible again. Vehicles may then appear at their aircraft without driving there.
   */
  mayVehiclesAppear(): boolean;
};

/**
 * Returns the tug of the fleet that is on its way to an aircraft, if there is one. The fleet draws its own model of
 * this tug. When the tug has arrived, the model in the entry is shown instead.
 */
export function approachingTugOf({ fleet }: Apron, { tug }: AircraftServiceEntry): FleetUnit | null {
  const jobModel = tug.object;
  return fleet && jobModel ? fleet.vehicleOnItsWayTo(jobModel) : null;
}

/** When vehicles of a fleet are scarce, the kinds with smaller numbers are sent first. */
const PRIORITY = { tug: 0, baggage: 1, fuel: 2 } satisfies Record<WorkingKind, number>;

export function createServiceEntry(key: string, aircraft: Object3D, owner: AircraftTags): AircraftServiceEntry {
  const tow = createTowBar();
  tow.visible = false;
  const root = new Group().add(tow);
  root.position.y = APRON_HEIGHT_M;
  updateMatricesOnlyWhileVisible(root);
  tagWithAircraft(root, owner);
  const slot = (role: ServiceRole) => ({ object: null, poolKey: `${key}:${role}`, motion: null });
  return {
    key,
    owner,
    root,
    tow,
    // The aircraft:
    aircraft,
    profile: aircraft.userData.profile,
    serviceRow: undefined,
    ownerPose: createGroundPose(),
    standPose: createGroundPose(),
    lastTime: undefined,
    isServedInThisFrame: false,
    // The vehicles and people:
    tug: { ...slot('tug'), isLaneUsable: false },
    fuel: { ...slot('fuel'), isLaneUsable: false },
    baggage: { ...slot('baggage'), isLaneUsable: false },
    marshal: { ...slot('marshal'), spotIndex: 0 },
    wing: { ...slot('wing'), spotIndex: 0 },
    // Where the vehicles and people stand, and how they leave the aircraft:
    tugPose: null,
    tugFailures: 0,
    placementKey: undefined,
    placementAt: -Infinity,
    dispatchRouting: null,
  };
}

function assignModel(entry: AircraftServiceEntry, role: ServiceRole, object: Object3D | null): Object3D | null {
  if (object && object !== entry[role].object) tagWithAircraft(object, entry.owner);
  entry[role].object = object;
  return object;
}

/** Returns the model of a vehicle for this entry. Returns null if all models of this kind are in use. */
export function acquireServiceVehicle(apron: Apron, entry: AircraftServiceEntry, kind: WorkingKind): Object3D | null {
  const { object, poolKey } = entry[kind];
  if (object) return object;
  if (apron.vehiclePools) return assignModel(entry, kind, apron.vehiclePools[kind].acquire(poolKey, entry.root));
  const jobModel = apron.actors.addActor(SERVICE_KINDS[kind].model);
  jobModel.visible = false;
  entry.root.add(jobModel);
  return assignModel(entry, kind, jobModel);
}

export const acquireCrewMember = ({ crew }: Apron, entry: AircraftServiceEntry, role: CrewRole): Object3D | null =>
  entry[role].object ?? assignModel(entry, role, crew.acquire(entry[role].poolKey, entry.root));

const fleetRequest: Partial<FleetRequest> = {};

/**
 * Requests a vehicle at a pose. Must be called again in every frame. Returns 'not ready' until the vehicle can work
 * there, because the vehicles of a fleet must drive there first. `dueInS` is the time until the work begins.
 */
export function requestVehicle(
  { fleet }: Apron,
  entry: AircraftServiceEntry,
  kind: WorkingKind,
  target: GroundPose,
  dueInS?: number,
): Readiness {
  if (!fleet) return 'ready'; // a vehicle without a fleet does not drive to the pose, but appears there
  fleetRequest.key = entry.key;
  fleetRequest.kind = kind;
  fleetRequest.target = target;
  fleetRequest.reference = entry.aircraft;
  fleetRequest.profile = entry.profile;
  fleetRequest.priority = PRIORITY[kind];
  fleetRequest.dueInS = dueInS;
  const hasArrived = fleet.request(entry[kind].object!, fleetRequest as FleetRequest);
  return hasArrived ? 'ready' : 'not ready';
}

/** Sends a vehicle or person away from its aircraft. */
export function withdrawServiceActor(apron: Apron, entry: AircraftServiceEntry, role: ServiceRole): void {
  const slot = entry[role];
  slot.motion = null;
  if (slot.object) {
    if (isCrew(role)) withdrawCrewMember(apron, entry, role);
    else if (apron.vehiclePools) withdrawPooledVehicle(apron, apron.vehiclePools[role], entry, entry[role]);
    else sendFleetVehicleHome(apron, slot.object);
  }
  slot.exitRoute = undefined;
}

function withdrawCrewMember({ crew, leavingActors }: Apron, entry: AircraftServiceEntry, role: CrewRole): void {
  const slot = entry[role];
  crew.withdraw(slot.poolKey, leavingActors, entry.aircraft, entry.profile, { route: slot.exitRoute });
  slot.object = null;
}

function withdrawPooledVehicle(
  { leavingActors }: Apron,
  pool: ServicePool,
  { aircraft, profile }: AircraftServiceEntry,
  slot: VehicleSlot,
): void {
  const route = slot.exitRoute ?? slot.exit?.search.path;
  pool.withdraw(slot.poolKey, leavingActors, aircraft, profile, { exitDirection: slot.lane?.exitDirection, route });
  slot.object = null;
  slot.isLaneUsable = false;
}

/**
 * Hides the model of a vehicle that was shown at the aircraft. The fleet shows its own model of the vehicle again, and
 * drives it home.
 */
function sendFleetVehicleHome({ fleet }: Apron, jobModel: Object3D): void {
  fleet?.release(jobModel);
  jobModel.visible = false;
}
