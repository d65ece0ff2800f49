/*
 * Builds a closed solid from rings on the ground: a flat top, a matching underside and upright
 * walls around the outer ring and the holes. The rings are triangulated once and both caps reuse
 * the result. All vertices pass through one writer that fills preallocated arrays in step, so the
 * count made beforehand has to cover everything written.
 */
import { BufferAttribute, BufferGeometry, ShapeUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { toShapePoints } from './surface-geometry';

/**
 * Extrudes an outline on the ground upwards, from height `y` to `y + depth`. `holes` are cut out. Triangles share no
 * vertices.
 */
export function extrudeOutline(
  points: Polyline,
  depth: number,
  y: number,
  holes: readonly Polyline[] = [],
): BufferGeometry {
  const rings = [points, ...holes].map(toShapePoints);
  // Triangle indices count through the outer ring and then the holes, so this list must keep that
  // order.
  const plan = rings.flat();
  const triangles = ShapeUtils.triangulateShape(rings[0], rings.slice(1));
  // Each triangle is written for top and underside, and each ring point starts a wall of two
  // triangles. A square without holes needs 6 * (2 + 4) = 36 vertices.
  const vertexCount = 6 * (triangles.length + plan.length);
  const positions = new Float32Array(vertexCount * 3);
  const normals = new Float32Array(vertexCount * 3);
  const uvs = new Float32Array(vertexCount * 2);
  let nextVertex = 0;
  const addVertex = (
    x: number,
    height: number,
    z: number,
    nx: number,
    ny: number,
    nz: number,
    u: number,
    v: number,
  ) => {
    positions[nextVertex * 3] = x;
    positions[nextVertex * 3 + 1] = height;
    positions[nextVertex * 3 + 2] = z;
    normals[nextVertex * 3] = nx;
    normals[nextVertex * 3 + 1] = ny;
    normals[nextVertex * 3 + 2] = nz;
    uvs[nextVertex * 2] = u;
    uvs[nextVertex * 2 + 1] = v;
    nextVertex++;
  };

  const top = y + depth;
  for (const [first, second, third] of triangles) {
    const a = plan[first];
    // A positive cross product means counter-clockwise in plan, which faces up because z is minus
    // plan y.
    const isUp = (plan[second].x - a.x) * (plan[third].y - a.y) > (plan[second].y - a.y) * (plan[third].x - a.x);
    const [b, c] = isUp ? [plan[second], plan[third]] : [plan[third], plan[second]];
    for (const corner of [a, b, c]) addVertex(corner.x, top, -corner.y, 0, 1, 0, corner.x, corner.y);
    for (const corner of [a, c, b]) addVertex(corner.x, y, -corner.y, 0, -1, 0, corner.x, corner.y);
  }
  rings.forEach((ring, ringIndex) => {
    const isReversed = ShapeUtils.isClockWise(ring) !== ringIndex > 0; // holes run the other way round
    for (let i = 0; i < ring.length; i++) {
      const next = ring[(i + 1) % ring.length];
      const [a, b] = isReversed ? [next, ring[i]] : [ring[i], next];
      // A repeated point gives length 0; dividing by 1 then yields a zero normal instead of NaN.
      const length = Math.hypot(b.x - a.x, b.y - a.y) || 1;
      const nx = (b.y - a.y) / length;
      const nz = (b.x - a.x) / length;
      addVertex(a.x, y, -a.y, nx, 0, nz, 0, 0);
      addVertex(b.x, y, -b.y, nx, 0, nz, length, 0);
      addVertex(b.x, top, -b.y, nx, 0, nz, length, depth);
      addVertex(a.x, y, -a.y, nx, 0, nz, 0, 0);
      addVertex(b.x, top, -b.y, nx, 0, nz, length, depth);
      addVertex(a.x, top, -a.y, nx, 0, nz, 0, depth);
    }
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new BufferAttribute(normals, 3));
  geometry.setAttribute('uv', new BufferAttribute(uvs, 2));
  return geometry;
}
