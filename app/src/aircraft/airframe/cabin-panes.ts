import { BufferAttribute, BufferGeometry, Vector3 } from 'three';

// Each pane becomes a rectangle through four vertices on its rounded corners. Such a rectangle has only three quarters
// of the pane's area, so its sides are lengthened by this factor.
const ENLARGEMENT = 1.15;
const SKIN_OFFSET_M = 0.06; // outwards from the original skin, so that the simplified skin does not hide the panes
type VertexAttribute = BufferGeometry['attributes'][string];

/** Signs of x (towards the nose) and y (up) at the four corners of a pane. */
const CORNER_SIGNS_X = [-1, 1, 1, -1];
const CORNER_SIGNS_Y = [-1, -1, 1, 1];
/** Corners of the two triangles of a pane, so that the triangles face outwards. */
const TRIANGLES = { left: [0, 2, 1, 0, 3, 2], right: [0, 1, 2, 0, 2, 3] };

/** Returns the rounded cabin windows as flat rectangles, for aircraft that are too far away to show the difference. */
export function createPaneRectangles({ attributes: { position, normal }, index }: BufferGeometry): BufferGeometry {
  const positions: number[] = [];
  const normals: number[] = [];
  const indices: number[] = [];
  const vertex = new Vector3();
  const vertexNormal = new Vector3();
  for (const paneCorners of findPaneCorners(position, index!)) {
    const firstIndex = positions.length / 3;
    const centre = meanPosition(position, paneCorners);
    for (const corner of paneCorners) {
      vertexNormal.fromBufferAttribute(normal, corner);
      vertex.fromBufferAttribute(position, corner).sub(centre).multiplyScalar(ENLARGEMENT).add(centre);
      vertex.addScaledVector(vertexNormal, SKIN_OFFSET_M);
      positions.push(...vertex);
      normals.push(...vertexNormal);
    }
    const triangles = centre.z > 0 ? TRIANGLES.right : TRIANGLES.left;
    for (const corner of triangles) indices.push(firstIndex + corner);
  }
  return new BufferGeometry()
    .setAttribute('position', new BufferAttribute(new Float32Array(positions), 3))
    .setAttribute('normal', new BufferAttribute(new Float32Array(normals), 3))
    .setIndex(indices);
}

function meanPosition(position: VertexAttribute, vertices: Uint32Array): Vector3 {
  const mean = new Vector3();
  const point = new Vector3();
  for (const vertex of vertices) mean.addScaledVector(point.fromBufferAttribute(position, vertex), 1 / vertices.length);
  return mean;
}

/** Returns the four outermost vertices of each connected piece of a mesh. Each window pane is such a piece. */
function findPaneCorners(position: VertexAttribute, index: BufferAttribute): Uint32Array[] {
  // Union-find: each piece is a tree of vertices, and its root is the vertex with the lowest number. The parent of a
  // root is the root itself.
  const parents = new Uint32Array(position.count);
  for (let vertex = 0; vertex < parents.length; vertex++) parents[vertex] = vertex;
  const findRoot = (vertex: number): number => {
    let root = vertex;
    while (parents[root] !== root) {
      parents[root] = parents[parents[root]!]!; // shortens the path for later searches
      root = parents[root]!;
    }
    return root;
  };
  for (let i = 0; i < index.count; i++) {
    const firstOfTriangle = i - (i % 3);
    const root = findRoot(index.getX(i));
    const otherRoot = findRoot(index.getX(firstOfTriangle));
    parents[Math.max(root, otherRoot)] = Math.min(root, otherRoot);
  }

  const corners = new Uint32Array(4 * parents.length); // four per pane, beginning at 4 × the index of its root vertex
  const panes: Uint32Array[] = [];
  for (let vertex = 0; vertex < parents.length; vertex++) {
    const root = findRoot(vertex);
    const firstCorner = 4 * root;
    if (root === vertex) panes.push(corners.subarray(firstCorner, firstCorner + 4).fill(vertex));
    for (let k = 0; k < 4; k++) {
      const x = position.getX(vertex) - position.getX(corners[firstCorner + k]!);
      const y = position.getY(vertex) - position.getY(corners[firstCorner + k]!);
      const isFurtherOut = CORNER_SIGNS_X[k]! * x + CORNER_SIGNS_Y[k]! * y > 0;
      if (isFurtherOut) corners[firstCorner + k] = vertex;
    }
  }
  return panes;
}
