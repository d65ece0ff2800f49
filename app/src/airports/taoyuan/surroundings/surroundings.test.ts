/*
 * Checks how the surroundings attach to a minimal scene model, using flat terrain, one wood, one
 * house and, where needed, a bridge with a ramp. The helpers build fresh data and a fresh model
 * for each call, because attaching changes the model and leaves its result there. Both the
 * synchronous and the pausing entry points are covered. The expected numbers for roads and lamps
 * follow from the road settings and from the sizes of the two sample roads.
 */
import { Group, Mesh, MeshStandardMaterial, type Object3D, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { PlanBounds, PolygonSet } from '../../../core/plan';
import type { DrivingSurface, RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { createSceneLights } from '../../../scene/contracts/scene-lights';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import {
  attachTaoyuanSurroundings,
  attachTaoyuanSurroundingsAsync,
  type TaoyuanSurroundingsData,
} from './surroundings';

const BOUNDS: PlanBounds = [-3000, 3000, -3000, 3000];
/**
 * Makes a polygon with a single open ring, whose first corner is not repeated. The house below
 * takes that ring with [0].
 */
const square = (x: number, z: number, half: number): PolygonSet[number] => [
  [
    [x - half, z - half],
    [x + half, z - half],
    [x + half, z + half],
    [x - half, z + half],
  ],
];
/**
 * The cast leaves out the rest of the airport. Without an airport boundary in meta, no area is
 * closed to lamps.
 */
const airport = { meta: { icao: 'RCTP', bearing: 53 } } as AirportSceneData;

function surroundings(roads: RoadSegment[] = []): TaoyuanSurroundingsData {
  // A grid needs one more post than it has steps: 6000 m at 100 m gives 61 by 61 heights, and the
  // 12,000 m horizon at 500 m gives 25 by 25.
  const level = (bounds: PlanBounds, step: number) => {
    const side = (bounds[1] - bounds[0]) / step + 1;
    const heights = new Array<number>(side * side).fill(0);
    return { bounds, columns: side, rows: side, step, heights, airport_elevation: 0, source: '' };
  };
  return {
    meta: { airport: 'RCTP', bearing: 53, bounds: BOUNDS, core_bounds: [-500, 500, -500, 500] },
    horizon: { landSurface: [], waterSurface: [], elevation: level([-6000, 6000, -6000, 6000], 500) },
    elevation: level(BOUNDS, 100),
    landSurface: [square(0, 0, 3000)],
    coreSurface: [],
    waterSurface: [],
    landcover: [{ kind: 'forest', polygons: [square(1000, 1000, 300)] }],
    buildings: [
      {
        id: 'house',
        points: [...square(800, 800, 8)[0]!] as [number, number][],
        center: [800, 800],
        selection_id: 'P',
      },
    ],
    roads,
    places: [{ id: 'P', kind: 'place', name: '大園', center: [800, 800] }],
  };
}

/**
 * The first terrain mesh wears the shared grass material and stands for the plain ground. The
 * second has a material of its own and must survive.
 */
function sceneModel() {
  const grass = new MeshStandardMaterial();
  const group = () => new Group();
  const groups = { terrain: group(), airfield: group(), roads: group(), buildings: group(), gates: group() };
  groups.terrain.add(new Mesh(undefined, grass), new Mesh(undefined, new MeshStandardMaterial()));
  const model: SceneModel = {
    root: group(),
    groups,
    features: new Map(),
    selectables: [],
    materials: { grass },
    scenario() {},
    ...createSceneLights(),
  };
  return model;
}

/**
 * At 12 m it is wider than the 10 m minimum for dashes, while the ramp is just below it.
 */
const BRIDGE: RoadSegment = {
  id: 'b',
  source_way: 1,
  points: [
    [1000, 0],
    [1060, 0],
  ],
  width: 12,
  kind: 'primary',
  bridge: true,
};
/**
 * Starts at the bridge's last point, so the two roads join there and the ramp has to come down
 * from the deck.
 */
const RAMP: RoadSegment = {
  id: 'r',
  points: [
    [1060, 0],
    [1080, 0],
    [1200, 0],
    [1300, 0],
  ],
  width: 9.9,
  kind: 'primary',
};

test('rejects data with other coordinates before it changes the model', async () => {
  const model = sceneModel();
  const other = surroundings();
  other.meta.bearing = 52;
  const elsewhere = { meta: { icao: 'RCSS', bearing: 53 } } as AirportSceneData;
  const message = 'Taoyuan surroundings coordinate frame mismatch';
  expect(() => attachTaoyuanSurroundings(model, airport, other)).toThrow(message);
  // The steps start running inside the async function, so the same error arrives as a rejection
  // instead of a throw.
  await expect(attachTaoyuanSurroundingsAsync(model, elsewhere, surroundings())).rejects.toThrow(message);
  // Both meshes are still there, which shows that the check comes before the plain ground is
  // removed.
  expect(model.groups.terrain.children).toHaveLength(2);
});

test('replaces the plain grass with land, only once, and reports its progress', async () => {
  const model = sceneModel();
  const [grass, other] = model.groups.terrain.children;
  const messages: (string | undefined)[] = [];
  const first = await attachTaoyuanSurroundingsAsync(model, airport, surroundings(), {
    yieldControl: async () => {},
    onProgress: ({ message }) => messages.push(message),
  });
  // Other messages and any order are accepted here.
  expect(messages).toEqual(expect.arrayContaining(['建立海岸與遠方地形…', '建立機場周邊地形…', '建立土地與水面…']));
  expect(model.groups.terrain.children).not.toContain(grass);
  expect(model.groups.terrain.children).toContain(other);
  expect(model.surroundings).toBe(first);
  expect(first.roadLights).toBeUndefined();
  expect(model.features.get('P')).toMatchObject({ name: '大園' });
  expect(model.selectables).toContain(model.features.get('P'));

  const count = countObjects(model);
  // The second call gets new data but must return the first result and add no objects.
  expect(attachTaoyuanSurroundings(model, airport, surroundings())).toBe(first);
  expect(countObjects(model)).toBe(count);
});

test('raises roads to their bridges, which stand on piers', () => {
  const model = sceneModel();
  const { roads } = attachTaoyuanSurroundings(model, airport, surroundings([BRIDGE, RAMP]));
  // Nothing renders the scene here, so the world matrices that the raycaster reads must be updated
  // by hand.
  roads.updateMatrixWorld(true);
  const tile = roads.getObjectByName('Surrounding road tile 0,0') as Mesh;
  // Looks straight down from 100 m, half a metre beside the centre line, and returns the highest
  // hit, or undefined if there is none.
  const heightAt = (x: number, within: Object3D = tile) =>
    new Raycaster(new Vector3(x, 100, 0.5), new Vector3(0, -1, 0)).intersectObject(within)[0]?.point.y;
  expect(heightAt(1030)).toBeCloseTo(8);
  // The road falls 1.6 m in the 20 m after the bridge, a slope of 8%. At that rate it is back on
  // the ground long before 1250.
  expect(heightAt(1080)).toBeCloseTo(6.4);
  expect(heightAt(1250)).toBeCloseTo(0.1);
  // The first pier stands 24 m from the start of the bridge, at x = 1024, and must end below the
  // deck.
  expect(heightAt(1024, roads.getObjectByName('Surrounding road bridge piers · estimated'))).toBeLessThan(8);

  const surfaces = model.groups.roads.userData['drivingSurfaces'] as DrivingSurface[];
  // Roads are cut into pieces of at most 12 m. The 60 m bridge has 5 pieces and so 6 points. The
  // ramp has its starting point plus 2, 10 and 9 pieces for its stretches of 20, 120 and 100 m.
  expect(surfaces.flatMap(({ profile }) => (profile ? [[profile.id, profile.points.length]] : []))).toEqual([
    ['b', 6],
    ['r', 1 + 2 + 10 + 9],
  ]);
  expect(roads.getObjectByName('Surrounding road markings 0,0')).toBeDefined(); // of the bridge, the ramp is too narrow
});

test('makes roads and houses follow the time of day where there are lamps', () => {
  const model = sceneModel();
  const { roadLights, buildings } = attachTaoyuanSurroundings(model, airport, surroundings([BRIDGE, RAMP]), {
    facadePilot: { bounds: BOUNDS },
  });
  // All the lamps stand on the ramp and none on the bridge.
  expect(roadLights!.lamps.map(({ sourceRoad }) => sourceRoad)).toEqual(new Array(7).fill('r'));
  expect(buildings.userData).toMatchObject({ facadePilotRoadLamps: 7 });
  const [lights] = roadLights!.root.children;
  // Switching the model is enough, because attaching has registered the lamps' lighting with it.
  model.night(true);
  expect(lights!.visible).toBe(true);
  model.setCityLightingState({ altitude: 50 });
  expect(lights!.visible).toBe(false);
});

/**
 * Includes the groups themselves, since traverse starts with the object it is called on.
 */
function countObjects({ groups }: SceneModel): number {
  let count = 0;
  for (const group of Object.values(groups)) group.traverse(() => count++);
  return count;
}
