import { type BatchedMesh, DataTexture, RedIntegerFormat, UnsignedIntType } from 'three';
import type { Stretch } from './shapes';

/** Private fields of BatchedMesh that tell three.js what to draw. */
type Drawing = {
  _multiDrawStarts: Int32Array;
  _multiDrawCounts: Int32Array;
  _multiDrawCount: number;
  _indirectTexture: DataTexture;
};
export type Listed = { id: number; range: Stretch };

/**
 * A list of the pieces of a BatchedMesh that are drawn. three.js keeps one list for each mesh, which the frame and the
 * shadow map would rewrite in turn and upload each time. With a list for each of them, only changes are uploaded.
 */
export function createDrawList(mesh: BatchedMesh) {
  const size = Math.ceil(Math.sqrt(mesh.maxInstanceCount));
  const ids = new Uint32Array(size ** 2);
  const sent = new DataTexture(ids, size, size, RedIntegerFormat, UnsignedIntType);
  sent.needsUpdate = true;
  const starts = new Int32Array(ids.length);
  const counts = new Int32Array(ids.length);
  let length = 0;
  let bytes = 0;

  return {
    begin(): void {
      length = 0;
      bytes = mesh.geometry.index!.array.BYTES_PER_ELEMENT;
    },
    add({ id, range }: Listed): void {
      if (ids[length] !== id) {
        ids[length] = id;
        sent.needsUpdate = true;
      }
      starts[length] = range.start * bytes;
      counts[length++] = range.count;
    },
    /** Makes the next draw call use this list. */
    use(): void {
      const drawing = mesh as unknown as Drawing;
      drawing._multiDrawStarts = starts;
      drawing._multiDrawCounts = counts;
      drawing._multiDrawCount = length;
      drawing._indirectTexture = sent;
    },
    dispose: () => sent.dispose(),
  };
}
