/*
 * Builds the whole airport from a tiny invented data set and checks the resulting scene: features,
 * scenarios, night lighting, runway paint and masts. Smaller tests call the glazing, box batching
 * and replaced-building functions directly. The fixtures at the top make rectangles and gates, and
 * `airport()` puts them into a fresh data object for each call, so a test can change its copy
 * freely. Expected positions are worked out from the fixture's coordinates, so moving a fixture
 * changes the numbers further down.
 */
import {
  Box3,
  Group,
  type InstancedMesh,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  type Points,
  SpotLight,
} from 'three';
import { afterEach, expect, test, vi } from 'vitest';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { createBuildOperations } from './build-operations';
import { buildTaoyuan } from './build-taoyuan';
import { findReplacedBuildings } from './dispatch-table';
import { applyTransparentGlazing, switchNightGlow } from './night-glow';
import { createTaoyuanMaterials, tagForNight } from './palette';

afterEach(() => {
  // Undoes the spy on `console.warn`, so that later tests report warnings again.
  vi.restoreAllMocks();
});

/**
 * Takes half sizes. Corners 0 and 2 are opposite each other, which `building` relies on to find
 * the centre.
 */
const box = (x: number, z: number, halfX: number, halfZ: number): PlanPoint[] => [
  [x - halfX, z - halfZ],
  [x + halfX, z - halfZ],
  [x + halfX, z + halfZ],
  [x - halfX, z + halfZ],
];
/**
 * `fields` is spread last, so it can override the defaults, the height of 20 included.
 */
const building = (id: string, kind: string, points: Polyline, fields: Partial<SceneFeature> = {}): SceneFeature => ({
  id,
  kind,
  name: id,
  center: [(points[0][0] + points[2][0]) / 2, (points[0][1] + points[2][1]) / 2],
  points,
  height: 20,
  ...fields,
});
const gate = (ref: string, x: number): SceneFeature => ({
  id: `GATE-${ref}`,
  kind: 'gate',
  name: ref,
  ref,
  terminal: 'T1',
  side: 1,
  center: [x, 160],
  stand: [x, 210],
});

/** The smallest data that the airport can be built from. The runways are the real ones. */
function airport(more: SceneFeature[] = [], fields: Partial<AirportSceneData> = {}): AirportSceneData {
  // Of the two `displaced` distances, 106 belongs to the end at the second point and 356 to the
  // end at the first; the threshold test below depends on this.
  const runways: SceneFeature[] = [
    {
      id: 'RWY-05L',
      kind: 'runway',
      name: '05L/23R',
      points: [
        [2093.54, -861.3],
        [-1564.55, -606.71],
      ],
      center: [264, -734],
      width: 60,
    },
    {
      id: 'RWY-05R',
      kind: 'runway',
      name: '05R/23L',
      points: [
        [2029.86, 656.11],
        [-1767.38, 920.85],
      ],
      center: [131, 788],
      width: 60,
      displaced: [106, 356],
    },
  ];
  // `more` is appended to the features, whereas `fields` replaces whole entries: passing
  // `features` there would drop the runways and terminals.
  const data = {
    meta: { icao: 'RCTP', bearing: 53, airport_boundary: { points: box(0, 0, 2500, 1200) } },
    features: [
      ...runways,
      building('T1', 'terminal', box(730, -61, 80, 110)),
      building('T2', 'terminal', box(29, -16, 80, 110)),
      building('T3', 'terminal', box(-727, 42, 80, 110), { status: 'planned' }),
      ...more,
    ],
    aprons: [{ points: box(0, 300, 600, 100) }],
    taxiways: [],
    stands: [],
    bridges: [],
    roads: [],
    parking: [],
    landcover: [],
    context: [],
    ...fields,
  };
  return data as unknown as AirportSceneData;
}

/**
 * Traversal order is stable while the tree is unchanged, so two lists taken at different times can
 * be compared entry by entry.
 */
const meshesOf = (root: Object3D): Mesh[] => {
  const found: Mesh[] = [];
  root.traverse((object) => {
    if (object instanceof Mesh) found.push(object);
  });
  return found;
};

test('rejects the data of another airport', () => {
  const other = airport();
  other.meta.icao = 'RCSS';
  expect(() => buildTaoyuan(other)).toThrow('桃園建模器無法處理此機場');
});

test('builds the airport without prepared surfaces, and makes every feature selectable', () => {
  const model = buildTaoyuan(airport([building('T1-LINK-A', 'connector', box(800, 60, 10, 30)), gate('B5', 700)]));
  for (const id of ['RWY-05L', 'RWY-05R', 'T1', 'T2', 'T3', 'T1-LINK-A', 'GATE-B5']) {
    // The second argument of `expect` names the feature in a failure message, as the loop would
    // otherwise hide which one is missing.
    expect(model.selectables, id).toContain(model.features.get(id));
    expect(model.features.get(id)!.userData.featureId).toBe(id);
  }
  const works = model.groups.airfield.getObjectByName('T3 planned aprons')!;
  expect(new Box3().setFromObject(works)).toMatchObject({
    min: { x: -1120, y: expect.closeTo(0.045), z: -440 },
    max: { x: -285, z: 490 },
  });
  expect(model.t1BusStation).toBeNull();
});

test('shows Terminal 3 as a wireframe in the current scenario, and restores all its materials in the planned one', () => {
  const model = buildTaoyuan(airport());
  const terminal = model.features.get('T3')!;
  // Added after the build, so the scenario switch has to find meshes that were not there when the
  // model was made.
  const wall = new Mesh(undefined, new MeshStandardMaterial());
  const lamp = new Mesh(undefined, new MeshStandardMaterial());
  lamp.userData.t3CeilingFixture = true;
  terminal.add(wall, lamp);
  const before = meshesOf(terminal).map((mesh) => mesh.material);
  const works = model.groups.airfield.getObjectByName('T3 planned aprons')!;

  model.scenario('current');
  // The repeated call is deliberate: a second switch must not store the wireframe material as the
  // one to restore.
  model.scenario('current');
  expect([terminal.visible, works.visible]).toEqual([true, false]);
  expect(wall.material).toMatchObject({ wireframe: true, transparent: true });
  expect(lamp.material).not.toMatchObject({ wireframe: true });
  model.scenario('planned');
  expect([terminal.visible, works.visible]).toEqual([true, true]);
  expect(meshesOf(terminal).map((mesh) => mesh.material)).toEqual(before);
});

test('lights the airfield only at night, and draws all its lamps in one call', () => {
  const taxiway = { id: 'N', points: [[0, 300], [900, 300]] as PlanPoint[], width: 23 }; // biome-ignore format: short
  const model = buildTaoyuan(airport([], { taxiways: [taxiway, { ...taxiway, id: 'again' }] }));
  const lamps = model.groups.airfield.getObjectByName('Night runway and taxiway lighting')!;
  const sprites = lamps.children as Points[];
  // One `Points` object is one draw call, however many lamps it holds.
  expect(sprites).toHaveLength(1);
  expect(lamps.visible).toBe(false);
  model.night(true);
  expect(lamps.visible).toBe(true);
  expect(model.materials.light).toMatchObject({ emissiveIntensity: 0.8 });
  model.night(false);
  expect(lamps.visible).toBe(false);

  // Keeps lamps within 20 m of the taxiway's line at z = 300. Both runways lie more than 300 m
  // from that line, so their lamps stay out.
  const onTaxiway = placesOf(sprites[0]).filter(([, , z]) => z > 280 && z < 320);
  expect(onTaxiway).toHaveLength(3 * 21); // only one lamp where two taxiways share the same ground
  const realLights: Object3D[] = [];
  model.root.traverse((object) => {
    if (object instanceof SpotLight) realLights.push(object);
  });
  // Real lights add to the shading cost of lit materials, so their number is held at six while the
  // other lamps are mere points.
  expect(realLights).toHaveLength(6);
});

test('aligns the paint and the lights of a displaced threshold', () => {
  const model = buildTaoyuan(airport());
  const [lamps] = model.groups.airfield.getObjectByName('Night runway and taxiway lighting')!.children as Points[];
  // Runs from the runway's second point to its first, so distances along it begin at the 05R end.
  const [from, to] = [[-1767.38, 920.85], [2029.86, 656.11]]; // biome-ignore format: short
  const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
  const axis = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  // Projects a place onto the axis to get metres from `from`; `lateralOf` gives the signed
  // distance from the centre line.
  const stationOf = ([x, , z]: number[]) => (x - from[0]) * axis[0] + (z - from[1]) * axis[1];
  const lateralOf = ([x, , z]: number[]) => (z - from[1]) * axis[0] - (x - from[0]) * axis[1];

  // only threshold lights have a direction
  const direction = lamps.geometry.getAttribute('lightDirection');
  // The limit of 31 is half the 60 m width plus a metre of play, which also leaves out the other
  // runway. Index i fits both arrays because `placesOf` keeps the order of the vertices.
  const bars = placesOf(lamps).filter(
    (place, i) => Math.abs(lateralOf(place)) <= 31 && Math.hypot(direction.getX(i), direction.getZ(i)) > 0.5,
  );
  const lit = new Set(bars.map((place) => Math.round(stationOf(place))));
  // The runway is about 3806.46 m long, so the far bar is expected at 3450. The compare function
  // is needed because a plain sort orders numbers as text.
  expect([...lit].sort((a, b) => a - b)).toEqual([106, Math.round(length - 356)]);

  const paint = model.features.get('RWY-05R')!.getObjectByName('05R/23L permanent core runway paint') as Mesh;
  // Paint vertices on the runway's edges, 30 m from the centre line. Eight in total and four near
  // each light bar leave none elsewhere along the runway.
  const corners = placesOf(paint).filter((place) => Math.abs(Math.abs(lateralOf(place)) - 30) < 0.01);
  expect(corners).toHaveLength(8);
  for (const at of lit) expect(corners.filter((place) => Math.abs(stationOf(place) - at) < 1.5)).toHaveLength(4);
});

/**
 * Reads positions as stored in the geometry, without the object's own transform, so they equal
 * scene positions only for objects that are not moved or turned.
 */
const placesOf = (object: Mesh | Points): number[][] => {
  const position = object.geometry.getAttribute('position');
  return Array.from({ length: position.count }, (_, i) => [position.getX(i), position.getY(i), position.getZ(i)]);
};

test('builds the airport even if one gate has no room for a floodlight mast', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const concourse = building('B', 'concourse', box(700, 150, 400, 10));
  // Covers x 460 to 540 and z 155 to 205, which blocks the ground between gate B5 at z 160 and its
  // stand at z 210. B6 and B7, at x 700 and 900, stay clear.
  const hangar = building('H', 'hangar', box(500, 180, 40, 25));
  const model = buildTaoyuan(airport([concourse, hangar, gate('B5', 500), gate('B6', 700), gate('B7', 900)]));
  const masts = model.features.get('B')!.getObjectByName('Apron high-mast fixtures')!;
  expect(masts.userData.gates).toEqual(['GATE-B6', 'GATE-B7']);
  expect(warned).toHaveBeenCalledOnce();
});

test('makes glass transparent with a faint glow, and keeps lit panels opaque', () => {
  const { glass, roof } = createTaoyuanMaterials();
  // Cloned, so that the tags of the two panes do not affect each other or the shared glass.
  const pane = tagForNight(glass.clone(), { nightGlow: 0.28 });
  const shopWindow = tagForNight(glass.clone(), { glazingNightGlow: 0.45, glazingOpacity: 0.7, nightColor: 0x1769ee });
  const materials = [pane, roof, shopWindow];
  applyTransparentGlazing(materials);
  expect(materials.map(({ opacity }) => opacity)).toEqual([0.43, 1, 0.7]);
  switchNightGlow(materials, true);
  // Once transparent, the pane drops from its tagged 0.28 to the faint 0.025, while the shop
  // window uses its own glazing glow of 0.45.
  expect(materials.map(({ emissiveIntensity }) => emissiveIntensity)).toEqual([0.025, 0.025, 0.45]);
  expect(shopWindow.emissive.getHex()).toBe(0x1769ee);
  switchNightGlow(materials, false);
  expect(materials.map(({ emissiveIntensity }) => emissiveIntensity)).toEqual([0, 0, 0]);
});

test('merges queued boxes into one mesh for each parent and material', () => {
  const { white, dark, yellow } = createTaoyuanMaterials();
  const { batchBox, finishBatches } = createBuildOperations(yellow);
  const [left, right] = [new Group(), new Group()];
  batchBox(left, 2, 4, 1, white, 10, 2, 0, Math.PI / 2);
  batchBox(left, 1, 1, 1, dark, 0, 0, 0);
  batchBox(left, 1, 1, 1, white, 10, 0.5, 0);
  batchBox(right, 1, 1, 1, white, 0, 0, 0);
  // Meshes come in the order in which their parent and material were first queued; the third box
  // joins the first mesh instead of starting a new one.
  expect(finishBatches().map((mesh) => [mesh.parent === left, mesh.count])).toEqual([
    [true, 2],
    [true, 1],
    [false, 1],
  ]);
  // The quarter turn swaps width 2 and depth 1, giving x 9.5 to 10.5 and z up to 1. Unturned, x
  // would reach from 9 to 11.
  const { min, max } = new Box3().setFromObject(left.children[0] as InstancedMesh);
  expect([min.x, max.x, max.y, max.z]).toEqual([9.5, 10.5, 4, 1].map((value) => expect.closeTo(value)));
});

test("leaves out buildings that are part of another builder's model", () => {
  const parking = [{ id: 'P', name: 'P', points: [], type: 'multi-storey', osm_id: '123' }];
  const link = building('T1-LINK-B', 'connector', box(0, 0, 1, 1));
  // Sorted, so the test does not depend on the order in which ids are found. The car park's
  // `osm_id` of 123 appears as OSM-123.
  expect([...findReplacedBuildings(airport([link], { parking }))].sort()).toEqual([
    'OSM-123',
    'OSM-1329835754',
    'OSM-256728261',
  ]);
});
