/*
 * Checks the tests that decide where ground vehicles may stand or drive: on paving, beside and
 * beneath an aircraft, and around fixed structures. Each test builds a small scene with known
 * coordinates, then probes it just inside and just outside a limit, so a small change of a width
 * or comparison flips an expected result. Boxes come from the box helpers with yaw 0, which makes
 * x the forward direction and z the direction to the right.
 */
import { BoxGeometry, Group, InstancedMesh, Matrix4, Mesh } from 'three';
import { expect, test } from 'vitest';
import { aircraftPlanforms } from '../../aircraft/types/planforms';
import { type PlanPoint, pointInPolygon } from '../../core/plan';
import { withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { createTestAircraft } from '../taoyuan-apron.node';
import { serviceClearOfAircraft } from './aircraft-clearance';
import { createOrientedBox, orientedBoxesOverlap, serviceFootprint, setOrientedBox } from './boxes';
import { createPavementMap } from './pavement-map';
import { registerServiceStructuresInSlices, serviceStructuresFor } from './static-collision';

const registerServiceStructures = withoutPauses(registerServiceStructuresInSlices);

const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];
/**
 * A square box with no margin added, so its sides lie exactly `half` metres from the middle and
 * touching cases can be stated exactly.
 */
const boxAt = (x: number, z: number, half = 1) => setOrientedBox(createOrientedBox(), [x, z], 0, half, half);

test('aprons, their common edges, level service roads and the stand lines of Taoyuan are paved; buildings and holes are not', () => {
  const line = (z: number): PlanPoint[] => [
    [200, z],
    [300, z],
  ];
  const map = createPavementMap({
    meta: { icao: 'RCTP' },
    aprons: [{ points: square(0, 0, 50), holes: [square(30, 30, 5)] }, { points: square(100, 0, 50) }],
    features: [{ id: 'hut', kind: 'building', center: [-20, 0], points: square(-20, 0, 0.3) }],
    roads: [
      { highway: 'service', points: line(0) },
      { highway: 'service', bridge: true, points: line(50) },
      { highway: 'service', elevations: [0, 1], points: line(100) },
    ],
    stands: [
      {
        points: [
          [0, 200],
          [100, 200],
          [100, 300],
        ],
      },
    ],
  });
  // Points on an outline count as paved: x = 50 is shared by both aprons, and x = 150 is an outer
  // edge. The point (111, 189) lies 11 m past the stand line's bend on both axes, about 15.6 m
  // away diagonally, so the paving there has a square corner.
  const paved: PlanPoint[] = [
    [50, 0],
    [150, 0],
    [250, 1.9],
    [50, 211],
    [111, 189],
  ];
  const unpaved: PlanPoint[] = [
    [-20, 0],
    [30, 30],
    [250, 2.1],
    [250, 50],
    [250, 100],
    [50, 212],
    [900, 900],
  ];
  expect(paved.filter((point) => !map.point(point))).toEqual([]);
  expect(unpaved.filter(map.point)).toEqual([]);
  expect(map.rectangle(boxAt(-20.5, 0.5, 1.4))).toBe(false); // the hut lies between the samples
  // At yaw 0 the vehicle's width runs along z, and the apron ends at z = 50. Half the width plus
  // the margin must therefore fit into 1.7 m.
  expect([0, 0.6].map((margin) => map.pose([0, 48.3], 0, 'fuel', margin))).toEqual([true, false]);
  expect(createPavementMap({})).toMatchObject({ available: false });
});

test('a jagged apron is paved exactly where its outline says', () => {
  const points = Array.from({ length: 41 }, (_, i): PlanPoint => {
    // Even points are tips at 150 m and odd ones notches at 40 m. As 41 is odd, the last and first
    // points are both tips.
    const [angle, radius] = [(i / 41) * 2 * Math.PI, i % 2 ? 40 : 150];
    return [radius * Math.cos(angle), radius * Math.sin(angle)];
  });
  const map = createPavementMap({ aprons: [{ points }] });
  let wrong = 0;
  for (let x = -160; x < 160; x += 3.1)
    for (let z = -160; z < 160; z += 2.9) wrong += Number(map.point([x, z]) !== pointInPolygon(points, x, z));
  expect(wrong).toBeLessThan(12); // points within a centimetre of an edge may differ
});

test('a vehicle passes under a wing that is high enough, never through an engine, and never near an aircraft that moves', () => {
  const jet = createTestAircraft('B77W', [0, 0]);
  const underWing = (kind: 'baggage' | 'stairs', moving = false) =>
    serviceClearOfAircraft(serviceFootprint([-4, 22], 0, kind), kind, jet, { moving });
  expect([underWing('baggage'), underWing('stairs'), underWing('baggage', true)]).toEqual([true, false, false]);
  const [[station, lateral]] = aircraftPlanforms[jet.userData.family as '777'].engines;
  // Converts the station, counted back from the nose, to x from the aircraft's middle, then goes 2
  // m further aft.
  const inEngine = serviceFootprint([jet.userData.profile.length / 2 - station - 2, lateral], 0, 'marshal');
  expect(serviceClearOfAircraft(inEngine, 'marshal', jet)).toBe(false);
  const atNose = (kind: 'tug' | 'patrol') =>
    serviceClearOfAircraft(serviceFootprint([37.5, 0], 0, kind), kind, jet, { own: true });
  expect([atNose('tug'), atNose('patrol')]).toEqual([true, false]);
  // The middles are 2 m apart and the half extents add up to 1 + 1 = 2, which counts as a gap.
  expect(orientedBoxesOverlap(boxAt(0, 0), boxAt(2, 0))).toBe(false);
});

test('the index finds real triangles, also of instanced meshes, and is built again only after a move', () => {
  const canopy = new Mesh(new BoxGeometry(10, 1, 10).translate(0, 6, 0));
  const posts = new InstancedMesh(new BoxGeometry(2, 4, 2), undefined, 2);
  posts.setMatrixAt(1, new Matrix4().setPosition(40, 2, 0));
  posts.setMatrixAt(0, new Matrix4().setPosition(80, -1.8, 0)); // no higher than the markings
  const group = new Group().add(canopy, posts);
  const key = {};
  expect(serviceStructuresFor(key)).toBeNull();
  const { clear } = registerServiceStructures(key, group);
  // The canopy's underside is at 5.5 m, so a height of 3 fits below it. The post at x = 40 ends at
  // x = 41: a box from 40.5 overlaps it, while one from 41 only touches.
  expect([
    clear(boxAt(0, 0), 3),
    clear(boxAt(0, 0), Infinity, true),
    clear(boxAt(41.5, 0)),
    clear(boxAt(42, 0)),
    clear(boxAt(80, 0)),
  ]).toEqual([true, false, false, true, true]);
  expect(registerServiceStructures(key, group).clear).toBe(clear);
  // Moves the canopy to x = 35 to 45, away from the box at 0.
  group.position.x = 40;
  expect(registerServiceStructures(key, group).clear(boxAt(0, 0))).toBe(true);
});
