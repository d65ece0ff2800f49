import {
  BufferAttribute,
  BufferGeometry,
  Color,
  type Group,
  type Material,
  Matrix3,
  Matrix4,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
  Vector3,
} from 'three';
import { compactIndex } from '../../scene/blocks/geometry/surface-geometry';
import { createGrowingTripleList } from '../../scene/blocks/geometry/triples';
import { createPairIndex } from './pair-index';

export type MergeOptions = {
  /** Size of a grid cell, metres. Vertices in the same cell become one if their normals and colours are similar. */
  cell?: number;
  /**
   * Set if `root` is itself the result of a merge, which is now simplified further. This is the cell size of the
   * earlier merge. All vertices in a cell then become one, even if their normals and colours differ, and triangles are
   * flat-shaded.
   */
  mergedCell?: number;
  /** Objects to leave out, with all that they contain. */
  exclude?: ReadonlySet<Object3D>;
  /** Meshes whose colour is taken from another material. */
  painted?: ReadonlyMap<Object3D, Material>;
};

/** A mesh, with the matrices that move its positions and normals into the frame of the root object. */
type PlacedMesh = { mesh: Mesh; matrix: Matrix4; normalMatrix: Matrix3 };

// Number of triangles that are merged between two yields. It is low, because the first triangles take many times as
// long as later ones.
const TRIANGLES_PER_STEP = 100;
// Parts with a lower opacity are left out. Otherwise, the transparent disc of a turning propeller would become a solid
// wall.
const MIN_OPACITY = 0.5;
const GRID_CELLS = 1024; // along each axis of the grid in which vertices are merged; more than any model needs
const COLOUR_STEPS = 24;
const NOT_ADDED = -1;

/** Merges all visible meshes of an object into one coarse geometry with vertex colours, in the object's own frame. */
export function mergeVisibleMeshes(root: Object3D, options: MergeOptions = {}): BufferGeometry {
  const steps = mergeMeshesInSlices(root, options);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/**
 * Like `mergeVisibleMeshes`, but yields after well under a millisecond of work. The visible meshes and their positions
 * are recorded before the first yield, so the object may move or be removed in the meantime.
 */
export function* mergeMeshesInSlices(
  root: Object3D,
  { cell = 0.2, mergedCell, exclude = new Set(), painted }: MergeOptions = {},
): Generator<undefined, BufferGeometry, undefined> {
  const placedMeshes = collectVisibleMeshes(root, exclude);
  yield;
  const target = createMergedGeometry(cell, mergedCell);
  let visitedCount = 0;
  for (const placedMesh of placedMeshes) {
    const { index, drawRange, attributes } = placedMesh.mesh.geometry;
    const cornerCount = (index ?? attributes['position']).count;
    const end = Math.min(cornerCount, drawRange.start + drawRange.count);
    // For each vertex of this mesh, its index in the merged geometry. Emptied when the material changes.
    const mergedIndices = new Int32Array(index ? attributes['position'].count : 0).fill(NOT_ADDED);
    let lastMaterial: Material | undefined;
    const addCorner = (corner: number, material: Material): number => {
      if (!index) return target.addVertex(placedMesh, corner, material);
      const vertex = index.getX(corner);
      if (mergedIndices[vertex] === NOT_ADDED) mergedIndices[vertex] = target.addVertex(placedMesh, vertex, material);
      return mergedIndices[vertex];
    };
    for (let first = drawRange.start; first + 2 < end; first += 3) {
      if (++visitedCount % TRIANGLES_PER_STEP === 0) yield;
      const material = painted?.get(placedMesh.mesh) ?? materialAt(placedMesh.mesh, first);
      if (!material?.visible || material.opacity < MIN_OPACITY) continue;
      if (material !== lastMaterial) mergedIndices.fill(NOT_ADDED);
      lastMaterial = material;
      target.addTriangle(addCorner(first, material), addCorner(first + 1, material), addCorner(first + 2, material));
    }
  }
  return yield* target.finish();
}

function collectVisibleMeshes(root: Object3D, exclude: ReadonlySet<Object3D>): PlacedMesh[] {
  root.updateWorldMatrix(true, true);
  const rootInverse = new Matrix4().copy(root.matrixWorld).invert();
  const placedMeshes: PlacedMesh[] = [];
  const visit = (part: Object3D) => {
    if (exclude.has(part) || part.userData['visualLODProxy'] || !part.visible) return;
    const mesh = part as Mesh & { isInstancedMesh?: boolean };
    if (mesh.isMesh && !mesh.isInstancedMesh) {
      const matrix = new Matrix4().multiplyMatrices(rootInverse, mesh.matrixWorld);
      placedMeshes.push({ mesh, matrix, normalMatrix: new Matrix3().getNormalMatrix(matrix) });
    }
    part.children.forEach(visit);
  };
  root.children.forEach(visit);
  return placedMeshes;
}

function materialAt({ material, geometry: { groups } }: Mesh, corner: number): Material | undefined {
  if (!Array.isArray(material)) return material;
  for (const { start, count, materialIndex = 0 } of groups) {
    if (corner >= start && corner < start + count) return material[materialIndex];
  }
  return material[0];
}

function createMergedGeometry(cell: number, mergedCell: number | undefined) {
  const positions = createGrowingTripleList(Float32Array);
  const normals = createGrowingTripleList(Float32Array);
  const colours = createGrowingTripleList(Float32Array);
  const indices = createGrowingTripleList(Uint32Array);
  const vertices = createPairIndex();
  const triangles = createPairIndex();
  const position = new Vector3();
  const normal = new Vector3();
  const colour = new Color();

  /**
   * Returns the grid cell of a coordinate. Vertices that shared a cell in the previous merge must stay together, or the
   * skin would get gaps. So the coordinate is rounded to that grid first.
   */
  const cellOf = (metres: number) => {
    const snapped = mergedCell ? Math.round(metres / mergedCell) * mergedCell : metres;
    return Math.min(GRID_CELLS - 1, Math.max(0, Math.round(snapped / cell) + GRID_CELLS / 2));
  };
  const cellKeyOf = ({ x, y, z }: Vector3) => (cellOf(x) * GRID_CELLS + cellOf(y)) * GRID_CELLS + cellOf(z);

  return {
    /**
     * Returns the index of the merged vertex: the first one that was added with a similar position, normal and colour.
     */
    addVertex({ mesh, matrix, normalMatrix }: PlacedMesh, vertexIndex: number, material: Material): number {
      const { attributes } = mesh.geometry;
      position.fromBufferAttribute(attributes['position'] as BufferAttribute, vertexIndex).applyMatrix4(matrix);
      if (attributes['normal']) {
        normal
          .fromBufferAttribute(attributes['normal'] as BufferAttribute, vertexIndex)
          .applyNormalMatrix(normalMatrix);
      } else {
        normal.set(0, 1, 0);
      }
      readColour(colour, material as MeshStandardMaterial, attributes['color'], vertexIndex);

      const newIndex = vertices.size;
      const vertex = vertices.add(cellKeyOf(position), mergedCell ? 0 : lookKeyOf(normal, colour));
      const isNew = vertex === newIndex;
      if (isNew) {
        positions.add(position.x, position.y, position.z);
        normals.add(normal.x, normal.y, normal.z);
        colours.add(colour.r, colour.g, colour.b);
      }
      return vertex;
    },

    /** Adds a triangle unless it has collapsed to a line or exists already. */
    addTriangle(a: number, b: number, c: number): void {
      if (a === b || b === c || c === a) return;
      const min = Math.min(a, b, c);
      const max = Math.max(a, b, c);
      const middle = a + b + c - min - max;
      const newIndex = triangles.size;
      // Packs the three indices, which have 18 bits each, into two numbers of 27 bits.
      if (triangles.add((min << 9) | (middle >> 9), ((middle & 511) << 18) | max) !== newIndex) return;
      indices.add(a, b, c);
    },

    *finish(): Generator<undefined, BufferGeometry, undefined> {
      const geometry = new BufferGeometry();
      for (const [name, triples] of Object.entries({ position: positions, normal: normals, color: colours })) {
        yield;
        geometry.setAttribute(name, new BufferAttribute(triples.toArray(), 3));
      }
      yield;
      geometry.setIndex(compactIndex(indices.toArray(), vertices.size));
      yield;
      geometry.computeBoundingSphere();
      if (!mergedCell) return geometry;
      // Flat shading, because the upper and lower skin of a wing may share vertices now. Common normals would be wrong
      // for both.
      const flat = geometry.toNonIndexed();
      flat.computeVertexNormals();
      return flat;
    },
  };
}

/**
 * Writes the colour of a vertex into `target`: that of the material, multiplied by the vertex colour if there is one.
 */
function readColour(
  target: Color,
  { color, vertexColors: hasVertexColours }: MeshStandardMaterial,
  vertexColours: BufferGeometry['attributes'][string] | undefined,
  vertexIndex: number,
): void {
  if (color) target.copy(color);
  else target.setRGB(1, 1, 1);
  if (!hasVertexColours || !vertexColours) return;
  target.r *= vertexColours.getX(vertexIndex);
  target.g *= vertexColours.getY(vertexIndex);
  target.b *= vertexColours.getZ(vertexIndex);
}

/** Returns a number that is the same for similar normals and colours. */
function lookKeyOf({ x, y, z }: Vector3, { r, g, b }: Color): number {
  const normalKey = (quantizeNormal(x) * 5 + quantizeNormal(y)) * 5 + quantizeNormal(z);
  return ((normalKey * 25 + quantizeColour(r)) * 25 + quantizeColour(g)) * 25 + quantizeColour(b);
}

const quantizeNormal = (component: number): number => Math.round(component * 2) + 2;
const quantizeColour = (channel: number): number =>
  Math.min(COLOUR_STEPS, Math.max(0, Math.round(channel * COLOUR_STEPS)));

/** Returns the number of triangles that the renderer draws. */
export function triangleCount({ index, attributes }: BufferGeometry): number {
  return Math.floor((index ?? attributes['position']).count / 3);
}

/** Returns the number of draw calls that a mesh takes. */
export function drawCallCount({ geometry: { groups } }: Mesh): number {
  return Math.max(1, groups.length);
}

export function meshesOf(root: Object3D | Group): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverse((part) => {
    if ((part as Mesh).isMesh) meshes.push(part as Mesh);
  });
  return meshes;
}
