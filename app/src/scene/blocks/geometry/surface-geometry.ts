import { BufferAttribute, BufferGeometry, type Material, Mesh, type Object3D, ShapeUtils, Vector2 } from 'three';
import {
  boundsRing,
  edgesOf,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  ribbonCorners,
} from '../../../core/plan';

/** Heights in metres above the ground plane: layers that overlap in plan never share one. */
export const surfaceLayerHeights = {
  apron: 0.02,
  plannedApron: 0.045, // aprons of works that are not built yet
  road: 0.07,
  roadPaint: 0.09,
  taxiway: 0.12,
  taxiPaint: 0.15,
  standPaint: 0.17,
  gatePaint: 0.19,
  runway: 0.24,
  runwayPaint: 0.28,
} as const;

const SLIVER_M2 = 1e-8;

/**
 * A flat strip along a line, facing up. `width` is the full width; width and height are one number for the whole
 * strip or one for each input point. Positions and normals only.
 */
export function buildRibbonGeometry(
  points: Polyline,
  width: number | readonly number[],
  height: number | readonly number[],
): BufferGeometry {
  const corners = ribbonCorners(points, width, height);
  return smoothSurface(corners, ribbonIndex(corners.length / 6));
}

/** Flat strips along many lines as one geometry. */
export function buildRibbonsGeometry(lines: readonly Polyline[], width: number, height: number): BufferGeometry {
  const strips = lines.map((line) => ribbonCorners(line, width, height));
  const positions = new Float32Array(strips.reduce((sum, strip) => sum + strip.length, 0));
  const index: number[] = [];
  let first = 0;
  for (const strip of strips) {
    positions.set(strip, first * 3);
    const corners = ribbonIndex(strip.length / 6);
    for (let i = 0; i < corners.length; i++) index.push(first + corners[i]);
    first += strip.length / 3;
  }
  return smoothSurface(positions, index);
}

/** The triangles between `pairs` pairs of corners. */
export function ribbonIndex(pairs: number): Uint32Array<ArrayBuffer> {
  const index = new Uint32Array(Math.max(0, pairs - 1) * 6);
  for (let at = 0, k = 0; at < index.length; at += 6, k += 2) {
    index[at] = k;
    index[at + 1] = index[at + 4] = k + 2;
    index[at + 2] = index[at + 3] = k + 1;
    index[at + 5] = k + 3;
  }
  return index;
}

/** Flat polygons with their holes open, facing up whichever way the rings wind; texture coordinates are (x, −z). */
export function buildPolygonGeometry(polygons: PolygonSet, height: number): BufferGeometry {
  let max = 0;
  for (const rings of polygons) for (const ring of rings) max += ring.length + 2; // a hole adds two triangles
  const positions = new Float32Array(max * 3);
  const uvs = new Float32Array(max * 2);
  const index = new Uint32Array(max * 3);
  let corners = 0;
  let used = 0;
  for (const rings of polygons) {
    const first = corners;
    const outline = rings.length > 0 ? ringCorners(rings[0]) : [];
    const holes = rings.slice(1).map(ringCorners);
    const triangles = ShapeUtils.triangulateShape(outline, holes);
    const plan = holes.length > 0 ? outline.concat(...holes) : outline;
    for (const { x, y } of plan) {
      positions[corners * 3] = x;
      positions[corners * 3 + 1] = height;
      positions[corners * 3 + 2] = -y;
      uvs[corners * 2] = x;
      uvs[corners * 2 + 1] = y;
      corners++;
    }
    for (const triangle of triangles) {
      const a = triangle[0];
      const b = triangle[1];
      const c = triangle[2];
      const up = upwardArea(plan[a], plan[b], plan[c]);
      if (Math.abs(up) < SLIVER_M2) continue;
      index[used] = first + a;
      index[used + 1] = first + (up > 0 ? b : c);
      index[used + 2] = first + (up > 0 ? c : b);
      used += 3;
    }
  }
  const normals = new Float32Array(corners * 3);
  for (let i = 1; i < normals.length; i += 3) normals[i] = 1;
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions.slice(0, corners * 3), 3));
  geometry.setIndex(compactIndex(index.subarray(0, used), corners));
  geometry.setAttribute('normal', new BufferAttribute(normals, 3));
  geometry.setAttribute('uv', new BufferAttribute(uvs.slice(0, corners * 2), 2));
  return geometry;
}

const HORIZON_M = 100_000;
const EDGE_STEP_M = 320;
// Fine next to the model, doubling towards the horizon.
const RING_FRACTIONS = [0, 0.0025, 0.005, 0.01, 0.02, 0.04, 0.08, 0.16, 0.32, 0.64, 1];

/** The ground from the edge of the mapped model to the horizon. The scene origin must lie inside `bounds`. */
export function addOuterGround(group: Object3D, material: Material, bounds: PlanBounds, height: number): Mesh {
  const edge = boundsEdge(bounds);
  const count = edge.length;
  const positions: number[] = [];
  const index: number[] = [];
  RING_FRACTIONS.forEach((fraction, ring) => {
    edge.forEach(([x, z], j) => {
      const stretch = 1 + fraction * (HORIZON_M / Math.hypot(x, z) - 1);
      positions.push(x * stretch, height, z * stretch);
      if (ring === 0) return;
      const next = (j + 1) % count;
      const inner = (ring - 1) * count;
      const outer = ring * count;
      index.push(inner + j, inner + next, outer + j, inner + next, outer + next, outer + j);
    });
  });
  const mesh = new Mesh(smoothSurface(new Float32Array(positions), index), material);
  mesh.name = 'Continuous neutral ground beyond mapped model';
  mesh.receiveShadow = true;
  mesh.userData.contextOnly = true;
  group.add(mesh);
  return mesh;
}

function boundsEdge(bounds: PlanBounds): PlanPoint[] {
  return edgesOf(boundsRing(bounds)).flatMap(([[x, z], [endX, endZ]]) => {
    const steps = Math.max(1, Math.ceil(Math.hypot(endX - x, endZ - z) / EDGE_STEP_M));
    return Array.from({ length: steps }, (_, step): PlanPoint => {
      const t = step / steps;
      return [x + (endX - x) * t, z + (endZ - z) * t];
    });
  });
}

/** In the frame of flat shapes, (x, −z), without a closing repeat of the first corner. */
export function ringCorners(ring: Polyline): Vector2[] {
  const last = ring.length - 1;
  const isClosed = last > 0 && ring[0][0] === ring[last][0] && ring[0][1] === ring[last][1];
  const corners: Vector2[] = [];
  for (let i = 0; i < (isClosed ? last : ring.length); i++) corners.push(new Vector2(ring[i][0], -ring[i][1]));
  return corners;
}

function upwardArea(a: Vector2, b: Vector2, c: Vector2): number {
  return (a.y - b.y) * (c.x - a.x) - (b.x - a.x) * (a.y - c.y);
}

/** A plain copy of a box, a solid or any other shape; its own `clone` would first build a new one of its kind. */
export const copyGeometry = (geometry: BufferGeometry): BufferGeometry => new BufferGeometry().copy(geometry);

/** A copy in the smallest type that can name all corners. */
export function compactIndex(index: ArrayLike<number>, corners: number): BufferAttribute {
  return new BufferAttribute(corners > 0xffff ? new Uint32Array(index) : new Uint16Array(index), 1);
}

/** Lit as one smooth surface. */
export function smoothSurface(positions: Float32Array, index: ArrayLike<number>): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setIndex(compactIndex(index, positions.length / 3));
  geometry.setAttribute('normal', new BufferAttribute(smoothNormals(positions, index), 3));
  return geometry;
}

/** What a geometry's own `computeVertexNormals` gives, in a third of the time. */
export function smoothNormals(positions: ArrayLike<number>, index: ArrayLike<number>): Float32Array<ArrayBuffer> {
  const normals = new Float32Array(positions.length);
  for (let i = 0; i < index.length; i += 3) {
    const a = index[i] * 3;
    const b = index[i + 1] * 3;
    const c = index[i + 2] * 3;
    const cbX = positions[c] - positions[b];
    const cbY = positions[c + 1] - positions[b + 1];
    const cbZ = positions[c + 2] - positions[b + 2];
    const abX = positions[a] - positions[b];
    const abY = positions[a + 1] - positions[b + 1];
    const abZ = positions[a + 2] - positions[b + 2];
    const x = cbY * abZ - cbZ * abY;
    const y = cbZ * abX - cbX * abZ;
    const z = cbX * abY - cbY * abX;
    normals[a] += x;
    normals[a + 1] += y;
    normals[a + 2] += z;
    normals[b] += x;
    normals[b + 1] += y;
    normals[b + 2] += z;
    normals[c] += x;
    normals[c + 1] += y;
    normals[c + 2] += z;
  }
  for (let i = 0; i < normals.length; i += 3) {
    const length = Math.sqrt(normals[i] ** 2 + normals[i + 1] ** 2 + normals[i + 2] ** 2) || 1;
    normals[i] /= length;
    normals[i + 1] /= length;
    normals[i + 2] /= length;
  }
  return normals;
}
