import { BufferAttribute, BufferGeometry, type Mesh, type Vector3 } from 'three';
import { compactIndex } from './surface-geometry';

const TILES_ACROSS = 8;
/** Smaller meshes are drawn as fast in one piece. */
const MIN = { acrossM: 4000, triangles: 4000 };

/**
 * Replaces a mesh that spans kilometres by one mesh for each tile, so that tiles outside the view are not drawn. The tiles
 * share the material, and each triangle belongs to one of them. Only for meshes to which nothing else refers.
 */
export function splitIntoTiles(mesh: Mesh): Mesh[] {
  const { parent, geometry } = mesh;
  geometry.computeBoundingBox();
  const { min, max } = geometry.boundingBox!;
  const acrossM = Math.max(max.x - min.x, max.z - min.z);
  if (acrossM < MIN.acrossM || (geometry.index ?? geometry.getAttribute('position')).count < 3 * MIN.triangles)
    return [mesh];
  const tiles = splitGeometry(geometry, min, acrossM / TILES_ACROSS).map((part) => {
    const tile = mesh.clone(false);
    tile.geometry = part;
    return tile;
  });
  geometry.dispose();
  mesh.removeFromParent();
  parent?.add(...tiles);
  return tiles;
}

function splitGeometry({ attributes, index }: BufferGeometry, { x, z }: Vector3, tileM: number): BufferGeometry[] {
  const { array: places, count } = attributes['position'] as BufferAttribute;
  const corners = index?.array ?? Uint32Array.from({ length: count }, (_, corner) => corner);

  const tiles = new Map<number, number[]>();
  for (let at = 0; at < corners.length; at += 3) {
    const middle = (axis: number) =>
      (places[3 * corners[at] + axis] + places[3 * corners[at + 1] + axis] + places[3 * corners[at + 2] + axis]) / 3;
    const key = Math.floor((middle(0) - x) / tileM) * (TILES_ACROSS + 1) + Math.floor((middle(2) - z) / tileM);
    const tile = tiles.get(key);
    if (tile) tile.push(corners[at], corners[at + 1], corners[at + 2]);
    else tiles.set(key, [corners[at], corners[at + 1], corners[at + 2]]);
  }

  const newPlace = new Int32Array(count); // from 1 on; 0 is a corner that the tile has not had yet
  return [...tiles.values()].map((own) => {
    const used: number[] = [];
    for (let at = 0; at < own.length; at++) {
      const corner = own[at];
      newPlace[corner] ||= used.push(corner);
      own[at] = newPlace[corner] - 1;
    }
    const part = new BufferGeometry().setIndex(compactIndex(own, used.length));
    for (const [name, { array, itemSize, normalized }] of Object.entries(attributes)) {
      const kept = new (array.constructor as Float32ArrayConstructor)(used.length * itemSize);
      for (let to = 0, k = 0; k < used.length; k++)
        for (let from = used[k] * itemSize, end = from + itemSize; from < end; ) kept[to++] = array[from++];
      part.setAttribute(name, new BufferAttribute(kept, itemSize, normalized));
    }
    for (const corner of used) newPlace[corner] = 0;
    return part;
  });
}
