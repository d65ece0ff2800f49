/*
 * Arranges service vehicles, crew, buses and a towed aircraft on a flat ground at height 0, in
 * groups that each have their own camera view. Most models go through `addModel`, which poses them
 * and puts them into the shared group. The tow bar, the baggage train and the crew then get
 * further poses that build on this first one. The lamps and beacons come last, because they need
 * the final places or the complete group.
 */
import { Group, Mesh, MeshStandardMaterial, type Object3D, PerspectiveCamera, PlaneGeometry } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { settleAircraftOnGround } from '../../app/src/aircraft/placement/model-placement';
import { steerArc } from '../../app/src/ground/routing/steering-search';
import { serviceSpotsOf, TOW_BAR_M } from '../../app/src/ground/services/service-spots';
import { moveBaggageTrain, resetBaggageTrain } from '../../app/src/ground/vehicles/baggage-train';
import { flashServiceBeacons } from '../../app/src/ground/vehicles/beacons';
import { animateCrewFigure, type CrewGesture } from '../../app/src/ground/vehicles/crew-figure';
import type { ServiceModelName } from '../../app/src/ground/vehicles/kinds';
import { applyGroundPose, followTowPose, groundPoseOf } from '../../app/src/ground/vehicles/motion';
import { createServiceModel, createTowBar, placeTowBar } from '../../app/src/ground/vehicles/service-models';
import { APRON_BUS } from '../../app/src/transit/buses/apron-bus';
import { createCoachFleet } from '../../app/src/transit/buses/coach-fleet';
import { createCoachNightLights } from '../../app/src/transit/buses/coach-night-lights';
import { setCoachGlassNight } from '../../app/src/transit/buses/coach-parts';
import type { StageScene } from '../model-picture/page';

/**
 * One crew figure for each entry, in this order along z.
 */
const GESTURES: CrewGesture[] = [{ walkingSpeed: 1.5, distance: 0.3 }, {}, { signal: 'hold' }, { signal: 'salute' }];
const LEFT_BEACON_FLASH_S = 0.05;

/** All vehicles and people that work on an apron. With --night their lamps are on. */
export default function apronVehiclesStage({ night }: { night: boolean }): StageScene {
  const object = new Group();
  // The plane is turned in its geometry, so that it lies flat and faces upwards without a rotation
  // of the mesh.
  const ground = new Mesh(
    new PlaneGeometry(400, 400).rotateX(-Math.PI / 2),
    new MeshStandardMaterial({ color: 0x85888a }),
  );
  ground.receiveShadow = true;
  const aircraft = buildAircraftModel('A321');
  settleAircraftOnGround(aircraft, 0);
  object.add(ground, aircraft);
  // Takes a point on the ground as x and z. Returns the model, because several callers pose it
  // further.
  const addModel = (name: ServiceModelName, x: number, z: number, yaw = 0): Object3D => {
    const model = createServiceModel(name);
    applyGroundPose(model, { point: [x, z], yaw });
    object.add(model);
    return model;
  };

  // The aircraft stands unturned at the origin, so its nose gear is on the x axis. The tug and the
  // tow bar both start from this point, and a change for only one of them would pull them apart.
  const noseGear = [serviceSpotsOf(aircraft.userData.profile).noseGearAheadM, 0] as const;
  const { point, yaw } = followTowPose(null, noseGear, 0.4, TOW_BAR_M);
  const towBar = createTowBar();
  placeTowBar(towBar, noseGear, addModel('牽引車', ...point, yaw));
  object.add(towBar);
  addModel('燃油車', 40, -30);
  addModel('巡場引導車', 47, -35);
  const train = addModel('行李拖車', 30, -70);
  // Comes after the first pose of the train and before its first move.
  resetBaggageTrain(train);
  for (let metre = 0; metre < 16; metre++) {
    // Each step starts from the pose that the last one left, so the steps add up to a curve. The
    // new pose is applied only if `moveBaggageTrain` accepts it.
    const nextPose = steerArc(groundPoseOf(train), 1, 0.11);
    if (moveBaggageTrain(train, nextPose.point, nextPose.yaw)) applyGroundPose(train, nextPose);
  }
  // The figures stand at z 0, 1.6, 3.2 and 4.8. The `crew` view looks at the middle of them, z
  // 2.4.
  for (const [index, gesture] of GESTURES.entries())
    animateCrewFigure(addModel('引導人員', 60, 1.6 * index), gesture, 0.3);

  const bus = addModel('機坪接駁車', 40, 60);
  bus.traverse((part) => {
    // `traverse` also visits groups, which have no material. The cast hides this from the type
    // checker, so the `?.` below is needed.
    const material = (part as Mesh).material as MeshStandardMaterial | undefined;
    if (material?.userData.busCabin) setCoachGlassNight(material, night);
  });
  const coaches = createCoachFleet({ parent: object });
  coaches.set(0, { x: 34, y: 0, z: 68, yaw: Math.PI / 2 }, 0x944f57);
  // The count of 1 belongs to the single coach set in slot 0.
  coaches.commit(1, night);
  // The lamps do not read the model of the bus, so x and z must be changed together with those of
  // the bus above.
  const lamps = [{ id: 'bus', x: 40, y: 0, z: 60, yaw: Math.PI / 2, ...APRON_BUS }];
  // This camera stays at the origin, about 72 m from the bus, and does not follow the views below.
  createCoachNightLights({ parent: object }).update(lamps, { night, camera: new PerspectiveCamera() });
  // Gets the whole group, so vehicles must be added before this call.
  flashServiceBeacons(object, LEFT_BEACON_FLASH_S, { enabled: night });

  return {
    object,
    shadowReach: 30,
    views: [
      { name: 'tug', position: [27, 3.5, -12], target: [20, 1.8, -1] },
      { name: 'trucks', position: [53, 4, -43], target: [43, 1.2, -32] },
      { name: 'train', position: [50, 8, -66], target: [37, 0.5, -75] },
      { name: 'crew', position: [65.5, 1.7, -0.5], target: [60, 1, 2.4] },
      { name: 'buses', position: [51, 5, 49], target: [39, 1.5, 62] },
      { name: 'beams', position: [24, 14, 38], target: [54, 0, 60] },
    ],
  };
}
