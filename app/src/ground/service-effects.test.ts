/*
 * Checks two behaviours without rendering: how a fade swaps materials and shadows on a small
 * object and then restores them, and how taxiway data and layout callbacks together decide whether
 * a service pose is clear.
 */
import { BoxGeometry, Group, Mesh, MeshBasicMaterial } from 'three';
import { expect, test } from 'vitest';
import { isServicePoseClear } from './services/service-clearance';
import { createMaterialFade } from './vehicles/material-fade';

test('fading an object does not change shared materials, and the object gets them back', () => {
  const shared = new MeshBasicMaterial({ opacity: 0.8, transparent: true });
  const own = new MeshBasicMaterial();
  // The shared material sits both in an array and alone, so both forms must end up with one common
  // faded copy.
  const object = new Group().add(new Mesh(new BoxGeometry(), [shared, own]), new Mesh(new BoxGeometry(), shared));
  const [first, second] = object.children as [Mesh, Mesh];
  first.castShadow = true;

  const fade = createMaterialFade(object);
  fade.set(0.5);
  expect((first.material as MeshBasicMaterial[])[0]).toBe(second.material);
  // Fading multiplies each material's own opacity: 0.8 × 0.5 = 0.4 and 1 × 0.5 = 0.5.
  expect((first.material as MeshBasicMaterial[]).map(({ opacity }) => opacity)).toEqual([0.4, 0.5]);
  expect((first.material as MeshBasicMaterial[])[1]).toMatchObject({ transparent: true, depthWrite: false });
  expect([first.castShadow, second.castShadow, shared.opacity, own.transparent]).toEqual([true, false, 0.8, false]);
  // The shadow survives at exactly 0.5 and goes just below it.
  fade.set(0.49);
  expect(first.castShadow).toBe(false);
  fade.dispose();
  // After disposal this call must change nothing, or the restored shadow would vanish again.
  fade.set(0);
  expect([first.material, second.material, first.castShadow]).toEqual([[shared, own], shared, true]);
});

/**
 * The line runs along x, so a pose's z is its sideways offset. The tug's outer side passes at 9.8
 * + 1.3 = 11.1 m and fails at 11.3 m.
 */
const taxiway = (current_status?: string) =>
  ({
    id: 'T',
    width: undefined,
    current_status,
    points: [
      [0, 0],
      [100, 0],
    ],
  }) as never;

test.each([
  ['a tug inside the edge', 'tug', 9.8, undefined, true], // 1.3 m wide to each side of its middle
  ['a tug over the edge', 'tug', 10, undefined, false],
  ['a tug on a bend that was never built', 'tug', 0, 'unconfirmed-alternate-bend-not-current-paving', false],
  ['a marshaller', 'marshal', 0, undefined, false],
] as const)('%s on a taxiway', (_case, kind, z, status, clear) => {
  const data = { aprons: [], taxiways: [taxiway(status)] };
  const pose = { data, point: [50, z] as [number, number], yaw: 0, kind };
  expect(isServicePoseClear({ ...pose, layout: { clear: () => true } })).toBe(clear);
  // Paving reported by the layout overrides width, status and kind, but not a failed `clear`.
  expect(isServicePoseClear({ ...pose, layout: { clear: () => true, servicePaved: () => true } })).toBe(true);
  expect(isServicePoseClear({ ...pose, layout: { clear: () => false, servicePaved: () => true } })).toBe(false);
});
