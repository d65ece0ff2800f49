/*
 * Builds a low building as alternating bands of wall and glass over its mapped outline, then adds
 * a roof slab and a trim along the roof's edge. Two buildings get further parts, looked up by id
 * and placed at fixed scene positions. The helpers queue into one shared set of merged shapes, so
 * they have to run before `finish()`, after which the meshes are tagged with the building's id.
 */
import { DoubleSide, IcosahedronGeometry, type Object3D } from 'three';
import { edgesOf, type Polyline, planLine } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';

// Heights in metres above the building's base.
const WALL_BANDS = [
  [0.2, 2],
  [3.4, 5.1],
] as const;
/**
 * These fill the gaps between the wall bands: 2 to 3.4 and 5.1 to 6.5. Change both lists together,
 * or the facade gets holes or overlaps.
 */
const GLASS_BANDS = [
  [2, 3.4],
  [5.1, 6.5],
] as const;
/**
 * The top wall band runs from here to the roof, so a building has to be higher than 6.5 m for that
 * band to have a positive height.
 */
const UPPER_FOOT = 6.5;
const MULLION_EVERY = 3.3;
const COMPOUND_YAW = 0.074;

type BuildingMaterials = ReturnType<typeof createBuildingMaterials>;
type BuildingTools = MergedShapes & { mats: BuildingMaterials };

/** Additional parts of single buildings, by their id. Positions are scene metres. */
const ADDITIONAL_PARTS: Readonly<Record<string, (tools: BuildingTools, roofY: number) => void>> = {
  'OSM-758856661': buildForecourt,
  'OSM-758856662': buildRoofEquipment,
};
const GREEN_ROOF_ID = 'OSM-758856661';

/** Builds one of the low buildings around the control tower from its mapped outline. */
export function buildTowerCompoundBuilding(group: Object3D, feature: SceneFeature): void {
  const { id, name, points: outline = [], height: roofY = 0 } = feature;
  group.name = `${name} · 塔臺院區實際平面輪廓`;
  const mats = createBuildingMaterials();
  const shapes = createMergedShapes(group);
  const { add, slab } = shapes;
  // A new object around the same drawing functions, so extra parts land in the same merged shapes
  // as the walls.
  const tools: BuildingTools = { ...shapes, mats };

  for (const [from, to] of [...WALL_BANDS, [UPPER_FOOT, roofY]]) {
    slab(outline, from, to, mats.wall);
  }
  for (const [from, to] of GLASS_BANDS) buildGlassBand(tools, outline, from, to);
  slab(outline, roofY, roofY + 0.35, id === GREEN_ROOF_ID ? mats.green : mats.roof);
  // The roof slab ends at `roofY` + 0.35; the trim lies 0.03 m above it so that the two surfaces
  // do not flicker.
  add(buildRibbonGeometry(closeOutline(outline), 0.65, roofY + 0.38), mats.trim);
  ADDITIONAL_PARTS[id]?.(tools, roofY);

  for (const mesh of shapes.finish()) mesh.userData.featureId = id;
}

function createBuildingMaterials() {
  return {
    wall: paletteMaterial(0xdadcd8),
    roof: paletteMaterial(0xb5bab7),
    green: paletteMaterial(0x728365),
    trim: paletteMaterial(0xd0d2ca),
    glass: tagForNight(paletteMaterial(0x4e6872, { roughness: 0.3, side: DoubleSide }), { nightGlow: 0.2 }),
  };
}

/**
 * Repeats the first point at the end. Slicing, unlike reading index 0, leaves an empty outline
 * empty.
 */
const closeOutline = (outline: Polyline): Polyline => [...outline, ...outline.slice(0, 1)];

function buildGlassBand({ quad, box, mats }: BuildingTools, outline: Polyline, from: number, to: number): void {
  for (const [a, b] of edgesOf(outline)) {
    quad([a[0], from, a[1]], [b[0], from, b[1]], [b[0], to, b[1]], [a[0], to, a[1]], mats.glass);
    const { length, yaw, toWorld } = planLine(a, b);
    // Starts at the edge's first corner and stops short of its end: a 10 m edge gets mullions at
    // 0, 3.3, 6.6 and 9.9 m.
    for (let along = 0; along < length; along += MULLION_EVERY) {
      const [x, z] = toWorld(along);
      box(0.12, to - from, 0.2, x, (from + to) / 2, z, mats.trim, yaw);
    }
  }
}

function buildRoofEquipment(tools: BuildingTools, roofY: number): void {
  const { box, mats } = tools;
  // These are box centres. The platform spans `roofY` + 0.35 to + 0.85, resting on the roof slab,
  // and the casing starts at + 0.75, sunk slightly into it.
  const [platformY, casingY] = [roofY + 0.6, roofY + 1.3];
  box(21, 0.5, 19, 297, platformY, -109, mats.roof, COMPOUND_YAW);
  box(6, 1.1, 6, 295, casingY, -109, mats.trim, COMPOUND_YAW);
  // Units stand at x 275, 281 and 287. Moving z by 0.44 for each 6 m keeps the row in line with
  // `COMPOUND_YAW`, as 0.44 / 6 is about 0.073.
  for (let unit = 0; unit < 3; unit++) addVentilationUnit(tools, 275 + 6 * unit, roofY, -108.5 - 0.44 * unit);
}

/** Adds a flat casing with a round fan on top. */
function addVentilationUnit({ box, column, mats }: BuildingTools, x: number, roofY: number, z: number): void {
  const fan = { y: roofY + 1.025, height: 0.35, radius: 1.5, sides: 20 };
  box(4.8, 0.7, 5, x, roofY + 0.7, z, mats.trim, COMPOUND_YAW);
  column(x, fan.y, z, fan.height, fan.radius, fan.radius, fan.sides, mats.glass);
}

const FORECOURT: Polyline = [
  [314.8, -97.5],
  [343, -99.5],
  [346, -97.8],
  [348, -87.6],
  [345.6, -83.2],
  [329, -81.1],
  [325.4, -82.5],
];
const FORECOURT_TREES: Polyline = [
  [333, -92],
  [340, -89],
  [338, -96],
];

function buildForecourt({ add, slab, box, mats }: BuildingTools): void {
  const [treeTrunk, treeCrown] = [mats.roof, mats.green];
  slab(FORECOURT, 0.04, 0.16, mats.green);
  add(buildRibbonGeometry(closeOutline(FORECOURT), 1.5, 0.2), mats.trim);
  for (const [x, z] of FORECOURT_TREES) {
    // The trunk spans 0.2 to 2.2 m. The crown, of radius 2 around a height of 3, begins at 1 m and
    // so hides the trunk's top.
    box(0.4, 2, 0.4, x, 1.2, z, treeTrunk, COMPOUND_YAW);
    const crown = new IcosahedronGeometry(2, 1).translate(x, 3, z);
    crown.computeVertexNormals(); // a normal for each face gives the crown flat facets
    add(crown, treeCrown);
  }
}
