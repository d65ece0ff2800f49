/*
 * Checks both halves of the ghost of an aircraft without reports: the frozen pose and the
 * translucent model. The pose test follows one aircraft from its first cached pose through
 * remembering and clearing, then takes one that was never drawn. The model tests build two models
 * of one type, so that state leaking from one to the other would show.
 */
import { type Material, Mesh, type Object3D } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../../aircraft-model';
import { createAircraftPose } from '../aircraft-pose';
import { EASTWARD_BEARING, observed, report } from '../flight-reports.fixture';
import {
  clearLastPosition,
  createShaderWarmUpMeshes,
  lastPositionPoseOf,
  rememberLastPosition,
  setLastPositionGhost,
} from './last-position-ghost';

test('an aircraft without reports stays at its last drawn position, or at its reported one', () => {
  const aircraft = observed([report(5)], {
    renderState: { ...createAircraftPose(), position: [7, 8, 9], predicted: true },
  });
  const pose = lastPositionPoseOf(aircraft, EASTWARD_BEARING);
  expect(pose).toMatchObject({ position: [7, 8, 9], time: 5, lastObserved: true, positionEstimated: true, speed: 0 });
  // The pose is a copy made at the first call and then kept, so moving the drawn aircraft must not
  // move it.
  aircraft.renderState!.position[0] = 100;
  expect(lastPositionPoseOf(aircraft, EASTWARD_BEARING)).toBe(pose);
  expect(pose.position[0]).toBe(7);

  // Unlike `lastPositionPoseOf`, this replaces a pose that is already kept, so x is now 100.
  rememberLastPosition(aircraft, 60);
  expect(aircraft).toMatchObject({ continuationEndedAt: 60, lastPositionPose: { position: [100, 8, 9] } });
  clearLastPosition(aircraft);
  expect(aircraft.lastPositionPose).toBeUndefined();

  // Without a drawn pose, the reported position is used, and the track stands in for the missing
  // heading.
  const neverDrawn = observed([report(5, { heading: null, track: 180 })]);
  expect(lastPositionPoseOf(neverDrawn, EASTWARD_BEARING)).toMatchObject({
    position: [450, 500, 0],
    yaw: -Math.PI / 2,
  });
});

test('two aircraft of one type without reports fade independently', () => {
  const [first, second] = [buildAircraftModel('A321'), buildAircraftModel('A321')];
  const marker = new Mesh();
  first.add(marker);
  Object.assign(first.userData, { positionMarker: marker });
  const look = (model: typeof first) => {
    const meshes: Mesh[] = [];
    model.traverse((part) => part instanceof Mesh && meshes.push(part));
    const materials: Material[] = meshes.flatMap(({ material }) => material);
    return {
      shadows: meshes.map(({ castShadow }) => castShadow),
      materials: materials.map(({ opacity, transparent, depthWrite }) => ({ opacity, transparent, depthWrite })),
    };
  };
  const before = [look(first), look(second)];

  setLastPositionGhost(first, true);
  // Opacity is computed from the stored original, not from the current value: 1 × 0.35 × 0.5 =
  // 0.175, however often this is called.
  setLastPositionGhost(first, true, 0.5);
  expect(look(first).materials[0]).toEqual({ opacity: 0.175, transparent: true, depthWrite: false });
  expect(look(first).shadows).not.toContain(true);
  // The position marker is left out of the fading.
  expect((marker.material as Material).opacity).toBe(1);
  expect(look(second)).toEqual(before[1]);

  // The two ghosts overlap on purpose. With shared materials, the second would store the faded
  // look as its original and end up translucent.
  setLastPositionGhost(second, true);
  setLastPositionGhost(first, false);
  setLastPositionGhost(second, false);
  expect([look(first), look(second)]).toEqual(before);
});

test('there is a translucent mesh for every kind of material, so that shader programs can be compiled ahead', () => {
  const [model, other] = [buildAircraftModel('ATR 72'), buildAircraftModel('ATR 72')];
  const looksOf = (object: Object3D) => {
    const looks = new Set<string>();
    object.traverse((part) => {
      for (const material of part instanceof Mesh ? [part.material as Material].flat() : []) {
        const { type, side, transparent, forceSinglePass, vertexColors } = material;
        looks.add([type, side, transparent, forceSinglePass, vertexColors, material.customProgramCacheKey()].join());
      }
    });
    return [...looks].sort();
  };
  const ahead = createShaderWarmUpMeshes(model);
  expect(ahead.visible).toBe(false);
  setLastPositionGhost(other, true);
  // `traverse` also visits hidden objects, and the sets ignore how many meshes share a look.
  expect(looksOf(ahead)).toEqual(looksOf(other));
});
