/*
 * Models the open space around the station: paving, covered walks, canopy roofs, a fountain,
 * service buildings, trees with benches, and lamps. The daytime parts go into one set of merged
 * shapes, which is finished once everything has been added. Lamp positions that pass the paving
 * test are used twice, for the posts and for a separate night group of lights and glowing pools.
 * The returned `lighting` function controls only that group.
 */
import {
  BufferGeometry,
  DoubleSide,
  Float32BufferAttribute,
  type Group,
  IcosahedronGeometry,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
} from 'three';
import {
  boundsOf,
  meanPoint,
  type PlanPoint,
  pointInPolygon,
  pointInPolygonSet,
  range,
  scaleAbout,
} from '../../../core/plan';
import { createMergedShapes, type MergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { createSoftLights } from '../../../scene/blocks/lights/soft-lights';
import { taipeiStationPlazas } from '../city/tables';
import { edgeFrame, ellipseRing, type Ring } from '../landmarks/kit';
import { addQuadRows, createMaterial } from './solids';

export type StationPlazaModel = { root: Group; lighting(state: { street?: number }): void };

/** Cross-section of a walkway's canopy: offset as a share of its width, and height. */
const CANOPY_ARCH = [
  [-0.5, 3.3],
  [-0.3, 3.85],
  [0, 4.15],
  [0.3, 3.85],
  [0.5, 3.3],
];
const POST_SPACING_M = 10;
const TREE_CLEARANCE_M = 4;
// Positions in the station's own coordinates, estimated.
const TREE_SPOTS = grid([-86, -112], [-64, -47, 0, 46, 64]);
const LAMP_SPOTS = grid([-72, -126], [-78, -44, 0, 44, 78]);
const LAMP = { color: 0xffd9a2, heightM: 5.02, brightness: 0.9 };
const POOL = { radiusM: 5, y: 0.115, sides: 16, rgb: [1, 0.76, 0.45], alpha: 0.17 };

/**
 * The roofs are single layers of surface, so they need both sides drawn to be visible from
 * underneath as well.
 */
const createMaterials = () => ({
  pale: createMaterial('Station plaza pale paving', 0xb7b3a6, 0.85),
  checker: createMaterial('Station plaza alternate paving', 0x878e89, 0.85),
  stone: createMaterial('Station plaza planters and fountain', 0x9a9b8f, 0.85),
  steel: createMaterial('Station plaza canopy steel', 0xa3aca9, 0.5),
  roofs: createMaterial('Station plaza silver canopy roofs', 0xd5dbd6, 0.5, { side: DoubleSide }),
  wood: createMaterial('Station plaza bench seats', 0x776451, 0.85),
  leaves: createMaterial('Station plaza trees', 0x4e6b47, 0.85),
  water: createMaterial('Station plaza fountain water', 0x648e98, 0.25),
});

type Plaza = { shapes: MergedShapes } & ReturnType<typeof createMaterials>;

/**
 * Builds the plazas around the station. `parent` must be the station's group, because the mapped data are in its
 * coordinates.
 */
export function buildStationPlazas(parent: Object3D): StationPlazaModel {
  const { source, roadClearance, paving, checker, coveredPaths, roofs, fountain, utilities = [] } = taipeiStationPlazas;
  const root = addGroup(parent, 'Taipei station plazas · mapped paving and covered walks');
  const plaza = { shapes: createMergedShapes(root), ...createMaterials() };
  const { shapes } = plaza;
  // The flat layers are kept at slightly different heights so that they don't flicker against each
  // other: paving at 0.075, the checker at 0.085, and the light pools at 0.115 above both.
  shapes.add(buildPolygonGeometry(paving, 0.075), plaza.pale);
  shapes.add(buildPolygonGeometry(checker, 0.085), plaza.checker);
  for (const { points, width } of coveredPaths) addCoveredWalk(plaza, points, width);
  for (const { points } of roofs) addCanopyRoof(plaza, points);
  shapes.add(buildPolygonGeometry([[fountain.points]], 0.2), plaza.stone);
  // The water is the fountain's outline shrunk to 83% and raised 2 cm above the stone, so a stone
  // rim stays visible around it.
  shapes.add(
    buildPolygonGeometry([[scaleAbout(fountain.points, meanPoint(fountain.points), 0.83)]], 0.22),
    plaza.water,
  );
  for (const { points } of utilities) addServiceBuilding(plaza, points);

  const isPaved = ([x, z]: PlanPoint) => pointInPolygonSet(paving, x, z);
  const isClearOfWalks = ([x, z]: PlanPoint) =>
    coveredPaths.every(({ points, width }) =>
      points.every(([px, pz]) => Math.hypot(px - x, pz - z) >= width / 2 + TREE_CLEARANCE_M),
    );
  // Trees must pass both tests, whereas lamps need only stand on the paving.
  const treePositions = TREE_SPOTS.filter(isPaved).filter(isClearOfWalks);
  for (const spot of treePositions) addTreeWithBench(plaza, spot);
  const lampPositions = LAMP_SPOTS.filter(isPaved).map(([x, z]): Point => [x, LAMP.heightM, z]);
  for (const [x, , z] of lampPositions) {
    shapes.box(0.13, 5.1, 0.13, x, 2.55, z, plaza.steel);
    shapes.box(0.6, 0.15, 0.7, x, 5.08, z, plaza.steel);
  }
  const flat: unknown[] = [plaza.pale, plaza.checker, plaza.water];
  // Paving and water lie flat and have nothing beneath them to shade, so only the remaining meshes
  // cast shadows.
  for (const mesh of shapes.finish()) mesh.castShadow = !flat.includes(mesh.material);
  root.userData = { source, architecturalEstimate: true, roadClearance, treePositions, lampPositions };
  return { root, lighting: addLampLight(root, lampPositions) };
}

function grid(xs: number[], zs: number[]): PlanPoint[] {
  return xs.flatMap((x) => zs.map((z): PlanPoint => [x, z]));
}

/**
 * Lays an arched canopy over each stretch of the path and sets pairs of posts along it. The
 * spacing carries on around corners: after a 25 m stretch with posts at 0, 10 and 20 m, the
 * counter stands at 30 - 25 = 5, so the next stretch has its first pair 5 m in.
 */
function addCoveredWalk({ shapes, roofs, steel }: Plaza, points: Ring, width: number): void {
  let distanceToNextPost = 0;
  for (let i = 1; i < points.length; i++) {
    const { length, atShare } = edgeFrame(points[i - 1], points[i]);
    // A stretch this short is skipped without changing the post counter.
    if (length < 0.1) continue;
    addQuadRows(
      shapes,
      [0, 1].map((end) => CANOPY_ARCH.map(([across, y]) => atShare(end, y, -across * width))),
      roofs,
    );
    for (; distanceToNextPost < length; distanceToNextPost += POST_SPACING_M) {
      for (const side of BOTH_SIDES)
        shapes.box(0.23, 3.3, 0.23, ...atShare(distanceToNextPost / length, 1.65, side * (width / 2 - 0.3)), steel);
    }
    distanceToNextPost -= length;
  }
}

function addCanopyRoof({ shapes, roofs, steel }: Plaza, ring: Ring): void {
  shapes.add(buildPolygonGeometry([[ring]], 4.2), roofs);
  const [minX, maxX, minZ, maxZ] = boundsOf(ring);
  const isLongerAlongX = maxX - minX > maxZ - minZ;
  // Posts stand in two rows along the longer sides, half a metre inside the bounds. Over a length
  // of 24 m they come at 1, 11 and 21 m.
  const posts = isLongerAlongX
    ? grid(range(minX + 1, maxX, POST_SPACING_M), [minZ + 0.5, maxZ - 0.5])
    : grid([minX + 0.5, maxX - 0.5], range(minZ + 1, maxZ, POST_SPACING_M));
  // The rows follow the bounding box, so posts that fall outside an irregular roof are dropped.
  for (const [x, z] of posts) if (pointInPolygon(ring, x, z)) shapes.box(0.28, 4.1, 0.28, x, 2.05, z, steel);
}

function addServiceBuilding({ shapes, stone, steel }: Plaza, ring: Ring): void {
  shapes.slab(ring, 0.075, 3.175, stone);
  const [minX, maxX, minZ, maxZ] = boundsOf(ring);
  // The strips are centred 3 cm outside the bounds and are 8 cm thick, so they reach 1 cm into the
  // box and stand out by 7 cm.
  for (const z of [minZ - 0.03, maxZ + 0.03]) {
    for (const y of [2.2, 2.5, 2.8]) shapes.box(maxX - minX, 0.07, 0.08, (minX + maxX) / 2, y, z, steel);
  }
}

function addTreeWithBench({ shapes, stone, wood, leaves, steel }: Plaza, [x, z]: PlanPoint): void {
  shapes.box(4, 0.5, 3, x, 0.28, z, stone);
  shapes.column(x, 0.2, z, 3.4, 0.16, 0.23, 5, wood);
  // The crown is stretched before it is moved; otherwise its height above the ground would be
  // stretched too. It spans from about 1.5 m to 7.3 m.
  shapes.add(new IcosahedronGeometry(2.3, 1).scale(1, 1.25, 1).translate(x, 4.4, z), leaves);
  // The planter ends 1.5 m from the trunk and the seat starts at 1.9 m, which leaves a gap of 0.4
  // m.
  shapes.box(3, 0.16, 0.6, x, 0.57, z + 2.2, wood);
  for (const side of BOTH_SIDES) shapes.box(0.22, 0.5, 0.5, x + side, 0.28, z + 2.2, steel);
}

/**
 * Creates the night lights and pools, hidden at first, and returns the function that dims them
 * together.
 */
function addLampLight(parent: Object3D, lamps: readonly Point[]): StationPlazaModel['lighting'] {
  const group = addGroup(parent, 'Taipei station plaza night lighting');
  group.userData.runtimeLighting = true;
  group.visible = false;
  const { color, brightness } = LAMP;
  const lights = createSoftLights(
    lamps.map((position) => ({ position, color })),
    { size: 1.1, minPixels: 2, maxPixels: 5, brightness, fades: true },
  );

  const rim = ellipseRing(2 * POOL.radiusM, 2 * POOL.radiusM, POOL.sides);
  // Each entry is an x offset, a z offset and an alpha. Every rim point yields one triangle with
  // the centre, so 16 sides give 48 vertices for a lamp. Alpha falls from 0.17 in the middle to 0
  // at the rim, which gives a soft edge. The material is one-sided, so reversing the order would
  // flip the side from which the pool is seen.
  const fan = rim.flatMap((point, i) => [
    [0, 0, POOL.alpha],
    [...rim[(i + 1) % rim.length], 0],
    [...point, 0],
  ]);
  const places = lamps.flatMap(([x, , z]) => fan.flatMap(([dx, dz]) => [x + dx, POOL.y, z + dz]));
  // Colours are listed in the same order as the positions, one for each vertex. They need four
  // components for the alpha to take effect.
  const colours = lamps.flatMap(() => fan.flatMap(([, , alpha]) => [...POOL.rgb, alpha]));
  const geometry = new BufferGeometry()
    .setAttribute('position', new Float32BufferAttribute(places, 3))
    .setAttribute('color', new Float32BufferAttribute(colours, 4));
  const pools = new Mesh(geometry, new MeshBasicMaterial({ vertexColors: true, transparent: true, depthWrite: false }));
  group.add(lights, pools);

  // A state without `street` counts as 0 and hides the group. At 0.5 the lights have a brightness
  // of 0.45, and the middle of a pool has an opacity of 0.085, because the material's opacity
  // multiplies the vertex alpha.
  return ({ street = 0 }) => {
    group.visible = street > 0.005;
    lights.material.uniforms.brightness.value = brightness * street;
    pools.material.opacity = street;
  };
}
