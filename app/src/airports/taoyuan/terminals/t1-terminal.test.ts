/*
 * Checks finished geometry: it samples the roof curve, casts rays down on Terminal 1 to find its
 * blades, and walks both terminals' object trees for placement and mesh count. The sliced builders
 * are first wrapped to run without pauses.
 */
import { Group, type Mesh, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { buildT1TerminalInSlices, t1RoofHeight } from './t1-terminal';
import { buildTerminalBodyInSlices } from './terminals';

const buildTerminalBody = withoutPauses(buildTerminalBodyInSlices);
const buildT1Terminal = withoutPauses(buildT1TerminalInSlices);

test.each([
  [0, 19.5],
  [-30, 24.9],
  [43, 31.3],
  [60, 16.2],
  [-86, 8.2],
  [120, 8.2],
])('the roof %d m from the centre line is %d m high', (x, height) => {
  expect(t1RoofHeight(x)).toBeCloseTo(height, 1);
});

test('builds the side canopies from 64 separate blades', () => {
  const terminal = buildT1Terminal('T1');
  // Undoing the placement and refreshing the world matrices that the raycaster reads makes world x
  // the distance from the centre line.
  terminal.position.set(0, 0, 0);
  terminal.rotation.y = 0;
  terminal.updateMatrixWorld();
  const ray = new Raycaster(new Vector3(0, 50, 1), new Vector3(0, -1, 0));
  // The first hit above the middle is the merged roof mesh, which also holds the blades, so
  // purlins in another material cannot count as cover.
  const [{ object: roof }] = ray.intersectObjects(terminal.children);
  const isCovered = (x: number) => {
    ray.ray.origin.x = x;
    return ray.intersectObject(roof).length > 0;
  };
  for (const side of [-1, 1]) {
    const middles = Array.from({ length: 32 }, (_, k) => side * (43.5 + 1.35 * k));
    expect(middles.filter((x) => isCovered(x))).toHaveLength(32);
    // Half a pitch outward is a gap: 43.5 + 0.675 = 44.175, while the next blade starts at 44.47.
    expect(middles.filter((x) => isCovered(x + (side * 1.35) / 2))).toEqual([]);
  }
});

test('places each terminal in its own coordinates, selectable by its id, with few meshes', () => {
  for (const [id, x, z] of [
    ['T1', 730, -61],
    ['T2', 29, -16],
  ] as const) {
    const group = new Group();
    const root = buildTerminalBody(group, { id, kind: 'terminal', center: [0, 0] });
    expect(group.children).toEqual([root]);
    expect(root.userData.terminalId).toBe(id);
    expect([root.position.x, root.position.z, root.rotation.y]).toEqual([x, z, 0.068]);
    const meshes: Mesh[] = [];
    root.traverse((object) => {
      if ((object as Mesh).isMesh) meshes.push(object as Mesh);
    });
    expect(meshes.length).toBeLessThanOrEqual(60);
  }
});
