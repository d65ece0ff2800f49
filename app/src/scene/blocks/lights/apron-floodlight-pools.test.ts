/*
 * Checks how floodlight pools are planned for gates, where their masts may stand, and how the
 * masts are built and switched. The small factories below make a concourse and gates around the
 * origin, so that expected coordinates can be worked out by hand.
 */
import { Group } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../contracts/scene-data';
import { buildApronMasts, findApronMastSpot, planGateFloodlightPools } from './apron-floodlight-pools';

const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];
/**
 * Its walls lie 20 m from the origin, so a gate centred at x = 20 sits on the wall.
 */
const concourse = (height: number): SceneFeature => ({
  id: 'A',
  kind: 'concourse',
  center: [0, 0],
  points: square(0, 0, 20),
  height,
});
/**
 * The stand lies 50 m from the gate along +x, hence the expected direction (1, 0). `fields` is
 * spread last and overrides the defaults.
 */
const gate = (id: string, fields: Partial<SceneFeature> = {}): SceneFeature => ({
  id,
  kind: 'gate',
  terminal: 'T1',
  side: -1,
  center: [20, 0],
  stand: [70, 0],
  ...fields,
});
const airport = (features: SceneFeature[], bridges: PlanPoint[][] = []) =>
  ({
    features,
    bridges: bridges.map((points, i) => ({ id: `${i}`, gate_id: '', points })),
  }) as unknown as AirportSceneData;

test.each([
  [10, 28],
  [18, 31],
  [25, 34],
])('at a concourse %d m high, masts are %d m high and light the stand in front of the gate', (height, mast) => {
  // Only the id and terminal differ from A5, yet this gate gets no pool, while the planned one is
  // kept and marked.
  const other = gate('remote', { terminal: 'T9' });
  const bridge = gate('planned', { status: 'planned' });
  const pools = planGateFloodlightPools(airport([concourse(height), gate('A5'), other, bridge]));
  expect(pools.map(({ gate, planned }) => [gate, planned])).toEqual([
    ['A5', false],
    ['planned', true],
  ]);
  expect(pools[0]).toMatchObject({ concourse: 'A', x: 50, z: 0, dx: 1, dz: 0, source: [24, mast, 6] });
});

test('finds a position clear of bridges and buildings, or throws', () => {
  const bridge: PlanPoint[] = [
    [20, 5],
    [60, 5],
  ];
  // Without a bridge the mast stands at z = 6, as above. A bridge along z = 5 is too close to
  // that, so the mirrored position is taken.
  expect(findApronMastSpot(airport([concourse(10)], [bridge]), [20, 0], 1, 0)).toEqual([24, -6]);
  const hangar: SceneFeature = { id: 'H', kind: 'hangar', center: [40, 0], points: square(40, 0, 25) };
  expect(() => findApronMastSpot(airport([hangar]), [20, 0], 1, 0)).toThrow('No clear apron mast position near 20,0');
});

// The gates are 10 m apart. The shared mast is recorded under the first, A5, while the root lists
// both.
test('neighbouring gates share a mast, whose lamps are on only at night', () => {
  const pools = planGateFloodlightPools(
    airport([concourse(10), gate('A5'), gate('A6', { center: [20, 10], stand: [70, 10] })]),
  );
  const { root, night } = buildApronMasts(new Group(), pools);
  expect(root.userData.gates).toEqual(['A5', 'A6']);
  expect(root.userData.masts).toEqual([{ x: 24, z: 6, height: 28, gate: 'A5' }]);
  const lamps = root.getObjectByName('Apron high-mast light sources')!;
  expect(lamps.visible).toBe(false);
  night(true);
  expect(lamps.visible).toBe(true);
});
