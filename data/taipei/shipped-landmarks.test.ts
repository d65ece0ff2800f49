/*
 * Builds the models of the Taipei landmarks from their shipped sites, and probes the geometry for
 * heights, doors, details and cost. Most tests share one build of all sites and only read from it,
 * either through the world positions of vertices or through rays cast in a landmark's own frame.
 * Tests that need turned, missing or unknown sites call `build` again and get a separate parent.
 * Meshes are recognised by name, which is the name of their surface.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Box3, Group, LOD, Mesh, type Object3D, PerspectiveCamera, Raycaster, Vector3 } from 'three';
import { describe, expect, test } from 'vitest';
import { fitFootprintFrame, pointToWorld, type Ring } from '../../app/src/airports/songshan/landmarks/kit';
import type { ModelledLandmarkId } from '../../app/src/airports/songshan/landmarks/site-ids';
import { buildTaipeiLandmarksInSlices } from '../../app/src/airports/songshan/landmarks/taipei-landmarks';
import type { LandmarkSite } from '../../app/src/airports/songshan/scene-data';
import { TAP_LAYER } from '../../app/src/scene/blocks/geometry/mesh-batch';
import { withoutPauses } from '../../app/src/scene/blocks/geometry/sliced-build';
import { freezeMatrices } from '../../app/src/scene/contracts/frozen-matrices';
import { REPOSITORY } from '../lib/sources';

const buildTaipeiLandmarks = withoutPauses(buildTaipeiLandmarksInSlices);

const file = join(REPOSITORY, 'build/static/data/taipei-landmark-sites.json');
const { sites }: { sites: LandmarkSite[] } = JSON.parse(readFileSync(file, 'utf8'));
const siteOf = (id: string) => sites.find((site) => site.id === id)!;

/**
 * The callback gives 0 everywhere, so world heights can be compared directly with the table of
 * heights. The matrices are frozen before any test reads them, so the tests also cover that state.
 */
function build(chosen: readonly LandmarkSite[]) {
  const parent = new Group();
  const landmarks = buildTaipeiLandmarks(parent, chosen, () => 0);
  freezeMatrices(parent);
  return { ...landmarks, parent };
}
const { root, buildings } = build(sites);
const groupOf = (id: string) => root.children.find(({ userData }) => userData.landmarkId === id)!;

/**
 * Returns vertices in world coordinates, from all meshes or only from those with the given surface
 * name. An unknown surface gives an empty list.
 */
function cornersOf(object: Object3D, surface?: string): Vector3[] {
  const corners: Vector3[] = [];
  object.traverse((mesh) => {
    if (!(mesh instanceof Mesh) || (surface && mesh.name !== surface)) return;
    const { position } = mesh.geometry.attributes;
    for (let i = 0; i < position.count; i++)
      corners.push(new Vector3().fromBufferAttribute(position, i).applyMatrix4(mesh.matrixWorld));
  });
  return corners;
}

/**
 * Casts a ray from a point in the frame of a landmark's outline, and returns the surfaces that it hits, the nearest
 * first.
 */
function castRay(id: string, from: number[], direction: number[], ring = 0) {
  const frame = groupOf(id).children[ring];
  // Both the origin and the direction are turned from the outline's frame into the world, so the
  // numbers in the tests stay valid however the landmark is oriented.
  const ray = new Raycaster(
    frame.localToWorld(new Vector3(...from)),
    new Vector3(...direction).transformDirection(frame.matrixWorld),
  );
  // A raycaster tests only objects that share a layer with it. This adds the tap layer to the
  // default one.
  ray.layers.enable(TAP_LAYER);
  return ray.intersectObject(groupOf(id)).map(({ object, point }) => ({ surface: object.name, y: point.y }));
}
const [DOWN, BACK] = [
  [0, -1, 0],
  [0, 0, -1],
];

// biome-ignore format: a table
const HEIGHTS_M = {
  beimen: 14.4, 'ximen-red-house': 12.7, 'ximen-new-world': 23.9, 'ximen-wannian': 34.9, 'nishi-honganji-base': 1.7,
  'nishi-honganji-belfry': 7, 'taipei-dome': 64, 'small-arena': 37.7, 'taipei-stadium': 20.2, 'sun-yat-sen': 30.4,
  'cks-memorial': 70, 'national-theater': 41.3, 'concert-hall': 38.3, 'taipei-post': 20.7, 'zhongshan-hall': 18.8,
  'city-hall': 46.4, 'city-council': 38.4, 'civic-square': 6.8, 'twtc-one': 32.8, ticc: 49.1, 'grand-hyatt': 90.3,
  'twtc-trade-tower': 142.8, longshan: 11.7, astronomy: 32.1, 'science-center': 46.1, 'fine-arts': 20.4,
  'songshan-cultural': 19.2, 'palace-museum': 38.1, 'presidential-office': 60.7, 'fubon-a25': 265.7, xingtian: 9.2,
  'far-eastern': 164.7, 'sky-tower': 280, 'four-seasons': 180, 'green-ring': 89.6, 'cathay-landmark': 212,
  'wanhua-station': 99.9, 'songshan-station': 84.8, 'farglory-finance': 208.3,
} satisfies Record<ModelledLandmarkId | 'farglory-finance', number>;

test.each(sites)('$id has finite coordinates and its expected height', ({ id, tiers }) => {
  const corners = cornersOf(groupOf(id));
  // The length of a vector is NaN or infinite as soon as one coordinate is, so one check covers
  // all three.
  expect(corners.every((corner) => Number.isFinite(corner.length()))).toBe(true);
  // Sites that the table lacks take the top of their last tier as the expected height.
  const expected = HEIGHTS_M[id as ModelledLandmarkId] ?? tiers!.at(-1)!.top;
  expect(Math.abs(new Box3().setFromPoints(corners).max.y - expected)).toBeLessThan(0.3);
});

test.each([
  ['twtc-one', 0, [-48, 2], 'darkGlass'],
  ['ticc', 0, [16, 3], 'paleGlass'],
  ['city-hall', 1, [1, 3], 'darkGlass'],
  ['city-hall', 2, [1, 3], 'darkGlass'],
  ['fubon-a25', 1, [0, 3], 'darkGlass'],
  ['wanhua-station', 0, [0, 3], 'darkGlass'],
  ['wanhua-station', 1, [-8, 3], 'darkGlass'],
  ['zhongshan-hall', 0, [0.2, 2], 'darkGlass'],
  ['cks-memorial', 0, [0, 20], 'shade'],
])('the door of %s (outline %i) is in front of the wall', (id, ring, [x, y], surface) => {
  // The ray starts 150 m in front of the frame's centre and flies towards it. Its first hit must
  // be the door's surface; a door sunk into the wall would give the wall instead.
  expect(castRay(id, [x, y, 150], BACK, ring)[0].surface).toBe(surface);
});

test('landmarks have their characteristic details', () => {
  // Drops 400 rays at steps of 8.5 cm, from 27.6 m to about 61.5 m in front of the centre.
  // Rounding to centimetres merges hits on the same tread, so the size of the set is the number of
  // levels.
  const treads = Array.from({ length: 400 }, (_, k) =>
    castRay('cks-memorial', [10, 20, 27.6 + k * 0.085], DOWN)[0].y.toFixed(2),
  );
  expect(new Set(treads).size).toBe(89);
  const eave = (x: number) => castRay('sun-yat-sen', [x, 50, 48], DOWN)[0].y;
  // The edge of the roof must be more than 7 m higher near the middle than 25 m to the side.
  expect(eave(0.1) - eave(25)).toBeGreaterThan(7);
  expect(
    castRay('twtc-one', [23, 50, 1], DOWN)
      .map(({ surface }) => surface)
      .slice(0, 2),
  ).toEqual(['atriumGlass', 'darkStone']);
  const gableEnd = (id: string, y: number) => castRay(id, [100, y, 0.5], [-1, 0, 0])[0].surface;
  expect([gableEnd('national-theater', 35), gableEnd('concert-hall', 32)]).toEqual(['amber', 'vermilion']);
});

describe("after a rotation of the landmark's outline", () => {
  /** The position of a surface relative to the centre of its outline: after a rotation by 90°, and as in the data. */
  function surfaceCentres(id: string, surface: string, ring = 0, above = 0) {
    const site = siteOf(id);
    const turn = (points: Ring) =>
      points.map(
        (point) =>
          [...pointToWorld({ angle: Math.PI / 2, center: [0, 0], width: 0, depth: 0 }, point)] as [number, number],
      );
    // Gives the turned result first and the shipped one second. The facing is turned with the
    // rings, as it takes part in fitting the frame. Each centre is measured from its own outline
    // and flattened to y = 0, so only the horizontal offset remains.
    return [{ ...site, rings: site.rings.map(turn), facing: turn([site.facing])[0] }, site].map((each) => {
      const [x, z] = fitFootprintFrame(each.rings[ring], each.facing).center;
      const corners = cornersOf(build([each]).root.children[0].children[ring], surface).filter(({ y }) => y > above);
      return new Box3()
        .setFromPoints(corners)
        .getCenter(new Vector3())
        .sub(new Vector3(x, 0, z))
        .setY(0);
    });
  }

  test('the model rotates with the outline', () => {
    const [turned, shipped] = surfaceCentres('cks-memorial', 'red');
    // Without a clear offset the next check would prove nothing, because a centre near zero stays
    // there under any rotation.
    expect(shipped.length()).toBeGreaterThan(10);
    // A quarter turn takes [x, z] to [-z, x], so an offset of [3, 40] must become [-40, 3].
    expect(turned.distanceTo(new Vector3(-shipped.z, 0, shipped.x))).toBeLessThan(0.01);
  });

  test.each([
    ['ximen-red-house', 'roofSteel', 0, 0, [1, 0, 0]],
    ['ximen-new-world', 'shade', 0, 0, [1, 0, 0]],
    ['sky-tower', 'roofSteel', 1, 279, [0, 0, 1]],
  ])('the detail of %s keeps its compass direction', (id, surface, ring, above, way) => {
    for (const middle of surfaceCentres(id, surface, ring, above))
      expect(middle.normalize().dot(new Vector3(...way))).toBeGreaterThan(0.6);
  });

  test('the post office has no front if none of its walls faces the gate', () => {
    const [turned, shipped] = surfaceCentres('taipei-post', 'white');
    expect(shipped.x).toBeLessThan(0);
    // If the front had turned with the outline, its offset along the turned direction would be as
    // long as the shipped one.
    expect(turned.dot(new Vector3(-shipped.z, 0, shipped.x).normalize())).not.toBeCloseTo(shipped.length());
  });
});

test('details are hidden at a distance, although the matrices are frozen', () => {
  const detail = groupOf('beimen').getObjectByProperty('isLOD', true) as LOD;
  const camera = new PerspectiveCamera();
  const shownFrom = (metres: number) => {
    // `getWorldPosition` writes into the camera's position and returns it, so the camera ends up
    // straight above the detail.
    detail.getWorldPosition(camera.position).y += metres;
    // `LOD.update` measures from the camera's world matrix, which would otherwise still hold the
    // previous position.
    camera.updateMatrixWorld();
    detail.update(camera);
    return detail.children[0].visible;
  };
  // The last distance is short again, to show that a hidden detail also comes back.
  expect([500, 600, 100].map(shownFrom)).toEqual([true, false, true]);
});

test('all landmarks together stay below 110,000 triangles at a distance', () => {
  const bodies: Mesh[] = [];
  // Counts what remains from afar: meshes on the default layer, without those that lie two levels
  // below an LOD and disappear with distance.
  root.traverse(
    (part) =>
      part instanceof Mesh && part.layers.isEnabled(0) && !(part.parent?.parent instanceof LOD) && bodies.push(part),
  );
  // Three indices make one triangle, so all these geometries must be indexed.
  expect(bodies.reduce((sum, { geometry }) => sum + geometry.index!.count / 3, 0)).toBeLessThan(110_000);
  expect(
    bodies.filter(({ material }) => !Array.isArray(material) && material.userData.cityWindowLighting).length,
  ).toBeLessThan(13);
});

test('34 landmarks are selectable, the background towers need no sites, and an unknown id throws', () => {
  expect(buildings.size).toBe(34);
  // Even without sites, the root and two background groups are added to the parent.
  expect(build([]).parent.children.map(({ name }) => name)).toEqual([
    '臺北地標',
    '全球人壽總部背景',
    '全球人壽總部背景',
  ]);
  // Every plain object inherits a property called `constructor`, so a careless lookup by id would
  // find something instead of failing.
  expect(() => build([{ ...sites[0], id: 'constructor' }])).toThrow('Missing Taipei landmark model for constructor');
});
