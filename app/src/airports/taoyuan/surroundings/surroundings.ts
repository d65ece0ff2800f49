/*
 * Assembles everything outside the airport's own map and attaches it to the scene model. A single
 * generator holds the whole order of work: coordinate check, removal of the plain ground, horizon,
 * hills, land, buildings, roads, lamps and landmarks. It yields progress between steps, so one
 * entry point can run it in one go while the other pauses after each step. The terrain's height
 * function ties the parts together, since landcover, buildings, roads and landmarks all stand on
 * it. The result is stored on the model, and later calls return it.
 */
import { type Group, type Material, MathUtils, Mesh } from 'three';
import type { SourceLink } from '../../../core/capabilities';
import type { PlanBounds, PlanPoint, PolygonSet } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import {
  buildContextBuildingSteps,
  type ContextBuildingGroup,
} from '../../../scene/blocks/buildings/context-buildings';
import { buildContextLandmarksInSlices } from '../../../scene/blocks/buildings/context-landmarks';
import { drawSurroundingsTextureInSlices } from '../../../scene/blocks/geometry/ground-pictures';
import type { ElevationGrid } from '../../../scene/blocks/geometry/height-grid';
import { splitIntoTiles } from '../../../scene/blocks/geometry/mesh-tiles';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import { finishNow, withoutPauses, withProgress } from '../../../scene/blocks/geometry/sliced-build';
import { buildRoadLampSteps, type RoadLampNetwork, type RoadLampSite } from '../../../scene/blocks/lights/road-lamps';
import { applyRoadPatch, type RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { SceneProgress } from '../../../scene/contracts/load-status';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import type { SceneModel, SceneSurroundings } from '../../../scene/contracts/scene-model';
import { taoyuanRoadPatch } from '../roads/patch';
import { type AddGroundDetail, addHorizon, addLandInSlices } from './land';
import { buildSurroundingRoadsInSlices } from './roads';
import { taoyuanSportsParkFeatures } from './sports-park';
import { type TaoyuanTerrain, type TaoyuanTerrainPair, taoyuanTerrainPair } from './terrain';

/** The file /static/data/taoyuan-surroundings.json. Positions are in scene metres. */
export type TaoyuanSurroundingsData = {
  /**
   * Bounds are in the order min x, max x, min z, max z. The bearing must equal the airport's,
   * because positions are already in the scene's frame.
   */
  meta: { airport: string; bearing: number; bounds: PlanBounds; core_bounds: PlanBounds };
  note?: string;
  sources?: SourceLink[];
  horizon: { landSurface: PolygonSet; waterSurface: PolygonSet; elevation: ElevationGrid };
  elevation: ElevationGrid;
  landSurface: PolygonSet;
  coreSurface: PolygonSet;
  waterSurface: PolygonSet;
  landcover: { kind: string; polygons: PolygonSet }[];
  buildings: ContextBuilding[];
  roads: RoadSegment[];
  places: SceneFeature[];
};

/**
 * What attaching returns and also leaves in model.surroundings.
 */
export type TaoyuanSurroundings = SceneSurroundings & {
  root: Group;
  distant: Group;
  terrain: TaoyuanTerrain;
  buildings: ContextBuildingGroup;
  roads: Group;
  /**
   * Undefined unless a façade pilot area was given.
   */
  roadLights: RoadLampNetwork | undefined;
  /** The selectable places. */
  places: SceneFeature[];
  buildingCount: number;
  /**
   * Counted after the road patch was applied, so it can differ from the number of roads in the
   * data.
   */
  roadCount: number;
  data: TaoyuanSurroundingsData;
};

export type TaoyuanSurroundingsOptions = {
  /** The area in which buildings have detailed façades and roads have lamps. */
  facadePilot?: { bounds: PlanBounds } | null;
  /**
   * A terrain pair that the caller already has. Without it, one is made from the data.
   */
  terrainPair?: TaoyuanTerrainPair;
  /** Whether the buildings at a position are built only when they first come into view. */
  shouldBuildOnDemand?(place: PlanPoint): boolean;
};

// Mapped buildings whose ids end in these digits are left out.
const EXCLUDED_ID_ENDINGS = ['1153074845', '109839411'];
/**
 * Buildings have 15% opacity at the edge of the map and are opaque from 1200 m inside it.
 */
const EDGE = { opacity: 0.15, opaqueFromM: 1200 };
const CITY_LIGHTS = { range: [12_000, 22_000] as [number, number], strength: 1 };
const SAMPLE_LAMP_NEAR: PlanPoint = [2500, 6500];
const GROUND_PROGRESS: SceneProgress = { phase: 'terrain', message: '建立土地與水面…' };

/** Builds the coast, hills, towns and roads around the airport, and connects their lighting with that of the model. */
function* taoyuanSurroundingSteps(
  model: SceneModel,
  airport: AirportSceneData,
  data: TaoyuanSurroundingsData,
  { facadePilot = null, terrainPair, shouldBuildOnDemand = () => false }: TaoyuanSurroundingsOptions = {},
): Generator<SceneProgress, TaoyuanSurroundings, void> {
  // Must come before the first change to the model, so that rejected data leaves the scene as it
  // was.
  if (airport.meta.icao !== 'RCTP' || data.meta.airport !== 'RCTP' || airport.meta.bearing !== data.meta.bearing) {
    throw new Error('Taoyuan surroundings coordinate frame mismatch');
  }
  // A second call gets the existing result, and its own data and options are ignored. Without
  // this, every object would be added twice.
  if (model.surroundings) return model.surroundings as TaoyuanSurroundings;

  const { groups } = model;
  const grass = model.materials['grass']!;
  const look = model.groundLook;
  // Without a ground look the materials pass through unchanged, so the builders below need no
  // special case.
  const addGroundDetail: AddGroundDetail = look?.addGroundDetail ?? ((material) => material);
  removePlainGround(groups.terrain, grass);
  const distant = addGroup(groups.terrain, 'Taoyuan continuous mapped coastal horizon');
  distant.userData['contextOnly'] = true;
  addHorizon(distant, data, grass, addGroundDetail);
  yield { phase: 'terrain', message: '建立海岸與遠方地形…' };

  // The far terrain shapes the hills on the horizon. The near one shapes the surrounding land and
  // gives the heights for everything built on it.
  const { farTerrain, terrain } = terrainPair ?? taoyuanTerrainPair(data);
  const hills = farTerrain.add(distant, grass, 'Taoyuan distant hills · 500m DEM');
  addGroundDetail(hills.material as Material, 'hills');
  splitIntoTiles(hills);
  yield { phase: 'terrain', message: '建立機場周邊地形…' };

  const root = addGroup(groups.terrain, 'Taoyuan mapped surroundings, coast and hills');
  root.userData['cityContext'] = true;
  yield* addLandInSlices(root, data, grass, { terrain, addGroundDetail });

  // Entries of other kinds are dropped here, so buildings that refer to them can't be selected.
  const places = data.places.filter(({ kind }) => kind === 'place');
  const buildings = yield* addBuildingsInSlices(model, data, places, { facadePilot, terrain, shouldBuildOnDemand });

  const roads = applyRoadPatch(data.roads, taoyuanRoadPatch);
  const roadGroup = addGroup(groups.roads, 'Taoyuan mapped surrounding roads');
  const boundary = airport.meta.airport_boundary?.points;
  // The generator's return value is the list of lamps that were placed. It is empty without a
  // pilot area, because then no lamp bounds are passed.
  const lamps = yield* buildSurroundingRoadsInSlices(roadGroup, {
    roads,
    railings: taoyuanRoadPatch.railings,
    heightAt: terrain.height,
    ...(facadePilot && { lampBounds: facadePilot.bounds }),
    areasWithoutLamps: boundary ? [boundary] : [],
    houses: data.buildings.map(({ points }) => points),
    drivingGroup: groups.roads,
    addGroundDetail,
  });
  // Has to wait for the roads, because the picture also needs the positions of the lamps.
  if (look) {
    const water = [data.waterSurface, data.horizon.waterSurface];
    const around = { bounds: data.meta.bounds, water, lamps: lamps.map((lamp) => lamp.center) };
    look.setSurroundingsTexture(yield* withProgress(drawSurroundingsTextureInSlices(airport, around), GROUND_PROGRESS));
  }
  let roadLights: RoadLampNetwork | undefined;
  if (facadePilot) {
    roadLights = yield* buildRoadLampSteps(roadGroup, lamps);
    buildings.userData['facadePilotRoadLamps'] = lamps.length;
    buildings.userData['facadePilotRoadLampSample'] = nearestLamp(lamps, SAMPLE_LAMP_NEAR);
  }

  // Registered lighting follows the model when it switches between day and night.
  model.lights.add(buildings.lighting);
  if (roadLights) model.lights.add(roadLights.lighting);
  // Runs to the end without yielding, so the landmarks add no pause and report no progress of
  // their own.
  finishNow(buildContextLandmarksInSlices(model, taoyuanSportsParkFeatures, terrain.height));

  const surroundings: TaoyuanSurroundings = {
    root,
    distant,
    terrain,
    buildings,
    roads: roadGroup,
    roadLights,
    places,
    buildingCount: data.buildings.length,
    roadCount: roads.length,
    data,
  };
  // Set last, so that a model with surroundings has complete ones. If a step throws, this stays
  // unset.
  model.surroundings = surroundings;
  return surroundings;
}

/**
 * Runs the same steps in one go and returns the result directly.
 */
export const attachTaoyuanSurroundings = withoutPauses(taoyuanSurroundingSteps);

/** Builds the surroundings with pauses between the steps, so that the browser can respond to the user. */
export async function attachTaoyuanSurroundingsAsync(
  model: SceneModel,
  airport: AirportSceneData,
  data: TaoyuanSurroundingsData,
  {
    yieldControl = waitForNextTask,
    onProgress = () => {},
    ...options
  }: TaoyuanSurroundingsOptions & {
    /**
     * Awaited after each step. A caller can pass its own way of pausing, such as one that returns
     * at once in tests.
     */
    yieldControl?(): Promise<unknown>;
    onProgress?(step: SceneProgress): void;
  } = {},
): Promise<TaoyuanSurroundings> {
  const steps = taoyuanSurroundingSteps(model, airport, data, options);
  for (;;) {
    // Each call runs up to the next yield. An error thrown by a step leaves the loop and rejects
    // the promise.
    const step = steps.next();
    if (step.done) return step.value;
    onProgress(step.value);
    await yieldControl();
  }
}

/**
 * A timer starts a new task, which lets the browser handle input and draw in between. A promise
 * that is already resolved would continue before either could happen.
 */
const waitForNextTask = () => new Promise((done) => setTimeout(done, 0));

/**
 * Removes the plain grass up to the horizon. The airport's builder adds it as a substitute, which is needed only if the
 * surroundings can't be loaded.
 */
function removePlainGround(terrain: Group, grass: Material): void {
  // Loops over a copy, because removing a child shortens the original array and the next child
  // would be skipped.
  for (const child of [...terrain.children]) {
    // Recognises the plain ground by its material object, and only among direct children. The new
    // land wears the same grass but lies in groups of its own.
    if (!(child instanceof Mesh) || child.material !== grass) continue;
    child.removeFromParent();
    // Only the geometry is released. The grass material lives on in the new land.
    child.geometry.dispose();
  }
}

function* addBuildingsInSlices(
  { groups, features, selectables }: SceneModel,
  { meta, buildings }: TaoyuanSurroundingsData,
  places: readonly SceneFeature[],
  {
    facadePilot,
    terrain,
    shouldBuildOnDemand,
  }: Required<Pick<TaoyuanSurroundingsOptions, 'facadePilot' | 'shouldBuildOnDemand'>> & { terrain: TaoyuanTerrain },
) {
  // Holds only the selectable places and decides both which buildings can be selected and what
  // they are called.
  const placeById = new Map(places.map((place) => [place.id, place]));
  const group = yield* buildContextBuildingSteps(
    groups.buildings,
    buildings.filter(({ id }) => !EXCLUDED_ID_ENDINGS.some((ending) => String(id).endsWith(ending))),
    {
      terrainHeight: terrain.height,
      softEdges: true,
      edgeOpacity: (center) => edgeOpacity(meta.bounds, center),
      sparseLighting: true,
      lightingOptions: CITY_LIGHTS,
      // A building whose selection id has no matching place gets null, just like one without an
      // id.
      selectionId: ({ selection_id: id }) => (id !== undefined && placeById.has(id) ? id : null),
      facadePilot,
      shouldBuildOnDemand,
    },
  );
  group.name = 'Taoyuan expanded mapped white buildings';
  // Registers each selectable group under its place id, so that it can be found by id as well as
  // picked in the scene.
  for (const [id, object] of group.selectionGroups) {
    object.name = placeById.get(id)?.name ?? id;
    features.set(id, object);
    selectables.push(object);
  }
  return group;
}

/**
 * Opacity of a building. Buildings fade out towards the edge of the map, where the town would otherwise end abruptly.
 */
function edgeOpacity([minX, maxX, minZ, maxZ]: PlanBounds, [x, z]: readonly [number, number]): number {
  // Distance to the nearest side of the map, negative outside it. Smoothstep clamps, so a building
  // outside keeps the lowest opacity. At 600 m inside, smoothstep gives 0.5 and the opacity is
  // 0.15 + 0.85 × 0.5 = 0.575.
  const inside = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
  return EDGE.opacity + (1 - EDGE.opacity) * MathUtils.smoothstep(inside, 0, EDGE.opaqueFromM);
}

function nearestLamp(lamps: readonly RoadLampSite[], [x, z]: PlanPoint): RoadLampSite | undefined {
  // A lamp's centre is a point in space, so z is at index 2, while the plan point has it at index
  // 1.
  const distance = ({ center }: RoadLampSite) => Math.hypot(center[0] - x, center[2] - z);
  // The explicit undefined keeps reduce from throwing when there are no lamps. Of two lamps at the
  // same distance, the earlier one stays.
  return lamps.reduce<RoadLampSite | undefined>(
    (nearest, lamp) => (!nearest || distance(lamp) < distance(nearest) ? lamp : nearest),
    undefined,
  );
}
