/*
 * Checks the geometry of concourse walls, flag, roof openings and eaves. Most outlines are written
 * in a terminal's own coordinates and converted with terminalToScene, as are the points probed
 * later. To test what is visible, a ray is cast into the built group and its nearest hit is
 * examined. Nothing is rendered here, so the world matrices must be updated before each cast.
 */
import { type Box3, Group, type Mesh, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createTaoyuanMaterials } from '../palette';
import { classifyConcourseEdges } from './concourse-edges';
import { createFlagTexture } from './concourse-flags';
import { buildConcourseRoofOpenings } from './concourse-roofs';
import { buildLegacyConcourseGlazing } from './legacy-concourse-walls';
import { buildRolledEaveGeometry } from './rolled-eaves';
import { terminalToScene } from './terminal-frames';

/** A straight concourse with a round waiting room of `steps` edges on its outer side, in Terminal 1's coordinates. */
function concourseWithWaitingRoom(id: string, side: 1 | -1, steps: number): SceneFeature {
  // The half circle has its centre at x = 250 and a radius of 22 m, so it leaves the wall at x =
  // 228 and returns at x = 272. With 8 steps it has 9 points and edges of about 8.6 m.
  const arc = Array.from({ length: steps + 1 }, (_, i): PlanPoint => {
    const turn = (Math.PI * i) / steps;
    return [250 - 22 * Math.cos(turn), side * (192 + 22 * Math.sin(turn))];
  });
  // A side of -1 mirrors the outline, which also reverses the direction in which it runs.
  const local: PlanPoint[] = [[-200, side * 177], [-200, side * 192], ...arc, [300, side * 192], [300, side * 177]]; // biome-ignore format: long
  const points = local.map(([x, z]) => terminalToScene('T1', x, z));
  return { id, kind: 'concourse', name: id, center: points[0], points, height: 17 };
}

// Concourse C has the same shape as the others but expects no round edges, so the result depends
// on the id too.
test.each([
  ['A', 8, 8],
  ['B', 8, 8],
  ['C', 8, 0],
])('concourse %s with a projecting room of %d edges has %d round ones', (id, steps, round) => {
  const edges = classifyConcourseEdges(concourseWithWaitingRoom(id, 1, steps));
  expect(edges.filter(({ isWaitingRoom }) => isWaitingRoom)).toHaveLength(round);
});

test.each([
  ['A', -1, 92],
  ['B', 1, 6],
] as const)('the flag of concourse %s hangs before its outer wall and faces the aircraft', (id, side, flagX) => {
  const group = new Group();
  buildLegacyConcourseGlazing(group, concourseWithWaitingRoom(id, side, 8), createTaoyuanMaterials());
  const flag = group.getObjectByName(`${id} 廊廳空側國旗板`) as Mesh;
  const [x, z] = terminalToScene('T1', flagX, side * 192.8);
  expect([flag.position.x, flag.position.z]).toEqual([expect.closeTo(x, 1), expect.closeTo(z, 1)]);
  group.updateMatrixWorld(true);
  const [fromX, fromZ] = terminalToScene('T1', flagX, side * 230);
  // The ray starts 38 m outside the wall and runs level towards it. The flag must be the first
  // hit, so no part of the wall may lie in front of it.
  const ray = new Raycaster(new Vector3(fromX, 9.4, fromZ), new Vector3(x - fromX, 0, z - fromZ).normalize());
  expect(ray.intersectObject(group, true)[0].object).toBe(flag);
});

test('the flag shows a white sun with twelve rays in its upper left corner', () => {
  const { data, width } = createFlagTexture().image as { data: Uint8Array; width: number };
  const red = (x: number, row: number) => data[(Math.round(row) * width + Math.round(x)) * 4];
  const round = Array.from({ length: 360 }, (_, degree) => {
    const turn = (degree * Math.PI) / 180;
    return red(47.5 + 18 * Math.sin(turn), 95.5 + 18 * Math.cos(turn)) === 248;
  });
  // Counts the changes to white along the circle, one for each ray. Index i + 359 is the previous
  // degree, so a ray that crosses degree 0 counts once.
  expect(round.filter((white, i) => white && !round[(i + 359) % 360])).toHaveLength(12);
  expect([red(48, 96 + 21), red(150, 100), red(10, 20)]).toEqual([248, 202, 202]);
});

test("cuts vents only where they fit completely, and leaves out slots at Terminal 3's axis", () => {
  const outline = (x0: number, x1: number, z0: number, z1: number): PlanPoint[] => [[x0, z0], [x1, z0], [x1, z1], [x0, z1]]; // biome-ignore format: short
  const isOpen = (id: string, frame: 'T2' | 'T3', local: Polyline, ...decks: Polyline[]) => {
    const { roof } = createTaoyuanMaterials();
    const group = new Group();
    const [points, ...covered] = [local, ...decks].map((ring) => ring.map(([x, z]) => terminalToScene(frame, x, z)));
    buildConcourseRoofOpenings(group, { id, kind: 'concourse', center: [0, 0], points, height: 20 }, roof, covered);
    group.updateMatrixWorld(true);
    return (localX: number, localZ: number) => {
      const [x, z] = terminalToScene(frame, localX, localZ);
      const ray = new Raycaster(new Vector3(x, 30, z), new Vector3(0, -1, 0));
      // A closed roof stops the ray near 20 m, and an opening lets it fall to a lower surface.
      // Without any surface below, reading the first hit would throw.
      return ray.intersectObject(group, true)[0].point.y < 19.5;
    };
  };
  const wide = isOpen('C', 'T2', outline(0, 100, 175, 205));
  expect([wide(47.7, 192), wide(47.7, 190), wide(20, 190)]).toEqual([true, false, false]);
  // The deck ends at z = 191, 1 m before the probed point, yet the roof is closed there.
  expect(isOpen('C', 'T2', outline(0, 100, 175, 205), outline(0, 49, 180, 191))(47.7, 192)).toBe(false);
  const narrow = isOpen('C', 'T2', outline(0, 100, 175, 187));
  expect(narrow(47.7, 184.7)).toBe(false);
  const slots = isOpen('T3S', 'T3', outline(-102, 102, 185, 217));
  expect([slots(-84, 201), slots(-24, 201), slots(0, 201), slots(30, 204)]).toEqual([true, false, false, true]);
});

test.each([1, -1] as const)(
  'curves the eave on side %d down towards the terminal, with a gap in front of it',
  (side) => {
    const outline: PlanPoint[] = [[-200, side * 175], [200, side * 175], [200, side * 205], [-200, side * 205]]; // biome-ignore format: short
    const eave = buildRolledEaveGeometry(outline, 18.3, side);
    eave.computeBoundingBox();
    const { min, max } = eave.boundingBox as Box3;
    // The eave drops 2.5 m from 18.3 m and reaches 2.5 m beyond the outline's edge at 175. That
    // end is the smallest z on side 1 and the largest on side -1.
    expect([min.y, max.y, side > 0 ? min.z : max.z]).toEqual(
      [15.8, 18.3, side * 172.5].map((value) => expect.closeTo(value)),
    );
    const xs = eave.getAttribute('position').array.filter((_, i) => i % 3 === 0);
    expect([...xs].filter((x) => x > -55 && x < 70)).toEqual([]);
  },
);
