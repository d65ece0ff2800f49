import { BufferAttribute, BufferGeometry, Vector3 } from 'three';

const GROWTH = 1.15; // a rectangle through the rounded corners is a quarter smaller than the pane
const PROUD_M = 0.06; // of a skin that is coarser than the glass was
type Corners = BufferGeometry['attributes'][string];

/** Where the four corners of a pane lie: x towards the nose, y up. */
const WAYS_X = [-1, 1, 1, -1];
const WAYS_Y = [-1, -1, 1, 1];

/** The rounded panes of a cabin's windows as flat rectangles, for an aircraft so far away that nobody sees the rest. */
export function cabinPanes({ attributes: { position, normal }, index }: BufferGeometry): BufferGeometry {
  const places: number[] = [];
  const normals: number[] = [];
  const order: number[] = [];
  const [middle, place, facing] = [new Vector3(), new Vector3(), new Vector3()];
  for (const pane of outermostCorners(position, index!)) {
    const first = places.length / 3;
    middle.set(0, 0, 0);
    for (const corner of pane) middle.addScaledVector(place.fromBufferAttribute(position, corner), 1 / pane.length);
    for (const corner of pane) {
      facing.fromBufferAttribute(normal, corner);
      place.fromBufferAttribute(position, corner).sub(middle).multiplyScalar(GROWTH).add(middle);
      places.push(...place.addScaledVector(facing, PROUD_M));
      normals.push(...facing);
    }
    const isRight = facing.z > 0;
    for (const k of isRight ? [0, 1, 2, 0, 2, 3] : [0, 2, 1, 0, 3, 2]) order.push(first + k);
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(places), 3))
    .setAttribute('normal', new BufferAttribute(new Float32Array(normals), 3))
    .setIndex(order);
}

/** Of each piece of a mesh, which triangles join. */
function outermostCorners(position: Corners, index: BufferAttribute): Uint32Array[] {
  const nearer = new Uint32Array(position.count); // a corner of the same piece that comes before, or itself
  for (let corner = 0; corner < nearer.length; corner++) nearer[corner] = corner;
  const firstOf = (corner: number): number => {
    while (nearer[corner] !== corner) corner = nearer[corner] = nearer[nearer[corner]!]!;
    return corner;
  };
  for (let i = 0; i < index.count; i++) {
    const [a, b] = [firstOf(index.getX(i)), firstOf(index.getX(i - (i % 3)))];
    nearer[Math.max(a, b)] = Math.min(a, b);
  }

  const outermost = new Uint32Array(4 * nearer.length);
  const pieces: Uint32Array[] = [];
  for (let corner = 0; corner < nearer.length; corner++) {
    const first = firstOf(corner);
    const piece = 4 * first;
    if (first === corner) pieces.push(outermost.subarray(piece, piece + 4).fill(corner));
    for (let k = 0; k < 4; k++) {
      const x = position.getX(corner) - position.getX(outermost[piece + k]!);
      const y = position.getY(corner) - position.getY(outermost[piece + k]!);
      if (WAYS_X[k]! * x + WAYS_Y[k]! * y > 0) outermost[piece + k] = corner;
    }
  }
  return pieces;
}
