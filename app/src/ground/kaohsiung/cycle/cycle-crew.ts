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
const TUG_HEIGHT = 0.5; // of the model's: it works under the nose
const BAR = { radiusM: 0.07, sides: 6, color: 0xc3cbd0 };

type CycleCrewOptions = Pick<ServicePose, 'data' | 'layout'> & {
  root: Object3D;
  aircraft: AircraftModel;
  /** What a tap on any of them finds. */
  tags: object;
  /** Everything that the cycle gives way to. */
  getOthers(): readonly Footprint[];
  clock?: Clock | undefined;
};

/** The three vehicles and the marshaller of the ground cycle. They come when they are placed, and leave by themselves. */
export function createCycleCrew({ data, layout, root, aircraft, tags, getOthers, clock }: CycleCrewOptions) {
  const build = (kind: KaohsiungServiceKind) => {
    const vehicle = createServiceModel(SERVICE_KINDS[kind].model);
    vehicle.traverse(({ userData }) => Object.assign(userData, tags));
    vehicle.position.y = FLOOR_M; // as the aircraft: higher up, their shadows part from them
    vehicle.visible = false;
    root.add(vehicle);
    return vehicle;
  };
  const vehicles = { fuel: build('fuel'), baggage: build('baggage'), tug: build('tug'), marshal: build('marshal') };
  vehicles.tug.scale.y = TUG_HEIGHT;
  const towBar = new Mesh(
    new CylinderGeometry(BAR.radiusM, BAR.radiusM, 1, BAR.sides),
    new MeshStandardMaterial({ color: BAR.color }),
  );
  towBar.visible = false;
  root.add(towBar);

  const canBeAt = (kind: KaohsiungServiceKind, { point, yaw }: GroundPose, occupied: readonly Footprint[]) =>
    isServicePoseClear({ data, layout, point, yaw, kind, occupied });

  const retirement = createWithdrawalManager(root, {
    clock,
    reroute: true,
    canMove(point, yaw, { kind, person }) {
      // Its own aircraft is in its way like any other.
      const occupied = aircraft.visible ? [...getOthers(), aircraftFootprintOf(aircraft)] : getOthers();
      return canBeAt(kind as KaohsiungServiceKind, { point: [point[0], point[1]], yaw: person ? 0 : yaw }, occupied);
    },
    getObstacleVersion: () =>
      getOthers()
        .map(({ center }) => center.map(Math.round))
        .join(),
  });

  const isLeaving = (kind: KaohsiungServiceKind) => retirement.isRetiring(vehicles[kind]);

  function footprintOf(kind: KaohsiungServiceKind): Footprint {
    const { position, rotation } = vehicles[kind];
    return kaohsiungServiceFootprint([position.x, position.z], rotation.y, kind);
  }

  function stand(kind: KaohsiungServiceKind, pose: GroundPose, visible = true): void {
    const vehicle = vehicles[kind];
    retirement.resume(vehicle);
    applyGroundPose(vehicle, pose);
    resetBaggageTrain(vehicle);
    vehicle.visible = visible;
  }

  function withdraw(kind: KaohsiungServiceKind): void {
    const vehicle = vehicles[kind];
    if (isLeaving(kind) || !vehicle.visible) return;
    retirement.retire(vehicle, aircraft, aircraft.userData.profile, {
      kind,
      person: kind === 'marshal',
      reuseSource: true,
      onComplete() {
        vehicle.visible = false;
        root.add(vehicle);
      },
    });
  }

  return {
    vehicles,
    towBar,
    retirement,
    canBeAt,
    isLeaving,
    footprintOf,
    stand,
    withdraw,
    /** Of those in sight that `counts` names. */
    footprints: (counts: (kind: KaohsiungServiceKind) => boolean = () => true): Footprint[] =>
      KINDS.filter((kind) => vehicles[kind].visible && counts(kind)).map(footprintOf),
    /** Tug and marshaller go where the release of the aircraft has them, until it lets them leave. */
    follow({ actors }: GroundDispatchState): void {
      for (const kind of ['tug', 'marshal'] as const) {
        const actor = actors[kind];
        if (actor?.retiring) withdraw(kind);
        else if (actor && !isLeaving(kind)) stand(kind, actor);
      }
    },
    /** All but those who are on their way out. */
    hide(): void {
      for (const kind of KINDS) if (!isLeaving(kind)) vehicles[kind].visible = false;
      towBar.visible = false;
    },
    dispose(): void {
      retirement.dispose();
      towBar.geometry.dispose();
      towBar.material.dispose();
    },
  };
}
