/*
 * Builds Taoyuan's control tower as a generator that pauses between its heavier steps. One surface
 * function gives the points of the shaft, and the lattice and mullions ask the same function for
 * points slightly further out, so they follow every change to the shaft's form. Thin bars and cab
 * parts are collected in shared merged shapes, which become meshes only once both the lattice and
 * the cab have been added. Shadows, the feature's id and visibility distances are then set on the
 * shaft and those meshes. The interior floors come last and so don't receive these settings.
 */
import {
  BufferAttribute,
  BufferGeometry,
  CylinderGeometry,
  DoubleSide,
  Group,
  MathUtils,
  Mesh,
  type Object3D,
  SphereGeometry,
} from 'three';
import type { PlanPoint } from '../../../core/plan';

import { createMergedShapes, type MergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { computeSmoothNormals } from '../../../scene/blocks/geometry/surface-geometry';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { addInteriorFloors } from '../terminals/interior-floors';

// Distances from the tower's axis and heights above its foot, metres.
const SHAFT = { height: 57, segments: 96, flareFrom: 29, flareTo: 43, dent: 1.35 };
/**
 * Radii of the shaft's elliptical cross-section: `foot` at the ground, `foot + growth` at the end of the flare, and
 * `taper` less than that at the top.
 */
const SHAFT_RADII = {
  x: { foot: 5.6, growth: 6.5, taper: 0.7 },
  z: { foot: 5.4, growth: 5.4, taper: 0.55 },
};
/**
 * The edges of both bands become extra rings of the shaft, so the glass starts and ends exactly
 * there. Keep them off whole metres: a ring already exists at each one, and two rings at the same
 * height would enclose a strip without any height.
 */
const BANDS = [
  { from: 46.4, to: 47.65 },
  { from: 53.5, to: 54.75 },
] as const;
/**
 * Offsets are measured from the shaft's surface to the centre of a bar, so each has to exceed the
 * bar's radius. The rods clear the surface by 0.045 − 0.022 = 0.023 m and the mullions by 0.015 m.
 */
const LATTICE = {
  firstRing: 2,
  ringEvery: 2.6,
  rodRadius: 0.022,
  offset: 0.045,
  mullionRadius: 0.045,
  mullionOffset: 0.06,
};
const CAB = { foot: 57.525, top: 62.125, footRadius: 11.5, topRadius: 12.3, roofTop: 63.175, roofRadius: 12.6 };
/**
 * The slab reaches from 56.875 to 57.525 m, so it overlaps the top of the shaft at 57 m. Its
 * smaller radius of 11.5 m also exceeds the shaft's 11.4 m there, which closes the shaft's open
 * end.
 */
const CAB_FLOOR = { thickness: 0.65, bottomRadius: 11.5, topRadius: 11.65 };
const ROOF_POSTS = { fromAxis: 12.25, foot: 63.3, top: 64 };
const MAST = { height: 1.8, topRadius: 0.08, footRadius: 0.12, sides: 8 };
const CAB_BAR_RADIUS = { mullion: 0.075, roofPost: 0.025 };
const CAB_SIDES = 64;
const CAB_DEPTH_TO_WIDTH = 0.9; // the cab's plan is an ellipse
const THIN_BAR_SIDES = 5;
const LATTICE_VISIBLE_M = 1100;
const CAB_FRAME_VISIBLE_M = 1200;

type TowerMaterials = ReturnType<typeof createTowerMaterials>;
type TowerTools = MergedShapes & { mats: TowerMaterials };

/** Builds the new control tower. `bearing` is the compass heading of the scene's +x, in degrees. */
export function* buildControlTowerInSlices(group: Object3D, feature: SceneFeature, bearing = 53): SlicedBuild<Group> {
  const tower = new Group();
  tower.name = '新塔臺 · 對稱灰面、雙層窗帶與外傾管制室';
  tower.position.set(feature.center[0], 0, feature.center[1]);
  // Three.js turns +x towards −z for a positive angle about y. The default bearing of 53 gives 53
  // − 90 + 45 = 8 degrees.
  tower.rotation.y = MathUtils.degToRad(bearing - 90 + 45);
  group.add(tower);

  const mats = createTowerMaterials();
  const shapes = createMergedShapes(tower);
  const tools: TowerTools = { ...shapes, mats };
  yield* buildLattice(tools);
  buildCab(tools);
  yield;
  // The order of this array has to match the order of the keys of `faces` in `buildShaftGeometry`,
  // because the geometry's groups refer to materials by index.
  const shaft = new Mesh(buildShaftGeometry(), [mats.concrete, mats.greyFace, mats.bandGlass]);
  tower.add(shaft);
  yield;
  for (const mesh of [shaft, ...shapes.finish()]) {
    // Each material is a single shared object, so identity tells which part a mesh is. The shaft
    // has an array of materials, matches none of these comparisons, and therefore casts a shadow
    // and gets no distance limit here.
    mesh.castShadow = mesh.material !== mats.cabGlass;
    mesh.receiveShadow = false;
    mesh.userData.featureId = feature.id;
    const flags = mesh.userData as DistanceFlags;
    if (mesh.material === mats.lattice) flags.maxDistance = flags.maxCameraDistance = LATTICE_VISIBLE_M;
    if (mesh.material === mats.cabFrame) flags.maxDistance = flags.maxCameraDistance = CAB_FRAME_VISIBLE_M;
  }

  yield;
  // Both ellipses must stay inside the walls around them. Between these heights the shaft is
  // narrowest at its top, 11.4 by 10.25 m, and the cab's glass is narrowest at its foot, 11.5 by
  // 10.35 m.
  addInteriorFloors(tower, createEllipse(10.7, 9.5), 44.3, 56.8, [49.7, 53]);
  addInteriorFloors(tower, createEllipse(10.6, 9.4), 57.6, 61.9);
  return tower;
}

function createTowerMaterials() {
  // `look` is spread last, so a roughness given there replaces the default of 0.65.
  const createMaterial = (color: number, look = {}) => paletteMaterial(color, { roughness: 0.65, ...look });
  return {
    concrete: createMaterial(0xe1e2df, { metalness: 0.08 }),
    greyFace: createMaterial(0x9da6af, { roughness: 0.55, metalness: 0.25, flatShading: true }),
    cabFrame: createMaterial(0xb8bcbf),
    lattice: createMaterial(0x818d96),
    bandGlass: tagForNight(createMaterial(0x607d88, { roughness: 0.26, metalness: 0.16, side: DoubleSide }), {
      nightGlow: 0.25,
    }),
    cabGlass: tagForNight(createMaterial(0x263e4c, { roughness: 0.24, side: DoubleSide }), { nightGlow: 0.25 }),
  };
}

/**
 * Returns a point on the shaft's surface, or at a distance outside it. The shaft's plan is an ellipse that widens
 * towards the cab. Where it widens, the side with the grey face has a dent.
 */
function shaftPoint(height: number, angle: number, distanceFromSurface = 0): Point {
  // The cosine gives the flare a smooth start and end. At 36 m, `shareOfFlare` is 7 / 14 = 0.5 and
  // `wideningShare` is also 0.5, so the radius along x is 5.6 + 3.25 = 8.85 m. The taper only
  // starts at 43 m, where the flare has ended.
  const { flareFrom, flareTo } = SHAFT;
  const shareOfFlare = MathUtils.clamp((height - flareFrom) / (flareTo - flareFrom), 0, 1);
  const wideningShare = (1 - Math.cos(Math.PI * shareOfFlare)) / 2;
  const narrowingShare = MathUtils.clamp((height - flareTo) / (SHAFT.height - flareTo), 0, 1);
  const radiusHere = ({ foot, growth, taper }: typeof SHAFT_RADII.x) =>
    foot + growth * wideningShare - taper * narrowingShare;

  const dentShare = Math.max(0, -Math.cos(angle)); // deepest at −x, in the middle of the grey face
  // The sine is zero at both ends of the flare, so the dent fades into the plain ellipse above and
  // below.
  const dentDepth = SHAFT.dent * Math.sin(Math.PI * shareOfFlare) * dentShare;
  // The distance is added to both radii of the ellipse, so away from the axes it is not exactly
  // perpendicular to the surface. For offsets of a few centimetres the difference is slight.
  const outward = distanceFromSurface - dentDepth;
  return [
    Math.cos(angle) * (radiusHere(SHAFT_RADII.x) + outward),
    height,
    Math.sin(angle) * (radiusHere(SHAFT_RADII.z) + outward),
  ];
}

const angleAt = (segment: number): number => (segment / SHAFT.segments) * Math.PI * 2;
const isInBand = (height: number): boolean => BANDS.some(({ from, to }) => height >= from && height <= to);
/** Whether a point is on the grey face, which covers about half of the shaft and has wavy edges. */
const isOnGreyFace = (height: number, angle: number): boolean =>
  Math.cos(angle) < -0.1 + 0.18 * Math.sin((2 * Math.PI * height) / SHAFT.height);

/** Builds the shaft as one smooth surface with three material groups: concrete, grey face and window bands. */
function buildShaftGeometry(): BufferGeometry {
  // The height has to be a whole number, otherwise the last ring would stop below the top. With
  // both band edges added there are 58 + 4 = 62 rings. The sort needs its comparison function, as
  // the default one would order the numbers as text.
  const wholeMetres = Array.from({ length: SHAFT.height + 1 }, (_, i) => i);
  const heights = [...wholeMetres, ...BANDS.flatMap(({ from, to }) => [from, to])].sort((a, b) => a - b);
  const positions = new Float32Array(heights.length * SHAFT.segments * 3);
  heights.forEach((height, ring) => {
    for (let segment = 0; segment < SHAFT.segments; segment++) {
      positions.set(shaftPoint(height, angleAt(segment)), (ring * SHAFT.segments + segment) * 3);
    }
  });

  const faces: Record<'concrete' | 'greyFace' | 'glass', number[]> = { concrete: [], greyFace: [], glass: [] };
  // Glass is tested first because the bands run all around the shaft, across the grey face as well
  // as the concrete.
  const faceAt = (height: number, angle: number): keyof typeof faces => {
    if (isInBand(height)) return 'glass';
    return isOnGreyFace(height, angle) ? 'greyFace' : 'concrete';
  };
  for (let ring = 1; ring < heights.length; ring++) {
    // Each quad is classified at its centre. A ring on a band's edge belongs to the strips on both
    // sides, so testing the ring itself would turn a strip outside the band into glass.
    const middle = (heights[ring - 1] + heights[ring]) / 2;
    for (let segment = 0; segment < SHAFT.segments; segment++) {
      // The last segment joins up with the first, so the ring has no seam of duplicate vertices.
      const next = (segment + 1) % SHAFT.segments;
      const [below, above] = [(ring - 1) * SHAFT.segments, ring * SHAFT.segments];
      const face = faces[faceAt(middle, angleAt(segment + 0.5))];
      // Two triangles per quad, wound so that their front faces outward.
      face.push(below + segment, above + segment, above + next, below + segment, above + next, below + next);
    }
  }

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setIndex(Object.values(faces).flat());
  let start = 0;
  // The corners of the three materials lie one after another in the index, in the order of the
  // keys, and each group covers its own stretch.
  Object.values(faces).forEach((corners, materialIndex) => {
    geometry.addGroup(start, corners.length, materialIndex);
    start += corners.length;
  });
  // Neighbouring quads share vertices even where the material changes, so these normals run
  // smoothly across the borders. The grey face has `flatShading` and is lit by facets instead.
  geometry.setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, geometry.index!.array), 3));
  return geometry;
}

/** Adds the thin rods in front of the grey face and the mullions of the window bands. */
function* buildLattice({ strut, mats }: TowerTools): SlicedBuild<void> {
  const { firstRing, ringEvery, rodRadius, offset, mullionRadius, mullionOffset } = LATTICE;
  const addRod = (a: Point, b: Point) => strut(a, b, rodRadius, mats.lattice, THIN_BAR_SIDES);
  // Rings lie at 2, 4.6, 7.2 m and so on. The one at 54 m falls within the upper band and is
  // skipped.
  for (let height = firstRing; height < SHAFT.height; height += ringEvery) {
    if (isInBand(height)) continue;
    yield;
    for (let segment = 0; segment < SHAFT.segments; segment++) {
      if (!isOnGreyFace(height, angleAt(segment + 0.5))) continue;
      // The ends use the same angles as the shaft's vertices, so a rod runs along its facet and
      // doesn't cut into it.
      addRod(shaftPoint(height, angleAt(segment), offset), shaftPoint(height, angleAt(segment + 1), offset));
    }
  }
  for (let segment = 0; segment < SHAFT.segments; segment += 4) {
    yield;
    const angle = angleAt(segment);
    // Upright rods consist of one-metre pieces, so each piece can follow the flare and stop at the
    // wavy edge. Pieces are tested at their middle: those from 46 to 48 m and from 53 to 55 m are
    // left out for the bands.
    for (let height = 1; height < SHAFT.height; height++) {
      if (isInBand(height + 0.5) || !isOnGreyFace(height + 0.5, angle)) continue;
      addRod(shaftPoint(height, angle, offset), shaftPoint(height + 1, angle, offset));
    }
  }
  // Every second segment gives 48 mullions per band, all around the shaft.
  for (let segment = 0; segment < SHAFT.segments; segment += 2) {
    const angle = angleAt(segment);
    for (const { from, to } of BANDS) {
      const [foot, top] = [shaftPoint(from, angle, mullionOffset), shaftPoint(to, angle, mullionOffset)];
      strut(foot, top, mullionRadius, mats.lattice, THIN_BAR_SIDES);
    }
  }
}

/**
 * Adds the control room: a floor, glass that leans outward, a roof with a flat dome, mullions, roof posts and a mast.
 */
function buildCab({ add, strut, column, mats }: TowerTools): void {
  const { foot, top, footRadius, topRadius, roofTop, roofRadius } = CAB;
  const createDrum = (bottomY: number, topY: number, radiusAtBottom: number, radiusAtTop: number, isOpen = false) =>
    new CylinderGeometry(radiusAtTop, radiusAtBottom, topY - bottomY, CAB_SIDES, 1, isOpen)
      .scale(1, 1, CAB_DEPTH_TO_WIDTH)
      .translate(0, (bottomY + topY) / 2, 0);
  add(createDrum(foot - CAB_FLOOR.thickness, foot, CAB_FLOOR.bottomRadius, CAB_FLOOR.topRadius), mats.concrete);
  add(createDrum(foot, top, footRadius, topRadius, true), mats.cabGlass);
  add(createDrum(top, roofTop, topRadius, roofRadius), mats.concrete);
  // The upper half of a unit sphere, flattened to a height of 0.3 m. Scaling has to come before
  // moving: the other way round, the base at 63.175 m would shrink to about 19 m.
  const dome = new SphereGeometry(1, CAB_SIDES, 10, 0, Math.PI * 2, 0, Math.PI / 2);
  add(dome.scale(roofRadius, 0.3, roofRadius * CAB_DEPTH_TO_WIDTH).translate(0, roofTop, 0), mats.concrete);

  // Points on a unit circle, used as 48 directions. `pointOnCab` flattens them by the same factor
  // as the drums, so the mullions lean with the glass from its foot to its top.
  const directions = createEllipse(1, 1);
  for (const [dx, dz] of directions) {
    const pointOnCab = (fromAxis: number, y: number): Point => [fromAxis * dx, y, fromAxis * CAB_DEPTH_TO_WIDTH * dz];
    const addBar = (from: Point, to: Point, barRadius: number) =>
      strut(from, to, barRadius, mats.cabFrame, THIN_BAR_SIDES);
    addBar(pointOnCab(footRadius, foot), pointOnCab(topRadius, top), CAB_BAR_RADIUS.mullion);
    const postFoot = pointOnCab(ROOF_POSTS.fromAxis, ROOF_POSTS.foot);
    const postTop = pointOnCab(ROOF_POSTS.fromAxis, ROOF_POSTS.top);
    addBar(postFoot, postTop, CAB_BAR_RADIUS.roofPost);
  }
  column(0, ROOF_POSTS.foot, 0, MAST.height, MAST.topRadius, MAST.footRadius, MAST.sides, mats.cabFrame);
}

const createEllipse = (halfWidth: number, halfDepth: number): PlanPoint[] =>
  Array.from({ length: 48 }, (_, i) => {
    const angle = (i / 48) * Math.PI * 2;
    return [halfWidth * Math.cos(angle), halfDepth * Math.sin(angle)];
  });
