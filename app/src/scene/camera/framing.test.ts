/*
 * Checks the camera framing by its results: points are projected through a real three.js camera,
 * and distances are compared with values that can be worked out by hand. The cases cover the
 * general solver, the choice of points for an airport and the distance that fits an aircraft.
 */
import { Group, PerspectiveCamera, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../contracts/scene-data';
import { fitCameraDistance, sceneFramingPoints, solveCameraFraming } from './framing';

/**
 * `size` is half the length of a side, so `square(0, 0, 1000)` reaches from −1000 to 1000 on both
 * axes.
 */
const square = (x: number, z: number, size: number): PlanPoint[] => [
  [x - size, z - size],
  [x + size, z - size],
  [x + size, z + size],
  [x - size, z + size],
];

// The last direction is tilted by 0.01 radians, because a vertical one has no cross product with
// the up axis to give the view a right side.
test.each([
  { aspect: 16 / 9, direction: undefined },
  { aspect: 9 / 19.5, direction: undefined },
  { aspect: 1.2, direction: [0, Math.cos(0.01), Math.sin(0.01)] as const },
])('all points are centred and fill the given share of a view of $aspect', ({ aspect, direction }) => {
  const points = [...square(300, -800, 1500), ...square(-2000, 200, 90)].map(([x, z], i) => [x, i * 8, z] as const);
  const framing = solveCameraFraming(points, { aspect, ...(direction && { direction }) });
  const camera = new PerspectiveCamera(framing.fov, aspect, 1, 1e6);
  camera.position.set(...framing.position);
  camera.lookAt(...framing.target);
  camera.updateMatrixWorld();
  const seen = points.map((point) => new Vector3(...point).project(camera));
  const [right, top] = (['x', 'y'] as const).map((axis) => Math.max(...seen.map((place) => place[axis])));
  const [left, bottom] = (['x', 'y'] as const).map((axis) => Math.min(...seen.map((place) => place[axis])));
  // 0.9 is the default of `fill`. Only the axis that limits the distance reaches it; the other
  // stays below or equal.
  expect(Math.max(right!, top!)).toBeCloseTo(0.9);
  expect(left).toBeCloseTo(-right!);
  expect(bottom).toBeCloseTo(-top!);
  expect(framing.target[1]).toBeGreaterThan(-1e-6); // above the ground, where the terrain limit does not move it
});

// All offsets from the centre are zero, so the share filled is 0 at every distance and the search
// closes in on its lower limit, 0 + 10.
test('a single point is viewed from ten metres', () => {
  const { distance, target } = solveCameraFraming([[40, 5, -3]]);
  expect(distance).toBeCloseTo(10);
  expect(target).toEqual([40, 5, -3]);
});

test.each([
  [[], {}],
  [[[0, 0, 0]], { aspect: 0 }],
  [[[0, 0, 0]], { fill: 0 }],
  [[[0, 0, 0]], { fill: 1 }],
] as const)('framing of %j with %j is refused', (points, options) => {
  expect(() => solveCameraFraming(points, options)).toThrow('Invalid camera framing');
});

test('the frame of an airport holds its boundary and the roofs within', () => {
  const feature = (id: string, kind: string, x: number, more: Partial<SceneFeature> = {}): SceneFeature => ({
    id,
    kind,
    center: [x, 0],
    points: [[x, 0]],
    ...more,
  });
  const features = [
    feature('T1', 'terminal', 1000, { base_height: 3, height: 20 }), // on the edge
    feature('FAR', 'terminal', 1001),
    feature('OSM-1', 'building', 0),
    feature('RIVER', 'river', 0),
    feature('05L/23R', 'runway', 10),
  ];
  const boundary = square(0, 0, 1000);
  const framing = (meta: object) => sceneFramingPoints({ meta, features } as unknown as AirportSceneData);
  // The first four points are the corners of the boundary. T1 follows at roof height, 3 + 20 = 23,
  // and the runway without heights at 0.
  expect(framing({ airport_boundary: { points: boundary } }).slice(4)).toEqual([
    [1000, 23, 0],
    [10, 0, 0],
  ]);
  // The runway's point is now the outline and is added again as a feature. The range of x shrinks
  // to 10, which leaves T1 outside.
  expect(framing({})).toEqual([
    [10, 0, 0],
    [10, 0, 0],
  ]);
});

test("an aircraft fills half of the view's shorter side from any angle", () => {
  const aircraft = new Group();
  // With a height of 0 the top of the fin coincides with the tail, so only length and span count.
  aircraft.userData['profile'] = { length: 40, span: 34, height: 0 };
  aircraft.position.set(500, 3, 0);
  const target = aircraft.position;
  const from = (x: number, y: number, z: number, width = 1000) =>
    fitCameraDistance(aircraft, {
      direction: new Vector3(x, y, z),
      target,
      viewport: { width, height: 800 },
      fraction: 0.5,
      fov: 90,
    });
  expect(from(0, 1, 0)).toBeCloseTo(40); // 40 m in half of a view 80 m high
  // The width is now the shorter side, half the height. The largest tangent is 1 × 0.5 × 0.5 =
  // 0.25, and the nose, 20 m off the axis, needs 20 / 0.25 = 80.
  expect(from(0, 1, 0, 400)).toBeCloseTo(80);
  expect(from(1, 0, 0)).toBeCloseTo(34); // its span is across the view
  aircraft.rotation.y = Math.PI / 2;
  expect(from(1, 0, 0)).toBeCloseTo(40 + 0);
  // Without a profile the result is null before any option is used, so an empty object will do.
  expect(fitCameraDistance(new Group(), {} as never)).toBeNull();
});
