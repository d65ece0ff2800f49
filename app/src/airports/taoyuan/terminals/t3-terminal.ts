/*
 * Builds the hall's base, floors, ceiling, roof, glass walls and supports as one group in local
 * metres, and places it in the T3 frame. Roof, ribs, ceiling, wall tops, columns and trusses share
 * `t3RoofHeight`, so a change to the roof's shape moves them together. The generator pauses
 * between stages and ribs, so that its caller can spread the work. Base, roof, walls and supports
 * go into one shape collector, whose `finish()` has to come after the last of them, because
 * shadows and the feature's id are set on the meshes it returns.
 */
import { type BufferGeometry, DoubleSide, Group, type Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import { evenlySpaced, type PlanPoint, type Polyline } from '../../../core/plan';
import { createMergedShapes, type MergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { addInteriorFloors } from './interior-floors';
import { applyCloudBounceShader, buildT3CloudCeiling } from './t3-cloud-ceiling';
import { placeInTerminalFrame } from './terminal-frames';
import { buildWarpedGrid } from './warped-sheets';

// The hall of Terminal 3 in its own coordinates, metres: x along it, z across.
const ROOF = { edgeY: 30, halfDepth: 139.5, vault: 10, wave: 3.2, wavelength: 156 };
/**
 * Radius of the circle through the vault's crown and both edges, from a rise of 10 over a
 * half-width of 139.5: (139.5² + 10²) / 20 ≈ 978.
 */
const VAULT_RADIUS = (ROOF.halfDepth ** 2 + ROOF.vault ** 2) / (2 * ROOF.vault);
/**
 * `last` is an exclusive limit half a step past the final rib, so rounding in the running sum
 * can't add or drop one. The loop gives 65 ribs, centred from -230.4 to 230.4. They are 6.6 wide,
 * which leaves gaps of 0.6.
 */
const RIB = { first: -230.4, last: 234, every: 7.2, halfWidth: 3.3, crown: 0.65 };
const FASCIA_M = 1.1;
/**
 * `foot` equals the height of the base box, so that walls and columns stand on its top, and x and
 * z are half of the box's 459 by 255. Change them together.
 */
const WALL = { x: 229.5, z: 127.5, foot: 5.6, belowRoof: 1 };
const FLOORS = { ground: 5.65, upper: [12, 21], ceiling: 27.5 };

/** Returns the roof's height: a shallow vault across the hall, raised and lowered by a long wave along it. */
export function t3RoofHeight(x: number, z: number): number {
  const across = Math.min(ROOF.halfDepth, Math.abs(z));
  // In the middle this is 978 - 968 = 10, and at the edge 968 - 968 = 0. Past the edge, the clamp
  // above keeps it at 0.
  const vault = Math.sqrt(VAULT_RADIUS ** 2 - across ** 2) - (VAULT_RADIUS - ROOF.vault);
  // Along the middle, the roof is 43.2 high at x = 0 and 36.8 at x = 78, half a wavelength on.
  return ROOF.edgeY + ROOF.wave * Math.cos((2 * Math.PI * x) / ROOF.wavelength) + vault;
}

type T3Materials = ReturnType<typeof createT3Materials>;
type T3Tools = MergedShapes & { mats: T3Materials };

/** Builds the planned hall from fixed dimensions. The feature's outline isn't used. */
export function* buildT3WaveRoofInSlices(group: Object3D, feature: SceneFeature): SlicedBuild<void> {
  const hall = placeInTerminalFrame(new Group(), 'T3');
  hall.name = '第三航廈 · 密集銀白波浪屋頂與通透端面';
  group.add(hall);
  const mats = createT3Materials();
  const shapes = createMergedShapes(hall);
  const tools: T3Tools = { ...shapes, mats };

  shapes.box(459, 5.6, 255, 0, 2.8, 0, mats.base);
  buildFloors(hall);
  yield;
  buildT3CloudCeiling(hall, t3RoofHeight, feature.id);
  yield;
  yield* buildRoof(tools);
  buildWalls(tools);
  yield;
  buildTreeColumns(tools);
  buildEdgeTrusses(tools);
  buildForkedEndColumns(tools);

  yield;
  // Meshes are recognised by the identity of their material, so the choice of a part's material
  // also decides whether it casts a shadow.
  const casting = new Set<unknown>([mats.roof, mats.ribs, mats.base]);
  for (const mesh of shapes.finish()) {
    mesh.castShadow = casting.has(mesh.material);
    mesh.receiveShadow = false;
    mesh.userData.featureId = feature.id;
  }
}

function createT3Materials() {
  const createMaterial = (color: number, look = {}) => paletteMaterial(color, { roughness: 0.7, ...look });
  return {
    roof: createMaterial(0xe1e4e7, { metalness: 0.18, side: DoubleSide }),
    // one-sided, because otherwise the dark inside of a rib's far slope would flicker along the rib's top edge
    ribs: createMaterial(0xe1e4e7, { metalness: 0.18 }),
    glass: tagForNight(createMaterial(0x526e82, { roughness: 0.3, metalness: 0.2, side: DoubleSide }), {
      nightGlow: 0.3,
      glazingNightGlow: 0.06,
    }),
    structure: createMaterial(0xa5afb8),
    truss: createMaterial(0x71899d),
    base: createMaterial(0xcbd0d4),
  };
}

/** Adds three lit floors. The ceiling's lamps cast spots of light on the top one. */
function buildFloors(hall: Group): void {
  const outline: PlanPoint[] = [
    [-227, -125],
    [227, -125],
    [227, 125],
    [-227, 125],
  ];
  const options = { ceiling: false, floorGlow: 0.035, lampGlow: 0 };
  const floors = addInteriorFloors(hall, outline, FLOORS.ground, FLOORS.ceiling, FLOORS.upper, options);
  const floorCount = 1 + FLOORS.upper.length;

  // A clone, because the glow and the shader would otherwise change the lower floors too.
  const topFloorMaterial = tagForNight(floors.material.clone(), { nightGlow: 0.19 });
  const [isInstanced, lampSpotRadiusSquared] = [false, 100];
  applyCloudBounceShader(topFloorMaterial, isInstanced, lampSpotRadiusSquared);
  setTopFloorMaterial(floors, floorCount, topFloorMaterial);
}

/** Gives the last floor of a mesh a material of its own. All floors have the same number of vertices. */
function setTopFloorMaterial(
  floors: Mesh<BufferGeometry, MeshStandardMaterial>,
  floorCount: number,
  topFloorMaterial: MeshStandardMaterial,
): void {
  const { geometry, material: lowerFloorMaterial } = floors;
  const vertexCount = geometry.attributes.position.count;
  // The floors must follow each other from the lowest up, in a geometry without an index, since
  // groups then count vertices. With three floors of 6 vertices, the top one starts at 12.
  const verticesPerFloor = vertexCount / floorCount;
  const topFloorStart = vertexCount - verticesPerFloor;
  geometry.addGroup(0, topFloorStart, 0);
  geometry.addGroup(topFloorStart, verticesPerFloor, 1);
  (floors as Mesh).material = [lowerFloorMaterial, topFloorMaterial];
}

/** Adds a thin roof surface and raised ribs above it. The surface is visible between the ribs. */
function* buildRoof({ add, quad, mats }: T3Tools): SlicedBuild<void> {
  const [z0, z1] = [-ROOF.halfDepth, ROOF.halfDepth];
  const surfacePlan = { x0: -233.7, x1: 233.7, z0, z1, segmentsX: 160, segmentsZ: 48 };
  add(
    buildWarpedGrid(surfacePlan, (x, z) => t3RoofHeight(x, z) - 0.18),
    mats.roof,
  );
  for (let middle = RIB.first; middle < RIB.last; middle += RIB.every) {
    yield;
    const [x0, x1] = [middle - RIB.halfWidth, middle + RIB.halfWidth];
    // The cosine is 1 in the rib's middle and 0 at its sides, so the rib rises 0.65 above the
    // roof's height and comes back to it, while the surface stays 0.18 lower.
    const ribHeight = (x: number, z: number) =>
      t3RoofHeight(x, z) + RIB.crown * Math.cos((Math.PI * (x - middle)) / (2 * RIB.halfWidth));
    add(buildWarpedGrid({ x0, x1, z0, z1, segmentsX: 8, segmentsZ: 24 }, ribHeight), mats.ribs);
    for (const z of [z0, z1]) {
      const [y0, y1] = [t3RoofHeight(x0, z), t3RoofHeight(x1, z)];
      // Closes the gap under the rib's end with a strip that follows the wave in straight pieces,
      // one per rib.
      quad([x0, y0 - FASCIA_M, z], [x1, y1 - FASCIA_M, z], [x1, y1, z], [x0, y0, z], mats.roof);
    }
  }
}

/** Adds glass walls from the base to the roof on all sides, with a mullion at each joint. */
function buildWalls({ quad, strut, box, mats }: T3Tools): void {
  const addPanels = (line: Polyline, mullionRadius: number) => {
    for (let i = 1; i < line.length; i++) {
      const [[ax, az], [bx, bz]] = [line[i - 1], line[i]];
      const top: Point = [ax, t3RoofHeight(ax, az) - WALL.belowRoof, az];
      const nextTop: Point = [bx, t3RoofHeight(bx, bz) - WALL.belowRoof, bz];
      // The top edge is straight between joints, so shorter panels follow the roof more closely:
      // they are 5.1 m wide at the ends and 9 m along the sides.
      quad([ax, WALL.foot, az], [bx, WALL.foot, bz], nextTop, top, mats.glass);
      strut([ax, WALL.foot, az], top, mullionRadius, mats.structure);
    }
  };
  for (const end of BOTH_SIDES) {
    addPanels(
      evenlySpaced(-WALL.z, WALL.z, 50).map((z) => [end * WALL.x, z]),
      0.19,
    );
    addPanels(
      evenlySpaced(-WALL.x, WALL.x, 51).map((x) => [x, end * WALL.z]),
      0.2,
    );
    for (const y of FLOORS.upper) {
      box(458, 0.6, 1, 0, y, end * 128, mats.base);
      box(1, 0.6, 255, end * 230, y, 0, mats.base);
    }
  }
}

function buildTreeColumns({ box, strut, mats }: T3Tools): void {
  for (const x of evenlySpaced(-210, 210, 7)) {
    for (const z of [-110, 0, 110]) {
      const top = t3RoofHeight(x, z) - 2;
      box(1.2, top - WALL.foot, 1.2, x, (top + WALL.foot) / 2, z, mats.structure);
      // Both tips use the roof's height above the trunk. Over 8 m the wave changes by at most
      // about 1.03, so the 2 m of clearance keeps them under the roof.
      for (const side of BOTH_SIDES) strut([x, top - 9, z], [x + side * 8, top, z], 0.6, mats.structure);
    }
  }
}

function buildEdgeTrusses({ strut, mats }: T3Tools): void {
  const [upperChordDepth, lowerChordDepth] = [1.6, 3.8]; // metres below the roof
  // every 6 m, with a shorter last section
  const jointsZ = [...evenlySpaced(-ROOF.halfDepth, 136.5, 46), ROOF.halfDepth];
  for (const x of [-233, 233]) {
    const pointBelowRoof = (depth: number, z: number): Point => [x, t3RoofHeight(x, z) - depth, z];
    for (let i = 1; i < jointsZ.length; i++) {
      const [z, nextZ] = [jointsZ[i - 1], jointsZ[i]];
      strut(pointBelowRoof(upperChordDepth, z), pointBelowRoof(upperChordDepth, nextZ), 0.3, mats.truss);
      strut(pointBelowRoof(lowerChordDepth, z), pointBelowRoof(lowerChordDepth, nextZ), 0.25, mats.truss);
      strut(pointBelowRoof(lowerChordDepth, z), pointBelowRoof(upperChordDepth, nextZ), 0.16, mats.truss);
    }
  }
}

/**
 * The fork opens across the hall, 9 m to each side, while the tree columns branch along it. The
 * columns stand 1.5 m inside the glass ends.
 */
function buildForkedEndColumns({ strut, mats }: T3Tools): void {
  for (const x of [-228, 228]) {
    for (const z of [-83, 83]) {
      const top = t3RoofHeight(x, z) - 2;
      const fork: Point = [x, top - 7, z];
      strut([x, WALL.foot, z], fork, 0.7, mats.structure);
      for (const side of BOTH_SIDES) strut(fork, [x, top, z + side * 9], 0.6, mats.structure);
    }
  }
}
