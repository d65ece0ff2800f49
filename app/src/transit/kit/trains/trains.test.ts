/*
 * Checks how trains are placed on a track, lit, hidden when they overlap, kept apart by
 * reservations and drawn near or far from the camera. Two helpers supply most cases: one makes a
 * straight track at a given height and sideways offset, the other puts a new express train and its
 * underground copy on a track. What the second returns goes unchanged to the overlap culler and
 * the display. Culler, occupancy and display carry state between calls, so each test creates its
 * own, and the order of calls within a test matters.
 */
import {
  Group,
  type InstancedMesh,
  type Mesh,
  type MeshStandardMaterial,
  PerspectiveCamera,
  Raycaster,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import { createAirportMrtTrain } from '../airport-line/train-models';
import type { TrackPoint } from '../network-data';
import { createTrackPath } from '../track-path';
import { createTrainOverlapCuller } from '../train-overlaps';
import { placeTrainCars } from './car-poses';
import { buildCarEndPolygon } from './car-shell';
import { createTrackOccupancy } from './track-occupancy';
import { createTrainDisplay } from './train-display';
import { cloneOpaqueGhost, setTrainCabinLights } from './train-model';

const straight = (y = 0, z = 0) =>
  createTrackPath({
    points: [
      [0, y, z],
      [5000, y, z],
    ] as TrackPoint[],
  });

function standing(path: ReturnType<typeof straight>, centre: number, direction = 'S') {
  const model = createAirportMrtTrain('express');
  const ghost = cloneOpaqueGhost(model.root);
  placeTrainCars(model, ghost, path, centre, direction, { inScene: false, underground: false });
  return { model, ghost, visible: true, position: new Vector3() };
}

test.each(['S', 'N'])(
  'on a climbing curve, all bogies of a train in direction %s are on the track, and both cabs face outwards',
  (direction) => {
    const RADIUS = 150;
    // Each step turns by 0.01 rad and climbs 0.06 m, so the track rises 6 m per radian, a slope of
    // about 4 %. The arc ends at 1.99 rad, below π, so `atan2` gives back the angle without
    // wrapping.
    const points = Array.from(
      { length: 200 },
      (_, i): TrackPoint => [RADIUS * Math.cos(i / 100), i * 0.06, RADIUS * Math.sin(i / 100)],
    );
    const { root, cars } = standing(createTrackPath({ points }), 150, direction).model;
    root.updateMatrixWorld();
    for (const car of cars) {
      for (const bogie of car.getObjectsByProperty('name', '轉向架')) {
        const { x, y, z } = bogie.getWorldPosition(new Vector3());
        expect(Math.hypot(x, z)).toBeCloseTo(RADIUS, 1);
        expect(y).toBeCloseTo(Math.atan2(z, x) * 6, 1);
        expect(bogie.position.distanceTo(new Vector3(bogie.userData['bogie'], 0, 0))).toBeLessThan(0.05);
      }
    }
    // The track climbs steadily, so height tells which way a car points. For direction N the sign
    // is flipped, because the front car then faces downhill.
    const along = (car: number, x: number) =>
      cars[car].localToWorld(new Vector3(x, 0, 0)).y * (direction === 'S' ? 1 : -1);
    expect(along(0, 10)).toBeGreaterThan(along(0, 0));
    expect(along(4, 10)).toBeLessThan(along(4, 0));
  },
);

test('only the two ends of a train have lamps, and its lights do not light other trains', () => {
  // Both trains exist before one is lit. If they shared a glass material, the dark one would glow
  // at 1.35 too.
  const [lit, dark] = [createAirportMrtTrain('express'), createAirportMrtTrain('express')];
  setTrainCabinLights(lit, true);
  const glow = ({ root }: typeof lit) =>
    ((root.getObjectByName('cabinGlass') as Mesh).material as MeshStandardMaterial).emissiveIntensity;
  expect([glow(lit), glow(dark)]).toEqual([1.35, 0]);
  const lamps = lit.cars.map((car) =>
    car.children.filter((part) => part.userData['endLight'] && part.visible).map(({ name }) => name),
  );
  expect(lamps).toEqual([['lamp'], [], [], [], ['tail']]);
  expect(lit.cars[4].name).toBe('行李車廂');
});

test('an end polygon faces +x in either winding order', () => {
  const corners = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ] as const;
  for (const outline of [corners, corners.toReversed()]) {
    expect(buildCarEndPolygon(outline, () => 0).attributes['normal'].getX(0)).toBeCloseTo(1);
  }
});

test.each([
  ['3.2 m beside it', straight(0, 3.2), false],
  ['3.3 m beside it', straight(0, 3.3), true],
  ['3.9 m above it', straight(3.9), true],
])('of two trains, the one that was there first stays visible when the other appears %s', (_, path, stays) => {
  const cull = createTrainOverlapCuller();
  const [first, second] = [standing(straight(), 300), standing(path, 340)];
  cull(new Map([['first', first]]));
  // The newcomer is listed first here, so the earlier train can win only because the culler
  // remembers the previous call, not through map order.
  cull(
    new Map([
      ['second', second],
      ['first', first],
    ]),
  );
  expect([first.visible, second.visible, second.ghost.visible]).toEqual([true, stays, stays]);
});

test('trains that pass each other on a curve both stay visible', () => {
  const arc = (radius: number) =>
    createTrackPath({
      points: Array.from(
        { length: 200 },
        (_, i): TrackPoint => [radius * Math.cos(i / 100), 0, radius * Math.sin(i / 100)],
      ),
    });
  const [inner, outer] = [arc(130), arc(134.2)];
  // The centres are level at about 120 / 130 × 134.2 = 124 m on the outer arc, so offsets 0 to 39
  // cover the approach and the departure. A failure lists the offsets at which the train was
  // hidden.
  const hidden = Array.from({ length: 40 }, (_, at) => {
    const [standingTrain, passing] = [standing(inner, 120), standing(outer, 100 + at)];
    createTrainOverlapCuller()(new Map(Object.entries({ standingTrain, passing })));
    return passing.visible ? [] : [at];
  }).flat();
  expect(hidden).toEqual([]);
});

test('a train keeps its reservation when a new one is refused, and single track is reserved for one direction', () => {
  const { reserve, release } = createTrackOccupancy();
  const path = straight();
  const single = [{ index: 7, start: 1000, end: 2000 }];
  expect([reserve('a', path, 100, 80, 1), reserve('b', path, 1100, 80, 1, single)]).toEqual([true, true]);
  // Train b holds section 7 in direction 1, so the opposite direction is refused although the
  // trains are some 800 m apart.
  expect(reserve('a', path, 1900, 80, -1, single)).toBe(false);
  // Refused because a still holds 60 to 140 m, which overlaps the 80 to 160 m wanted here.
  expect(reserve('c', path, 120, 80, 1)).toBe(false);
  release('b');
  // The order counts: a must move away before c can take its former place.
  expect([reserve('a', path, 1900, 80, -1, single), reserve('c', path, 120, 80, 1)]).toEqual([true, true]);
});

test('of thirty trains, only the nearest are in the scene; the others are instances, but taps can hit them', () => {
  const [parent, xrayParent] = [new Group(), new Group()];
  const display = createTrainDisplay({ parent, xrayParent, camera: new PerspectiveCamera() });
  const trains = Array.from({ length: 30 }, (_, i) => standing(straight(i % 2 ? -9 : 0), 60 + i * 110));
  trains.forEach(display.queueTrain);
  display.drawQueuedTrains();
  // The first child is the instanced mesh that the display adds on creation.
  expect(parent.children.slice(1)).toEqual(trains.slice(0, 3).map(({ model }) => model.root));
  // Trains 3 to 29 are simplified, with five cars each. Of these, the 14 with odd numbers run at
  // −9 m and also appear in the underground view.
  expect([parent, xrayParent].map(({ children }) => (children[0] as InstancedMesh).count)).toEqual([27 * 5, 14 * 5]);
  const ray = new Raycaster(new Vector3(60 + 20 * 110, 50, 0), new Vector3(0, -1, 0));
  // Train 20 has no parent in the scene, so its world matrices are current only because
  // `preparePickables` updates them. The mesh that is hit is a child of a car, and the car a child
  // of the root.
  expect(ray.intersectObjects(display.preparePickables(trains, false))[0].object.parent?.parent).toBe(
    trains[20].model.root,
  );
});
