import { type BatchedMesh, DataTexture, RedIntegerFormat, UnsignedIntType } from 'three';
import type { ElementRange } from './shapes';

/** Private fields of BatchedMesh that tell three.js what to draw. */
type BatchedMeshInternals = {
  _multiDrawStarts: Int32Array;
  _multiDrawCounts: Int32Array;
  _multiDrawCount: number;
  _indirectTexture: DataTexture;
};
export type DrawItem = { id: number; range: ElementRange };

/**
 * Lists the items of a BatchedMesh that are to be drawn. three.js itself has only one list for each mesh. The camera
 * and the shadow map see different items, so they would rewrite and upload that list in turn. With a list for each of
 * them, only changes are uploaded.
 */
export function createDrawList(mesh: BatchedMesh) {
  const textureSize = Math.ceil(Math.sqrt(mesh.maxInstanceCount));
  const ids = new Uint32Array(textureSize ** 2);
  const idTexture = new DataTexture(ids, textureSize, textureSize, RedIntegerFormat, UnsignedIntType);
  idTexture.needsUpdate = true;
  const starts = new Int32Array(ids.length);
  const counts = new Int32Array(ids.length);
  let length = 0;
  let bytesPerIndex = 0;

  return {
    begin(): void {
      length = 0;
      bytesPerIndex = mesh.geometry.index!.array.BYTES_PER_ELEMENT;
    },
    add({ id, range }: DrawItem): void {
      if (ids[length] !== id) {
        ids[length] = id;
        idTexture.needsUpdate = true;
      }
      starts[length] = range.start * bytesPerIndex;
      counts[length++] = range.count;
    },
    /** Makes the next draw call use this list. */
    use(): void {
      const internals = mesh as unknown as BatchedMeshInternals;
      internals._multiDrawStarts = starts;
      internals._multiDrawCounts = counts;
      internals._multiDrawCount = length;
      internals._indirectTexture = idTexture;
    },
    dispose: () => idTexture.dispose(),
  };
}
