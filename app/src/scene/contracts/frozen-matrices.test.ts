/*
 * Checks three ways to spare three.js matrix updates on small object trees: freezing a model,
 * updating it only on movement, and skipping it while hidden. The tests change positions, call
 * `updateMatrixWorld` on the top object as a rendered frame would, and read the world x of the
 * parts. Spies prove that work was skipped, which unchanged positions alone could not.
 */
import { Group, Object3D, Vector3 } from 'three';
import { expect, it, vi } from 'vitest';
import { freezeMatrices, updateMatricesOnlyWhenMoved, updateMatricesOnlyWhileVisible } from './frozen-matrices';

it('keeps static parts in place and positions parts that are added later', () => {
  const building = new Group();
  const wall = new Object3D();
  wall.position.x = 5;
  building.add(wall);
  freezeMatrices(building);
  // Adding a part fires `childadded`, which makes the frozen root run one more full pass: 5 + 2 =
  // 7.
  const shell = new Object3D();
  wall.add(shell);
  shell.position.x = 2;
  building.updateMatrixWorld();
  expect(new Vector3().setFromMatrixPosition(wall.matrixWorld).x).toBe(5);
  expect(new Vector3().setFromMatrixPosition(shell.matrixWorld).x).toBe(7);
});

it('follows its parent, but only if that has moved', () => {
  const [site, building, wall] = [new Group(), new Group(), new Object3D()];
  site.add(building.add(wall));
  freezeMatrices(building);
  site.updateMatrixWorld();
  const place = vi.spyOn(wall, 'updateMatrixWorld');
  // Even a forced pass stops at the frozen root, because neither its own matrix nor its parent's
  // has changed.
  site.updateMatrixWorld(true);
  expect(place).not.toHaveBeenCalled();
  site.position.x = 3;
  site.updateMatrixWorld();
  expect(wall.matrixWorld.elements[12]).toBe(3);
});

it('moves the parts of an aircraft with it, while a door can also move by itself', () => {
  const [stands, aircraft, wing, door] = [new Group(), new Group(), new Object3D(), new Object3D()];
  stands.add(aircraft.add(wing, door));
  // Without automatic updates, the wing is recomputed only when its parent forces it, so the spy
  // below can tell the two cases apart.
  wing.matrixAutoUpdate = false;
  updateMatricesOnlyWhenMoved(aircraft);
  const x = ({ matrixWorld }: Object3D) => matrixWorld.elements[12];
  aircraft.position.x = 30;
  stands.updateMatrixWorld();
  expect([wing, door].map(x)).toEqual([30, 30]);
  door.position.x = 1;
  const place = vi.spyOn(wing.matrixWorld, 'multiplyMatrices');
  stands.updateMatrixWorld();
  expect([wing, door].map(x)).toEqual([30, 31]);
  expect(place).not.toHaveBeenCalled();
  stands.position.x = 3;
  stands.updateMatrixWorld();
  expect([wing, door].map(x)).toEqual([33, 34]);
});

it('positions the parts of a hidden object when it becomes visible again', () => {
  const aircraft = new Group();
  const detail = new Group();
  const wheel = new Object3D();
  detail.add(wheel);
  aircraft.add(detail);
  updateMatricesOnlyWhileVisible(detail);
  detail.visible = false;
  aircraft.position.x = 30;
  aircraft.updateMatrixWorld();
  expect(wheel.matrixWorld.elements[12]).toBe(0);
  // With both flags off, only the remembered hidden state can force the update that brings the
  // wheel to 30.
  aircraft.matrixAutoUpdate = false; // otherwise three.js would update the parts anyway
  detail.matrixAutoUpdate = false;
  detail.visible = true;
  aircraft.updateMatrixWorld();
  expect(wheel.matrixWorld.elements[12]).toBe(30);
});
