import { type Material, type Object3D, ShapeUtils, Vector2 } from 'three';
import { clipRing, edgesOf, type PlanPoint, type Polyline, signedArea } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createWallBuilder, insetOutline } from './outline-walls';
import { sceneToTerminal, terminalToScene } from './terminal-frames';

// The people mover runs through the podiums at ground level, along x in Terminal 2's coordinates.
const TRACK_Z: Partial<Record<string, number>> = { C: 161.5, D: -161.5 };
const PASSAGE = { fromX: -20, toX: 90, halfWidth: 5.1 };
const PODIUM = { foot: 0, ceiling: 5.1, top: 5.4 };
const TOP_INSET_M = 0.4; // the top ends before the walls, because its edge would shimmer through them
const POINT_PRECISION = 1e4; // points are compared after rounding to 1 / 10,000 metre
const X = 0;
const Z = 1;

type Line = readonly [PlanPoint, PlanPoint];
type PodiumShell = { outline: Polyline; walls: readonly Line[]; passageCeilings: readonly Polyline[] };

/** Builds the solid podium below a concourse. The walls above it are built elsewhere. */
export function buildConcoursePodium(group: Object3D, feature: SceneFeature, material: Material): void {
  const hasApmPassage = buildApmPassagePodium(group, feature, material);
  if (hasApmPassage) return;
  const outline = feature.points ?? [];
  const shell: PodiumShell = { outline, walls: edgesOf(outline), passageCeilings: [] };
  for (const mesh of buildShell(group, shell, material)) mesh.userData.featureId = feature.id;
}

/**
 * Builds the podium below concourse C or D, with an opening for the people mover. Returns false for other concourses.
 */
function buildApmPassagePodium(group: Object3D, feature: SceneFeature, material: Material): boolean {
  const trackZ = TRACK_Z[feature.id];
  if (trackZ === undefined) return false;
  const outline = feature.points ?? [];
  const { walls, passageAreas } = splitAtPassage(
    outline.map(([x, z]) => sceneToTerminal('T2', x, z)),
    trackZ,
  );
  const toScene = ([x, z]: PlanPoint) => terminalToScene('T2', x, z);
  const shell: PodiumShell = {
    outline,
    walls: walls.map(([a, b]): Line => [toScene(a), toScene(b)]),
    passageCeilings: passageAreas.map((area) => area.map(toScene)),
  };
  for (const mesh of buildShell(group, shell, material)) {
    mesh.name = `${feature.id} podium with APM ground passage`;
    Object.assign(mesh.userData, { featureId: feature.id, apmPassage: true });
  }
  return true;
}

/** Adds only the visible faces: walls up to the deck, the deck's edge and top, and its underside above the passage. */
function buildShell(group: Object3D, { outline, walls, passageCeilings }: PodiumShell, material: Material) {
  const shapes = createMergedShapes(group);
  const addWall = createWallBuilder(shapes, outline);
  for (const [a, b] of walls) addWall(a, b, PODIUM.foot, PODIUM.ceiling, material);
  for (const [a, b] of edgesOf(outline)) addWall(a, b, PODIUM.ceiling, PODIUM.top, material);
  const addDownwardFace = (ring: Polyline, y: number) => shapes.mappedPolygon(ring, (x, z) => [x, y, z], material);
  const addUpwardFace = (ring: Polyline, y: number) => {
    const mirroredRing = ring.map(([x, z]) => [x, -z] as const); // a mirrored outline faces the other way
    shapes.mappedPolygon(mirroredRing, (x, minusZ) => [x, y, -minusZ], material);
  };
  addUpwardFace(insetOutline(outline, TOP_INSET_M), PODIUM.top);
  for (const ceiling of passageCeilings) addDownwardFace(ceiling, PODIUM.ceiling);
  return shapes.finish();
}

/**
 * Cuts the passage for the track out of a podium at ground level. Returns the lines of the remaining walls, each in the
 * direction of the outline, and the areas of the passage.
 */
function splitAtPassage(outline: Polyline, trackZ: number): { walls: Line[]; passageAreas: readonly Polyline[] } {
  const parts = triangulate(outline).map((triangle) => cutOutPassage(triangle, trackZ));
  return {
    walls: findOuterEdges(parts.flatMap(({ solid }) => solid)),
    passageAreas: parts.flatMap(({ open }) => open),
  };
}

/** Divides an outline into triangles that run in the same direction as the outline. */
function triangulate(outline: Polyline): Polyline[] {
  const isReversed = signedArea(outline) < 0;
  const corners = outline.map(([x, z]) => new Vector2(x, z));
  return ShapeUtils.triangulateShape(corners, []).map((indices) => {
    const triangle = indices.map((i) => outline[i]);
    const isTriangleReversed = signedArea(triangle) < 0;
    return isTriangleReversed === isReversed ? triangle : triangle.reverse();
  });
}

/** Returns the edges of adjacent areas except for those between two of them, which occur once in each direction. */
function findOuterEdges(areas: readonly Polyline[]): Line[] {
  const outerEdges = new Map<string, Line>();
  for (const [a, b] of areas.flatMap(edgesOf)) {
    const [from, to] = [pointKey(a), pointKey(b)];
    if (from === to) continue;
    const isBetweenAreas = outerEdges.delete(`${to} ${from}`);
    if (!isBetweenAreas) outerEdges.set(`${from} ${to}`, [a, b]);
  }
  return [...outerEdges.values()];
}

function cutOutPassage(triangle: Polyline, trackZ: number): { solid: readonly Polyline[]; open: readonly Polyline[] } {
  const solid: PlanPoint[][] = [];
  const open: PlanPoint[][] = [];
  splitAt(triangle, X, PASSAGE.fromX, PASSAGE.toX).forEach((strip, column) => {
    splitAt(strip, Z, trackZ - PASSAGE.halfWidth, trackZ + PASSAGE.halfWidth).forEach((part, row) => {
      if (part.length >= 3) (column === 1 && row === 1 ? open : solid).push(part);
    });
  });
  return { solid, open };
}

/** Divides a convex outline into three parts: before the first limit, between the two, and after the second. */
function splitAt(outline: Polyline, axis: 0 | 1, first: number, second: number): PlanPoint[][] {
  const after = clipRing(outline, (point) => point[axis] - first);
  return [
    clipRing(outline, (point) => first - point[axis]),
    clipRing(after, (point) => second - point[axis]),
    clipRing(after, (point) => point[axis] - second),
  ];
}

function pointKey([x, z]: PlanPoint): string {
  return `${Math.round(x * POINT_PRECISION)},${Math.round(z * POINT_PRECISION)}`;
}
