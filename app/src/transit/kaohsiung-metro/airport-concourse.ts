/*
 * Builds a simplified underground model of the airport's metro station: a concourse, corridors,
 * shafts and the markers at its exits. Positions of exits are turned into the station's own axes
 * to lay out the corridors, and then back into the scene. Rays cast down on the roads decide
 * whether an exit shows a shelter or just its marker. The finished group is cloned at the end for
 * the x-ray view, so everything has to be added before that.
 */
import { type Material, type Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import { matte, translucent } from '../kit/network/materials';
import { markPlainColour } from '../kit/network/still-batches';
import { namedBox, namedGroup } from '../kit/network/track-parts';
import { XRAY_ORDER } from '../kit/network/underground-view';
import type { MetroEntrance, TrackPoint } from '../kit/network-data';
import type { KaohsiungStation } from './rail-data';

/** Prefix of an exit's id in its userData. */
const EXIT_KEY = 'R4-';

const ESTIMATE = 'visual-estimate';
/** `structureStatus` of an exit without a shelter. */
const MARKER_ONLY = 'source-marker-only-road-overlap';
/** Heights between which a road would cut through the shelter of an exit. */
const SHELTER = { minY: 0.2, maxY: 2.9 };
/**
 * Rays start here and go down, so road surfaces above this height are not noticed.
 */
const RAY_START_Y = 50;
/** The middle and the corners of a shelter, as distances in x and z from its exit. */
const SHELTER_POINTS = [
  [0, 0],
  [-1.7, -1.7],
  [-1.7, 1.7],
  [1.7, -1.7],
  [1.7, 1.7],
];

function createEstimatedBox(name: string, size: TrackPoint, middle: TrackPoint, material: Material, yaw = 0): Mesh {
  // Replaces the whole `userData` of the box, not just its `accuracy`.
  return Object.assign(namedBox(name, size, middle, material, yaw), { userData: { accuracy: ESTIMATE } });
}

/**
 * Builds the concourse of the airport's station R4 and corridors to its exits. All sizes are estimates, because no plan
 * is published.
 */
export function buildAirportConcourse(
  station: Object3D,
  { length = 130, estimated_concourse_y_m: floor = -9 }: Partial<NonNullable<KaohsiungStation['structure']>> = {},
  exits: readonly MetroEntrance[] = [],
  roadObjects: Object3D[] = [],
) {
  const group = namedGroup('R4 illustrative concourse and exit corridors', { metroStation: 'R4' });
  const structure = matte(0xb8c9be);
  const portal = matte(0x628676, 0.6);
  const { position: origin, quaternion } = station;
  // Converts distances along and across the station into a point of the scene. The height is
  // overwritten last, so the station's own height has no effect.
  const toFloorPoint = (along: number, across: number) =>
    new Vector3(along, 0, across).applyQuaternion(quaternion).add(origin).setY(floor);

  function addCorridor(from: Vector3, to: Vector3): void {
    const length = from.distanceTo(to);
    // Occurs when an exit lies beside the concourse, where no stretch along its axis is needed.
    if (length < 0.01) return;
    // A positive turn about y moves the x axis towards negative z, hence the minus sign. The walls
    // below use the same yaw to find their places 1.6 m to either side.
    const yaw = -Math.atan2(to.z - from.z, to.x - from.x);
    const { x, z } = from.clone().lerp(to, 0.5);
    group.add(
      createEstimatedBox('R4 estimated exit corridor', [length, 0.35, 3.2], [x, floor, z], structure, yaw),
      createEstimatedBox('R4 estimated corridor roof', [length, 0.2, 3.2], [x, floor + 2.8, z], structure, yaw),
      ...[-1.6, 1.6].map((aside) =>
        createEstimatedBox(
          'R4 estimated corridor wall',
          [length, 2.8, 0.18],
          [x + aside * Math.sin(yaw), floor + 1.4, z + aside * Math.cos(yaw)],
          structure,
          yaw,
        ),
      ),
    );
  }

  const concourse = createEstimatedBox(
    'R4 illustrative concourse',
    [length, 0.4, 14],
    toFloorPoint(0, 0).toArray(),
    structure,
    station.rotation.y,
  );
  concourse.userData['measuredDepth'] = null;
  group.add(concourse);
  // Raycasting reads the world matrices, which may be out of date if the roads haven't been
  // rendered since they were placed.
  for (const road of roadObjects) road.updateWorldMatrix(true, true);
  const entrances = new Map<string, Object3D>();
  for (const exit of exits) {
    const [x, , z] = exit.position;
    const { x: along, z: across } = new Vector3(x, 0, z).sub(origin).applyQuaternion(quaternion.clone().invert());
    // The route has a right angle: along the axis from the nearest point of the concourse, then
    // across to the exit. With a length of 130 and an exit at 80 along and 20 across, the first
    // corridor runs from 65 to 80 and the second is 20 long.
    addCorridor(toFloorPoint(Math.max(-length / 2, Math.min(length / 2, along)), 0), toFloorPoint(along, 0));
    addCorridor(toFloorPoint(along, 0), toFloorPoint(along, across));
    const hasShelter = !doesRoadCutShelter(exit.position, roadObjects);
    const built = buildExit(exit, portal, hasShelter);
    // The shaft reaches from the concourse floor up to 0, which requires a negative `floor`. At -9
    // it is 9 high with its middle at -4.5.
    group.add(createEstimatedBox('R4 estimated access shaft', [2.8, -floor, 2.8], [x, floor / 2, z], structure), built);
    entrances.set(exit.id, built);
  }

  // Cloned meshes share their materials with the originals, so the loop assigns a new one instead
  // of changing it. Hidden shelters stay hidden in the copy. `entrances` refers to the exits of
  // the original group only.
  const xrayCopy = group.clone();
  const xray = markPlainColour(translucent(0x9ee5c7, 0.35));
  xrayCopy.traverse((part) => {
    if ('material' in part) Object.assign(part, { material: xray, renderOrder: XRAY_ORDER.station });
  });
  return { group, xrayCopy, entrances };
}

function buildExit({ id, position, terminal }: MetroEntrance, material: Material, hasShelter: boolean): Object3D {
  const exit = namedGroup(`R4 exit ${id}`, {
    metroEntrance: EXIT_KEY + id,
    accuracy: 'OSM location / estimated structure',
    terminal,
    structureStatus: hasShelter ? ESTIMATE : MARKER_ONLY,
  });
  exit.position.fromArray(position);
  const shelter = [
    createEstimatedBox('R4 illustrative portal canopy', [3.4, 0.18, 3.4], [0, 2.8, 0], material),
    ...[-1.4, 1.4].map((x) =>
      createEstimatedBox('R4 illustrative portal support', [0.18, 2.65, 0.18], [x, 1.4, -1.4], material),
    ),
  ];
  // A shelter that a road would cut is hidden rather than left out, so each exit has the same
  // parts.
  for (const part of shelter) part.visible = hasShelter;
  return exit.add(createEstimatedBox('R4 exit marker', [3, 0.18, 3], [0, 0.09, 0], material), ...shelter);
}

/** Whether a road runs so low over an exit that it would cut through a shelter there. */
function doesRoadCutShelter([exitX, , exitZ]: TrackPoint, roadObjects: Object3D[]): boolean {
  const raycaster = new Raycaster();
  raycaster.layers.enableAll(); // Roads can be merged into meshes on other layers.
  const down = new Vector3(0, -1, 0);
  // One hit at any of the five points is enough. Every surface along the ray is examined, so a
  // high bridge doesn't mask a low road beneath it. A road at 1.5 counts, while one at 0.1 or 5
  // doesn't. Without roads the result is false.
  return SHELTER_POINTS.some(([dx, dz]) => {
    raycaster.set(new Vector3(exitX + dx, RAY_START_Y, exitZ + dz), down);
    return raycaster
      .intersectObjects(roadObjects)
      .some(({ point }) => point.y > SHELTER.minY && point.y < SHELTER.maxY);
  });
}
