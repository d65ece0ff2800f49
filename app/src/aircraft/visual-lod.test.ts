/*
 * Checks when distant objects give way to simplified models and what these then show, with real
 * three.js objects but no renderer. The table of distances calls the size check directly. The
 * tests with a manager put objects under a root, advance it step by step, and read its statistics
 * and the scene graph. Both the frame time and the clock for time budgets are set here, so the
 * outcome of a step does not depend on the machine's speed. The last test merges meshes without a
 * manager.
 */
import {
  BoxGeometry,
  BufferGeometry,
  Float32BufferAttribute,
  Group,
  type Material,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  Vector3,
} from 'three';
import { afterEach, expect, test } from 'vitest';
import type { RenderProfile } from '../scene/contracts/render-profile';
import { buildAircraftModel } from './aircraft-model';
import { mergeVisibleMeshes } from './airframe/merged-meshes';
import { createVisualLodManager, prefersDistanceProxy, registerVisualLod, type VisualLodManager } from './visual-lod';

const camera = new PerspectiveCamera(45, 1.5);
/**
 * The same object must come back at each call, because the manager compares profiles by identity
 * and starts a new round when it gets another one.
 */
const profileWith = (more: Partial<RenderProfile>) => () => more as RenderProfile;
const place = new Vector3();

let manager: VisualLodManager | undefined;
afterEach(() => manager?.dispose());

function open(root: Group, isFocused?: (object: object) => boolean) {
  const profile = profileWith({});
  // The clock stands still at 0, so a time slice of 1.2 ms never runs out and a shape is merged
  // completely within one step.
  manager = createVisualLodManager({ root, camera, profile, height: () => 800, isFocused, clock: () => 0 });
  let now = 0;
  // A step of 100 ms makes the manager check all objects, but does not count as a slow frame. So
  // each such step creates one proxy at most.
  return { manager, step: (ms = 100) => manager!.update((now += ms)) };
}

// With this camera, an object covers about 966 * extent / distance pixels. So 40 m are 77.3 pixels
// at 500 m and 75.7 at 510 m, on either side of the limit of 76. A proxy already shown stays below
// 1.3 * 76 = 98.8 pixels: 97.8 at 395 m keeps it, 99.6 at 388 m does not. At 30 frames per second
// the limit is 110, and 355 m gives 108.8.
test.each([
  ['near, however small', 39, 1, {}, false, false],
  ['large enough', 500, 40, {}, false, false],
  ['too small', 510, 40, {}, false, true],
  ['already simplified', 395, 40, {}, true, true],
  ['large enough to return', 388, 40, {}, true, false],
  ['at half the frame rate', 355, 40, { fps: 30 }, false, true],
  ['never close by', 219, 13, {}, true, false],
  ['a small thing', 130, 8, {}, false, true],
  ['detail is always wanted', 5000, 40, { detailCulling: false }, true, false],
])('%s', (_, distance, extent, profile, wasFar, far) => {
  const context = { camera, profile: profileWith(profile), height: () => 800 };
  expect(prefersDistanceProxy(context, place.set(0, 0, distance), extent, wasFar)).toBe(far);
  // A selected object or one with moving parts passes true here, which overrides size and
  // distance.
  expect(prefersDistanceProxy(context, place, extent, wasFar, true)).toBe(false);
});

test('simplifies distant models one by one, shares their shape, and restores them when they are selected', () => {
  const root = new Group();
  const boxes = Array.from({ length: 3 }, (_, i) => {
    const box = new Group();
    box.userData['flightId'] = `f${i}`;
    box.add(new Mesh(new BoxGeometry(), new MeshStandardMaterial({ color: 0xff0000 })));
    box.add(new Mesh(new BoxGeometry(2, 1, 1), new MeshStandardMaterial()));
    box.position.z = 900;
    root.add(registerVisualLod(box, { kind: 'test', key: 'box', extent: 20 }));
    return box;
  });
  let selected: object | undefined;
  const { manager, step } = open(root, (object) => object === selected);
  for (const far of [1, 2, 3, 3]) {
    step();
    expect(manager.stats.proxyDraws).toBe(far);
    expect(manager.stats).toMatchObject({ registered: 3, far, near: 3 - far, sourceTriangles: 24 * far });
  }
  const drawn = (box: Group) => {
    const meshes: Mesh[] = [];
    box.traverseVisible((part) => part instanceof Mesh && meshes.push(part));
    return meshes;
  };
  const [first, second] = boxes.map(drawn);
  expect(first).toHaveLength(1);
  expect(first[0].geometry).toBe(second[0].geometry);
  // Each proxy has a material of its own, which is disposed of when that proxy is removed.
  expect(first[0].material).not.toBe(second[0].material);
  // A tap finds the flight through this key, so the proxy's meshes must carry it too.
  expect(first[0].userData['flightId']).toBe('f0');

  selected = boxes[0];
  boxes[1].userData['modelOccluded'] = true;
  step();
  // The selected box shows its two meshes, the occluded one neither detail nor proxy, and the last
  // one still its proxy.
  expect(boxes.map((box) => drawn(box).length)).toEqual([2, 0, 1]);

  boxes[2].removeFromParent();
  // The last scan was at 100 ms, so at 1000 ms another is due, which finds that the box has left
  // the root.
  step(500);
  expect(boxes[2].children).toHaveLength(2);
});

test('simplifies many objects in a long frame', () => {
  const root = new Group();
  for (let i = 0; i < 10; i++) {
    const box = new Group().add(new Mesh(new BoxGeometry(), new MeshStandardMaterial()));
    box.position.z = 900;
    root.add(registerVisualLod(box, { kind: 'test', key: 'many', extent: 20 }));
  }
  const { manager, step } = open(root);
  step();
  expect(manager.stats.far).toBe(1);
  // A frame of 400 ms allows 5 % of its time, 20 ms, for creating proxies. The clock stays at 0,
  // so the other nine all fit in.
  step(400);
  expect(manager.stats.far).toBe(10);
});

test('tries to simplify an object without meshes only once', () => {
  const root = new Group();
  const bare = registerVisualLod(new Group(), { key: 'bare', extent: 20 });
  bare.position.z = 900;
  root.add(bare);
  const { manager, step } = open(root);
  step();
  // No rescan is due yet, so this round still goes over the list that contains the object.
  step();
  expect(manager.stats.registered).toBe(0);
});

test('keeps the fin and lamps of a distant aircraft, and its gear while it is down', () => {
  const root = new Group();
  const model = buildAircraftModel('DHC6');
  model.position.z = 900;
  root.add(model);
  const { manager, step } = open(root);
  const gearState = { down: true, moving: false, steering: 0 };
  // The model holds this very object, so later changes to it take effect at the next step.
  Object.assign(model.userData, { gearState });
  step();
  const proxy = model.getObjectByName('Distance simplified model')!;
  const shown = () => proxy.children.filter(({ visible }) => visible).length;
  // The four parts are the body, the fin, the cabin windows and the gear.
  expect([proxy.visible, shown()]).toEqual([true, 4]);
  expect(manager.stats.proxyDraws).toBeLessThan(manager.stats.sourceDraws / 4);
  expect(manager.stats.proxyTriangles).toBeLessThan(manager.stats.sourceTriangles / 2);
  expect(model.children.some(({ userData, visible }) => userData['runtimeLighting'] && visible)).toBe(true);

  const fin = model.getObjectByName('Airline vertical tail') as Mesh;
  // A new livery replaces the fin's geometry, and the proxy has to take it over.
  fin.geometry = fin.geometry.clone();
  gearState.moving = true;
  step();
  expect(proxy.visible).toBe(false);
  Object.assign(gearState, { moving: false, down: false });
  step();
  expect([proxy.visible, shown()]).toEqual([true, 3]);
  expect((proxy.children[1] as Mesh).geometry).toBe(fin.geometry);
});

test('draws a jet of a few pixels without fans and artwork, and with very few triangles', () => {
  const root = new Group();
  const model = buildAircraftModel('A320');
  root.add(model);
  const { manager, step } = open(root);
  const fans = model.children.find(({ userData }) => userData['runtimeEngineFans'])!;
  const { material: paints } = model.getObjectByName('Airline vertical tail') as Mesh<BufferGeometry, Material[]>;
  const shownAt = (metres: number) => {
    model.position.z = metres;
    step();
    const tail = model.getObjectByName('Distance simplified model')!.children[1] as Mesh;
    return [fans.visible, paints.indexOf(tail.material as Material), manager.stats.proxyTriangles];
  };
  // The 37.57 m length covers about 40, 24 and 4 pixels at these distances. Below 30, the fans go
  // and the fin gets its left face's material; below 6, it gets that of its edges. An index of -1
  // means that the fin still has the whole array of materials.
  const [near, far, farthest, back] = [900, 1500, 9000, 900].map(shownAt);
  expect([near.slice(0, 2), far.slice(0, 2), farthest.slice(0, 2), back]).toEqual([
    [true, -1],
    [false, 0],
    [false, 2],
    near,
  ]);
  expect(farthest[2]).toBeLessThan((near[2] as number) / 8);
  model.userData['modelOccluded'] = true; // a position marker replaces it
  // The fans stay outside the group of detailed parts, so hiding that group does not hide them.
  expect(shownAt(900)[0]).toBe(false);
});

test('leaves out invisible parts, collapsed triangles and duplicates when it merges meshes', () => {
  const triangles = (...corners: number[][]) =>
    new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners.flat(), 3));
  const root = new Group();
  // The expected x coordinates still run from 0 to 4, because merged positions are relative to the
  // root.
  root.position.set(500, 0, 0);
  const [a, b, c] = [
    [0, 0, 0],
    [4, 0, 0],
    [0, 0, 4],
  ];
  const glass = new MeshStandardMaterial({ transparent: true, opacity: 0.05 });
  const red = new MeshStandardMaterial({ color: 0xff0000 });
  // The second triangle is only 0.01 high and collapses, and the third is the first one with its
  // corners rotated.
  const part = new Mesh(triangles(a, b, c, a, b, [4, 0.01, 0], b, c, a), red);
  part.position.y = 2;
  const pane = new Mesh(triangles(a, b, c), glass);
  const hidden = new Mesh(triangles(a, b, c), red);
  hidden.visible = false;
  root.add(part, pane, hidden);

  const merged = mergeVisibleMeshes(root);
  expect(merged.index!.count).toBe(3);
  expect([...merged.getAttribute('position').array]).toEqual([0, 2, 0, 4, 2, 0, 0, 2, 4]);
  expect([...merged.getAttribute('color').array.slice(0, 3)]).toEqual([1, 0, 0]);
  // Without this part nothing is left to merge, and the result is an empty geometry that still has
  // an index.
  expect(mergeVisibleMeshes(root, { exclude: new Set([part]) }).index!.count).toBe(0);
});
