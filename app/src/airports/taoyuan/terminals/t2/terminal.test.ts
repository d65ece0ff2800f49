/*
 * Tests the finished terminal mostly by casting rays at it and checking which material they meet,
 * and where. One terminal is built when the module loads and shared by the tests, so none may
 * change it. Only the lettering test builds another, after putting a fake `document` in place.
 * Other checks read the `userData` that the builder leaves on the root.
 */
import { Box3, type Intersection, Mesh, type MeshStandardMaterial, Raycaster, Vector3 } from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { withoutPauses } from '../../../../scene/blocks/geometry/sliced-build';
import { buildT2TerminalInSlices } from './terminal';

const buildT2Terminal = withoutPauses(buildT2TerminalInSlices);

const terminal = buildT2Terminal();
const { root } = terminal;
const meshes = meshesOf(root);

function meshesOf(object: typeof root): Mesh[] {
  const found: Mesh[] = [];
  object.traverse((child) => {
    if (child instanceof Mesh) found.push(child);
  });
  return found;
}
/**
 * Returns what lies between two points, nearest first. The direction is normalized so that the
 * ray's limit is in metres and nothing beyond `to` counts.
 */
function look(from: Point, to: Point, at = root): Intersection[] {
  const start = new Vector3(...from);
  const way = new Vector3(...to).sub(start);
  return new Raycaster(start, way.clone().normalize(), 0, way.length()).intersectObject(at);
}
const nameOf = ({ object }: Intersection) => ((object as Mesh).material as MeshStandardMaterial).name;

afterEach(() => {
  // Removes the fake `document`, so that it can't reach a later test even if an assertion fails.
  vi.unstubAllGlobals();
});

test('selects the terminal by any of its parts, and needs few draw calls', () => {
  expect(root.userData.terminalId).toBe('T2');
  expect(meshes.every((mesh) => mesh.userData.featureId === 'T2')).toBe(true);
  // A mesh with a single material costs one draw call, so the number of meshes stands for the draw
  // calls.
  expect(meshes.length).toBeLessThanOrEqual(60);
});

test('has nine skylights on the P4 side, one on the P3 side and 25 in the upper roof', () => {
  const roofFrom = (x: number, z: number) => look([x, 60, z], [x, 0, z])[0];
  const skylights = [
    ...Array.from({ length: 9 }, (_, k) => ({ x: -66, z: -64 + 16 * k + 0.3, top: 25.8 })),
    { x: 58.3, z: 0.3, top: 25.8 },
    { x: 0.3, z: 0.3, top: 34 },
    ...[-1, 1].flatMap((sideX) =>
      [-1, 1].flatMap((sideZ) =>
        Array.from({ length: 6 }, (_, k) => ({ x: sideX * 31.5, z: sideZ * (40 - 3.6 * k), top: 34 })),
      ),
    ),
  ];
  expect(skylights).toHaveLength(35);
  for (const { x, z, top } of skylights) {
    const hit = roofFrom(x, z);
    expect(nameOf(hit)).toBe('藍色天窗玻璃');
    // The glass lies 0.18 below the roof around it. A hit at `top` itself would mean that the
    // opening is covered.
    expect(hit.point.y).toBeCloseTo(top - 0.18);
  }
  expect(roofFrom(-66, -56).point.y).toBeCloseTo(25.8); // solid between two of them
  expect(roofFrom(14.5, 40).point.y).toBeCloseTo(34); // the strips shorten away from the middle
  expect(nameOf(roofFrom(14.5, 22))).toBe('藍色天窗玻璃');
});

test('gives the sloping glass façade four teeth on each side, each on a support that reaches the ground', () => {
  const { supports } = root.userData as { supports: { paths: Point[][]; base: Point }[] };
  expect(supports).toHaveLength(8);
  for (const { paths, base } of supports) {
    const p4 = base[0] < 0;
    for (const [corner, knee, foot] of paths) {
      // These follow from the layout. Towards P4 the teeth reach down to 7.3, which is 18 m below
      // the slope's top, so x = 78.5 + 18 = 96.5. Towards P3 the depth is scaled by 10/18 to 10 m:
      // y = 15.3 and x = 72 + 10 = 82.
      expect(corner[1]).toBeCloseTo(p4 ? 7.3 : 15.3);
      expect(Math.abs(corner[0])).toBeCloseTo(p4 ? 96.5 : 82);
      expect(knee[1]).toBeLessThan(corner[1]);
      expect(foot).toEqual([base[0], 0.7, base[2]]);
    }
    const z = base[2];
    const side = Math.sign(base[0]);
    const glassY = p4 ? 9 : 16;
    const skirt = look([side * 130, glassY, z + 1], [side * 70, glassY, z + 1]).map(nameOf);
    expect(skirt).toContain('T2 cyan lower curtain wall');
  }
  // Around the middle the glass ends at 13.5. Were it to reach down to 9, it would be at x =
  // −94.8, which is on this ray.
  const between = look([-96, 9, 3], [-91, 9, 3]).map(nameOf);
  expect(between).not.toContain('T2 cyan lower curtain wall');
});

test('lets roads and the people mover pass below the wings, each in its own lanes', () => {
  const blocked = (z: number, fromX: number, toX: number) => look([fromX, 2, z], [toX, 2, z]).length > 0;
  for (const z of [-161.5, 161.5]) expect(blocked(z, -20, 90)).toBe(false);
  const roadLanes = [-140.5, -136.5, -124.5, -120.5, -116.5, 112.5, 116.5, 120.5, 132.5, 136.5];
  for (const z of roadLanes) expect(blocked(z, -110, 110)).toBe(false);
  // The counter-check: between the lanes the same ray does hit something, so the empty results
  // above mean something.
  for (const z of [-150, 150]) expect(blocked(z, -110, 110)).toBe(true);

  const { podiumPortals, observationFacades } = root.userData;
  expect(podiumPortals).toHaveLength(6);
  expect(observationFacades).toHaveLength(4);
  for (const { x, inwardTopInset, vertices } of observationFacades) {
    expect(vertices[0][0]).toBeCloseTo(x);
    // The top is nearer the axis than the foot on both sides, hence the sign of `x`.
    expect(vertices[2][0]).toBeCloseTo(x - Math.sign(x) * inwardTopInset);
  }
});

test('builds a frontage block with leaning ends whose faces point outward', () => {
  const frontage = root.getObjectByName('T2 · P4 transverse frontage and arrival median') as typeof root;
  const cladding = meshesOf(frontage).find(
    (mesh) => nameOf({ object: mesh } as unknown as Intersection) === 'P4 藍灰斜牆',
  )!;
  const pavilions = new Box3().setFromObject(cladding);
  // The block is centred on z = 5, not 0, which is why the rays below start from 5.
  expect([pavilions.min.z, pavilions.max.z]).toEqual([-63, 73]);
  expect(look([-119.65, 30, 5 + 50], [-119.65, 0, 5 + 50], frontage)[0].point.y).toBeCloseTo(16.58);
  for (const end of [-1, 1]) {
    const face = (y: number) => look([-119, y, 5 + end * 100], [-119, y, 5], frontage)[0];
    expect(nameOf(face(2))).toBe('P4 藍灰斜牆');
    // The end leans 3.2 m over a height of 8.65 m, so between heights 2 and 8 it shifts by 2.22 m.
    expect(Math.abs(face(8).point.z - face(2).point.z)).toBeCloseTo((6 * 3.2) / 8.65);
    expect(nameOf(face(12))).toBe('P4 上層分格面板');
    expect(nameOf(look([-119, 12, 5 + end * 62], [-119, 0, 5 + end * 62], frontage)[0])).toBe('P4 端部退台');
  }
});

test('numbers the coach stops from one end to the other, on signs in their own colours', () => {
  // the tests have no document to draw lettering with
  expect(meshes.map((mesh) => mesh.name)).not.toContain('P3 月台及路面字樣');

  const written: { text: string; cell: number; colour: string }[] = [];
  const pen = {
    fillStyle: '',
    beginPath() {},
    arc() {},
    fill() {},
    stroke() {},
    fillText(text: string, x: number, y: number) {
      // Works out the atlas cell from the pen's position, with cells of 128 pixels in 4 columns.
      // The colour is the fill at the moment of writing, so it belongs to this glyph.
      written.push({ text, cell: Math.floor(y / 128) * 4 + Math.floor(x / 128), colour: pen.fillStyle });
    },
  };
  vi.stubGlobal('document', { createElement: () => ({ getContext: () => pen }) });
  // Has to come after the stub, because the lettering is left out when there is no `document`.
  const lettered = buildT2Terminal().root;
  expect(written.filter(({ colour }) => colour === '#edc355').map(({ text }) => text)).toEqual([...'禁止並排']);

  const textAt = (from: Point, to: Point) => {
    const hit = look(from, to, lettered).find((each) => nameOf(each) === 'P3 月台及路面字樣')!;
    // Turns the texture coordinates at the hit back into a cell. v runs upwards while rows count
    // from the top, hence 1 − v. With u = 0.6 and v = 0.8 this gives row 1, column 2, so cell 6,
    // which holds "7".
    const cell = Math.floor((1 - hit.uv!.y) * 8) * 4 + Math.floor(hit.uv!.x * 4);
    return written.find((glyph) => glyph.cell === cell)!.text;
  };
  for (let stop = 1; stop <= 10; stop++) {
    const z = -72 + 16 * (stop - 1);
    // The row of stops is slightly skewed: x grows by 0.00624 per metre of z, or 0.9 m from the
    // first stop to the last.
    const x = 87.62 + 0.00624 * z - 4.1;
    expect(textAt([x + 2, 3, z], [x, 3, z])).toBe(`${stop}`);
    // Each sign has to show its number towards +x and also towards −z.
    expect(textAt([x, 3, z - 2], [x, 3, z])).toBe(`${stop}`);
  }
  const onRoad = (z: number) => textAt([89.4, 1, z], [89.4, 0, z]);
  // The characters follow each other towards −z, so z decreases in reading order.
  expect([11.9, 9.7, 7.4, 5.2].map(onRoad).join('')).toBe('禁止並排');
  expect(textAt([90, 6.2, -90], [90, 6.2, -80])).toBe('4.0m');
});
