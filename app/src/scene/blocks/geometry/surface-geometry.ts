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

/** Heights of flat surfaces above the ground, metres. Surfaces that can overlap have different heights. */
export const surfaceLayerHeights = {
  apron: 0.02,
  plannedApron: 0.045,
  road: 0.07,
  roadPaint: 0.09,
  taxiway: 0.12,
  taxiPaint: 0.15,
  standPaint: 0.17,
  gatePaint: 0.19,
  runway: 0.24,
  runwayPaint: 0.28,
} as const;

const MIN_TRIANGLE_M2 = 1e-8;

/**
 * Builds a strip along a line, facing up. `width` (the full width) and `height` are either one number for the whole
 * strip or one for each point. Has only positions and normals.
 */
export function buildRibbonGeometry(
  points: Polyline,
  width: number | readonly number[],
  height: number | readonly number[],
): BufferGeometry {
  const positions = ribbonCorners(points, width, height);
  return createSmoothGeometry(positions, createRibbonIndex(positions.length / 6));
}

/** Builds strips along many lines as one geometry. */
export function buildRibbonsGeometry(lines: readonly Polyline[], width: number, height: number): BufferGeometry {
  const strips = lines.map((line) => ribbonCorners(line, width, height));
  const positions = new Float32Array(strips.reduce((sum, strip) => sum + strip.length, 0));
  const index: number[] = [];
  let firstVertex = 0;
  for (const strip of strips) {
    positions.set(strip, firstVertex * 3);
    const stripIndex = createRibbonIndex(strip.length / 6);
    for (let i = 0; i < stripIndex.length; i++) index.push(firstVertex + stripIndex[i]);
    firstVertex += strip.length / 3;
  }
  return createSmoothGeometry(positions, index);
}

/** Returns the vertex index of a ribbon: two triangles between each pair of vertices and the next pair. */
export function createRibbonIndex(pairCount: number): Uint32Array<ArrayBuffer> {
  const index = new Uint32Array(Math.max(0, pairCount - 1) * 6);
  for (let at = 0, right = 0; at < index.length; at += 6, right += 2) {
    const left = right + 1;
    const nextRight = right + 2;
    const nextLeft = right + 3;
    index[at] = right;
    index[at + 1] = nextRight;
    index[at + 2] = left;
    index[at + 3] = left;
    index[at + 4] = nextRight;
    index[at + 5] = nextLeft;
  }
  return index;
}

/**
 * Builds flat polygons with their holes open. They face up, whichever way their rings run. Texture coordinates are (x,
 * −z).
 */
export function buildPolygonGeometry(polygons: PolygonSet, height: number): BufferGeometry {
  // Upper limit for the number of vertices, and for that of triangles: a hole with n corners adds up to n + 2
  // triangles.
  let maxCount = 0;
  for (const rings of polygons) for (const ring of rings) maxCount += ring.length + 2;
  const positions = new Float32Array(maxCount * 3);
  const uvs = new Float32Array(maxCount * 2);
  const index = new Uint32Array(maxCount * 3);
  let vertexCount = 0;
  let indexCount = 0;
  for (const rings of polygons) {
    const first = vertexCount;
    const outline = rings.length > 0 ? toShapePoints(rings[0]) : [];
    const holes = rings.slice(1).map(toShapePoints);
    const triangles = ShapeUtils.triangulateShape(outline, holes);
    const plan = holes.length > 0 ? outline.concat(...holes) : outline;
    for (const { x, y } of plan) {
      positions[vertexCount * 3] = x;
      positions[vertexCount * 3 + 1] = height;
      positions[vertexCount * 3 + 2] = -y;
      uvs[vertexCount * 2] = x;
      uvs[vertexCount * 2 + 1] = y;
      vertexCount++;
    }
    for (const triangle of triangles) {
      const a = triangle[0];
      const b = triangle[1];
      const c = triangle[2];
      const area = computeUpwardArea(plan[a], plan[b], plan[c]);
      if (Math.abs(area) < MIN_TRIANGLE_M2) continue;
      index[indexCount] = first + a;
      index[indexCount + 1] = first + (area > 0 ? b : c);
      index[indexCount + 2] = first + (area > 0 ? c : b);
      indexCount += 3;
    }
  }
  const normals = new Float32Array(vertexCount * 3);
  for (let i = 1; i < normals.length; i += 3) normals[i] = 1;
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions.slice(0, vertexCount * 3), 3));
  geometry.setIndex(compactIndex(index.subarray(0, indexCount), vertexCount));
  geometry.setAttribute('normal', new BufferAttribute(normals, 3));
  geometry.setAttribute('uv', new BufferAttribute(uvs.slice(0, vertexCount * 2), 2));
  return geometry;
}

const HORIZON_M = 100_000;
const EDGE_STEP_M = 320;
// Positions of the rings of vertices between the model's edge (0) and the horizon (1). They are denser near the model.
const RING_SHARES = [0, 0.0025, 0.005, 0.01, 0.02, 0.04, 0.08, 0.16, 0.32, 0.64, 1];

/** Adds the ground from the edge of the model to the horizon. The scene's origin must lie inside `bounds`. */
export function addOuterGround(group: Object3D, material: Material, bounds: PlanBounds, height: number): Mesh {
  const modelEdge = subdivideBounds(bounds);
  const pointsPerRing = modelEdge.length;
  const positions: number[] = [];
  const index: number[] = [];
  RING_SHARES.forEach((share, ring) => {
    modelEdge.forEach(([x, z], i) => {
      const scale = 1 + share * (HORIZON_M / Math.hypot(x, z) - 1);
      positions.push(x * scale, height, z * scale);
      if (ring === 0) return;
      const next = (i + 1) % pointsPerRing;
      const innerRing = (ring - 1) * pointsPerRing;
      const outerRing = ring * pointsPerRing;
      index.push(innerRing + i, innerRing + next, outerRing + i);
      index.push(innerRing + next, outerRing + next, outerRing + i);
    });
  });
  const mesh = new Mesh(createSmoothGeometry(new Float32Array(positions), index), material);
  mesh.name = 'Continuous neutral ground beyond mapped model';
  mesh.receiveShadow = true;
  mesh.userData.contextOnly = true;
  group.add(mesh);
  return mesh;
}

function subdivideBounds(bounds: PlanBounds): PlanPoint[] {
  return edgesOf(boundsRing(bounds)).flatMap(([[x, z], [endX, endZ]]) => {
    const steps = Math.max(1, Math.ceil(Math.hypot(endX - x, endZ - z) / EDGE_STEP_M));
    return Array.from({ length: steps }, (_, step): PlanPoint => {
      const t = step / steps;
      return [x + (endX - x) * t, z + (endZ - z) * t];
    });
  });
}

/** Converts a ring to the coordinates of three.js shapes, whose y axis points against z. Drops the closing point. */
export function toShapePoints(ring: Polyline): Vector2[] {
  const last = ring.length - 1;
  const isClosed = last > 0 && ring[0][0] === ring[last][0] && ring[0][1] === ring[last][1];
  const cornerCount = isClosed ? last : ring.length;
  const shapePoints: Vector2[] = [];
  for (let i = 0; i < cornerCount; i++) {
    const [x, z] = ring[i];
    shapePoints.push(new Vector2(x, -z));
  }
  return shapePoints;
}

function computeUpwardArea(a: Vector2, b: Vector2, c: Vector2): number {
  return (a.y - b.y) * (c.x - a.x) - (b.x - a.x) * (a.y - c.y);
}

/** Copies any geometry as a plain BufferGeometry. `clone()` of a BoxGeometry would first build a new box. */
export const copyGeometry = (geometry: BufferGeometry): BufferGeometry => new BufferGeometry().copy(geometry);

/** Creates an index attribute with the smallest type that holds the number of vertices. */
export function compactIndex(index: ArrayLike<number>, vertexCount: number): BufferAttribute {
  return new BufferAttribute(vertexCount > 0xffff ? new Uint32Array(index) : new Uint16Array(index), 1);
}

/** Creates a geometry with smooth normals. */
export function createSmoothGeometry(positions: Float32Array, index: ArrayLike<number>): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setIndex(compactIndex(index, positions.length / 3));
  geometry.setAttribute('normal', new BufferAttribute(computeSmoothNormals(positions, index), 3));
  return geometry;
}

/** Computes the same normals as `BufferGeometry.computeVertexNormals`, in a third of the time. */
export function computeSmoothNormals(
  positions: ArrayLike<number>,
  index: ArrayLike<number>,
): Float32Array<ArrayBuffer> {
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
