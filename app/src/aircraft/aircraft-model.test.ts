import { Box3, type Mesh, type MeshStandardMaterial, Vector3 } from 'three';
import { expect, test, vi } from 'vitest';
import { type AircraftModel, buildAircraftModel } from './aircraft-model';
import { buildFuselage } from './airframe/fuselage-loft';
import type { AircraftFamily } from './types/families';
import { aircraftProfiles } from './types/profiles';

vi.mock('./airframe/fuselage-loft', async (original) => {
  const loft = await original<typeof import('./airframe/fuselage-loft')>();
  return { ...loft, buildFuselage: vi.fn(loft.buildFuselage) };
});

const meshesOf = (model: AircraftModel) => model.children.filter((part): part is Mesh => 'isMesh' in part);
const finOf = (model: AircraftModel) => model.getObjectByName('Airline vertical tail') as Mesh;
const colorOf = (mesh: Mesh) => (mesh.material as MeshStandardMaterial).color.getHex();

test('builds an A321 as one group: the fin first, then one mesh per material', () => {
  const model = buildAircraftModel('A321', 0x123456);
  expect(model.name).toBe('Airbus A320 CEO 家族');
  const [fin, body, ...others] = meshesOf(model);
  expect(fin).toBe(finOf(model));
  expect((fin.material as MeshStandardMaterial[]).map((material) => material.color.getHex())).toEqual(
    Array(3).fill(0x123456),
  );
  expect(colorOf(body)).toBe(0xeff2f5);
  expect(new Set([body, ...others].map((mesh) => mesh.material)).size).toBe(others.length + 1);
  expect(meshesOf(model).every((mesh) => mesh.castShadow && !mesh.receiveShadow)).toBe(true);

  const box = new Box3().setFromObject(model);
  expect(box.max.x).toBeCloseTo(18.785);
  expect(box.getSize(new Vector3()).z).toBeCloseTo(35.8, 0);
  expect(model.userData).toMatchObject({
    family: 'A320',
    profile: aircraftProfiles.A320,
    model: 'A321',
    groundHeight: expect.closeTo(3.8 + 0.27),
    fuselageTail: [expect.closeTo(-18.785), expect.closeTo(0.01), 0.004, expect.closeTo(1.31)],
  });
  const [left, right] = model.userData.wingTips;
  expect(left).toEqual([right[0], right[1], -right[2]]);
  expect(right[2]).toBe(16.29);
});

test('lists the lowest point of each half-metre cell as a support point', () => {
  const { supportPoints } = buildAircraftModel('A320').userData;
  const cells = new Map<string, number>();
  for (let i = 0; i < supportPoints.length; i += 3) {
    const key = [supportPoints[i], supportPoints[i + 2]].map((value) => Math.round(value * 2)).join();
    expect(cells.has(key)).toBe(false);
    cells.set(key, supportPoints[i + 1]);
  }
  expect(cells.get('0,0')).toBeCloseTo(-2.25, 1); // the belly, not the roof
});

test("maps the fin's artwork from the leading edge on the left face, and in the other direction on the right one", () => {
  const { attributes, groups } = finOf(buildAircraftModel('A320')).geometry;
  const { position, uv, normal } = attributes;
  expect(groups).toEqual([
    { start: 0, count: 96, materialIndex: 0 },
    { start: 96, count: 96, materialIndex: 1 },
    { start: 192, count: 48, materialIndex: 2 }, // its edges and the dorsal fin
  ]);
  const at = (x: number, y: number, start: number) => {
    for (let i = start; i < start + 96; i++) {
      if (Math.hypot(position.getX(i) - x, position.getY(i) - y) < 1e-4) return [uv.getX(i), uv.getY(i)];
    }
    throw new Error(`no corner at ${x}, ${y}`);
  };
  const half = 37.57 / 2;
  const near = (...values: number[]) => values.map((value) => expect.closeTo(value, 4));
  expect(at(half - 34.9, 7.96, 0)).toEqual(near(0, 1)); // tip, leading
  expect(at(half - 36.7, 7.96, 0)).toEqual(near(1, 1));
  expect(at(half - 35.55, 1.6, 0)).toEqual(near(1, 0));
  expect(at(half - 34.9, 7.96, 96)).toEqual(near(1, 1));
  expect(at(half - 35.55, 1.6, 96)).toEqual(near(0, 0));
  expect(normal.getZ(0)).toBeLessThan(-0.99);
  expect(normal.getZ(96)).toBeGreaterThan(0.99);
});

test('draws aircraft known from the schedule only in light blue and without a shadow', () => {
  const inferred = buildAircraftModel('A320', undefined, { inferred: true });
  expect(colorOf(meshesOf(inferred)[1])).toBe(0xc9e0f3);
  expect(meshesOf(inferred).some((mesh) => mesh.castShadow)).toBe(false);
});

test.each([undefined, '', 'A310', '✈️'])('%o gives the shape of an A320 under its own name', (designator) => {
  const model = buildAircraftModel(designator);
  expect(model.name).toBe('機型未辨識');
  expect(model.userData.family).toBe('Unknown');
  expect(model.userData.model).toBe(designator ?? 'Unknown');
});

test('builds the same meshes with the same sizes every time, whatever was built before', () => {
  const shapeOf = (designator: string) =>
    meshesOf(buildAircraftModel(designator)).map(({ geometry }) =>
      Object.entries(geometry.attributes).map(([name, { count, itemSize }]) => [name, count, itemSize]),
    );
  const families = Object.keys(aircraftProfiles) as AircraftFamily[];
  const first = families.map(shapeOf);
  // in another order, with more builds in between than shapes are cached
  const again = [...families.slice(18), ...families.slice(0, 18)].map(shapeOf);
  expect([...again.slice(-18), ...again.slice(0, -18)]).toEqual(first);
  expect(shapeOf('A319')).toEqual(shapeOf('A321'));
});

test('lofts a type once, and gives no skin more than 14 meshes', () => {
  buildAircraftModel('A359');
  vi.mocked(buildFuselage).mockClear();
  buildAircraftModel('A359', 0x00ff00);
  expect(buildFuselage).not.toHaveBeenCalled();
  for (const family of Object.keys(aircraftProfiles)) {
    // without the fin, which is not a merged mesh
    expect(meshesOf(buildAircraftModel(family)).length - 1).toBeLessThanOrEqual(14);
  }
  expect(buildFuselage).toHaveBeenCalled();
});

test('shares geometries, but not materials, between the models of a family', () => {
  const [one, two] = [buildAircraftModel('B738'), buildAircraftModel('B739')].map(meshesOf);
  for (const [i, mesh] of two.entries()) {
    expect(mesh.material).not.toBe(one[i].material);
    if (i > 0) expect(mesh.geometry).toBe(one[i].geometry); // liveries change the fin, which comes first
  }
});
