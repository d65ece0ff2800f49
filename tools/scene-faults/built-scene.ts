/*
 * Builds an airport's scene in Node with the page's own builders, so that it can be searched for
 * faults. Inputs come from files in `build/` instead of a server. The model is built and completed
 * first, then the people mover, metro and railways join the same `Scene`. Roads and tracks, whose
 * source data differ in form, are also returned as `CentreLine` values, so that the fault search
 * can compare them with the objects around them.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { gunzipSync } from 'node:zlib';
import { type Object3D, Scene } from 'three';
import { SCENE_CAPABILITIES } from '../../app/src/airports/facts';
import type { PlacedTerminalStudy } from '../../app/src/airports/taichung/terminals/terminal-pair';
import type { AirportCode, SceneCapabilities } from '../../app/src/core/capabilities';
import { buildPerimeterWall } from '../../app/src/scene/blocks/airfield/perimeter-wall';
import { finishNow } from '../../app/src/scene/blocks/geometry/sliced-build';
import type { DrivingSurface } from '../../app/src/scene/blocks/roads/surfaces';
import {
  addFacadesAndSurroundings,
  addLampsAndBusStops,
  createTerrainHeightLookup,
} from '../../app/src/scene/composition/attachments';
import { createModelBuilder } from '../../app/src/scene/composition/builders';
import { buildTaoyuanSurroundings } from '../../app/src/scene/composition/surroundings-stage';
import type { SceneLoadStatus } from '../../app/src/scene/contracts/load-status';
import type { SceneModel } from '../../app/src/scene/contracts/scene-model';
import type { SceneContext } from '../../app/src/scene/start/scene-context';
import { indexSceneFeatures, loadSceneInputs, type SceneInputs } from '../../app/src/scene/start/scene-inputs';
import { buildKaohsiungMetroNetwork } from '../../app/src/transit/kaohsiung-metro/network';
import type { KaohsiungMetroData } from '../../app/src/transit/kaohsiung-metro/rail-data';
import { buildMetroNetwork } from '../../app/src/transit/kit/network/metro-network';
import type { TrackPoint } from '../../app/src/transit/kit/network-data';
import { createTrackPath } from '../../app/src/transit/kit/track-path';
import { createPathBuilder } from '../../app/src/transit/national-rail/network/paths';
import { buildApmGuideway } from '../../app/src/transit/people-mover/guideway';
import { apmRoutes } from '../../app/src/transit/people-mover/routes';
import { createTaipeiNetwork } from '../../app/src/transit/taipei-metro/network';
import { REPOSITORY } from '../../data/lib/sources';

/** Centre line of a road or track, scene metres. */
export type CentreLine = { points: readonly Readonly<TrackPoint>[]; width: number; isOneWay: boolean };

/**
 * Files of an airport's map package, by the URL path under which the page requests them. All other files are in
 * `build/` under the requested path.
 */
const MAP_PACKAGE_FILES: Record<string, string> = {
  '/api/airport': 'airport.json',
  '/api/metro/network': 'metro-network.json',
  '/api/bus': 'bus.json',
};

/**
 * Ignores progress, but turns missing surroundings into an error, so that an incomplete scene is
 * not taken for a whole one. The cast switches off the type check: if a builder calls a member
 * that is absent here, this shows only at run time.
 */
const SILENT_STATUS = {
  stage: async () => {},
  progress() {},
  missingSurroundings(): never {
    throw new Error('surroundings are missing: npm run data');
  },
} as unknown as SceneLoadStatus;

/** Replaces the server: returns the content of the built file that a page would get from this URL. */
async function readBuiltFile(url: string): Promise<unknown> {
  // The base only makes relative URLs parseable. Nothing is requested from it.
  const { pathname, searchParams } = new URL(url, 'http://localhost');
  const packageFile = MAP_PACKAGE_FILES[pathname];
  // For example, `/api/airport?airport=RCTP` leads to `packages/RCTP/airport.json`, while a path
  // that is not in the table is used as it is. A package URL without the `airport` parameter makes
  // `join` throw.
  const path = packageFile ? join('packages', searchParams.get('airport')!, packageFile) : pathname;
  const content = readFileSync(join(REPOSITORY, 'build', path));
  return JSON.parse((path.endsWith('.gz') ? gunzipSync(content) : content).toString());
}

/** An airport's whole scene as its page builds it, but without aircraft and coaches, and without a browser. */
export type BuiltScene = Awaited<ReturnType<typeof buildScene>>;

export async function buildScene(airport: AirportCode) {
  const inputs = await loadSceneInputs({
    capabilities: SCENE_CAPABILITIES[airport],
    load: readBuiltFile,
    status: SILENT_STATUS,
  });
  const model = await createModelBuilder(inputs)();
  // The root is attached before the model is complete, so whatever is added below it later belongs
  // to the scene too.
  const scene = new Scene().add(model.root);
  const heightAt = createTerrainHeightLookup(model);
  await completeModel(inputs, model);
  if (inputs.capabilities.apm) addPeopleMover(scene);
  const tracks = [...addMetro(inputs, model, scene), ...(await addRailways(inputs, model, scene))];
  // Three.js normally updates world matrices when it renders, which never happens here. This must
  // follow the last `add`, or the objects added after it would keep outdated positions.
  scene.updateMatrixWorld();
  return { scene, model, heightAt, roads: findRoads(model), tracks };
}

/** Adds what the page adds to an airport's model after it is built, such as facades, lamps and surroundings. */
async function completeModel(inputs: SceneInputs, model: SceneModel): Promise<void> {
  const builderInputs = { ...inputs, model, featureIndex: indexSceneFeatures(inputs) };
  await addFacadesAndSurroundings(builderInputs);
  await addLampsAndBusStops(builderInputs);
  if (inputs.airport !== 'RCMQ') await addPerimeterWall(inputs.airport, model);
  model.scenario(inputs.capabilities.default_scenario);
  if (inputs.airport === 'RCTP') await addTaoyuanSurroundings(builderInputs);
}

async function addTaoyuanSurroundings(inputs: SceneInputs & { model: SceneModel }): Promise<void> {
  const { contextBuildings: buildingsResponse, taoyuanSurroundings } = inputs.pendingDownloads;
  // The `!` only satisfies the compiler. If the download yields nothing, the next line throws.
  const surroundingsModule = (await taoyuanSurroundings)!;
  const terrainPair = surroundingsModule.taoyuanTerrainPair(surroundingsModule.data);
  // Without a page there are no panels, so the builder gets empty lists and a function that drops
  // map labels. The cast below hides any other member that the builder may come to need.
  const contextWithoutPanels = { ...inputs, layers: {}, searchItems: [], selection: { addMapLabel() {} } };
  await buildTaoyuanSurroundings(
    contextWithoutPanels as unknown as SceneContext,
    buildingsResponse,
    { inputs: surroundingsModule, terrainPair },
    SILENT_STATUS,
  );
}

async function addPerimeterWall(airport: AirportCode, model: SceneModel): Promise<void> {
  // `import()` needs a file URL, because it would take the drive letter of a Windows path for a
  // URL scheme. The plan is a built file chosen by airport, so if it is missing, the whole build
  // of the scene fails.
  const planUrl = pathToFileURL(join(REPOSITORY, `build/static/data/perimeter-${airport}.js`)).href;
  const { perimeterPlan } = await import(/* @vite-ignore */ planUrl);
  buildPerimeterWall(model, perimeterPlan, model.city?.terrain?.height ?? model.terrainHeight);
}

/**
 * Unlike metro and railway lines, these guideways are not returned as tracks, so they are in the
 * scene but not among the centre lines.
 */
function addPeopleMover(scene: Scene): void {
  scene.add(...apmRoutes.map((route) => buildApmGuideway(createTrackPath(route))));
}

/** Adds the metro to the scene. Returns its tracks. */
function addMetro({ capabilities, metroData }: SceneInputs, model: SceneModel, scene: Scene): CentreLine[] {
  const terrainHeight = createTerrainHeightLookup(model);
  const road = model.features.get('DEPARTURE-ROAD');
  // These are functions so that only the network of the airport's own provider is built. The
  // `Record` type demands an entry for each provider, so a new one does not compile until it has a
  // builder here.
  const builders: Record<NonNullable<SceneCapabilities['metro_provider']>, () => MetroNetwork> = {
    taoyuan: () => buildMetroNetwork(metroData, terrainHeight),
    wenhu: () => createTaipeiNetwork(metroData),
    kaohsiung: () =>
      buildKaohsiungMetroNetwork(metroData as KaohsiungMetroData, { terrainHeight, roadObjects: road ? [road] : [] }),
  };
  const provider = capabilities.metro_provider;
  if (!provider) return [];
  const { root, paths, alignments } = builders[provider]();
  scene.add(root);
  return [...paths.values(), ...Object.values(alignments ?? {})].map(trackToCentreLine);
}

/** Adds the railways to the scene. Returns their tracks outside tunnels. */
async function addRailways(inputs: SceneInputs, model: SceneModel, scene: Scene): Promise<CentreLine[]> {
  const { pendingDownloads } = inputs;
  const rail = await pendingDownloads.nationalRail;
  if (!rail) return [];
  scene.add(finishNow(rail.buildNationalRailInSlices(rail.data, createTerrainHeightLookup(model))).root);
  // The centre lines are computed separately from the objects above, but from the same data and
  // terrain heights.
  const { buildPath } = createPathBuilder(rail.data, createTerrainHeightLookup(model));
  // `level` is known only after a path is built, so the filter comes second. A track in a tunnel
  // is rightly below the ground, where the fault search could report it.
  return rail.data.tracks
    .map((track) => buildPath(track))
    .filter(({ level }) => level !== 'tunnel')
    .map(trackToCentreLine);
}

type MetroNetwork = { root: Object3D; paths: Map<unknown, TrackLine>; alignments?: Record<string, TrackLine> | null };
type TrackLine = { points: TrackPoint[] };
/**
 * The fault search reads only the points of tracks. The width and direction are there to complete
 * the type.
 */
const trackToCentreLine = ({ points }: TrackLine): CentreLine => ({ points, width: 3, isOneWay: true });

function findRoads(model: SceneModel): CentreLine[] {
  const surfaces: DrivingSurface[] = model.groups.roads.userData['drivingSurfaces'];
  const roads = surfaces.flatMap(({ profile }): CentreLine[] => {
    if (!profile) return [];
    const { points, elevations, width, oneway } = profile;
    // The direction of travel is irrelevant, so `-1` counts as one-way too. What matters is the
    // middle: on a road 8 metres wide, `findFaults` keeps the strip from -3 to 3 clear if it is
    // one-way, but otherwise leaves the part between -1 and 1 free for objects.
    const isOneWay = oneway === 'yes' || oneway === true || oneway === '-1';
    // Heights are in a parallel array with the same indices: the point `[10, 20]` with elevation 5
    // becomes `[10, 5, 20]`.
    return [{ points: points.map(([x, z], i) => [x, elevations[i], z]), width, isOneWay }];
  });
  return [...roads, ...findElevatedRoads(model)];
}

/**
 * Returns the elevated road of Taichung's terminals and its ramp, which are equally wide. They are not among the
 * driving surfaces, because no coach uses them.
 */
function findElevatedRoads(model: SceneModel): CentreLine[] {
  // The cast adds an optional property that the general model type lacks. Models without it have
  // no such roads.
  const { terminalAppearance: terminals } = model as { terminalAppearance?: PlacedTerminalStudy };
  if (!terminals) return [];
  const { uphillVehicleEntry: ramp, longElevatedRoad: elevatedRoad } = terminals.study.records;
  const { width } = ramp;
  // `map` calls `toScene` without its object and also passes an index, so that function must not
  // depend on `this` or on a second parameter.
  return [ramp, elevatedRoad].map(({ samples: points }) => ({
    points: points.map(terminals.toScene),
    width,
    isOneWay: true,
  }));
}
