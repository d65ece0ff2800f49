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

const ACTOR_KINDS = ['fuel', 'baggage', 'tug', 'marshal'] as const satisfies KaohsiungServiceKind[];
/** The tug is drawn at half its usual height, so that it fits under the aircraft's nose. */
const TUG_HEIGHT_SCALE = 0.5;
const BAR = { radiusM: 0.07, sides: 6, color: 0xc3cbd0 };

type TurnaroundActorsOptions = Pick<ServicePose, 'data' | 'layout'> & {
  root: Object3D;
  aircraft: AircraftModel;
  /** Copied into the userData of every vehicle. A tap on a vehicle then selects the simulated aircraft. */
  tags: object;
  /** Returns the footprints of all aircraft and vehicles on the apron that are not part of the turnaround. */
  getObstacles(): readonly Footprint[];
  clock?: Clock | undefined;
};

/** Creates the three vehicles and the marshaller of the simulated turnaround. */
export function createTurnaroundActors({
  data,
  layout,
  root,
  aircraft,
  tags,
  getObstacles,
  clock,
}: TurnaroundActorsOptions) {
  const buildHidden = (kind: KaohsiungServiceKind) => {
    const model = createServiceModel(SERVICE_KINDS[kind].model);
    model.traverse(({ userData }) => Object.assign(userData, tags));
    model.position.y = FLOOR_M; // on the surface of the apron, so that there is no gap between model and shadow
    model.visible = false;
    root.add(model);
    return model;
  };
  const models = {
    fuel: buildHidden('fuel'),
    baggage: buildHidden('baggage'),
    tug: buildHidden('tug'),
    marshal: buildHidden('marshal'),
  };
  models.tug.scale.y = TUG_HEIGHT_SCALE;
  const towBar = new Mesh(
    new CylinderGeometry(BAR.radiusM, BAR.radiusM, 1, BAR.sides),
    new MeshStandardMaterial({ color: BAR.color }),
  );
  towBar.visible = false;
  root.add(towBar);

  const canStandAt = (kind: KaohsiungServiceKind, { point, yaw }: GroundPose, occupied: readonly Footprint[]) =>
    isServicePoseClear({ data, layout, point, yaw, kind, occupied });

  /** Moves vehicles and the marshaller away from the aircraft, and fades them out. */
  const withdrawals = createWithdrawalManager(root, {
    clock,
    reroute: true, // a vehicle whose path is blocked searches for another one
    canMove([x, z], yaw, { kind, person: isPerson }) {
      // Vehicles also keep clear of the aircraft that they serve.
      const occupied = aircraft.visible ? [...getObstacles(), aircraftFootprintOf(aircraft)] : getObstacles();
      const footprintYaw = isPerson ? 0 : yaw; // people need the same room in every direction
      return canStandAt(kind as KaohsiungServiceKind, { point: [x, z], yaw: footprintYaw }, occupied);
    },
    /** Returns a text that changes when an obstacle has moved by about a metre. Failed searches are then repeated. */
    getObstacleVersion() {
      const positionsInWholeMetres = getObstacles().map(({ center }) => center.map(Math.round));
      return positionsInWholeMetres.join();
    },
  });

  const isLeaving = (kind: KaohsiungServiceKind) => withdrawals.isRetiring(models[kind]);

  function footprintOf(kind: KaohsiungServiceKind): Footprint {
    const { position, rotation } = models[kind];
    return kaohsiungServiceFootprint([position.x, position.z], rotation.y, kind);
  }

  function placeAt(kind: KaohsiungServiceKind, pose: GroundPose, visible = true): void {
    const model = models[kind];
    withdrawals.resume(model); // so that `sendAway` can be called for it again
    applyGroundPose(model, pose);
    if (kind === 'baggage') resetBaggageTrain(model);
    model.visible = visible;
  }

  /** Lets a vehicle or the marshaller leave the aircraft on a path of its own. Hides it at the end of the path. */
  function sendAway(kind: KaohsiungServiceKind): void {
    const model = models[kind];
    if (isLeaving(kind) || !model.visible) return;
    withdrawals.retire(model, aircraft, aircraft.userData.profile, {
      kind,
      person: kind === 'marshal',
      reuseSource: true, // moves the model itself, not a copy
      onComplete() {
        model.visible = false;
        root.add(model); // while it was leaving, it belonged to the group of `withdrawals`
      },
    });
  }

  return {
    models,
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
      ACTOR_KINDS.filter((kind) => models[kind].visible && isIncluded(kind)).map(footprintOf),
    /**
     * After the pushback, moves the tug and the marshaller to the poses in the aircraft's departure plan. Lets them
     * leave when the plan says so.
     */
    moveTugAndMarshal({ actors: plannedActors }: GroundDispatchState): void {
      for (const kind of ['tug', 'marshal'] as const) {
        const planned = plannedActors[kind];
        if (planned?.retiring) sendAway(kind);
        else if (planned && !isLeaving(kind)) placeAt(kind, planned);
      }
    },
    /** Hides the vehicles and the marshaller, except those that are leaving. */
    hide(): void {
      for (const kind of ACTOR_KINDS) if (!isLeaving(kind)) models[kind].visible = false;
      towBar.visible = false;
    },
    dispose(): void {
      withdrawals.dispose();
      towBar.geometry.dispose();
      towBar.material.dispose();
    },
  };
}
