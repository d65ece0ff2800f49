/*
 * Tests the links and observation terraces by building them and measuring the result with bounding
 * boxes and a ray. The helper converts plan points to the scene for the builder and then removes
 * the placement of the parts, so expected values can be given in the terminal's own coordinates.
 */
import { Box3, Group, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint, Polyline } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { buildT3LinkBridge } from './link-bridges';
import { buildObservationTerrace } from './observation-terraces';
import { buildT1Link } from './t1-links';
import { type TerminalFrameName, terminalToScene } from './terminal-frames';

/** Builds in the terminal's own coordinates, so that tests can use the plan's dimensions. */
function build(builder: (group: Group, feature: SceneFeature) => void, frame: TerminalFrameName, fields: object) {
  const group = new Group();
  const { points = [], ...rest } = fields as { points?: Polyline };
  const inScene = points.map(([x, z]) => terminalToScene(frame, x, z));
  builder(group, { id: '', kind: 'connector', center: [0, 0], points: inScene, ...rest });
  for (const part of group.children) {
    // Undoes the placement in the terminal's frame, which would otherwise shift and turn the
    // measured positions.
    part.position.set(0, 0, 0);
    part.rotation.y = 0;
  }
  // The raycaster reads the world matrices without updating them, so they must reflect the reset
  // above.
  group.updateMatrixWorld(true);
  return group;
}

/**
 * The edge from the fifth to the sixth corner is the west wall at x = -70, where the station
 * adjoins link B.
 */
const LINK: PlanPoint[] = [[0, 104], [15, 104], [15, 135], [54, 177], [-70, 177], [-70, 135]]; // biome-ignore format: short

test('leaves an opening for the people mover in the west wall of a link', () => {
  // Link A has its track at z = -161.5, so the outline is mirrored.
  const link = build(buildT1Link, 'T1', { id: 'T1-LINK-A', points: LINK.map(([x, z]) => [x, -z]) });
  const isWalled = (y: number, z: number) => {
    // The ray runs from x = -80 to -69.5, just far enough to cross the west wall and nothing
    // behind it.
    const ray = new Raycaster(new Vector3(-80, y, z), new Vector3(1, 0, 0), 0, 10.5);
    return ray.intersectObject(link, true).length > 0;
  };
  expect([isWalled(13, -161.5), isWalled(10, -161.5), isWalled(13, -150)]).toEqual([false, true, true]);
});

test("adds the people mover's station beside link B", () => {
  const link = build(buildT1Link, 'T1', { id: 'T1-LINK-B', points: LINK });
  // The track wall is 0.38 m thick and centred on -94, so it reaches 0.19 m further west.
  expect(new Box3().setFromObject(link).min.x).toBeCloseTo(-94.19);
});

test.each([
  ['T3-LINK-N', -191, -126],
  ['T3-LINK-S', 126, 185],
])('%s reaches from the hall to its concourse', (id, from, to) => {
  const { min, max } = new Box3().setFromObject(build(buildT3LinkBridge, 'T3', { id }));
  expect([min.z, max.z].map((z, i) => Math.abs(z - [from, to][i]) < 5)).toEqual([true, true]);
  expect([min.y, max.y]).toEqual([expect.closeTo(13.5), expect.closeTo(20.93, 1)]);
});

test("builds terraces at their height, with a base if the map has one, and skips the two that Terminal 2's model contains", () => {
  const points: PlanPoint[] = [[0, 0], [20, 0], [20, 10], [0, 10]]; // biome-ignore format: short
  const heights = (fields: object) => {
    const { min, max } = new Box3().setFromObject(build(buildObservationTerrace, 'T2', { points, ...fields }));
    // Rounding removes small floating-point errors, which `toEqual` would not tolerate.
    return [min.y, max.y].map((y) => Number(y.toFixed(2)));
  };
  expect(heights({ id: 'OSM-1222882830' })).toEqual([23.6, 25.3]);
  expect(heights({ id: 'any', terrace_level: 'lower' })).toEqual([21.3, 23]);
  expect(heights({ id: 'OSM-1222882831', platformBase: 18.3 })[0]).toBe(18.3);
  expect(build(buildObservationTerrace, 'T2', { id: 'OSM-256728260', points }).children).toEqual([]);
});
