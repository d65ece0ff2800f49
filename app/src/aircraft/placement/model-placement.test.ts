/*
 * Checks how a placed model gets its height, its footprint and the release of its graphics memory.
 * Bare groups with just the `userData` that the functions read are enough, except where shared
 * geometry needs two real builds. The steps of a test build on each other, because position,
 * cached results and user counts carry over between calls.
 */
import { BoxGeometry, Group, MathUtils, Mesh, MeshBasicMaterial } from 'three';
import { expect, test, vi } from 'vitest';
import { buildAircraftModel } from '../aircraft-model';
import { aircraftFootprintOf, disposeAircraftModel, settleAircraftOnGround } from './model-placement';

test('raises a model that sinks into the ground, further if it is tilted, and never lowers one', () => {
  const model = new Group();
  model.userData['supportPoints'] = [10, -3, 0, -10, -3, 0, 0, -4, 0];
  model.position.y = 4;
  settleAircraftOnGround(model, 0.1);
  expect(model.position.y).toBeCloseTo(4.1);
  settleAircraftOnGround(model, 0);
  expect(model.position.y).toBeCloseTo(4.1);

  // The point at x = -10 is now the lowest: -10 sin 10° - 3 cos 10° is about -4.69, below the
  // -3.94 of the middle point. The tilt margin adds 0.5 sin 10°, hence 10.5 and a height of about
  // 4.78.
  model.rotation.z = MathUtils.degToRad(10);
  settleAircraftOnGround(model, 0);
  expect(model.position.y).toBeCloseTo(3 * Math.cos(model.rotation.z) + 10.5 * Math.sin(model.rotation.z));
});

test('creates a new footprint only when the model has moved or another type is requested', () => {
  const model = new Group();
  model.userData['model'] = 'A321';
  model.position.set(100, 0, 50);
  model.rotation.y = Math.PI / 2;
  const first = aircraftFootprintOf(model);
  expect(first.u).toEqual([expect.closeTo(0), -1]);
  expect(aircraftFootprintOf(model)).toBe(first);
  expect(aircraftFootprintOf(model, 'B738').model).toBe('B738');
  // Positions are compared exactly, so even a millimetre makes the stored footprint stale.
  model.position.x += 0.001;
  expect(aircraftFootprintOf(model).center).toEqual([100.001, 50]);
});

test('disposes only of resources that no other model uses', () => {
  const [leaving, staying] = [buildAircraftModel('DHC6'), buildAircraftModel('DHC6')];
  const shared = (leaving.children.findLast((part) => part instanceof Mesh) as Mesh).geometry;
  const freed = vi.fn();
  shared.addEventListener('dispose', freed);
  disposeAircraftModel(leaving);
  expect(freed).not.toHaveBeenCalled();
  disposeAircraftModel(staying);
  expect(freed).toHaveBeenCalledOnce();

  // These geometries were never counted, so each is taken to have one user. `own` is in two meshes
  // but must be freed once.
  const model = new Group();
  const own = new BoxGeometry();
  const far = new Mesh(new BoxGeometry(), new MeshBasicMaterial());
  far.userData['visualLODShared'] = true;
  model.add(new Mesh(own), new Mesh(own), far);
  const gone: string[] = [];
  own.addEventListener('dispose', () => gone.push('own'));
  far.geometry.addEventListener('dispose', () => gone.push('far'));
  disposeAircraftModel(model);
  expect(gone).toEqual(['own']);
});
