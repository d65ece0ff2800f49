/*
 * Checks when distance culling hides meshes and shows them again, by moving a camera around
 * three.js objects without rendering. Each test starts with one sphere of radius 20 at the origin
 * and reads `visible` after an update. Meshes added later take part only after `refresh()`, and a
 * new profile takes effect at the next update. The order of the positions matters, because a
 * hidden mesh returns at a shorter distance than the one at which it vanished.
 */
import { BoxGeometry, Group, InstancedMesh, Matrix4, Mesh, PerspectiveCamera, SphereGeometry, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { DistanceFlags } from '../contracts/drawing';
import { type RenderProfile, renderProfileFor } from '../contracts/render-profile';
import { applyDeviceLoadCaps } from '../frame/device-load-caps';
import { createDistanceCulling, type DistanceCullingOptions } from './distance-culling';

function setUp(flags: DistanceFlags, options: Partial<DistanceCullingOptions> = {}) {
  const root = new Group();
  const mesh = new Mesh(new SphereGeometry(20));
  mesh.userData = flags;
  root.add(mesh);
  const camera = new PerspectiveCamera();
  const focus = new Vector3();
  const view = { profile: renderProfileFor('auto') };
  const culling = createDistanceCulling({ root, camera, focus, profile: () => view.profile, ...options });
  let now = 0;
  const seenFrom = (...position: [number, number, number]) => {
    camera.position.set(...position);
    culling.update((now += 1000));
    return mesh.visible;
  };
  return { camera, culling, focus, mesh, root, seenFrom, view };
}
const withDetail = (detailScale: number): RenderProfile => ({ ...renderProfileFor('auto'), detailScale });

test('hides details beyond their distance, shows them again a little nearer, and always shows them in high quality', () => {
  const { culling, mesh, seenFrom, view } = setUp({ maxDistance: 1400 });
  view.profile = withDetail(0.5);
  // The limit is 1400 * 0.5 = 700 m. A visible mesh vanishes beyond 700 * 1.1 + 20 = 790 m, and a
  // hidden one returns at 700 + 20 = 720 m, where 20 is its radius.
  expect([789, 791, 721, 719, 789].map((distance) => seenFrom(distance, 0, 0))).toEqual([
    true,
    false,
    false,
    true,
    true,
  ]);
  seenFrom(2000, 0, 0);
  view.profile = renderProfileFor('quality');
  expect(seenFrom(2000, 0, 0)).toBe(true);
  view.profile = withDetail(0.5);
  seenFrom(2000, 0, 0);
  culling.dispose();
  expect(mesh.visible).toBe(true);
});

test('hides meshes beyond their `maxCameraDistance`, wherever the camera looks', () => {
  const { focus, seenFrom, view } = setUp({ maxCameraDistance: 1000 }, { surroundings: true });
  expect(focus.length()).toBe(0); // the camera looks straight at the mesh
  // The distance runs to the top of the box at height 20: 1100 gives 1080, within 1000 * 1.1. 1140
  // gives 1120 and hides the mesh, 1030 gives 1010, still above 1000, and 1010 gives 990.
  expect([1100, 1140, 1030, 1010].map((height) => seenFrom(0, height, 0))).toEqual([true, false, false, true]);
  seenFrom(0, 5000, 0);
  view.profile = renderProfileFor('quality');
  expect(seenFrom(0, 5000, 0)).toBe(true);
});

test('shows the distant replacement exactly while the detailed mesh is hidden, and never in high quality', () => {
  const { culling, mesh, root, seenFrom, view } = setUp({ maxCameraDistance: 1000 });
  const plain = new Mesh(new SphereGeometry(20));
  plain.userData = { minCameraDistance: 1000 } satisfies DistanceFlags;
  plain.visible = false;
  root.add(plain);
  culling.refresh();
  // Height 1110 is 1090 m from both boxes, between the limits of 1000 and 1100, and comes each
  // time after a nearer position. So the detailed mesh must still be shown there and the
  // replacement still hidden.
  for (const height of [1050, 1110, 1140, 1030, 1010, 1110, 1140]) {
    seenFrom(0, height, 0);
    expect([height, plain.visible]).toEqual([height, !mesh.visible]);
  }
  expect(plain.visible).toBe(true);
  view.profile = renderProfileFor('quality');
  seenFrom(0, 5000, 0);
  expect([mesh.visible, plain.visible]).toEqual([true, false]);
});

test('measures the distance to the nearest part of a flat mesh that is kilometres long', () => {
  const { culling, root, seenFrom } = setUp({});
  const paint = new Mesh(new BoxGeometry(8000, 0, 8000));
  paint.userData = { maxCameraDistance: 1000 } satisfies DistanceFlags;
  root.add(paint);
  culling.refresh();
  // The paint reaches 4000 m from its centre, so its nearest point lies 900 m straight below the
  // camera, although the centre is 3132 m away.
  seenFrom(3000, 900, 0);
  expect(paint.visible).toBe(true);
  seenFrom(3000, 1200, 0);
  expect(paint.visible).toBe(false);
});

test('leaves meshes alone that their builder has hidden, and adds new meshes on refresh', () => {
  const { culling, mesh, root, seenFrom } = setUp({ maxDistance: 100 });
  const late = new Mesh(new SphereGeometry(20));
  late.userData = { maxDistance: 100 };
  const off = late.clone();
  // Must precede `refresh()`, which reads `visible` once for each new mesh and leaves this one out
  // of the culling.
  off.visible = false;
  root.add(late, off);
  culling.refresh();
  seenFrom(5000, 0, 0);
  expect([mesh, late, off].map(({ visible }) => visible)).toEqual([false, false, false]);
  seenFrom(10, 0, 0);
  expect([mesh, late, off].map(({ visible }) => visible)).toEqual([true, true, false]);
});

test('measures the distance to instances, not to their common geometry', () => {
  const { camera, culling, root } = setUp({});
  const posts = new InstancedMesh(new BoxGeometry(), undefined, 1);
  posts.setMatrixAt(0, new Matrix4().makeTranslation(8000, 0, 0));
  posts.userData = { maxDistance: 1000 };
  root.add(posts);
  culling.refresh();
  camera.position.set(8000, 100, 0);
  culling.update(0);
  expect(posts.visible).toBe(true);
  camera.position.set(0, 100, 0);
  culling.update(1000);
  expect(posts.visible).toBe(false);
});

test('at Taoyuan, hides railings beyond 1900 m in plan while the camera is low, and none when it is high', () => {
  const { focus, seenFrom } = setUp(
    { closeContextRoad: true },
    { surroundings: true, trimCloseContext: () => true, terrainHeight: () => 100 },
  );
  const seen = (offset: number, height = 400) => {
    focus.set(offset, 0, 0);
    return seenFrom(offset, height, 0);
  };
  // Camera and focus move together, so their distance stays at 400 m, below 650, and the shortest
  // range applies. It ends at 1900 * 1.1 + 20 = 2110 m, and hidden railings return at 1920 m.
  expect([2109, 2111, 1921, 1919].map((offset) => seen(offset))).toEqual([true, false, false, true]);
  expect(seen(9000)).toBe(false);
  // The focus is 1600 m away, above 1550, so railings have no limit, though the ground is only
  // 1500 m below.
  expect(seen(9000, 1600)).toBe(true);
});

test.each([0, 3])('shows a town 15 km away at level %i, but only the near surroundings on a hot phone', (level) => {
  const { focus, seenFrom, view } = setUp(
    { qualityContext: true },
    { surroundings: true, trimCloseContext: () => true },
  );
  view.profile = renderProfileFor('auto', { level });
  focus.set(15_000, 0, 0);
  expect(seenFrom(15_000, 3000, 0)).toBe(true);
  view.profile = applyDeviceLoadCaps(view.profile, { level: 3 });
  expect(seenFrom(15_000, 3000, 0)).toBe(false);
  focus.set(1500, 0, 0);
  // From this height the context reaches at least 3000 * 1.35 = 4050 m, so the capped profile
  // still shows a town at 1500 m.
  expect(seenFrom(1500, 3000, 0)).toBe(true);
});

test('skips the culling while the view does not change', () => {
  const { culling, mesh, seenFrom } = setUp({ maxDistance: 100 });
  expect(seenFrom(5000, 0, 0)).toBe(false);
  mesh.visible = true; // would be hidden again by the next culling
  for (let now = 2000; now < 3000; now += 16) culling.update(now);
  expect(mesh.visible).toBe(true);
});
