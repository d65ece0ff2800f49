import { type Material, type Object3D, ShapeUtils, Vector2 } from 'three';
import type { PlanPoint, SceneFeature } from '../../scene/scene-data';
import { extrudeOutline } from './build-operations';
import { createMergedShapes } from './merged-shapes';
import { createWallBuilder } from './outline-walls';
import { sceneToTerminal, terminalToScene } from './terminal-frames';

// The people mover runs through the podiums at ground level, along x in the frame of Terminal 2.
const TRACK_Z: Partial<Record<string, number>> = { C: 161.5, D: -161.5 };
const PASSAGE = { fromX: -20, toX: 90, halfWidth: 5.1 };
const PODIUM = { foot: 0.2, deck: 5.1, top: 5.4 };
const SAME_POINT = 1e4; // parts of a metre
const X = 0;
const Z = 1;

/** The podium under concourse C or D, open where the people mover runs. False when the feature has no such podium. */
export function buildApmPassagePodium(group: Object3D, feature: SceneFeature, material: Material): boolean {
  const trackZ = TRACK_Z[feature.id];
  if (trackZ === undefined) return false;
  const outline = (feature.points ?? []).map(([x, z]) => sceneToTerminal('T2', x, z));
  const shapes = createMergedShapes(group);
  const addWall = createWallBuilder(shapes, outline);
  for (const [a, b] of wallLines(outline, trackZ)) {
    addWall(terminalToScene('T2', ...a), terminalToScene('T2', ...b), PODIUM.foot, PODIUM.deck, material);
  }
  shapes.add(extrudeOutline(feature.points ?? [], PODIUM.top - PODIUM.deck, PODIUM.deck), material);
  for (const mesh of shapes.finish()) {
    mesh.name = `${feature.id} podium with APM ground passage`;
    Object.assign(mesh.userData, { featureId: feature.id, apmPassage: true });
  }
  return true;
}

/** The outer edges of what is solid at ground level, each running the way the outline does. */
function wallLines(outline: PlanPoint[], trackZ: number): (readonly [PlanPoint, PlanPoint])[] {
  const corners = outline.map(([x, z]) => new Vector2(x, z));
  const isTurned = ShapeUtils.area(corners) < 0; // triangles always run counter-clockwise
  const edges = new Map<string, readonly [PlanPoint, PlanPoint]>();
  for (const triangle of ShapeUtils.triangulateShape(corners, [])) {
    const piece = triangle.map((corner) => outline[corner]);
    if (isTurned !== ShapeUtils.area(triangle.map((corner) => corners[corner])) < 0) piece.reverse();
    for (const solid of solidPieces(piece, trackZ)) {
      solid.forEach((a, i) => {
        const b = solid[(i + 1) % solid.length];
        const [from, to] = [pointKey(a), pointKey(b)];
        // an edge between two pieces is run along in both directions and is no wall
        if (from !== to && !edges.delete(`${to} ${from}`)) edges.set(`${from} ${to}`, [a, b]);
      });
    }
  }
  return [...edges.values()];
}

function solidPieces(triangle: PlanPoint[], trackZ: number): PlanPoint[][] {
  const [north, south] = [trackZ - PASSAGE.halfWidth, trackZ + PASSAGE.halfWidth];
  return splitAt(triangle, X, [PASSAGE.fromX, PASSAGE.toX]).flatMap((strip, column) =>
    splitAt(strip, Z, [north, south]).filter((piece, row) => piece.length >= 3 && !(column === 1 && row === 1)),
  );
}

/** Three pieces of a convex outline: before the first limit, between the two, and after the second. */
function splitAt(outline: PlanPoint[], axis: 0 | 1, [first, second]: [number, number]): PlanPoint[][] {
  const after = clip(outline, axis, first, 1);
  return [clip(outline, axis, first, -1), clip(after, axis, second, -1), clip(after, axis, second, 1)];
}

/** What of a convex outline lies beyond a limit, on the side that `side` names. */
function clip(outline: PlanPoint[], axis: 0 | 1, limit: number, side: -1 | 1): PlanPoint[] {
  return outline.flatMap((a, i) => {
    const b = outline[(i + 1) % outline.length];
    const [overA, overB] = [(a[axis] - limit) * side, (b[axis] - limit) * side];
    const kept: PlanPoint[] = overA >= 0 ? [a] : [];
    if (overA * overB >= 0) return kept;
    const t = overA / (overA - overB);
    const crossing: PlanPoint = [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
    crossing[axis] = limit;
    return [...kept, crossing];
  });
}

function pointKey([x, z]: PlanPoint): string {
  return `${Math.round(x * SAME_POINT)},${Math.round(z * SAME_POINT)}`;
}
