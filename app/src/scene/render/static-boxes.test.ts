/*
 * Puts a few boxes under one parent, runs the instancing on the model and judges the result mainly
 * by the children that remain. Merged boxes disappear into a single new child, so the child count
 * shows whether a box was taken or left alone. The table of changes near the end covers the
 * reasons for which a box must stay.
 */
import { BoxGeometry, Group, type InstancedMesh, Matrix4, Mesh, MeshStandardMaterial, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { instanceStaticBoxes } from './static-boxes';

const MATERIAL = new MeshStandardMaterial();

function build(
  count: number,
  change: (box: Mesh<BoxGeometry, MeshStandardMaterial>, index: number) => void = () => undefined,
) {
  const parent = new Group();
  for (let index = 0; index < count; index += 1) {
    // The depth differs from box to box, so the boxes can only be merged if size is not part of
    // what makes them similar.
    const box = new Mesh(new BoxGeometry(2, 3, 4 + index), MATERIAL);
    box.position.set(10 * index, 0, 0);
    box.userData['featureId'] = 'P1';
    change(box, index);
    parent.add(box);
  }
  const groups = { buildings: new Group().add(parent), gates: new Group(), roads: new Group() };
  const model = { groups: groups as never, selectables: [], features: new Map() };
  return { parent, model, result: instanceStaticBoxes(model) };
}

test('draws four plain boxes of the same look with one draw call, each with its position and size', () => {
  const { parent, result } = build(4);
  expect(result).toEqual({ meshes: 4, draws: 1, savedDraws: 3 });
  const [instances] = parent.children as InstancedMesh[];
  expect(parent.children).toHaveLength(1);
  expect(instances).toMatchObject({ name: 'Static structure instances', userData: { featureId: 'P1' }, count: 4 });
  const matrix = new Matrix4();
  instances!.getMatrixAt(2, matrix);
  // Box 2 measures 2 x 3 x 6 and stands at x = 20, so the unit corner lands at 20 + 1, 1.5 and 3.
  expect(new Vector3(0.5, 0.5, 0.5).applyMatrix4(matrix).toArray()).toEqual([21, 1.5, 3]);
});

test('leaves three boxes as they are', () => {
  expect(build(3).parent.children).toHaveLength(3);
});

/**
 * Opacity is still 1 here, so the `transparent` flag alone has to keep this box out.
 */
const GLASS = new MeshStandardMaterial({ transparent: true });
const PATCHED = new MeshStandardMaterial();
PATCHED.onBeforeCompile = () => undefined;

test.each<[string, (box: Mesh<BoxGeometry, MeshStandardMaterial>) => void]>([
  ['a name', (box) => (box.name = 'door')],
  ['a mark', (box) => (box.userData['boardingTip'] = true)],
  ['a child', (box) => box.add(new Group())],
  ['a place of its own kind', (box) => (box.matrixAutoUpdate = false)],
  ['a mirrored shape', (box) => (box.scale.x = -1)],
  ['glass', (box) => (box.material = GLASS)],
  ['a shader of its own', (box) => (box.material = PATCHED)],
  ['a bent shape', (box) => box.geometry.attributes['position']!.setX(0, 9)],
  ['moved corners', (box) => box.geometry.translate(0, 1, 0)],
])('leaves a box with %s alone', (_what, change) => {
  // With five boxes, four plain ones remain and still reach the minimum for merging. The result is
  // one instanced mesh plus the changed box; a wrongly merged box would leave a single child.
  const { parent } = build(5, (box, index) => {
    if (index === 0) change(box);
  });
  expect(parent.children).toHaveLength(2);
});
