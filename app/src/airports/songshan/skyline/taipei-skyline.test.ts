/*
 * Tests the skyline through its public builder, using small made-up records instead of real city
 * data. The tests look objects up by name or by their place among the children, so renaming or
 * reordering those in the builders breaks them. They check which lights shine, the crown's colour,
 * the number of parts and the heights reached.
 */
import {
  Box3,
  Group,
  type InstancedMesh,
  type Mesh,
  type MeshBasicMaterial,
  type Object3D,
  type Points,
  SpotLight,
} from 'three';
import { expect, test } from 'vitest';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { computeCityLighting } from '../../../scene/blocks/lights/city-lighting';
import { rectRing } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import { buildTaipeiSkylineInSlices } from './taipei-skyline';

/**
 * Runs the generator through to its end, so that the tests get the finished skyline from a plain
 * call.
 */
const buildTaipeiSkyline = withoutPauses(buildTaipeiSkylineInSlices);

const outline = (width: number, depth = width) => rectRing(width, depth).map(([x, z]): [number, number] => [x, z]);
const record = (kind: string, more: Partial<CityLandmarkRecord> = {}): CityLandmarkRecord => ({
  id: kind,
  kind,
  name: kind,
  center: [0, 0],
  source_ids: [],
  points: outline(120, 80),
  ...more,
});
/**
 * The base equals the crown shaft's exactly, so the tower gets edge rings. `top` decides whether
 * there is a pinnacle.
 */
const tower = (top: number) =>
  record('bamboo_tower', { tower_points: outline(60), parts: [{ points: outline(20), base: 390.6, top }] });
const RED_LIGHTS = '101 red obstruction lights · illustrative layout';

// The four flags follow the order of `lights` below. At 23:30 the decorative lights are out, but
// the red lights and the plaza stay on. The crown's colour depends on the date and is set even at
// noon.
test.each([
  ['2026-12-28T20:00', -30, [true, true, true, true], 0xff463d],
  ['2026-12-31T20:00', -30, [true, true, true, true], 0x50cb75],
  ['2026-12-31T23:30', -60, [false, false, true, true], 0x50cb75],
  ['2026-12-31T12:00', 40, [false, false, false, false], 0x50cb75],
])('at %s the lights follow the time of day', (time, altitude, shown, crown) => {
  const { root, lighting } = buildTaipeiSkyline(new Group(), [tower(508), record('station')]);
  // `night` comes last and so overrides the computed value, even at noon.
  lighting({ ...computeCityLighting({ date: new Date(`${time}+08:00`), altitude }), night: true });
  const lights = [
    '101 normal-night edge lighting',
    'Taipei station warm roof floodlights',
    RED_LIGHTS,
    'Taipei station plaza night lighting',
  ];
  // Visibility alone is not enough, because the station's floodlights stay visible with zero
  // intensity.
  const shines = ({ visible, children }: Object3D) =>
    visible && children.every((lamp) => !(lamp instanceof SpotLight) || lamp.intensity > 0);
  expect(lights.map((name) => shines(root.getObjectByName(name)!))).toEqual(shown);
  expect(
    (root.getObjectByName('101 weekday crown lighting') as Mesh<never, MeshBasicMaterial>).material.color.getHex(),
  ).toBe(crown);
});

// Five heights with four corners make 20 lights, and a pinnacle ending at 508 m adds one.
test.each([
  [508, 21],
  [439, 20],
])('a tower whose top part ends at %i m has %i red lights', (top, count) => {
  const { position } = (buildTaipeiSkyline(new Group(), [tower(top)]).root.getObjectByName(RED_LIGHTS) as Points)
    .geometry.attributes;
  expect([position.count, position.array.every(Number.isFinite)]).toEqual([count, true]);
});

test('shows a twin tower either under construction or finished', () => {
  const { root, scenario } = buildTaipeiSkyline(new Group(), [
    record('planned_tower', { name: '台北雙星C1', height: 280 }),
  ]);
  // The skipped first child is the site pad, which both states share.
  const [, snapshot, massing] = root.children[0].children;
  expect([snapshot.visible, massing.visible]).toEqual([true, false]);
  scenario('planned');
  expect([snapshot.visible, massing.visible]).toEqual([false, true]);
  // The crane's jib is centred at 207 + 24 = 231 m and is 1.2 m thick, so it ends at 231.6 m.
  expect([snapshot, massing].map((part) => Math.round(new Box3().setFromObject(part).max.y))).toEqual([232, 280]);
  // 35 slabs, from 35 to 205 m, with six columns each.
  expect((snapshot.getObjectByName('Exposed steel column') as InstancedMesh).count).toBe(210);
});

test("extends the hotel's base down to the lowest point of the hillside", () => {
  const { root } = buildTaipeiSkyline(new Group(), [record('grand_hotel')], (x) => 30 + x / 10);
  // The slope is at 30 - 5.7 = 24.3 m where x is -57, and the base goes 0.35 m deeper.
  expect(new Box3().setFromObject(root).min.y).toBeCloseTo(30 - 5.7 - 0.35);
  expect(root.children[0].children[0].children).toHaveLength(10);
});

test('adds an empty group for an unknown kind of building, and accepts scenarios and lighting without any', () => {
  const { root, taipei101, scenario, lighting } = buildTaipeiSkyline(new Group(), [record('pagoda')]);
  scenario('planned');
  lighting({ night: true });
  expect([root.children[0].name, root.children[0].children, taipei101]).toEqual(['pagoda', [], null]);
});
