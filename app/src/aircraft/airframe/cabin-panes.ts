import { BufferAttribute, BufferGeometry, Vector3 } from 'three';

// The outermost vertices of a rounded pane span a rectangle that is a quarter smaller than the pane.
const GROWTH = 1.15;
const PROUD_M = 0.06; // above the original skin: the simplified skin may lie higher than the windows did
type Corners = BufferGeometry['attributes'][string];

/** Signs of x (towards the nose) and y (up) at the four corners of a pane. */
const WAYS_X = [-1, 1, 1, -1];
const WAYS_Y = [-1, -1, 1, 1];

/** Returns the rounded cabin windows as flat rectangles, for aircraft that are too far away to show the difference. */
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

/** Returns the four outermost vertices of each connected piece of a mesh. Each window pane is such a piece. */
function outermostCorners(position: Corners, index: BufferAttribute): Uint32Array[] {
  // union-find: an earlier vertex of the same piece, or the vertex itself
  const nearer = new Uint32Array(position.count);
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
