/*
 * Checks how road surfaces are recorded for driving and how map corrections are applied. The first
 * test registers several surfaces on one group and reads them back from its userData in order of
 * registration. The second patches a short list of roads and makes sure that the input stays as it
 * was.
 */
import { BufferGeometry, Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { buildRibbonGeometry } from '../geometry/surface-geometry';
import { applyRoadPatch, type DrivingSurface, registerDrivingSurface } from './surfaces';

const LINE: PlanPoint[] = [
  [0, 0],
  [20, 0],
];

test('a driving surface shares the arrays of its mesh, and has the centre line of the road', () => {
  const group = new Group();
  const ribbon = buildRibbonGeometry(LINE, 8, [1, 3]);
  // Without a position attribute nothing is recorded, which is why `others` is empty below.
  registerDrivingSurface(group, new BufferGeometry());
  registerDrivingSurface(group, ribbon, { width: 8, oneway: 'yes', id: 'a' });
  // 3.4 m is below the drivable minimum of 3.5 m, so the surface is listed but its profile is
  // null.
  registerDrivingSurface(group, ribbon, { width: 3.4 });
  registerDrivingSurface(group, ribbon, { width: 8, profilePoints: [...LINE, [40, 0]], profileElevations: [5, 6, 7] });
  const [whole, narrow, given, ...others] = group.userData['drivingSurfaces'] as DrivingSurface[];
  expect(others).toEqual([]);
  expect(whole!.positions).toBe(ribbon.getAttribute('position').array);
  expect(whole!.index).toBe(ribbon.index!.array);
  // The ribbon's edges lie at z = 4 and z = −4, so their midpoints give back the line at z = 0.
  expect(whole!.profile).toEqual({ points: LINE, elevations: [1, 3], width: 8, oneway: 'yes', id: 'a' });
  expect(narrow!.profile).toBeNull();
  expect(given!.profile).toMatchObject({ points: [...LINE, [40, 0]], elevations: [5, 6, 7] });
});

test('a patch marks roads as bridges and adds missing roads', () => {
  const roads = [
    { id: '1:0', source_way: 1, points: LINE, name: 'a' },
    { id: '2:0', source_way: 2, points: LINE },
  ];
  const missing = { id: '3:0', source_way: 3, points: LINE, bridge: true };
  const patched = applyRoadPatch(roads, { promote: [1], add: [missing] });
  expect(patched).toEqual([{ ...roads[0], bridge: true }, roads[1], missing]);
  expect(roads[0]).not.toHaveProperty('bridge');
});
