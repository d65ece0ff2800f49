/*
 * Checks how a few spotlights are shared among a row of floodlight masts. The helper builds the
 * scene without a renderer, and the tests change the focus, a pool or the masts' visibility
 * between calls of `update`. Fades and the time since the last reassignment carry over from call
 * to call, so the order and length of the steps matter.
 */
import { Group, PerspectiveCamera, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { ApronFloodlightPool } from './apron-floodlight-pools';
import { createApronFloodlights } from './apron-floodlights';

const NIGHT = { night: true, enabled: true };
const pool = (x: number): ApronFloodlightPool => ({ gate: `G${x}`, x, z: 0, dx: 0, dz: 1, source: [x, 30, -40] });

/** Masts in a row, 100 m apart. The camera looks at x = 0. */
function apron(count: number, budget?: number) {
  const masts = new Group();
  masts.userData.apronFloodlightPools = Array.from({ length: count }, (_, i) => pool(i * 100));
  // Pool coordinates are relative to this group, so the offset reveals any lamp or target that is
  // not converted to scene positions.
  masts.position.z = 20;
  const root = new Group().add(masts);
  const focus = new Vector3(0, 0, 20);
  const lights = createApronFloodlights({ airport: { root }, camera: new PerspectiveCamera(), focus, budget });
  // Free slots drop out, while `??` keeps index 0. The default sort compares text, which suits
  // these one-digit indices.
  const getLitPools = () => lights.slots.flatMap(({ source }) => source?.index ?? []).sort();
  return { ...lights, masts, focus, served: getLitPools };
}

test('lights the nearest pools, and moves a light only to a pool that is clearly nearer', () => {
  const { update, served, slots, focus } = apron(10, 4);
  update(0.1, NIGHT);
  expect(served()).toEqual([0, 1, 2, 3]);
  const { light } = slots.find(({ source }) => source?.index === 2)!;
  expect([light.position.toArray(), light.target.position.toArray()]).toEqual([
    [200, 30, -20],
    [200, 0, 20],
  ]);

  focus.x = 205; // pool 4 is nearer than pool 0 now, but by less than a fifth
  update(0.1, NIGHT);
  update(0.1, NIGHT);
  expect(served()).toEqual([0, 1, 2, 3]);
  // Pool 0 now ranks 240² × 0.8 = 46,080, behind pool 4 with 160² = 25,600.
  focus.x = 240;
  update(0.1, NIGHT);
  expect(served()).toEqual([0, 1, 2, 3]); // reassigns the lights five times a second
  update(0.1, NIGHT);
  expect(served()).toEqual([1, 2, 3, 4]);
  // A reassigned light restarts at 0, and one step of 0.1 s brings it to 6000 × (1 − e^−0.7),
  // about 3020.
  expect(slots.find(({ source }) => source?.index === 4)!.light.intensity).toBeLessThan(3100);
});

test('moves the light of a distant mast closer to its pool', () => {
  const { update, slots, sources } = apron(1);
  sources[0].pool.source = [300, 26, -400];
  update(0.1, NIGHT);
  // The lamp is 500 m from its aim at (0, 20), so 60 / 500 = 0.12 of the offset (300, −400)
  // remains. The height is kept.
  expect(slots[0].light.position.toArray()).toEqual([36, 26, -28]);
});

test('fades lights in, and turns them off at once when the lighting is off or their masts are hidden', () => {
  const { update, slots, masts, served } = apron(2);
  const intensities = () => slots.map(({ light }) => Math.round(light.intensity));
  update(5, NIGHT); // long time steps are limited
  expect(intensities()).toEqual([3020, 3020]);
  for (let i = 0; i < 20; i++) update(0.1, NIGHT);
  expect(intensities()).toEqual([6000, 6000]);
  update(0.1, { night: true, enabled: false });
  expect(intensities()).toEqual([0, 0]);
  update(0.05, NIGHT);
  expect(intensities()).not.toContain(0);
  masts.visible = false;
  // Too early for a reassignment, so the visibility check in each update must free the slots.
  update(0.01, NIGHT);
  expect([intensities(), served()]).toEqual([[0, 0], []]);
});

test('creates at most six lights, and lights no distant pools', () => {
  expect(apron(10, 99).slots).toHaveLength(6);
  expect(apron(0).slots).toHaveLength(0);
  const { update, focus, served, dispose, root } = apron(3);
  // The nearest pool, at x = 200, is 900 m away, beyond the limit of 850 m.
  focus.x = 1100;
  update(0.1, NIGHT);
  expect(served()).toEqual([]);
  dispose();
  focus.x = 0;
  update(0.1, NIGHT);
  expect([served(), root.parent]).toEqual([[], null]);
});
