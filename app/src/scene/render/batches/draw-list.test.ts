/*
 * Guards the draw list's dependence on private fields of BatchedMesh. three.js first fills those
 * fields itself, then a draw list writes them, and both results must be equal.
 */
import { BatchedMesh, BoxGeometry, type DataTexture, MeshBasicMaterial } from 'three';
import { expect, test } from 'vitest';
import { createDrawList } from './draw-list';

test('three.js still reads the fields of BatchedMesh that a draw list writes', () => {
  const mesh = new BatchedMesh(4, 100, 200, new MeshBasicMaterial());
  // Without sorting and culling, `onBeforeRender` needs no camera or renderer, so `none` can stand
  // in for them.
  mesh.sortObjects = mesh.perObjectFrustumCulled = false;
  const shapes = [new BoxGeometry(), new BoxGeometry()].map((box) => mesh.addGeometry(box));
  const [first, second] = shapes.map((shape) => mesh.addInstance(shape));
  const none = {} as never;
  const drawn = () => {
    const { _multiDrawStarts, _multiDrawCounts, _multiDrawCount, _indirectTexture } = mesh as never as {
      _multiDrawStarts: Int32Array;
      _multiDrawCounts: Int32Array;
      _multiDrawCount: number;
      _indirectTexture: DataTexture;
    };
    const lists = [_multiDrawStarts, _multiDrawCounts, _indirectTexture.image.data as Uint32Array];
    return lists.map((list) => [...list.subarray(0, _multiDrawCount)]);
  };
  const draw = (isFirstShown: boolean) => {
    mesh.setVisibleAt(first, isFirstShown);
    mesh.onBeforeRender(none, none, none, mesh.geometry, mesh.material as never, none);
    return drawn();
  };
  const withoutFirst = draw(false);
  // Lists both boxes again, so the last check passes only if `use` replaces the fields. It expects
  // one entry: id 1, 36 indices, starting at byte 72 (36 × 2).
  expect(draw(true)).not.toEqual(withoutFirst);

  const list = createDrawList(mesh);
  list.begin();
  list.add({ id: second, range: mesh.getGeometryRangeAt(shapes[1])! });
  list.use();
  expect(drawn()).toEqual(withoutFirst);
});
