/*
 * Checks orientation, platform layout, the built network and the overview switch on one small
 * line. Its two parallel tracks run along +x and bend shortly after station X, so the expected
 * coordinates can be worked out by hand.
 */
import { type Mesh, type MeshBasicMaterial, type Object3D, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { TAP_LAYER } from '../../../scene/blocks/geometry/mesh-batch';
import type { MetroStation, MetroTrack } from '../network-data';
import { buildMetroNetwork } from './metro-network';
import { orientMetroNetwork } from './orientation';
import { layoutStationPlatforms } from './platform-layout';
import { createOverviewSwitch } from './track-parts';

/** Creates a track along +x, `right` metres to the right of the line's centre. It bends at x = 1010. */
const track = (id: string, right: number, y = 10): MetroTrack => ({
  id,
  points: [
    [0, y, right],
    [1010, y, right],
    [2010, y, right + 100],
  ],
  stations: { X: { distance: 1000, position: [1000, y, right] } },
});
/**
 * Right of the line is +z, so a negative `right` puts S to the left of N.
 */
const pair = (right: number, y = 10) => [track('S', right, y), track('N', -right, y)];
const station = (more: Partial<MetroStation>): MetroStation => ({
  id: 'X',
  name: '站',
  position: [1000, 10, 0],
  ...more,
});

test('tracks with trains on the left are swapped, and so are the platform numbers', () => {
  const turned = orientMetroNetwork({ tracks: pair(-9), stations: [station({ platform_layout: 'mixed' })] });
  expect(turned.tracks.map(({ id, points }) => [id, points[0][2]])).toEqual([
    ['S', 9],
    ['N', -9],
  ]);
  // The swap sets `track_directions_swapped`, which makes the mixed layout count down from 4.
  expect(layoutStationPlatforms(turned.stations[0], turned.tracks, 0).tracks.map(({ number }) => number)).toEqual([
    4, 3, 2, 1,
  ]);
  expect(orientMetroNetwork({ tracks: pair(9), stations: [station({})] }).stations).toEqual([station({})]);
});

test('platforms follow the curve; with four tracks, the island platform is between the inner two', () => {
  const { platforms } = layoutStationPlatforms(station({ platform_layout: 'mixed' }), pair(9), 0);
  const sides = (x: number) =>
    platforms.map(({ points }) => points.filter(([along]) => along === x).map(([, z]) => +z.toFixed(2)));
  // The outer tracks at 9 give an edge at 9 + 1.65 = 10.65 and a back at 10.65 + 4.4 = 15.05. The
  // inner tracks at 3.4 leave an island up to 3.4 - 1.65 = 1.75.
  expect(sides(-32.5)).toEqual([
    [10.65, 15.05],
    [-1.75, 1.75],
    [-15.05, -10.65],
  ]);
  // This end is at x = 1032.5, which is 22.5 m past the bend. The tracks shift by 0.1 m per metre
  // there, so both edges move by 2.25.
  expect(sides(32.5)[1]).toEqual([0.5, 4]);
});

test.each([
  ['island', 'Platform overlaps station tracks'],
  ['twin-island', 'Missing mapped outer siding at X'],
  ['ring', 'Unknown station platform layout: ring'],
])('a platform layout "%s" that cannot be built throws "%s"', (kind, message) => {
  // Tracks at 1.6 and -1.6 are 3.2 m apart, less than the two half widths of 1.65 m, so no island
  // fits. The fixture has no sidings for the twin island.
  expect(() => layoutStationPlatforms(station({ platform_layout: kind as never }), pair(1.6), 0)).toThrow(message);
});

/**
 * Groups have no material and drop out. Meshes that are not on layer 0, which cameras see by
 * default, do not count as drawn.
 */
function drawn(root: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  root.traverseVisible((part) => {
    const { material, layers } = part as Mesh;
    if ((material as MeshBasicMaterial)?.visible && layers.isEnabled(0)) meshes.push(part as Mesh);
  });
  return meshes;
}

test('a viaduct has piers, a track on the ground has none', () => {
  const piers = (y: number) =>
    buildMetroNetwork({ tracks: pair(2, y), stations: [] }, () => 50).root.getObjectByName('Viaduct piers');
  expect(piers(10)).toMatchObject({ count: 2 * 2 * 48 });
  expect(piers(0)).toBeUndefined();
});

test('an underground station can be tapped, is lit at night, and is hidden without the underground view', () => {
  const below = station({ platform_layout: 'side', underground: true, position: [1000, -12, 0] });
  const network = buildMetroNetwork({ tracks: pair(2.5, -12), stations: [below] }, () => 50);
  expect(network.paths.get('S')!.isUnderground(500)).toBe(true);
  // The ray falls at z = 6, inside the side platform, which reaches from about 4.15 to 8.55.
  const ray = new Raycaster(new Vector3(1000, 200, 6), new Vector3(0, -1, 0));
  ray.layers.enable(TAP_LAYER);
  expect(
    new Set(ray.intersectObjects(network.pickables).map(({ object }) => object.parent?.userData['metroStation'])),
  ).toEqual(new Set(['X']));

  const looks = () => drawn(network.overlay).map(({ material }) => (material as MeshBasicMaterial).color.getHex());
  const byDay = looks();
  network.setNight(true);
  expect(looks()).toHaveLength(byDay.length + 1);
  network.setNight(false);
  expect(looks()).toEqual(byDay);
  network.setXray(false);
  expect(looks()).toEqual([]);
});

test('the overview lines appear when the camera is high, and disappear when it descends', () => {
  const view = createOverviewSwitch(2000);
  // The switch keeps its state between calls, so the order of the heights matters.
  const play = (...heights: number[]) => heights.map(view.updateVisibility);
  expect(play(9000, 100)).toEqual([false, false]);
  view.request();
  // The descent to 1900 ends the request, so the lines stay hidden at the second 9000.
  expect(play(100, 1900, 2100, 9000, 1900, 9000)).toEqual([false, false, true, true, false, false]);
});
