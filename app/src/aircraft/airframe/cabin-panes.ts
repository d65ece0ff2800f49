import { BufferAttribute, BufferGeometry, Vector3 } from 'three';

// A pane has rounded corners. The rectangle through its outermost vertices has only three quarters of its area, so both
// sides are lengthened by this factor.
const PANE_SCALE = 1.15;
const SKIN_OFFSET_M = 0.06; // above the original skin: the simplified skin may lie higher than the windows did
type VertexAttribute = BufferGeometry['attributes'][string];

/** Signs of x (towards the nose) and y (up) at the four corners of a pane. */
const CORNER_SIGNS_X = [-1, 1, 1, -1];
const CORNER_SIGNS_Y = [-1, -1, 1, 1];

/** Returns the rounded cabin windows as flat rectangles, for aircraft that are too far away to show the difference. */
export function createPaneRectangles({ attributes: { position, normal }, index }: BufferGeometry): BufferGeometry {
  const positions: number[] = [];
  const normals: number[] = [];
  const indices: number[] = [];
  const [centre, vertex, vertexNormal] = [new Vector3(), new Vector3(), new Vector3()];
  for (const paneCorners of findPaneCorners(position, index!)) {
    const firstIndex = positions.length / 3;
    centre.set(0, 0, 0);
    for (const corner of paneCorners)
      centre.addScaledVector(vertex.fromBufferAttribute(position, corner), 1 / paneCorners.length);
    for (const corner of paneCorners) {
      vertexNormal.fromBufferAttribute(normal, corner);
      vertex.fromBufferAttribute(position, corner).sub(centre).multiplyScalar(PANE_SCALE).add(centre);
      positions.push(...vertex.addScaledVector(vertexNormal, SKIN_OFFSET_M));
      normals.push(...vertexNormal);
    }
    const isRight = vertexNormal.z > 0;
    for (const k of isRight ? [0, 1, 2, 0, 2, 3] : [0, 2, 1, 0, 3, 2]) indices.push(firstIndex + k);
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(new Float32Array(normals), 3))
    .setIndex(indices);
}

/** Returns the four outermost vertices of each connected piece of a mesh. Each window pane is such a piece. */
function findPaneCorners(position: VertexAttribute, index: BufferAttribute): Uint32Array[] {
  // union-find: for each vertex, an earlier vertex of the same piece, or the vertex itself
  const parents = new Uint32Array(position.count);
  for (let vertex = 0; vertex < parents.length; vertex++) parents[vertex] = vertex;
  const findFirstVertex = (vertex: number): number => {
    while (parents[vertex] !== vertex) vertex = parents[vertex] = parents[parents[vertex]!]!;
    return vertex;
  };
  for (let i = 0; i < index.count; i++) {
    const [a, b] = [findFirstVertex(index.getX(i)), findFirstVertex(index.getX(i - (i % 3)))];
    parents[Math.max(a, b)] = Math.min(a, b);
  }

  const outermost = new Uint32Array(4 * parents.length);
  const pieces: Uint32Array[] = [];
  for (let vertex = 0; vertex < parents.length; vertex++) {
    const first = findFirstVertex(vertex);
    const piece = 4 * first;
    if (first === vertex) pieces.push(outermost.subarray(piece, piece + 4).fill(vertex));
    for (let k = 0; k < 4; k++) {
      const x = position.getX(vertex) - position.getX(outermost[piece + k]!);
      const y = position.getY(vertex) - position.getY(outermost[piece + k]!);
      if (CORNER_SIGNS_X[k]! * x + CORNER_SIGNS_Y[k]! * y > 0) outermost[piece + k] = vertex;
    }
  }
  return pieces;
}
