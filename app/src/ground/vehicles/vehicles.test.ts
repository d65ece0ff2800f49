import { Box3, type Object3D, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { distance } from '../../core/plan';
import type { SoftLights } from '../../scene/blocks/lights/soft-lights';
import { steerArc } from '../routing/steering-search';
import { baggageTrainState, moveBaggageTrain, previewBaggageTrainPath } from './baggage-train';
import { flashServiceBeacons } from './beacons';
import { animateCrewFigure } from './crew-figure';
import { createMaterialFade } from './material-fade';
import { applyGroundPose, followTowPose, groundPoseOf, stepCrewWalk, stepServiceLane } from './motion';
import { createServiceModel } from './service-models';

const spritesOf = (model: Object3D) => model.children.filter(({ userData }) => userData.tugWarningSide) as SoftLights[];

test.each([
  [0.05, [-1, -1]],
  [0.12, []],
  [0.2, [-1, -1]],
  [0.45, [1, 1]],
  [-0.35, [1, 1]],
])('at %f s the beacons of the sides %j are lit', (time, sides) => {
  const tug = createServiceModel('牽引車');
  flashServiceBeacons(tug, time);
  expect(spritesOf(tug).flatMap(({ visible, userData }) => (visible ? [userData.tugWarningSide] : []))).toEqual(sides);
});

test('fading a tug dims only its own beacons', () => {
  const tugs = [createServiceModel('牽引車'), createServiceModel('牽引車')];
  createMaterialFade(tugs[1], { clone: false }).set(0.3);
  for (const tug of tugs) flashServiceBeacons(tug, 0);
  expect(tugs.map((tug) => spritesOf(tug)[0].material.uniforms.brightness.value)).toEqual([10, 3]);
  createMaterialFade(tugs[1], { clone: false }).set(1);
});

test('a tug that is coupled at an angle swings into line while it pushes, and is in line at once after a jump', () => {
  let pose = followTowPose(null, [0, 0], 0.8, 5.8);
  for (let back = 1; back <= 40; back++) pose = followTowPose(pose, [-back, 0], 0, 5.8);
  expect(pose.heading).toBeCloseTo(0, 2);
  expect(distance(pose.point, [-40, 0])).toBeCloseTo(5.8);
  expect(followTowPose(pose, [-65, 0], 1, 5.8).heading).toBe(1);
});

test('a vehicle drives to its spot, and has faded eight seconds after it began to leave', () => {
  expect(stepServiceLane(null, [0, 0], 0, false, 0.1)).toBeNull();
  let motion = stepServiceLane(null, [0, 0], 0, true, Number.NaN);
  expect(motion!.point).toEqual([-12, 0]);
  for (let step = 0; step < 150; step++) motion = stepServiceLane(motion, [0, 0], 0, true, 0.1);
  expect(motion!.point).toEqual([0, 0]);
  let steps = 0;
  for (; motion; steps++) motion = stepServiceLane(motion, [0, 0], 0, steps > 0, 0.1);
  expect(steps / 10).toBeCloseTo(8, 0);
});

test('a figure turns before it walks, and its legs swing with the distance, not with the time', () => {
  const start = stepCrewWalk(null, [0, 0], 0, 0.1);
  expect(stepCrewWalk(start, [-10, 0], 0, 0.1).point).toEqual([0, 0]);
  const figure = createServiceModel('引導人員');
  const strideAt = (distance: number, time: number) => {
    animateCrewFigure(figure, { walkingSpeed: 1, distance }, time);
    const leg = figure.children.find(({ userData }) => userData.legSign === 1)!;
    return new Box3().setFromObject(leg).getCenter(new Vector3()).x;
  };
  expect(strideAt(0.3, 0)).toBeCloseTo(strideAt(0.3, 7.7));
  expect(strideAt(0.3, 0) - strideAt(0.95, 0)).toBeGreaterThan(0.25);
});

function driveBend(train: Object3D) {
  const track = [{ ...groundPoseOf(train), train: baggageTrainState(train) }];
  for (let step = 0; step < 50; step++) {
    const next = steerArc(groundPoseOf(train), 0.5, 0.05);
    expect(moveBaggageTrain(train, next.point, next.yaw)).toBe(true);
    applyGroundPose(train, next);
    track.push({ ...next, train: baggageTrainState(train) });
  }
  return track;
}

test('carts cut corners, and a move that they cannot follow leaves the train unchanged', () => {
  const train = createServiceModel('行李拖車');
  driveBend(train);
  const state = baggageTrainState(train)!;
  const radii = [state.tractor, ...state.carts].map(({ point }) => distance(point, [0, -10]));
  expect(radii).toEqual(radii.toSorted((a, b) => b - a));
  expect(radii[0] - radii[3]).toBeGreaterThan(0.3);
  for (const refused of [
    steerArc(state.tractor, 2.1, 0),
    steerArc(state.tractor, 1, 0.6),
    { point: [Number.NaN, 0] as const, yaw: 0 },
  ]) {
    expect(moveBaggageTrain(train, refused.point, refused.yaw)).toBe(false);
  }
  expect(baggageTrainState(train)).toBe(state);
});

test('a bent train folds if it simply reverses, but it can follow its own track back', () => {
  const [pushed, retracing] = [createServiceModel('行李拖車'), createServiceModel('行李拖車')];
  driveBend(pushed);
  const from = groundPoseOf(pushed);
  const backs = Array.from({ length: 30 }, (_, step) => steerArc(from, -0.5 * (step + 1), 0));
  expect(backs.every(({ point, yaw }) => moveBaggageTrain(pushed, point, yaw))).toBe(false);

  for (const { point, yaw, train } of driveBend(retracing).reverse()) {
    expect(previewBaggageTrainPath(retracing, train, point, yaw) && moveBaggageTrain(retracing, point, yaw)).toBe(true);
  }
  expect(baggageTrainState(retracing)!.carts.map(({ point }) => point[0].toFixed(1))).toEqual([
    '-4.0',
    '-7.3',
    '-10.6',
  ]);
});
