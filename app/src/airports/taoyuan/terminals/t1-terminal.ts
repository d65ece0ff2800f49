import { DoubleSide, ExtrudeGeometry, Group, MathUtils, type Mesh, Shape } from 'three';
import type { PlanPoint } from '../../../core/plan';
import { createMergedShapes, type MergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import { paletteMaterial, tagForNight } from '../palette';
import { addInteriorFloors, createInteriorLightMaterial } from './interior-floors';
import { placeInTerminalFrame } from './terminal-frames';
import { addWarpedSheet } from './warped-sheets';

// Terminal 1 in its own coordinates, metres: x runs across the hanging roof, z along its ridges. All sizes are
// estimated from photographs.
const ROOF = {
  middleY: 19.5,
  canopyStartX: 43,
  canopyStartY: 31.3,
  sag: 1.2,
  canopyEndX: 86,
  canopyEndY: 8.2,
  canopyCurve: 2.1,
};
const ROOF_HALF_LENGTH = 108;
const PODIUM_TOP = 6.6;
const END_WALL = { z: 105.5, halfWidth: 84, belowRoof: 0.7, finEvery: 2 };
/** The louvre blades that form the canopies of both wings. */
const LOUVRES = { count: 64, pitch: 1.35, width: 0.76, firstX: 43.5 };
/** The end walls' dark cladding: a low part along the whole wall, and a high part below the central roof. */
const CLADDING = {
  thickness: 0.24,
  offWall: 0.26,
  belowRoof: 0.74,
  low: { foot: 6.65, top: 10.8, halfWidth: 82 },
  high: { foot: 10.7, halfWidth: ROOF.canopyStartX },
};
/** Raking columns, purlins, posts and struts all stand in these rows. */
const ROWS = { count: 16, every: 13.6 };
const FINE_DETAIL_M = 1400;
type Side = (typeof BOTH_SIDES)[number];

/**
 * Returns the roof's height at `x` metres from its centre line. The central roof sags like a rope, and rises to its
 * edges 43 m from the line. Beyond them, canopies slope down.
 */
export function t1RoofHeight(x: number): number {
  const distanceFromMiddle = Math.abs(x);
  if (distanceFromMiddle > ROOF.canopyStartX) {
    const canopyWidth = ROOF.canopyEndX - ROOF.canopyStartX;
    const shareOfCanopy = Math.min(1, (distanceFromMiddle - ROOF.canopyStartX) / canopyWidth);
    return MathUtils.lerp(ROOF.canopyEndY, ROOF.canopyStartY, (1 - shareOfCanopy) ** ROOF.canopyCurve);
  }
  const sagShape = Math.cosh((ROOF.sag * distanceFromMiddle) / ROOF.canopyStartX);
  const shareOfRise = (sagShape - 1) / (Math.cosh(ROOF.sag) - 1); // 0 in the middle, 1 at the edge
  return ROOF.middleY + (ROOF.canopyStartY - ROOF.middleY) * shareOfRise;
}

type T1Materials = ReturnType<typeof createT1Materials>;
type T1Tools = MergedShapes & { mats: T1Materials };

export function* buildT1TerminalInSlices(featureId: string): SlicedBuild<Group> {
  const root = new Group();
  root.name = 'T1 · 懸鏈屋頂與外擴翼棚';
  const mats = createT1Materials();
  const shapes = createMergedShapes(root);
  const tools: T1Tools = { ...shapes, mats };

  shapes.box(162, PODIUM_TOP, 208.8, 1, PODIUM_TOP / 2, 0, mats.stone);
  buildInterior(root, tools);
  yield;
  buildCentralRoof(tools);
  for (const side of BOTH_SIDES) {
    yield;
    buildWingCanopy(tools, side);
    yield;
    buildEndWall(tools, side);
    addEndWallCladding(tools, side);
    buildLongSide(tools, side);
  }
  buildKerb(tools);
  yield;

  const flat = new Set([mats.seam, mats.frame, mats.white, mats.steel]);
  const unshaded = new Set([mats.seam, mats.frame, mats.glass]);
  const fine = new Set([mats.seam, mats.frame]);
  for (const mesh of shapes.finish() as Mesh<Mesh['geometry'], T1Materials['roof']>[]) {
    mesh.castShadow = !flat.has(mesh.material);
    mesh.receiveShadow = !unshaded.has(mesh.material);
    mesh.userData.featureId = featureId;
    const flags = mesh.userData as DistanceFlags;
    if (fine.has(mesh.material)) flags.maxDistance = flags.maxCameraDistance = FINE_DETAIL_M;
  }

  Object.assign(root.userData, {
    terminalId: featureId,
    louvreScreen: {
      bladeCount: LOUVRES.count,
      pitch: LOUVRES.pitch,
      bladeWidth: LOUVRES.width,
      openGaps: true,
      solidUnderlay: false,
    },
    endWallCladding: { centralSpan: [-ROOF.canopyStartX, ROOF.canopyStartX], darkWallToRoof: true, opaque: true },
    architecture:
      '2013 改建：中央實體懸鏈屋頂、兩側開放百葉外擴屋簷、斜柱與不透光端牆；依使用者提供照片重建，尺寸為估計。',
  });
  return placeInTerminalFrame(root, 'T1');
}

function createT1Materials() {
  const createMaterial = (color: number, look = {}) => paletteMaterial(color, { roughness: 0.72, ...look });
  return {
    roof: createMaterial(0xcbd0d6, { metalness: 0.18, side: DoubleSide }),
    seam: createMaterial(0x939ca6),
    white: createMaterial(0xe4e7eb),
    stone: createMaterial(0xb8bec5),
    glass: tagForNight(createMaterial(0x45677f, { metalness: 0.32, roughness: 0.28, side: DoubleSide }), {
      nightGlow: 0.35,
    }),
    steel: createMaterial(0x8c98a5, { metalness: 0.4 }),
    band: createMaterial(0x313d48, { side: DoubleSide }),
    wall: Object.assign(createMaterial(0xe1e3e2, { side: DoubleSide }), { userData: { opaqueTerminalWall: true } }),
    frame: createMaterial(0xdce1e6),
    ceiling: createInteriorLightMaterial(0xffd48c, 0.42),
  };
}

/** Adds the lit floors and the warm ceiling below the central roof. */
function buildInterior(root: Group, tools: T1Tools): void {
  const [unusedCeilingY, noUpperFloors] = [0, []];
  const floors = [
    { y: 6.65, halfWidth: 80 },
    { y: 11.4, halfWidth: 60 },
  ];
  for (const { y, halfWidth } of floors) {
    const outline: PlanPoint[] = [
      [-halfWidth, -103],
      [halfWidth, -103],
      [halfWidth, 103],
      [-halfWidth, 103],
    ];
    addInteriorFloors(root, outline, y, unusedCeilingY, noUpperFloors, { ceiling: false });
  }
  const plan = { x0: -42, x1: 42, z0: -104, z1: 104, segmentsX: 40, segmentsZ: 12 };
  addWarpedSheet(tools, plan, (x) => t1RoofHeight(x) - 1.25, tools.mats.ceiling, 0.12);
}

function buildCentralRoof(tools: T1Tools): void {
  const { roof, seam, glass } = tools.mats;
  const [z0, z1] = [-ROOF_HALF_LENGTH, ROOF_HALF_LENGTH];
  addWarpedSheet(tools, { x0: -43, x1: 43, z0, z1, segmentsX: 48, segmentsZ: 12 }, t1RoofHeight, roof, 0.65);
  for (let z = -106; z <= 106; z += 7) {
    const plan = { x0: -42.8, x1: 42.8, z0: z - 0.12, z1: z + 0.12, segmentsX: 48, segmentsZ: 1 };
    addWarpedSheet(tools, plan, (x) => t1RoofHeight(x) + 0.1, seam, 0.1);
  }
  for (const x of [-41, 41]) {
    const plan = { x0: x - 1.2, x1: x + 1.2, z0: -102, z1: 102, segmentsX: 4, segmentsZ: 20 };
    addWarpedSheet(tools, plan, (at) => t1RoofHeight(at) + 0.18, glass, 0.1);
  }
}

/** Adds open louvre blades on purlins. The sky is visible between them. */
function buildWingCanopy(tools: T1Tools, side: Side): void {
  const { roof, steel } = tools.mats;
  const addLouvre = (x: number) => {
    const [x0, x1] = [x - LOUVRES.width / 2, x + LOUVRES.width / 2];
    const plan = { x0, x1, z0: -ROOF_HALF_LENGTH, z1: ROOF_HALF_LENGTH, segmentsX: 2, segmentsZ: 1 };
    addWarpedSheet(tools, plan, t1RoofHeight, roof, 0.16);
  };
  const addPurlin = (z: number) => {
    const purlin: Point[] = [];
    for (let x = ROOF.canopyStartX; x < ROOF.canopyEndX + 2; x += 2) {
      const purlinX = Math.min(x, ROOF.canopyEndX);
      purlin.push([side * purlinX, t1RoofHeight(purlinX) - 0.5, z]);
    }
    tools.rail(purlin, 0.13, steel);
  };
  const addEndStrip = (z: number) => {
    const [x0, x1] = side > 0 ? [ROOF.canopyStartX, ROOF.canopyEndX] : [-ROOF.canopyEndX, -ROOF.canopyStartX];
    const plan = { x0, x1, z0: z - 0.22, z1: z + 0.22, segmentsX: 32, segmentsZ: 1 };
    addWarpedSheet(tools, plan, t1RoofHeight, roof, 0.4);
  };
  for (let k = 0; k < LOUVRES.count / 2; k++) addLouvre(side * (LOUVRES.firstX + LOUVRES.pitch * k));
  for (const z of listRowsZ({ firstZ: -106 })) addPurlin(z);
  for (const z of [-ROOF_HALF_LENGTH, ROOF_HALF_LENGTH]) addEndStrip(z);
}

/** Adds a solid end wall with white fins. */
function buildEndWall({ mappedPolygon, box, mats }: T1Tools, side: Side): void {
  const { z, halfWidth, belowRoof, finEvery } = END_WALL;
  const wall = outlineBelowCurve((x) => t1RoofHeight(x) - belowRoof, { halfWidth, foot: PODIUM_TOP }, 97);
  mappedPolygon(wall, (x, y) => [x, y, side * z], mats.wall);

  // Fins are added only where the cladding leaves them visible. Behind it, their narrow faces would shimmer through.
  const { top: finFootY, halfWidth: finsHalfWidth } = CLADDING.low;
  for (let x = -finsHalfWidth; x <= finsHalfWidth; x += finEvery) {
    const height = t1RoofHeight(x) - belowRoof - finFootY;
    if (Math.abs(x) < ROOF.canopyStartX || height < 0.1) continue;
    box(0.16, height, 0.38, x, finFootY + height / 2, side * (z + 0.2), mats.white);
  }
}

/** Adds dark cladding in front of an end wall. Its middle part reaches up to the roof, its outer parts end lower. */
function addEndWallCladding({ add, mats }: T1Tools, side: Side): void {
  const { thickness, offWall, belowRoof, low, high } = CLADDING;
  const maxTopAt = (x: number) => t1RoofHeight(x) - belowRoof;
  const lowPart = outlineBelowCurve((x) => Math.min(low.top, maxTopAt(x)), low, 97);
  const highPart = outlineBelowCurve(maxTopAt, high, 65);
  const startZ = side > 0 ? END_WALL.z + offWall : -(END_WALL.z + offWall + thickness);
  for (const outline of [lowPart, highPart]) {
    const shape = new Shape();
    outline.forEach(([x, y], i) => {
      if (i === 0) shape.moveTo(x, y);
      else shape.lineTo(x, y);
    });
    add(new ExtrudeGeometry(shape, { depth: thickness, bevelEnabled: false }).translate(0, 0, startZ), mats.band);
  }
}

/**
 * Returns the outline of the wall below a curve as [x, y], counter-clockwise: first its foot, then the curve from right
 * to left.
 */
function outlineBelowCurve(
  top: (x: number) => number,
  { halfWidth, foot }: { halfWidth: number; foot: number },
  samples: number,
): [number, number][] {
  const line = Array.from({ length: samples }, (_, i): [number, number] => {
    const x = halfWidth - (2 * halfWidth * i) / (samples - 1);
    return [x, top(x)];
  });
  return [[-halfWidth, foot], [halfWidth, foot], ...line];
}

function buildLongSide({ quad, strut, box, mats }: T1Tools, side: Side): void {
  const glassX = 84 * side;
  quad([glassX, 6.6, 105], [glassX, 6.6, -105], [glassX, 7.8, -105], [glassX, 7.8, 105], mats.glass);
  const addRakingColumn = (z: number) => strut([32.5 * side, PODIUM_TOP, z], [43 * side, 30.3, z], 1.15, mats.frame);
  const canopyPostX = side > 0 ? 83.5 : -79.5;
  const addCanopyPost = (z: number) => box(0.5, 7.5, 0.5, canopyPostX, 3.75, z, mats.white);
  const addCanopyBrace = (z: number) => strut([72 * side, 5.9, z], [49 * side, 23.4, z], 0.45, mats.steel);
  for (const z of listRowsZ({ firstZ: -101 })) {
    addRakingColumn(z);
    addCanopyPost(z);
    addCanopyBrace(z);
  }
}

/** Adds the kerb and its canopy on one side of the terminal. The other side has only a strip of stone. */
function buildKerb(tools: T1Tools): void {
  addKerbCanopy(tools, { x: 94, z0: -101, z1: 101, height: 5.5, width: 10 });
  const kerb = { x: 89, y: 0.65, width: 7, height: 1.3, length: 202 };
  const stripOnOtherSide = { x: -91.3, y: 0.05, width: 2, height: 0.22, length: 196 };
  for (const { x, y, width, height, length } of [kerb, stripOnOtherSide]) {
    tools.box(width, height, length, x, y, 0, tools.mats.stone);
  }
}

type KerbCanopy = { x: number; z0: number; z1: number; height: number; width: number };

function addKerbCanopy({ box, strut, mats }: T1Tools, { x, z0, z1, height, width }: KerbCanopy): void {
  box(width, 0.55, z1 - z0, x, height, (z0 + z1) / 2, mats.roof);
  for (let z = z0 + 5; z < z1; z += 14) {
    box(0.7, height, 0.7, x, height / 2, z, mats.white);
    for (const edge of BOTH_SIDES) {
      strut([x + (edge * width) / 2, height + 0.25, z], [x, height + 2.1, z], 0.18, mats.frame);
    }
  }
}

const listRowsZ = ({ firstZ }: { firstZ: number }): number[] =>
  Array.from({ length: ROWS.count }, (_, row) => firstZ + ROWS.every * row);
