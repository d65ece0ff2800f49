import { BufferAttribute, BufferGeometry, type Mesh, type Vector3 } from 'three';
import { compactIndex } from './surface-geometry';

const TILES_ACROSS = 8;
/**
 * Minimum extent and number of triangles of a mesh that is split into tiles. Smaller meshes would not be drawn faster.
 */
const MIN_TO_SPLIT = { acrossM: 4000, triangles: 4000 };

/**
 * Replaces a mesh that spans kilometres with one mesh for each tile, so that tiles out of view are not drawn. The tiles
 * share the material. The geometry of the given mesh is disposed, so nothing else may use it. Smaller meshes are
 * returned unchanged.
 */
export function splitIntoTiles(mesh: Mesh): Mesh[] {
  const { parent, geometry } = mesh;
  geometry.computeBoundingBox();
  const { min, max } = geometry.boundingBox!;
  const acrossM = Math.max(max.x - min.x, max.z - min.z);
  if (
    acrossM < MIN_TO_SPLIT.acrossM ||
    (geometry.index ?? geometry.getAttribute('position')).count < 3 * MIN_TO_SPLIT.triangles
  )
    return [mesh];
  const tiles = splitGeometryIntoTiles(geometry, min, acrossM / TILES_ACROSS).map((part) => {
    const tile = mesh.clone(false);
    tile.geometry = part;
    return tile;
  });
  geometry.dispose();
  mesh.removeFromParent();
  parent?.add(...tiles);
  return tiles;
}

/** Returns the vertices of the triangles in each tile. A triangle belongs to the tile that contains its middle. */
function groupTrianglesByTile({ attributes, index }: BufferGeometry, tileOrigin: Vector3, tileM: number): number[][] {
  const { array: positions, count } = attributes['position'] as BufferAttribute;
  const vertices = index?.array ?? Uint32Array.from({ length: count }, (_, vertex) => vertex);
  const tiles = new Map<number, number[]>();
  for (let at = 0; at < vertices.length; at += 3) {
    const a = vertices[at];
    const b = vertices[at + 1];
    const c = vertices[at + 2];
    const middleX = (positions[3 * a] + positions[3 * b] + positions[3 * c]) / 3;
    const middleZ = (positions[3 * a + 2] + positions[3 * b + 2] + positions[3 * c + 2]) / 3;
    const key =
      Math.floor((middleX - tileOrigin.x) / tileM) * (TILES_ACROSS + 1) + Math.floor((middleZ - tileOrigin.z) / tileM);
    const tile = tiles.get(key);
    if (tile) tile.push(a, b, c);
    else tiles.set(key, [a, b, c]);
  }
  return [...tiles.values()];
}

function splitGeometryIntoTiles(geometry: BufferGeometry, tileOrigin: Vector3, tileM: number): BufferGeometry[] {
  const newVertexNumbers = new Int32Array(geometry.attributes['position'].count).fill(NOT_IN_TILE);
  return groupTrianglesByTile(geometry, tileOrigin, tileM).map((triangles) => {
    const { vertices, index } = renumberVertices(triangles, newVertexNumbers);
    return copyVertices(geometry, vertices).setIndex(compactIndex(index, vertices.length));
  });
}

const NOT_IN_TILE = -1;

/**
 * Renumbers the vertices of a tile's triangles from 0 on. Returns the old number of each new vertex (`vertices`), and
 * the triangles with the new numbers (`index`). `newVertexNumbers` is scratch memory with an entry for each vertex of
 * the whole mesh. All entries must be `NOT_IN_TILE`, and are so again afterwards.
 */
function renumberVertices(triangles: readonly number[], newVertexNumbers: Int32Array) {
  const vertices: number[] = [];
  const index = triangles.map((vertex) => {
    if (newVertexNumbers[vertex] === NOT_IN_TILE) {
      newVertexNumbers[vertex] = vertices.length;
      vertices.push(vertex);
    }
    return newVertexNumbers[vertex];
  });
  for (const vertex of vertices) newVertexNumbers[vertex] = NOT_IN_TILE;
  return { vertices, index };
}

/** Returns a geometry that has only the given vertices, in their order, and no index. */
function copyVertices({ attributes }: BufferGeometry, vertices: readonly number[]): BufferGeometry {
  const copy = new BufferGeometry();
  for (const [name, { array, itemSize, normalized }] of Object.entries(attributes)) {
    const values = new (array.constructor as Float32ArrayConstructor)(vertices.length * itemSize);
    let end = 0;
    for (const vertex of vertices) {
      const start = vertex * itemSize;
      for (let component = 0; component < itemSize; component++) values[end++] = array[start + component];
    }
    copy.setAttribute(name, new BufferAttribute(values, itemSize, normalized));
  }
  return copy;
}
