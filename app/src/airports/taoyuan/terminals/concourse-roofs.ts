import { DoubleSide, Group, type Material, Mesh, type Object3D } from 'three';
import { boundsOf, edgesOf, type PlanPoint, type Polyline, pointInPolygon } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial } from '../palette';
import { createWallBuilder } from './outline-walls';
import { buildRolledEaveGeometry } from './rolled-eaves';
import { placeInTerminalFrame, sceneToTerminal, type TerminalFrameName } from './terminal-frames';

const roofOpeningConcourses: ReadonlySet<string> = new Set(['C', 'D', 'T3N', 'T3S']);

const SLAB = { below: 0.5, above: 0.3 }; // how far the roof slab reaches below and above the top of the walls
const FLOOR_BELOW_M = 0.12;
const GRILLE = { width: 0.18, height: 0.12, every: 0.65, first: 0.35, gap: 0.2, belowTop: 0.2 };
const VENTS = { startGap: 44, spacing: 76, endGap: 28, size: 5.5, offset: 3.7 };
const SLOTS = {
  startGap: 18,
  spacing: 6,
  endGap: 16,
  freeMiddleHalfWidth: 26, // the link bridges meet the concourse there
  width: 3.8,
  depth: 0.75,
  rowOffsetsZ: [-6, -3, 0, 3, 6],
};

type Opening = { x: number; z: number; width: number; depth: number };

/**
 * Builds the whole roof of a concourse, with vents or slots where no terrace stands on it. Returns false if the feature
 * has a plain roof, which the caller must build.
 */
export function buildConcourseRoofOpenings(
  group: Object3D,
  feature: SceneFeature,
  roof: Material,
  terraces: readonly Polyline[] = [],
): boolean {
  if (!roofOpeningConcourses.has(feature.id)) return false;
  const isT3 = feature.id.startsWith('T3');
  const frame: TerminalFrameName = isT3 ? 'T3' : 'T2';
  const parent = placeInTerminalFrame(new Group(), frame);
  parent.name = `${feature.name ?? feature.id} · ${isT3 ? '分段狹長屋頂孔' : '矩形通風格柵'}`;
  group.add(parent);

  const toLocal = ([x, z]: PlanPoint) => sceneToTerminal(frame, x, z);
  const outline = (feature.points ?? []).map(toLocal);
  const coveredAreas = terraces.map((terrace) => terrace.map(toLocal));
  const isOnOpenRoof = ([x, z]: PlanPoint) =>
    pointInPolygon(outline, x, z) && !coveredAreas.some((area) => pointInPolygon(area, x, z));
  const plannedOpenings = isT3 ? planRoofSlots(outline) : planRoofVents(outline);
  const openings = plannedOpenings.filter((opening) => cornersOf(opening).every(isOnOpenRoof));
  const height = feature.height ?? 0;
  const [bottom, top] = [height - SLAB.below, height + SLAB.above];

  const shapes = createMergedShapes(parent);
  buildSlab(shapes, outline, openings, bottom, top, roof);
  if (!isT3) {
    const eave = paletteMaterial(0xffffff, { roughness: 0.76, metalness: 0.17, vertexColors: true });
    eave.name = 'T2 rolled aluminium inner eave';
    const sideOfTerminal = feature.id === 'C' ? 1 : -1; // concourse C lies towards +z, D towards −z
    parent.add(new Mesh(buildRolledEaveGeometry(outline, top, sideOfTerminal), eave));
  }

  const floor = paletteMaterial(0x3e4a50, { roughness: 0.9, side: DoubleSide });
  const bars = paletteMaterial(0x899397, { roughness: 0.8 });
  for (const opening of openings) {
    const [a, b, c, d] = cornersOf(opening).map(([x, z]) => [x, bottom - FLOOR_BELOW_M, z] as const);
    shapes.quad(d, c, b, a, floor);
    if (!isT3) addGrille(shapes, opening, top - GRILLE.belowTop, bars);
  }
  shapes.finish();
  parent.traverse((object) => {
    if (object instanceof Mesh) object.userData.featureId = feature.id;
  });
  return true;
}

/**
 * Adds the roof slab. Only its top has holes. Its underside needs none, because each opening has a floor of its own, so
 * that the underside can't be seen from above.
 */
function buildSlab(
  shapes: MergedShapes,
  outline: Polyline,
  openings: readonly Opening[],
  bottom: number,
  top: number,
  roof: Material,
): void {
  const holes = openings.map(cornersOf);
  shapes.add(buildPolygonGeometry([[outline, ...holes]], top), roof);
  shapes.mappedPolygon(outline, (x, z) => [x, bottom, z], roof);
  const addRim = createWallBuilder(shapes, outline);
  for (const [a, b] of edgesOf(outline)) addRim(a, b, bottom, top, roof);
  for (const hole of holes) {
    const addSide = createWallBuilder(shapes, hole);
    // the reversed order makes the side face inward
    for (const [a, b] of edgesOf(hole)) addSide(b, a, bottom - FLOOR_BELOW_M, top, roof);
  }
}

/** Plans groups of four square vents along the middle of the concourse. */
function planRoofVents(outline: Polyline): Opening[] {
  const { size, offset } = VENTS;
  return listCentreLinePoints(outline, VENTS).flatMap(([x, z]) =>
    [-offset, offset].flatMap((dx) =>
      [-offset, offset].map((dz) => ({ x: x + dx, z: z + dz, width: size, depth: size })),
    ),
  );
}

/** Plans rows of narrow openings along the roof, except where the link bridges meet the concourse. */
function planRoofSlots(outline: Polyline): Opening[] {
  const { width, depth, rowOffsetsZ, freeMiddleHalfWidth } = SLOTS;
  return listCentreLinePoints(outline, SLOTS)
    .filter(([x]) => Math.abs(x) >= freeMiddleHalfWidth)
    .flatMap(([x, z]) => rowOffsetsZ.map((dz) => ({ x, z: z + dz, width, depth })));
}

function listCentreLinePoints(
  outline: Polyline,
  gaps: { startGap: number; spacing: number; endGap: number },
): PlanPoint[] {
  const [minX, maxX] = boundsOf(outline);
  const end = maxX - gaps.endGap;
  const centrePoints: PlanPoint[] = [];
  for (let x = minX + gaps.startGap; x < end; x += gaps.spacing) {
    const z = widestSpanCentre(outline, x);
    if (z !== undefined) centrePoints.push([x, z]);
  }
  return centrePoints;
}

/** Returns the z of the concourse's middle at x. Projecting parts beside it are ignored. */
function widestSpanCentre(outline: Polyline, x: number): number | undefined {
  const crossings: number[] = [];
  for (const [[ax, az], [bx, bz]] of edgesOf(outline)) {
    if (ax > x !== bx > x) crossings.push(az + ((bz - az) * (x - ax)) / (bx - ax));
  }
  crossings.sort((a, b) => a - b);
  let widest = 0;
  let centre: number | undefined;
  for (let i = 1; i < crossings.length; i += 2) {
    const span = crossings[i] - crossings[i - 1];
    if (centre !== undefined && span <= widest) continue;
    widest = span;
    centre = (crossings[i] + crossings[i - 1]) / 2;
  }
  return centre;
}

function cornersOf({ x, z, width, depth }: Opening): PlanPoint[] {
  return [
    [x - width / 2, z - depth / 2],
    [x + width / 2, z - depth / 2],
    [x + width / 2, z + depth / 2],
    [x - width / 2, z + depth / 2],
  ];
}

function addGrille(shapes: MergedShapes, { x, z, width, depth }: Opening, y: number, material: Material): void {
  for (let offset = GRILLE.first - width / 2; offset < width / 2; offset += GRILLE.every) {
    shapes.box(GRILLE.width, GRILLE.height, depth - GRILLE.gap, x + offset, y, z, material);
  }
}
