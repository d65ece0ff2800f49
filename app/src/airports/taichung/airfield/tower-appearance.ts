/*
 * Models the control tower at the origin from boxes, struts and quads, in three meshes: shaft,
 * glazing and fittings. The shaft keeps a texture, whereas the many paints of the fittings are
 * baked into vertex colours so that one material is enough. The glazing and its frame are derived
 * from the same list of cab walls, so they stay aligned. The footprint is shared with the code
 * that places the tower, and the merging function is reused there to join glazing and fittings.
 */
import {
  type BufferGeometry,
  type Color,
  DoubleSide,
  Float32BufferAttribute,
  Group,
  Mesh,
  MeshStandardMaterial,
  RepeatWrapping,
} from 'three';
import { boundsRing, distance, edgesOf, type PlanPoint, type Polyline, rangeInclusive } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes, lerpPoint, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { atHeight } from '../sheets';
import { createPixelTexture, createPlainMaterial } from '../site';
import { buildCamouflageTexture } from './camouflage';
import { taichungTowerProfile as dimensions } from './tower-records';

export type TowerAppearance = ReturnType<typeof buildTaichungTowerAppearance>;
/**
 * Has the same keys as `COLORS`, so a new colour there becomes a new paint without further
 * changes.
 */
type Paints = Record<keyof typeof COLORS, MeshStandardMaterial>;
type PlainMesh = Mesh<BufferGeometry, MeshStandardMaterial>;

const COLORS = {
  plinth: 0x8c9678,
  platform: 0x4f6444,
  cab: 0x3c6048,
  frame: 0xb1b28a,
  lintel: 0x49654b,
  roof: 0x44634c,
  antenna: 0x8f9d99,
  rail: 0xa4aba0,
  louvre: 0x273c32,
  panel: 0x7f8f7c,
};
// All sizes and positions are in metres and estimated by eye. Positions are relative to the centre of the shaft's foot.
const CORNER_CUT_M = 0.8;
/**
 * Heights of the lower and upper edge of the glass. The roof slab starts at `lintel`.
 */
const CAB = { sill: 23.35, lintel: 27.8 };
/**
 * `rails` and `post` are heights above the railing's base.
 */
const RAILING = { rails: [0.48, 1.02], post: 1.04, maxSpacingM: 1.15 };
/**
 * Lengths are measured from the roof. The first antenna is the mast: 28.2 + 6 gives the 34.2 m of
 * `mast_top_m`, so these values must change together.
 */
const ANTENNAS = [
  { x: 0, z: 0, length: 6, radius: 0.055 },
  { x: 2.4, z: 0.8, length: 4.2, radius: 0.04 },
  { x: -3.5, z: 1, length: 3.1, radius: 0.035 },
  { x: 3, z: -2.8, length: 2.5, radius: 0.03 },
  { x: -2, z: -3, length: 2.1, radius: 0.03 },
  { x: 4, z: 2.3, length: 1.7, radius: 0.03 },
];

const [HALF_WIDTH_M, HALF_DEPTH_M] = [dimensions.shaft_width_m / 2, dimensions.shaft_depth_m / 2];
export const towerFootprint = boundsRing([-HALF_WIDTH_M, HALF_WIDTH_M, -HALF_DEPTH_M, HALF_DEPTH_M]);

/** The tower was first modelled without a position on the map. `control-tower.ts` places it. */
const MODEL_NAME = 'RCMQ unplaced control tower appearance study';
const MODEL_STATUS = {
  privateAcceptanceOnly: true,
  published: false,
  units: 'estimated metres',
  accuracy: '依使用者照片的外觀估計；未定位、未實測，不含運行或天線功能推定。',
};

/** Builds the tower at the origin: a camouflaged shaft, and on it a glazed cab whose walls lean outwards. */
export function buildTaichungTowerAppearance() {
  const root = new Group();
  root.name = MODEL_NAME;
  root.userData = { ...dimensions, ...MODEL_STATUS };
  const shaft = addShaft(root);
  const glazing = addCabGlazing(root);
  const fittings = addFittings(root);

  function dispose(): void {
    // Reads the children at the time of the call, so a merged mesh that has replaced others in
    // `root` is released too. Emptying the list makes a second call harmless.
    for (const { geometry, material } of root.children.splice(0) as PlainMesh[]) {
      geometry.dispose();
      // Disposing of a material does not free its texture, so the texture is released separately.
      material.map?.dispose();
      material.dispose();
    }
    root.removeFromParent();
  }
  return { root, profile: dimensions, shaft, glazing, fittings, dispose };
}

/** Merges meshes of different colours into one, which keeps the colours in its vertices. */
export function mergeWithVertexColors(
  meshes: readonly PlainMesh[],
  material: MeshStandardMaterial,
  name: string,
): PlainMesh {
  // The given meshes are used up: they lose their texture coordinates, materials and parents. The
  // result has no parent, so the caller must add it. `material` needs `vertexColors`, or the baked
  // colours do not show.
  for (const mesh of meshes) {
    const { geometry, material: ownMaterial } = mesh;
    // Geometries can be merged only if they have the same attributes, and the merged mesh has no
    // texture.
    geometry.deleteAttribute('uv');
    // A mesh merged earlier already holds several colours, which one uniform colour would
    // overwrite.
    if (!ownMaterial.vertexColors) setColorOfAllVertices(geometry, ownMaterial.color);
    // The target material may belong to one of the meshes and must survive.
    if (ownMaterial !== material) ownMaterial.dispose();
    mesh.removeFromParent();
  }
  const merged = new Mesh(mergeAndDispose(meshes.map(({ geometry }) => geometry)), material);
  merged.name = name;
  merged.castShadow = merged.receiveShadow = true;
  return merged;
}

function setColorOfAllVertices(geometry: BufferGeometry, color: Color): void {
  const colors = new Float32Array(geometry.getAttribute('position').count * 3);
  for (let i = 0; i < colors.length; i += 3) color.toArray(colors, i);
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
}

function addShaft(root: Group): PlainMesh {
  const map = createPixelTexture(buildCamouflageTexture());
  map.wrapS = RepeatWrapping;
  const paint = new MeshStandardMaterial({ map, roughness: 0.95, name: 'Estimated camouflage shaft' });

  const shapes = createMergedShapes(root);
  const { shaft_height_m: top, shaft_width_m, shaft_depth_m } = dimensions;
  // The texture runs once round the shaft: 2 × (8 + 7) = 30 m, so a wall 8 m wide takes 8/30 of it
  // and the pattern continues across the corners.
  const circumference = 2 * (shaft_width_m + shaft_depth_m);
  let textureStart = 0;
  for (const [from, to] of edgesOf(towerFootprint)) {
    const textureEnd = textureStart + distance(from, to) / circumference;
    // The quad below starts at `to`, so the horizontal range is given end first. Reversing the
    // corners would mean reversing this as well.
    const textureArea = [textureEnd, 0, textureStart, 1] as const;
    shapes.quad(atHeight(to, 0), atHeight(from, 0), atHeight(from, top), atHeight(to, top), paint, textureArea);
    textureStart = textureEnd;
  }
  return shapes.finish()[0] as PlainMesh;
}

function addCabGlazing(root: Group): PlainMesh {
  const glass = new MeshStandardMaterial({ color: 0x173e39, roughness: 0.27, metalness: 0.18, side: DoubleSide });
  glass.name = 'Outward sloping dark glazing; no interior inferred'; // the rooms behind the glass are not modelled
  const shapes = createMergedShapes(root);
  for (const { sill, lintel } of listCabWalls()) shapes.quad(sill[0], lintel[0], lintel[1], sill[1], glass);
  return shapes.finish()[0] as PlainMesh;
}

function addFittings(root: Group): PlainMesh {
  const paints = Object.fromEntries(
    Object.entries(COLORS).map(([part, color]) => [part, createPlainMaterial(color)]),
  ) as Paints;
  const shapes = createMergedShapes(root);
  const { box, strut } = shapes;
  const roofY = dimensions.roof_height_m;

  // The first three numbers are the box's size and the next three its centre: 0.2 m high, centred
  // at 0.1, the plinth stands on the ground.
  box(8.2, 0.2, 7.2, 0, 0.1, 0, paints.plinth);
  box(11.1, 0.42, 9.6, 0, 22.15, 0, paints.platform);
  // Reaches from 22.325 to 23.375 m and so overlaps the platform below and the sill above, which
  // leaves no gap.
  box(8.55, 1.05, 7.35, 0, 22.85, 0, paints.cab);
  addRailing(shapes, chamferedRing(10.9, 9.4), 22.37, paints);
  listCabWalls().forEach(({ sill, lintel }, side) => {
    // Draws the post at the wall's first corner; the next wall supplies the one at the other end.
    strut(sill[0], lintel[0], 0.085, paints.frame);
    strut(...sill, 0.085, paints.frame);
    strut(...lintel, 0.085, paints.lintel);
    // Even sides are the four long walls, which get a post in the middle. Odd sides are the cut
    // corners, about 1.13 m long.
    if (side % 2 === 0) strut(lerpPoint(...sill, 0.5), lerpPoint(...lintel, 0.5), 0.07, paints.frame);
  });

  const roof = chamferedRing(11.2, 9.55);
  shapes.slab(roof, CAB.lintel, roofY, paints.roof);
  addRailing(shapes, chamferedRing(10.95, 9.3), roofY, paints);

  for (const { x, z, length, radius } of ANTENNAS) strut([x, roofY, z], [x, roofY + length, z], radius, paints.antenna);
  // rungs of the mast
  for (const y of rangeInclusive(29, 33.5, 0.75)) strut([0, y, 0], [0.45, y, 0], 0.022, paints.rail);
  strut([0, 28.3, 0], [-1.6, 28.3, 1.4], 0.025, paints.rail); // stay of the mast
  // The louvres start at 4.025 − 0.0175 = 4.0075 m, just clear of the shaft's face at 4 m, so the
  // two do not share a plane.
  for (const y of [5, 10.5, 16]) box(0.035, 1.05, 0.26, 4.025, y, 0.9, paints.louvre);
  for (const x of [-3, -1, 1, 3]) box(0.65, 0.5, 0.15, x, 23, -3.78, paints.panel);

  // The material is new and belongs to none of the meshes, so the separate paints are all disposed
  // of.
  const fittings = mergeWithVertexColors(
    shapes.finish() as PlainMesh[],
    new MeshStandardMaterial({ vertexColors: true, roughness: 0.83 }),
    'Merged exterior platforms frames railings and antenna silhouettes',
  );
  root.add(fittings);
  return fittings;
}

function addRailing({ strut }: MergedShapes, ring: Polyline, base: number, { rail }: Paints): void {
  for (const [from, to] of edgesOf(ring)) {
    for (const height of RAILING.rails) strut(atHeight(from, base + height), atHeight(to, base + height), 0.035, rail);
    // Rounding up keeps the gaps within the maximum: an edge of 9.3 m gets 9 posts, about 1.03 m
    // apart. The loop leaves out the end point, where the next edge sets its first post.
    const posts = Math.ceil(distance(from, to) / RAILING.maxSpacingM);
    for (let post = 0; post < posts; post++) {
      const foot = lerpPoint(atHeight(from, base), atHeight(to, base), post / posts);
      strut(foot, [foot[0], base + RAILING.post, foot[2]], 0.04, rail);
    }
  }
}

function listCabWalls() {
  const lintels = edgesOf(chamferedRing(10.8, 9.15).map((corner) => atHeight(corner, CAB.lintel)));
  const sills = edgesOf(chamferedRing(8.7, 7.4).map((corner) => atHeight(corner, CAB.sill)));
  // Pairs the edges by index, which works because both rings list eight corners in the same order.
  // The wider lintel ring makes the long walls lean out, by 1.05 m at the sides.
  return sills.map((sill, side) => ({ sill, lintel: lintels[side] }));
}

/**
 * Returns a rectangle with its corners cut off, starting with a long edge at −z; the test for even
 * sides of the cab depends on this start. Both measures must exceed 1.6 m, twice the cut. For 8.7
 * × 7.4 the first corner is (−3.55, −3.7).
 */
function chamferedRing(width: number, depth: number): PlanPoint[] {
  const [x, z, cut] = [width / 2, depth / 2, CORNER_CUT_M];
  // biome-ignore format: round the outline
  return [[cut - x, -z], [x - cut, -z], [x, cut - z], [x, z - cut], [x - cut, z], [cut - x, z], [-x, z - cut], [-x, cut - z]];
}
