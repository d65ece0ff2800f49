/*
 * Merges a row of four spheres with `createDistantBatches` and checks by `visible` whether the
 * originals or the merged mesh would be drawn. Successive updates of one setup depend on each
 * other, since a far batch stays far until the camera is clearly nearer.
 */
import { Group, Mesh, MeshStandardMaterial, PerspectiveCamera, SphereGeometry } from 'three';
import { expect, test } from 'vitest';
import { createDistantBatches } from './distant-batches';

async function setUp({ sightM: maxViewDistanceM = Infinity } = {}) {
  const material = new MeshStandardMaterial();
  const node = new Group();
  const sources = [0, 1, 2, 3].map((index) => {
    const mesh = new Mesh(new SphereGeometry(5), material);
    mesh.position.x = 20 * index;
    return mesh;
  });
  node.add(...sources);
  const groups = { buildings: new Group().add(node), gates: new Group(), roads: new Group() };
  const batches = await createDistantBatches({ groups: groups as never, selectables: [] }, { maxViewDistanceM });
  const camera = new PerspectiveCamera(38);
  let now = 0;
  const update = (distance: number) => {
    // The centre of the row is at x = 30, so `distance` is exactly the distance to the centre of
    // the merged mesh.
    camera.position.set(30, 0, distance);
    // The step equals the update interval of 150 ms. With a shorter one, `update` would return
    // early.
    batches.update(camera, 800, (now += 150));
    const [detail, merged] = node.children;
    return `${detail!.visible ? 'detail' : ''}${merged!.visible ? 'merged' : ''}`;
  };
  return { batches, node, sources, update };
}

test('draws static meshes as one beyond 1600 m, separately again below 1300 m, and not at all when they are tiny', async () => {
  const { batches, node, update } = await setUp();
  expect(node.children.map(({ name }) => name)).toEqual([
    'Original static meshes for close view',
    'Distant static geometry batch',
  ]);
  expect([1550, 1650, 1400, 1250].map(update)).toEqual(['detail', 'merged', 'merged', 'detail']);
  update(1650);
  expect(batches.stats).toMatchObject({ batches: 1, sourceMeshes: 4, farBatches: 1, savedCalls: 3 });
  // A sphere of radius 35 m measures 70 * 1162 / 400,000 = 0.2 pixels here, below 0.28, so even
  // the merged mesh is left out.
  expect(update(400_000)).toBe('');
  expect(batches.stats).toMatchObject({ subpixelBatches: 1, savedCalls: 4 });
});

test('does not merge meshes that would be far only where the camera cannot see them', async () => {
  const entries = async (sightM: number) => (await setUp({ sightM })).batches.entries.length; // the meshes span 70 m
  // The bounding radius is about 35.4 m, and five times that is 177 m, which lies between the two
  // sight limits.
  expect([await entries(150), await entries(250)]).toEqual([0, 1]);
});

test.each<[string, (mesh: Mesh) => void]>([
  ['moved', (mesh) => mesh.position.setY(1)],
  ['vanished', (mesh) => (mesh.visible = false)],
  ['got another shape', (mesh) => (mesh.geometry = new SphereGeometry(6))],
  ['was bent', (mesh) => (mesh.geometry.attributes['position']!.needsUpdate = true)],
  ['was painted', (mesh) => (mesh.material = new MeshStandardMaterial())],
])('draws the source meshes if one of them %s', async (_what, change) => {
  const { sources, update } = await setUp();
  expect(update(1650)).toBe('merged');
  change(sources[1]!);
  // Changes are detected in `matrix`, not in `position`, and nothing renders here to update it.
  sources[1]!.updateMatrix();
  expect(update(1650)).toBe('detail');
});
