/*
 * Builds the Taipei 101 tower with its mall, and returns the mall's group and one function that
 * sets their lights. Parts that end at 42 m or lower go to the mall builder, and the higher ones
 * join the pedestal and the stacked tiers in the tower's body. Glowing edges and red obstruction
 * lights are added last, after the body's meshes have been merged. The strips use materials passed
 * in by the caller, and the lighting function changes these directly, so anything else drawn with
 * them changes too.
 */
import { Mesh, MeshBasicMaterial, type Object3D, SphereGeometry } from 'three';
import { meanPoint, type PlanPoint, range, scaleAbout } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import { createSoftLights } from '../../../scene/blocks/lights/soft-lights';
import { dot, indices, maxBy, type Ring, ringAtHeight, wallsOf } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import { createEdgeHalo, HALO_BRIGHTNESS } from './edge-halo';
import { CROWN_RED, type SkylineMaterials } from './materials';
import { extrudeTapered, mergeByMaterial } from './solids';
import { buildTaipei101MallInSlices } from './taipei-101-mall';

// Levels in metres above the ground. `heightM`, `bandM` and `litM` are the sizes of parts.
const MALL_TOP_M = 42;
const PEDESTAL_M = 93;
/**
 * Eight tiers of 36.625 m fill the 293 m from the pedestal's top at 93 m to the crown at 386 m.
 * Change these numbers together, or a gap or an overlap appears.
 */
const TIER = { count: 8, heightM: 293 / 8, bandM: 1.2 };
/**
 * `shaftBaseM` is compared for equality with a part's base, so it must match the record's number
 * exactly.
 */
const CROWN = { fromM: 386, toM: 460, shaftBaseM: 390.6, shaftRingsM: [400, 410, 420, 430], bareFromM: 439 };
/**
 * The light hangs above the lit tip, which ends at 508.05 m.
 */
const PINNACLE = { topM: 508, litM: 3, lightM: 509.2 };
/**
 * The first four heights lie just below the tops of tiers 1, 3, 5 and 7, and the last is the foot
 * of the crown.
 */
const OBSTRUCTION = { color: 0xff3028, heightsM: [129, 202, 275, 349, 386], brightness: 1.5 };
const DIAGONALS: PlanPoint[] = [
  [-1, -1],
  [-1, 1],
  [1, 1],
  [1, -1],
];

/**
 * The third tier, for example, starts at 93 + 2 × 36.625 = 166.25 m.
 */
const TIER_BASES = indices(TIER.count).map((k) => PEDESTAL_M + k * TIER.heightM);

type Tower = {
  outline: Ring;
  parts: NonNullable<CityLandmarkRecord['parts']>;
  pinnacle: Ring | undefined;
  ground: number;
};

export function* buildTaipei101InSlices(
  group: Object3D,
  record: CityLandmarkRecord,
  ground: number,
  materials: SkylineMaterials,
) {
  const { parts = [], tower_points: outline = [] } = record;
  group.userData.featureId = 'TAIPEI101';
  // Passes the mall's pauses on to the caller, then receives its result.
  const mall = yield* buildTaipei101MallInSlices(
    group,
    parts.filter(({ top }) => top <= MALL_TOP_M),
    ground,
  );
  // Without a part that ends at exactly 508 m there is no pinnacle, and both the lit tip and the
  // top light are left out.
  const tower = { outline, parts, ground, pinnacle: parts.find(({ top }) => top === PINNACLE.topM)?.points };
  addBody(group, tower, materials);
  yield;
  const edges = addEdgeLighting(group, tower, materials);
  const obstructionLights = addObstructionLights(group, tower);

  function setLighting(state: Partial<CityLightingState>): void {
    // A level that is missing from `state` counts as zero, so a partial state switches those
    // lights off instead of keeping their last value.
    const { decorative: decorativeLevel = 0, obstruction: obstructionLevel = 0, towerColor = CROWN_RED } = state;
    mall.setLighting(state);
    materials.crown.color.set(towerColor);
    // The halo has its own colour uniform, which has to follow the strips' material.
    edges.crownHalo.material.uniforms.edgeColor.value.set(towerColor);
    for (const strip of [materials.crown, materials.tierEdges, materials.corners]) strip.opacity = decorativeLevel;
    for (const { material } of [edges.crownHalo, edges.tierHalo])
      material.uniforms.brightness.value = HALO_BRIGHTNESS * decorativeLevel;
    edges.group.visible = decorativeLevel > 0.005;
    obstructionLights.visible = obstructionLevel > 0.01;
    obstructionLights.material.uniforms.brightness.value = OBSTRUCTION.brightness * obstructionLevel;
  }

  // Starts with the lights hidden, until the caller sends a first state.
  setLighting({});
  return { mall: mall.root, lighting: setLighting };
}

/** Adds the tower's glass body. Its pedestal narrows upward, and each tier above widens. */
function addBody(group: Object3D, { outline, parts, ground }: Tower, { glass101, lightGrey }: SkylineMaterials): void {
  for (const { points, base, top } of parts) {
    if (top > MALL_TOP_M)
      extrudeTapered(group, points, ground + base, ground + top, base >= CROWN.bareFromM ? lightGrey : glass101);
  }
  // The last two arguments scale the outline at the bottom and at the top.
  extrudeTapered(group, outline, ground, ground + PEDESTAL_M, glass101, 1.14, 0.86);
  for (const base of TIER_BASES) {
    const top = ground + base + TIER.heightM;
    // The first tier widens from 0.87 to 1.02 between 93 and 128.425 m, then goes straight up for
    // 1.2 m. The next one starts at 0.87 again, which leaves a ledge.
    extrudeTapered(group, outline, ground + base, top - TIER.bandM, glass101, 0.87, 1.02);
    extrudeTapered(group, outline, top - TIER.bandM, top, glass101, 1.02, 1.02);
  }
  // Runs before the edge lighting is added, so the lights stay in a group of their own that can be
  // hidden.
  mergeByMaterial(group);
}

/** Edges that glow in one colour. Each segment is six numbers: its start, then its end. */
type LitEdges = { material: MeshBasicMaterial; haloSegments: number[] };

/**
 * Draws each lit ring twice, as thin boxes and as segments for a halo. Crown and tiers keep
 * separate segment lists because their halos differ in colour. The corner struts get no halo.
 */
function addEdgeLighting(parent: Object3D, { outline, parts, pinnacle, ground }: Tower, materials: SkylineMaterials) {
  const group = addGroup(parent, '101 normal-night edge lighting');
  group.userData.runtimeLighting = true;
  const shapes = createMergedShapes(group);
  const crownEdges: LitEdges = { material: materials.crown, haloSegments: [] };
  const tierEdges: LitEdges = { material: materials.tierEdges, haloSegments: [] };
  const scaledRing = (ring: Ring, scale: number) => scaleAbout(ring, meanPoint(ring), scale);

  /** Adds a band of light around the tower. Appends its edges to `haloSegments`, so that they get a halo. */
  function addEdgeRing(ring: Ring, height: number, scale: number, { material, haloSegments }: LitEdges): void {
    const y = ground + height;
    for (const edge of wallsOf(scaledRing(ring, scale))) {
      haloSegments.push(...edge.atShare(0, y), ...edge.atShare(1, y));
      shapes.box(edge.length, 0.55, 0.45, ...edge.point(0, y), material, edge.angle);
    }
  }
  const addTierCornerStrut = (from: Point, to: Point) => shapes.strut(from, to, 0.22, materials.corners, 4);

  // With 12 points every third one gets a strut. The minimum of 1 keeps the step from becoming
  // zero when there are fewer than four points.
  const pointsPerStrut = Math.max(1, Math.floor(outline.length / 4)); // for a strut at each corner
  for (const base of TIER_BASES) {
    const band = base + TIER.heightM - TIER.bandM / 2;
    addEdgeRing(outline, band, 1.025, tierEdges);
    // Both rings come from the same outline, so equal indices belong to the same corner. The
    // scales are 0.005 above those of the glass, which keeps the struts just outside its slope.
    const feet = ringAtHeight(scaledRing(outline, 0.875), ground + base);
    const heads = ringAtHeight(scaledRing(outline, 1.025), ground + band);
    for (const i of range(0, outline.length, pointsPerStrut)) addTierCornerStrut(feet[i], heads[i]);
  }
  for (const { points, base, top } of parts) {
    // The shaft can pass both tests. If it ends at 439 m, it gets a ring at 438.3 m besides the
    // four fixed ones.
    if (base >= CROWN.fromM && top < CROWN.toM) addEdgeRing(points, top - 0.7, 1.008, crownEdges);
    if (base !== CROWN.shaftBaseM) continue;
    for (const height of CROWN.shaftRingsM) addEdgeRing(points, height, 1.008, crownEdges);
  }
  if (pinnacle) {
    // The lit tip is slightly larger than the pinnacle inside it. Otherwise their faces would coincide and flicker.
    const top = ground + PINNACLE.topM;
    // Extruded only for its geometry: the mesh leaves the group again and its shape joins the
    // other crown strips. This has to happen before `finish`.
    const tip = extrudeTapered(group, pinnacle, top - PINNACLE.litM, top + 0.05, materials.crown, 1.04, 1.04);
    if (tip) shapes.add(tip.removeFromParent().geometry, materials.crown);
  }
  shapes.finish();

  // Both lists are complete only now, after the loops above.
  const crownHalo = createEdgeHalo(crownEdges.haloSegments, CROWN_RED);
  const tierHalo = createEdgeHalo(tierEdges.haloSegments);
  crownHalo.userData.weekdayCrown = true;
  group.add(crownHalo, tierHalo);
  return { group, crownHalo, tierHalo };
}

function addObstructionLights(parent: Object3D, { outline, pinnacle, ground }: Tower) {
  const { color, heightsM, brightness } = OBSTRUCTION;
  const outerRing = scaleAbout(outline, meanPoint(outline), 1.045);
  // Picks the point farthest along each diagonal. For [1, -1], a corner at (30, -30) scores 60 and
  // one at (30, 30) scores 0. An empty outline gives no corners.
  const corners =
    outerRing.length > 0 ? DIAGONALS.map((diagonal) => maxBy(outerRing, (corner) => dot(corner, diagonal))) : [];
  // Five heights with four corners each make 20 places, and the pinnacle adds one.
  const places = heightsM.flatMap((height) => ringAtHeight(corners, ground + height));
  if (pinnacle) places.push(...ringAtHeight([meanPoint(pinnacle)], ground + PINNACLE.lightM));

  const lights = createSoftLights(
    places.map((position) => ({ position, color })),
    { size: 2, minPixels: 4, maxPixels: 7, brightness },
  );
  lights.name = '101 red obstruction lights · illustrative layout';
  lights.userData.runtimeLighting = true;
  const bulbs = places.map((place) => new SphereGeometry(0.38, 6, 4).translate(...place));
  // The bulbs are children of the soft lights and so are hidden with them. The brightness level
  // does not dim them.
  if (bulbs.length > 0)
    lights.add(new Mesh(mergeAndDispose(bulbs), new MeshBasicMaterial({ color, toneMapped: false })));
  parent.add(lights);
  return lights;
}
