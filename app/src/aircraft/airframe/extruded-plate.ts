import { BufferAttribute, BufferGeometry, ShapeUtils, Vector2 } from 'three';
import type { Triple } from './build';

const AXES = { x: 0, y: 1, z: 2 };

/**
 * Turns a flat polygon into a plate by thickening it along one axis. Used for pylons, dorsal fins, end fins and
 * chevrons. The faces are flat-shaded.
 */
export function createExtrudedPlate(
  outline: readonly Triple[],
  thickness: number,
  axis: keyof typeof AXES = 'y',
): BufferGeometry {
  const depthAxis = AXES[axis];
  // the cross product of the two axes points along the plate's depth
  const [acrossAxis, upAxis] = [(depthAxis + 1) % 3, (depthAxis + 2) % 3];
  const flatOutline = outline.map((point) => new Vector2(point[acrossAxis], point[upAxis]));
  const ring = ShapeUtils.isClockWise(flatOutline) ? [...outline].reverse() : outline;
  if (ring !== outline) flatOutline.reverse();

  const positions: number[] = [];
  const addVertex = (i: number, face: -1 | 1) => {
    const point = [...ring[i]];
    point[depthAxis] += (face * thickness) / 2;
    positions.push(...point);
  };
  for (const [a, b, c] of ShapeUtils.triangulateShape(flatOutline, [])) {
    for (const i of [a, b, c]) addVertex(i, 1);
    for (const i of [a, c, b]) addVertex(i, -1);
  }
  for (let i = 0; i < ring.length; i++) {
    const next = (i + 1) % ring.length;
    addVertex(i, -1);
    addVertex(next, -1);
    addVertex(next, 1);
    addVertex(i, -1);
    addVertex(next, 1);
    addVertex(i, 1);
  }
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.computeVertexNormals();
  return geometry;
}
