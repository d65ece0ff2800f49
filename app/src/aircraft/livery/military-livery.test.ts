/*
 * Checks the C130's camouflage and roundels on the finished geometry, not on the functions that
 * make them. One model is built when the module loads, and its painted meshes are collected by the
 * flag that the livery sets on them. The tests share both and only read them, so a test that
 * changed the model would disturb the others.
 */
import { Color, type Mesh, type MeshStandardMaterial } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import { fuselageStations } from '../airframe/fuselage-loft';
import { aircraftProfiles } from '../types/profiles';

const model = buildAircraftModel('C130', 0xff0000);
const painted: Mesh[] = [];
model.traverse((object) => {
  if (object.userData.rocCamouflage) painted.push(object as Mesh);
});

test('paints body, wings and fin in small patches of three colours, grey below, and leaves glass and metal as they are', () => {
  expect(painted).toContain(model.getObjectByName('Airline vertical tail'));
  const palette = [0x53624a, 0x343f36, 0xab9980, 0x9eaeb0];
  const seen = new Set<number>();
  for (const { geometry, material } of painted) {
    expect([material].flat()).toHaveLength(1);
    const { position, color } = geometry.toNonIndexed().attributes;
    for (let i = 0; i < position.count; i++) {
      const hex = new Color().fromBufferAttribute(color as never, i).getHex();
      seen.add(hex);
      // A triangle takes its colour at its centre, so a corner slightly below the wavy border may
      // still be green or tan. The limit, -0.822 - 0.22 - 0.6 = -1.642, leaves room for that.
      if (position.getY(i) < -0.4 * 2.055 - 0.22 - 0.6) expect(hex).toBe(0x9eaeb0);
      const next = i % 3 === 2 ? i - 2 : i + 1;
      const [dx, dy, dz] = (['getX', 'getY', 'getZ'] as const).map((get) => position[get](i) - position[get](next));
      expect(Math.hypot(dx, dy, dz)).toBeLessThan(1.1001);
    }
  }
  // Both lists are sorted as strings, so their order agrees, and a missing colour fails as well as
  // an extra one.
  expect([...seen].sort()).toEqual(palette.sort());

  const plain = model.children.filter((part): part is Mesh => 'isMesh' in part && !painted.includes(part as Mesh));
  const colors = plain.map((mesh) => (mesh.material as MeshStandardMaterial).color.getHex());
  expect(colors).toEqual(expect.arrayContaining([0x273d48, 0x273235, 0x94a2af])); // glass, radome, metal
});

test('puts a roundel on each side of the rear fuselage, just above the skin', () => {
  const { length } = aircraftProfiles.C130;
  const rows = fuselageStations(aircraftProfiles.C130, 'C130');
  const roundels = model.getObjectByName('ROC aircraft roundels')!.children as Mesh[];
  expect(roundels).toHaveLength(2);
  roundels.forEach(({ geometry }, k) => {
    const { position } = geometry.attributes;
    for (let i = 0; i < position.count; i++) {
      const [x, y, z] = [position.getX(i), position.getY(i), position.getZ(i)];
      expect(Math.hypot(x + 0.2 * length, y - 0.55)).toBeLessThan(0.601);
      // Rows must ascend in x and reach past the roundel at both ends, or there is no pair to
      // interpolate between.
      const after = rows.findIndex((row) => row[0] > x);
      const t = (x - rows[after - 1][0]) / (rows[after][0] - rows[after - 1][0]);
      const [halfHeight, halfWidth, centreY] = [1, 2, 3].map((n) => rows[after - 1][n] * (1 - t) + rows[after][n] * t);
      const skin = halfWidth * Math.sqrt(1 - ((y - centreY) / halfHeight) ** 2);
      // The first roundel lies on the negative z side, so its sign is flipped before the
      // comparison.
      expect(z * (k === 0 ? -1 : 1)).toBeCloseTo(skin + 0.012, 4);
    }
  });
});

// Painted shapes are cached by their unpainted geometry, so both models must start from the same
// source geometry to share them.
test('shares the painted geometry with further aircraft', () => {
  const another = buildAircraftModel('C130');
  const shapes = new Set(painted.map(({ geometry }) => geometry));
  const shared = another.children.filter((part) => 'isMesh' in part && shapes.has((part as Mesh).geometry));
  expect(shared.length).toBeGreaterThanOrEqual(2); // body and wings; the fin is built for each model
});
