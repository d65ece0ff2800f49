/*
 * Drives the level-of-detail controller for distant blocks with a fake clock and no renderer.
 * `setUp` registers blocks whose `show` callback records which of them are currently simplified,
 * and `update` advances the clock and returns their indices. Tests move the camera or change
 * `settings` between updates, and the controller reads the new settings through its callbacks.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Sphere,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import type { RenderProfile } from '../../contracts/render-profile';
import { createDistantBlockLod, type DistantBlockDefinition, registerDistantBlock } from './distant-blocks';

const RADIUS_M = 50;

/** Blocks straight ahead of the camera. `distances` are measured from the camera to their surfaces. */
function setUp(distances: readonly number[], options: { height?: number; following?: boolean } = {}) {
  const root = new Group();
  const camera = new PerspectiveCamera(45, 1, 1, 100_000);
  camera.position.y = options.height ?? 0;
  camera.updateMatrixWorld();
  const far = new Set<number>();
  const batchMaterial = new MeshBasicMaterial();
  const blocks = distances.map((distance, index) => {
    const block = new Mesh();
    block.userData['featureId'] = `B${index}`;
    const definition: DistantBlockDefinition = {
      // The centre lies one radius beyond `distance`, so the nearest point of the sphere is at
      // `distance` itself. Using the camera's height keeps the block level with it.
      bounds: () => new Sphere(new Vector3(0, camera.position.y, -distance - RADIUS_M), RADIUS_M),
      build: () => new BoxGeometry(),
      // A null geometry means that the block is back in full detail.
      show: (geometry: BufferGeometry | null) => (geometry ? far.add(index) : far.delete(index)),
      batchMaterial,
    };
    registerDistantBlock(block, definition);
    root.add(block);
    return block;
  });
  const settings = { profile: {} as RenderProfile, following: options.following ?? false, focused: '' };
  const lod = createDistantBlockLod({
    root,
    camera,
    profile: () => settings.profile,
    followingAircraft: () => settings.following,
    isFocused: (id) => id === settings.focused,
    viewportHeight: () => 900,
  });
  let now = 0;
  const update = (times = 1) => {
    for (let i = 0; i < times; i += 1) lod.update((now += 110));
    // The default sort compares numbers as text, which is correct for the single-digit indices
    // used here.
    return [...far].sort();
  };
  return { root, camera, blocks, settings, lod, update };
}

test('simplifies blocks beyond one distance, and restores them within a smaller one', () => {
  const { camera, settings, update } = setUp([1000, 1250]);
  expect(update()).toEqual([1]);
  camera.position.z = -300; // the surfaces are now 700 and 950 m away
  expect(update()).toEqual([1]);
  // The second surface is now 890 m away. It was still simplified at 950 m, so the limit for
  // restoring lies between the two.
  camera.position.z = -360;
  expect(update()).toEqual([]);
  camera.position.z = 0;
  settings.focused = 'B1';
  expect(update()).toEqual([]);
  settings.focused = '';
  expect(update()).toEqual([1]);
  settings.profile = { detailCulling: false } as RenderProfile;
  expect(update()).toEqual([]);
});

test('builds a few simplified geometries in each update, and none between updates', () => {
  const { lod, update } = setUp(Array.from({ length: 10 }, () => 2000));
  expect(update()).toHaveLength(2);
  // The first update ran at 110, so this one comes only 1 ms later and must build nothing.
  lod.update(111);
  expect(lod.stats.built).toBe(2);
  expect(update(3)).toHaveLength(8);
  expect(update()).toHaveLength(10);
});

test.each([
  ['low', 300, [960, 1100], [0, 1]],
  ['high up', 3000, [960, 1100, 1500], []], // a door is still visible
  ['high up', 3000, [5000], [0]],
])(
  'while it follows an aircraft %s (%i m), blocks at %j m: simplifies those with index %j',
  (_name, height, distances, expected) => {
    // Two geometries are built per update, so three updates are enough for the longest row.
    expect(setUp(distances, { height, following: true }).update(3)).toEqual(expected);
  },
);

test('merges a distant region while the camera follows an aircraft', () => {
  const { root, blocks, settings, lod, update } = setUp([2000, 2050, 2100], { height: 100, following: true });
  update(2);
  const merged = root.getObjectByName('Merged distant city blocks')!;
  expect(merged.visible).toBe(true);
  // An empty layer mask hides a block from the camera without changing its `visible` flag. One
  // merged draw replaces three, which saves two.
  expect(blocks.map(({ layers }) => layers.mask)).toEqual([0, 0, 0]);
  expect(lod.stats).toMatchObject({ mergedRegions: 1, savedDraws: 2 });
  settings.following = false;
  update();
  expect(merged.visible).toBe(false);
  expect(blocks.map(({ layers }) => layers.mask)).toEqual([1, 1, 1]);
});
