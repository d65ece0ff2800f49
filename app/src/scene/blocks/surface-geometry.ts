import { BufferGeometry, Float32BufferAttribute, type Material, Mesh, type Object3D, ShapeUtils, Vector2 } from 'three';

/** A place on the ground plan, [x, z] in scene metres; 3D points are [x, y, z] with y up. */
export type PlanPoint = readonly [x: number, z: number];
export type Polyline = readonly PlanPoint[];
/** Polygons as [outer ring, ...hole rings], without a closing repeat of the first point. */
export type PolygonSet = readonly (readonly Polyline[])[];
/** [minX, maxX, minZ, maxZ] in scene metres. */
export type PlanBounds = readonly [minX: number, maxX: number, minZ: number, maxZ: number];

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

const SAME_POINT_M = 0.001;
const MAX_MITRE = 2.5; // longest joint, in half-widths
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
  const kept: number[] = [];
  points.forEach(([x, z], index) => {
    const before = points[index - 1]; // the input predecessor, whether or not it was kept
    if (!before || Math.hypot(x - before[0], z - before[1]) > SAME_POINT_M) kept.push(index);
  });

  const positions = new Float32Array(kept.length * 6);
  let inX = 0;
  let inZ = 0;
  kept.forEach((pointIndex, i) => {
    const [x, z] = points[pointIndex];
    const y = typeof height === 'number' ? height : height[pointIndex];
    const half = (typeof width === 'number' ? width : width[pointIndex]) / 2;

    let outX = inX;
    let outZ = inZ;
    if (i + 1 < kept.length) {
      const next = points[kept[i + 1]];
      const length = Math.hypot(next[0] - x, next[1] - z) || 1;
      outX = (next[0] - x) / length;
      outZ = (next[1] - z) / length;
    }
    if (i === 0) {
      inX = outX;
      inZ = outZ;
    }
    let jointX = -inZ - outZ;
    let jointZ = inX + outX;
    const squared = jointX * jointX + jointZ * jointZ;
    if (squared < 0.001) {
      jointX = -outZ; // the line turns back on itself
      jointZ = outX;
    } else {
      jointX /= Math.sqrt(squared);
      jointZ /= Math.sqrt(squared);
    }
    const reach = Math.min(MAX_MITRE * half, half / Math.max(0.2, jointZ * outX - jointX * outZ));
    positions.set([x + reach * jointX, y, z + reach * jointZ, x - reach * jointX, y, z - reach * jointZ], i * 6);
    inX = outX;
    inZ = outZ;
  });

  const index: number[] = [];
  for (let k = 0; k + 3 < kept.length * 2; k += 2) index.push(k, k + 2, k + 1, k + 1, k + 2, k + 3);
  return surface(positions, index);
}

/** Flat polygons with their holes open, facing up whichever way the rings wind; texture coordinates are (x, −z). */
export function buildPolygonGeometry(polygons: PolygonSet, height: number): BufferGeometry {
  const positions: number[] = [];
  const uvs: number[] = [];
  const index: number[] = [];
  for (const rings of polygons) {
    const first = positions.length / 3;
    const [outline = [], ...holes] = rings.map((ring) => openRing(ring).map(([x, z]) => new Vector2(x, -z)));
    const triangles = ShapeUtils.triangulateShape(outline, holes);
    for (const { x, y } of [outline, ...holes].flat()) {
      positions.push(x, height, -y);
      uvs.push(x, y);
    }
    for (const triangle of triangles) {
      const [a, b, c] = triangle.map((corner) => first + corner);
      const up = upwardArea(positions, a, b, c);
      if (Math.abs(up) < SLIVER_M2) continue;
      if (up > 0) index.push(a, b, c);
      else index.push(a, c, b);
    }
  }
  const geometry = surface(new Float32Array(positions), index);
  geometry.setAttribute('uv', new Float32BufferAttribute(uvs, 2));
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
  const mesh = new Mesh(surface(new Float32Array(positions), index), material);
  mesh.name = 'Continuous neutral ground beyond mapped model';
  mesh.receiveShadow = true;
  mesh.userData.contextOnly = true;
  group.add(mesh);
  return mesh;
}

function boundsEdge([minX, maxX, minZ, maxZ]: PlanBounds): PlanPoint[] {
  const corners: PlanPoint[] = [
    [minX, minZ],
    [maxX, minZ],
    [maxX, maxZ],
    [minX, maxZ],
  ];
  return corners.flatMap(([x, z], side) => {
    const [endX, endZ] = corners[(side + 1) % 4];
    const steps = Math.max(1, Math.ceil(Math.hypot(endX - x, endZ - z) / EDGE_STEP_M));
    return Array.from({ length: steps }, (_, step): PlanPoint => {
      const t = step / steps;
      return [x + (endX - x) * t, z + (endZ - z) * t];
    });
  });
}

function openRing(ring: Polyline): Polyline {
  const last = ring.length - 1;
  return last > 0 && ring[0][0] === ring[last][0] && ring[0][1] === ring[last][1] ? ring.slice(0, last) : ring;
}

function upwardArea(positions: readonly number[], a: number, b: number, c: number): number {
  const ax = positions[a * 3];
  const az = positions[a * 3 + 2];
  return (positions[b * 3 + 2] - az) * (positions[c * 3] - ax) - (positions[b * 3] - ax) * (positions[c * 3 + 2] - az);
}

function surface(positions: Float32Array, index: number[]): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}
