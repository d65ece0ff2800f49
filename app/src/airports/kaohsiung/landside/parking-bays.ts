/*
 * Turns the stalls and islands of the landside layout into meshes for one car park. A stall or
 * island belongs to the car park if its centre lies inside the outline; metro entrances then
 * remove whole stalls and single trees near them. Stripes, car spots and trees are collected in
 * lists first, so that they can be drawn as instances. Cars are added in slices, with a pause
 * before each car part, and parts without a viewing range of their own are split into blocks that
 * disappear at a distance.
 */
import {
  type Group,
  IcosahedronGeometry,
  type InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  type Object3D,
  Vector3,
} from 'three';
import { groupBy } from '../../../core/group-by';
import { edgesOf, lerpPlanPoint, meanPoint, type PlanPoint, pointInPolygon } from '../../../core/plan';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addTiledInstances } from '../../../scene/blocks/geometry/tiled-instances';
import { addParkedCars, type ParkedCarSpot } from '../../../scene/blocks/roads/parked-cars';
import { hideBeyond } from '../../../scene/contracts/drawing';
import { addInstancedMesh, boxInstanceMatrix, pushPaintStrip, UNIT_BOX } from '../kit/instances';
import { addFlatPolygon } from '../kit/meshes';
import { type KaohsiungMaterials, sharedMaterial } from '../materials';
import type { KaohsiungFeature } from '../scene-data';
import type { KaohsiungSite } from '../site';
import type { KaohsiungLandsideLayout, ParkingIsland } from './layout';
import { kaohsiungLandsideLayout } from './layout-table';

const PLANTING = { parkingGreen: 0x638052, treeGreen: 0x3d6747, treeTrunk: 0x766758 };
/**
 * The distance is measured from the centre of the stall or tree, so the extra covers its size: a
 * stall needs 5 + 3 = 8 m, a tree 7.25 m. A tree's extra equals the horizontal radius of its
 * crown.
 */
const ENTRANCE_CLEARANCE_M = { minimum: 5, extraForStall: 3, extraForTree: 2.25 };
const STRIPE = { y: 0.06, widthM: 0.105, visibleWithinM: 900, tileM: 100 };
const EMPTY_STALL_INTERVAL = 5;
const CAR_Y = -0.1;
/**
 * Parts listed here stay whole. The entry with Infinity is needed although it hides nothing:
 * without it, the distant cars would be split into blocks and vanish beyond 90 m.
 */
const CAR_PARTS_VISIBLE_WITHIN_M: Record<string, number> = {
  'Parked cars far away': Infinity,
  'Parked car glass': 1000,
};
const CAR_DETAILS = { blockM: 50, visibleWithinM: 90, wheelsVisibleWithinM: 300 };
/**
 * The planted area is the island shrunk towards its middle, so a corner 10 m away moves to 9.1 m
 * and a rim of kerb stays visible. It lies 0.03 m higher, because the kerb polygon continues
 * beneath it.
 */
const ISLAND = { curbY: 0.16, plantedY: 0.19, plantedShare: 0.91 };
const ROW_TREES = [0.22, 0.5, 0.78]; // positions as shares of the length of the island's first edge
const ROUND_TREES = { turns: [0.15, 0.35, 0.55, 0.75], radiusXM: 6, radiusZM: 5 };
const TRUNK = { y: 1.25, size: [0.28, 2.1, 0.28] } as const;
const CROWN = { y: 3.2, size: [2.25, 2.5, 2.25] } as const;

/**
 * Builds those stalls, cars, islands and trees of the layout that lie in this car park. Only surface car parks have
 * them.
 */
export function* buildParkingBaysInSlices(
  parent: Object3D,
  { type, points: outline = [] }: KaohsiungFeature,
  materials: KaohsiungMaterials,
  metroEntrances: KaohsiungSite['metroEntrances'] = [],
  layout: KaohsiungLandsideLayout = kaohsiungLandsideLayout,
): SlicedBuild<Group | undefined> {
  if (type !== 'surface') return undefined;
  const group = addGroup(parent, 'parking-bays-and-landscape', { accuracy: layout.accuracy });
  // The names on the left rely on the order of the entries in `PLANTING`. The keys are shared
  // through `materials`, so a second car park reuses the materials of the first.
  const [green, leaves, bark] = Object.entries(PLANTING).map(([key, color]) =>
    sharedMaterial(materials, key, { color, roughness: 1 }),
  );
  // Entrance positions are x, y, z, so plan z is at index 2; height plays no part.
  const isAtEntrance = ([x, z]: PlanPoint, extraM: number) =>
    metroEntrances.some(
      ({ position }) => Math.hypot(position[0] - x, position[2] - z) < ENTRANCE_CLEARANCE_M.minimum + extraM,
    );

  const stripes: Matrix4[] = [];
  const cars: ParkedCarSpot[] = [];
  layout.stalls.forEach(({ center, points, yaw }, stallIndex) => {
    if (!pointInPolygon(outline, ...center) || isAtEntrance(center, ENTRANCE_CLEARANCE_M.extraForStall)) return;
    for (const [from, to] of edgesOf(points)) pushPaintStrip(stripes, from, to, STRIPE.y, STRIPE.widthM);
    // The index counts through the whole layout, including stalls of other car parks and those
    // skipped above. Which stalls are empty (0, 5, 10 and so on) therefore doesn't change when an
    // entrance removes some.
    if (stallIndex % EMPTY_STALL_INTERVAL !== 0) cars.push({ x: center[0], y: CAR_Y, z: center[1], angle: yaw });
  });

  const trees: PlanPoint[] = [];
  for (const island of layout.islands) {
    const middle = meanPoint(island.points);
    if (!pointInPolygon(outline, ...middle)) continue;
    const planted = island.points.map((corner) => lerpPlanPoint(middle, corner, ISLAND.plantedShare));
    addFlatPolygon(group, 'parking-raised-island-curb', island.points, ISLAND.curbY, materials.concrete);
    addFlatPolygon(group, 'parking-planted-island', planted, ISLAND.plantedY, green);
    trees.push(
      ...listTreePositions(island, middle).filter((spot) => !isAtEntrance(spot, ENTRANCE_CLEARANCE_M.extraForTree)),
    );
  }

  const treeMatrices = ({ y, size: [sx, sy, sz] }: typeof TRUNK | typeof CROWN) =>
    trees.map(([x, z]) => boxInstanceMatrix(x, y, z, sx, sy, sz));
  const stripe = Object.assign(new Mesh(UNIT_BOX, materials.paint), { name: 'parking-bay-stripes' });
  // Each tile is a mesh of its own, so the stripes of a large car park disappear tile by tile.
  for (const mesh of addTiledInstances(group, stripe, stripes, STRIPE.tileM)) {
    mesh.castShadow = mesh.receiveShadow = true;
    hideBeyond(STRIPE.visibleWithinM, mesh);
  }
  yield* addCarsInSlices(group, cars);
  addInstancedMesh(group, 'parking-tree-trunks', UNIT_BOX, bark, treeMatrices(TRUNK));
  addInstancedMesh(group, 'parking-tree-crowns', new IcosahedronGeometry(1, 1), leaves, treeMatrices(CROWN));
  return group;
}

/**
 * Adds the parked cars. A thousand complete cars would have more triangles than the rest of the airport, so lights and
 * number plates are drawn only near the camera.
 */
function* addCarsInSlices(parent: Object3D, spots: readonly ParkedCarSpot[]): SlicedBuild<void> {
  const carGroup = addParkedCars(parent, spots);
  // Iterates over a copy, because `splitIntoBlocks` removes the part from the group and adds new
  // meshes to it.
  for (const part of [...carGroup.children] as InstancedMesh[]) {
    yield;
    const isReplacedByDistantCars = part.name === 'Parked car paint'; // `addParkedCars` already hides it far away
    if (isReplacedByDistantCars) continue;
    const visibleWithinM = CAR_PARTS_VISIBLE_WITHIN_M[part.name];
    if (visibleWithinM) hideBeyond(visibleWithinM, part);
    else splitIntoBlocks(carGroup, part);
  }
}

/** Replaces the mesh of a car part by one for each block of the car park, so that distant blocks can be hidden. */
function splitIntoBlocks(carGroup: Object3D, part: InstancedMesh): void {
  const matrices = Array.from({ length: part.count }, (_, i) => {
    const matrix = new Matrix4();
    part.getMatrixAt(i, matrix);
    return matrix;
  });
  const visibleWithinM =
    part.name === 'Parked car rubber' ? CAR_DETAILS.wheelsVisibleWithinM : CAR_DETAILS.visibleWithinM;
  // Blocks are strips across x, without a limit in z. With 50 m strips, x = 120 gives "2" and x =
  // -10 gives "-1"; rounding down keeps the two sides of 0 apart.
  const blockKey = (matrix: Matrix4) => {
    const { x } = new Vector3().setFromMatrixPosition(matrix);
    return String(Math.floor(x / CAR_DETAILS.blockM));
  };
  for (const block of groupBy(matrices, blockKey).values()) {
    const mesh = addInstancedMesh(carGroup, part.name, part.geometry, part.material as Material, block)!;
    hideBeyond(visibleWithinM, mesh);
  }
  // The new meshes go on using the part's geometry and material. Disposing of an `InstancedMesh`
  // releases only its own instance data, so those two stay usable.
  part.removeFromParent().dispose();
}

function listTreePositions({ kind, points }: ParkingIsland, [x, z]: PlanPoint): PlanPoint[] {
  if (kind === 'parking-row') return ROW_TREES.map((share) => lerpPlanPoint(points[0], points[1], share));
  const { turns, radiusXM, radiusZM } = ROUND_TREES;
  // The ellipse has the same size for every island. A turn of 0.15 is 54°, which puts the first
  // tree about 3.5 m along x and 4.0 m along z from the middle.
  return turns.map((turn) => [
    x + radiusXM * Math.cos(2 * Math.PI * turn),
    z + radiusZM * Math.sin(2 * Math.PI * turn),
  ]);
}
