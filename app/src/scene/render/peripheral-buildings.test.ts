/*
 * Drives the detail switching of outlying buildings with plain groups, a camera and a simulated
 * clock. `setUp` keeps the camera above x = 1000, and its `update` sets the camera's height and
 * returns a copy of the counts. Nothing is rendered, so the tests read those counts and the
 * `visible` flags.
 */
import { BoxGeometry, Group, Mesh, type Object3D, PerspectiveCamera, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { renderProfileFor } from '../contracts/render-profile';
import type { SceneFeature } from '../contracts/scene-data';
import { createPeripheralBuildingLod } from './peripheral-buildings';

const building = (id: string, x: number, more: Partial<SceneFeature> = {}): SceneFeature => ({
  id,
  kind: 'building',
  center: [x, 0],
  points: [
    [x - 10, -10],
    [x + 10, -10],
    [x + 10, 10],
    [x - 10, 10],
  ],
  height: 12,
  ...more,
});

function setUp(features: SceneFeature[], icao = 'RCTP') {
  const objects = new Map(features.map(({ id }) => [id, new Group().add(new Mesh(new BoxGeometry()))]));
  const camera = new PerspectiveCamera(38);
  const focus = new Vector3(1000, 0, 0);
  const focused = new Set<string>();
  const lod = createPeripheralBuildingLod({
    airport: { features: objects as unknown as Map<string, Object3D> },
    data: { meta: { icao } as never, features },
    camera,
    focus,
    profile: () => profile,
    height: () => 800,
    isFocused: (id) => focused.has(id),
  });
  let now = 0;
  const update = (distance: number) => {
    camera.position.set(1000, distance, 0);
    // Each step is exactly the update interval, so no call is skipped as too early.
    lod.update((now += 200));
    return { ...lod.stats };
  };
  return { focused, focus, lod, objects, update };
}
const profile = renderProfileFor('auto');

test('simplifies only outlying buildings, and only at Taoyuan', () => {
  // Only A qualifies: T2-N has the id of a terminal part, NEAR is 200 m from the pier's centre and
  // so within the 220 m radius, PIER is a terminal, and NO-PLAN has no outline.
  const features = [
    building('A', 1000),
    building('T2-N', 1000),
    building('NEAR', 200),
    building('PIER', 0, { kind: 'terminal' }),
    building('NO-PLAN', 1000, { points: [] }),
  ];
  expect(setUp(features).lod.stats.registered).toBe(1);
  expect(setUp(features, 'RCSS').lod.stats.registered).toBe(0);
});

test('replaces two far buildings with blocks in each update, but never the one in focus', () => {
  const { focused, lod, objects, update } = setUp([1000, 1010, 1020, 1030].map((x) => building(`B${x}`, x)));
  focused.add('B1000');
  expect(update(1100)).toMatchObject({ full: 4 });
  // The camera is about 1294 m from the centres, beyond the 1200 m limit. Three buildings qualify,
  // but the third has to wait for the next update.
  expect(update(1300)).toMatchObject({ full: 2, simple: 2 });
  expect(update(1300)).toMatchObject({ full: 1, simple: 3 });
  // At about 1094 m the blocks stay, because that state ends only at 1000 m.
  expect(update(1100)).toMatchObject({ full: 1, simple: 3 });
  const [detail, proxy] = objects.get('B1010')!.children;
  expect([detail!.visible, proxy!.visible]).toEqual([false, true]);
  expect(update(900)).toMatchObject({ full: 4 });
  lod.dispose();
  expect(objects.get('B1010')!.children).toEqual([expect.any(Mesh)]);
});

test('hides buildings that are far from the focus', () => {
  const { focus, objects, update } = setUp([building('A', 1000)]);
  // The extra 11 m exceed half of the building's 20 m extent, which the limit allows for.
  focus.x = 1000 + profile.surroundingsDistance! * 1.08 + 11;
  expect(update(500)).toMatchObject({ hidden: 1 });
  focus.x -= 100;
  expect(update(500)).toMatchObject({ hidden: 1 });
  expect(objects.get('A')!.children.every(({ visible }) => !visible)).toBe(true);
  focus.x = 1000;
  expect(update(500)).toMatchObject({ full: 1 });
});
