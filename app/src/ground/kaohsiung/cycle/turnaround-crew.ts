import { CylinderGeometry, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { AircraftModel } from '../../../aircraft/aircraft-model';
import type { GroundDispatchState, GroundPose } from '../../../aircraft/motion/ground/pushback-crew';
import type { Footprint } from '../../../aircraft/placement/footprints';
import { aircraftFootprintOf } from '../../../aircraft/placement/model-placement';
import { createWithdrawalManager } from '../../fleet/withdrawal';
import type { Clock } from '../../routing/search';
import {
  isServicePoseClear,
  type KaohsiungServiceKind,
  kaohsiungServiceFootprint,
  type ServicePose,
} from '../../services/service-clearance';
import { resetBaggageTrain } from '../../vehicles/baggage-train';
import { SERVICE_KINDS } from '../../vehicles/kinds';
import { applyGroundPose } from '../../vehicles/motion';
import { createServiceModel } from '../../vehicles/service-models';
import { FLOOR_M } from '../estimate-aircraft';

const KINDS = ['fuel', 'baggage', 'tug', 'marshal'] as const satisfies KaohsiungServiceKind[];
/** The tug is drawn at half its usual height, so that it fits under the aircraft's nose. */
const TUG_HEIGHT_SCALE = 0.5;
const BAR = { radiusM: 0.07, sides: 6, color: 0xc3cbd0 };

type TurnaroundCrewOptions = Pick<ServicePose, 'data' | 'layout'> & {
  root: Object3D;
  aircraft: AircraftModel;
  /** Copied into the userData of every vehicle. A tap on a vehicle then selects the simulated aircraft. */
  tags: object;
  /** Returns the footprints of all aircraft and vehicles on the apron that are not part of the turnaround. */
  getObstacles(): readonly Footprint[];
  clock?: Clock | undefined;
};

/** Creates the three vehicles and the marshaller of the simulated turnaround. */
export function createTurnaroundCrew({
  data,
  layout,
  root,
  aircraft,
  tags,
  getObstacles,
  clock,
}: TurnaroundCrewOptions) {
  const buildHidden = (kind: KaohsiungServiceKind) => {
    const vehicle = createServiceModel(SERVICE_KINDS[kind].model);
    vehicle.traverse(({ userData }) => Object.assign(userData, tags));
    vehicle.position.y = FLOOR_M; // on the surface of the apron, so that there is no gap between vehicle and shadow
    vehicle.visible = false;
    root.add(vehicle);
    return vehicle;
  };
  const vehicles = {
    fuel: buildHidden('fuel'),
    baggage: buildHidden('baggage'),
    tug: buildHidden('tug'),
    marshal: buildHidden('marshal'),
  };
  vehicles.tug.scale.y = TUG_HEIGHT_SCALE;
  const towBar = new Mesh(
    new CylinderGeometry(BAR.radiusM, BAR.radiusM, 1, BAR.sides),
    new MeshStandardMaterial({ color: BAR.color }),
  );
  towBar.visible = false;
  root.add(towBar);

  const canStandAt = (kind: KaohsiungServiceKind, { point, yaw }: GroundPose, occupied: readonly Footprint[]) =>
    isServicePoseClear({ data, layout, point, yaw, kind, occupied });

  /** Returns a text that changes when an obstacle has moved by about a metre. */
  function describeObstacles(): string {
    const roundedPositions = getObstacles().map(({ center }) => center.map(Math.round));
    return roundedPositions.join();
  }

  /** Drives or walks vehicles and the marshaller away from the aircraft, and fades them out. */
  const withdrawals = createWithdrawalManager(root, {
    clock,
    reroute: true, // a vehicle whose path is blocked searches for another one
    canMove([x, z], yaw, { kind, person: isPerson }) {
      // Vehicles also keep clear of the aircraft that they serve.
      const occupied = aircraft.visible ? [...getObstacles(), aircraftFootprintOf(aircraft)] : getObstacles();
      const footprintYaw = isPerson ? 0 : yaw; // people need the same room in every direction
      return canStandAt(kind as KaohsiungServiceKind, { point: [x, z], yaw: footprintYaw }, occupied);
    },
    getObstacleVersion: describeObstacles, // when the text changes, searches that have failed are repeated
  });

  /** Must be called before a vehicle or the marshaller can be sent away again. */
  const allowToLeaveAgain = (kind: KaohsiungServiceKind) => withdrawals.resume(vehicles[kind]);
  const isLeaving = (kind: KaohsiungServiceKind) => withdrawals.isRetiring(vehicles[kind]);

  function footprintOf(kind: KaohsiungServiceKind): Footprint {
    const { position, rotation } = vehicles[kind];
    return kaohsiungServiceFootprint([position.x, position.z], rotation.y, kind);
  }

  function placeAt(kind: KaohsiungServiceKind, pose: GroundPose, visible = true): void {
    const vehicle = vehicles[kind];
    allowToLeaveAgain(kind);
    applyGroundPose(vehicle, pose);
    resetBaggageTrain(vehicle);
    vehicle.visible = visible;
  }

  /** Lets a vehicle or the marshaller leave the aircraft on a path of its own. Hides it at the end of the path. */
  function sendAway(kind: KaohsiungServiceKind): void {
    const vehicle = vehicles[kind];
    if (isLeaving(kind) || !vehicle.visible) return;
    withdrawals.retire(vehicle, aircraft, aircraft.userData.profile, {
      kind,
      person: kind === 'marshal',
      reuseSource: true, // moves the vehicle itself, and no copy
      onComplete() {
        vehicle.visible = false;
        root.add(vehicle); // while it was leaving, it belonged to the group of `withdrawals`
      },
    });
  }

  return {
    vehicles,
    towBar,
    withdrawals,
    canStandAt,
    isLeaving,
    isAnyLeaving: () => withdrawals.records.size > 0,
    footprintOf,
    placeAt,
    sendAway,
    /** Returns the footprints of the visible vehicles and people for which `isIncluded` returns true. */
    visibleFootprints: (isIncluded: (kind: KaohsiungServiceKind) => boolean = () => true): Footprint[] =>
      KINDS.filter((kind) => vehicles[kind].visible && isIncluded(kind)).map(footprintOf),
    /**
     * After the pushback, moves the tug and the marshaller to the poses in the aircraft's departure plan. Lets them
     * leave when the plan says so.
     */
    followDispatch({ actors }: GroundDispatchState): void {
      for (const kind of ['tug', 'marshal'] as const) {
        const actor = actors[kind];
        if (actor?.retiring) sendAway(kind);
        else if (actor && !isLeaving(kind)) placeAt(kind, actor);
      }
    },
    /** Hides the vehicles and the marshaller, except those that are leaving. */
    hide(): void {
      for (const kind of KINDS) if (!isLeaving(kind)) vehicles[kind].visible = false;
      towBar.visible = false;
    },
    dispose(): void {
      withdrawals.dispose();
      towBar.geometry.dispose();
      towBar.material.dispose();
    },
  };
}
