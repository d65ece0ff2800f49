import { BufferAttribute, BufferGeometry, ShapeUtils } from 'three';
import type { Polyline } from '../../../core/plan';
import { ringCorners } from './surface-geometry';

/** A solid over a plan outline, from `y` up by `depth`, with its holes open. Each triangle has its own corners. */
export function extrudeOutline(
  points: Polyline,
  depth: number,
  y: number,
  holes: readonly Polyline[] = [],
): BufferGeometry {
  const rings = [points, ...holes].map(ringCorners);
  const plan = rings.flat();
  const faces = ShapeUtils.triangulateShape(rings[0], rings.slice(1));
  const corners = 6 * (faces.length + plan.length);
  const positions = new Float32Array(corners * 3);
  const normals = new Float32Array(corners * 3);
  const uvs = new Float32Array(corners * 2);
  let count = 0;
  const add = (x: number, height: number, z: number, nx: number, ny: number, nz: number, u: number, v: number) => {
    positions[count * 3] = x;
    positions[count * 3 + 1] = height;
    positions[count * 3 + 2] = z;
    normals[count * 3] = nx;
    normals[count * 3 + 1] = ny;
    normals[count * 3 + 2] = nz;
    uvs[count * 2] = u;
    uvs[count * 2 + 1] = v;
    count++;
  };

  const top = y + depth;
  for (const [first, second, third] of faces) {
    const a = plan[first];
    const isUp = (plan[second].x - a.x) * (plan[third].y - a.y) > (plan[second].y - a.y) * (plan[third].x - a.x);
    const [b, c] = isUp ? [plan[second], plan[third]] : [plan[third], plan[second]];
    for (const at of [a, b, c]) add(at.x, top, -at.y, 0, 1, 0, at.x, at.y);
    for (const at of [a, c, b]) add(at.x, y, -at.y, 0, -1, 0, at.x, at.y);
  }
  rings.forEach((ring, hole) => {
    const isTurned = ShapeUtils.isClockWise(ring) !== hole > 0; // the solid lies outside a hole
    for (let i = 0; i < ring.length; i++) {
      const next = ring[(i + 1) % ring.length];
      const [a, b] = isTurned ? [next, ring[i]] : [ring[i], next];
      const length = Math.hypot(b.x - a.x, b.y - a.y) || 1;
      const nx = (b.y - a.y) / length;
      const nz = (b.x - a.x) / length;
      add(a.x, y, -a.y, nx, 0, nz, 0, 0);
      add(b.x, y, -b.y, nx, 0, nz, length, 0);
      add(b.x, top, -b.y, nx, 0, nz, length, depth);
      add(a.x, y, -a.y, nx, 0, nz, 0, 0);
      add(b.x, top, -b.y, nx, 0, nz, length, depth);
      add(a.x, top, -a.y, nx, 0, nz, 0, depth);
    }
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setAttribute('normal', new BufferAttribute(normals, 3));
  geometry.setAttribute('uv', new BufferAttribute(uvs, 2));
  return geometry;
}
