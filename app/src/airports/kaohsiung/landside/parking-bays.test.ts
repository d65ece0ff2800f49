/*
 * Runs the builder of the parking bays without pauses on a small made-up car park and counts
 * instances by mesh name, to pin down which stalls, cars and trees a metro entrance removes.
 */
import { Group, type InstancedMesh } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { createKaohsiungMaterials } from '../materials';
import type { KaohsiungLandsideLayout } from './layout';
import { buildParkingBaysInSlices } from './parking-bays';

const buildParkingBays = withoutPauses(buildParkingBaysInSlices);

// biome-ignore format: four corners
const square = (x: number, half: number): PlanPoint[] => [[x - half, -half], [x + half, -half], [x + half, half], [x - half, half]];

test('leaves every fifth stall of the layout empty, and keeps stalls and trees away from a metro entrance', () => {
  // Stalls 0 to 2 lie in another car park; the entrance is 7.9 m from stall 7 and 2.1 m from stall 8.
  const stalls = Array.from({ length: 10 }, (_, i) => ({ center: [i * 10, 0], points: square(i * 10, 1), yaw: 0 }));
  // The shift by 7 puts the square's first edge on z = 0, level with the entrance, from x = 59 to
  // 73.
  const islands = [{ kind: 'parking-row', points: square(66, 7).map(([x, z]) => [x, z + 7]) }]; // trees at 62.1, 66 and 69.9
  const park = { id: 'P', kind: 'parking', type: 'surface', center: [60, 0] as PlanPoint, points: square(60, 35) };
  const layout = { stalls, islands } as unknown as KaohsiungLandsideLayout;
  // Stripes are split into one mesh per tile, all with the same name, so the counts have to be
  // summed.
  const count = (group: Group, name: string) =>
    (group.getObjectsByProperty('name', name) as InstancedMesh[]).reduce((sum, mesh) => sum + mesh.count, 0);
  const bays = (entranceX: number) =>
    buildParkingBays(new Group(), park, createKaohsiungMaterials(), [{ position: [entranceX, 0, 0] }], layout)!;

  const built = bays(77.9);
  expect(count(built, 'parking-bay-stripes')).toBe(4 * [3, 4, 5, 6, 9].length);
  // Stall 5 keeps its stripes but gets no car, as its index is a multiple of five.
  expect(count(built, 'Parked car paint')).toBe([3, 4, 6, 9].length);
  expect(count(built, 'parking-tree-trunks')).toBe(3);
  // A tree needs 7.25 m: the one at 69.92 is 7.98 m from the first entrance, but 7.08 m from this
  // one.
  expect(count(bays(77), 'parking-tree-trunks')).toBe(2);
});
