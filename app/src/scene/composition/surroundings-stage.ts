import { Vector3 } from 'three';
import type { TaoyuanTerrainPair } from '../../airports/taoyuan/surroundings/terrain';
import type { PlanPoint, Polyline } from '../../core/plan';
import { escapeHtml } from '../../core/text';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import type { ContextBuilding } from '../blocks/buildings/classes';
import { buildContextBuildingsAsync } from '../blocks/buildings/context-buildings';
import { applyBuildingReview } from '../blocks/buildings/review';
import { finishInSlices } from '../blocks/geometry/sliced-build';
import { addMotorwayLightingInSlices } from '../blocks/lights/motorway-lighting';
import type { SceneLoadStatus, SceneProgress } from '../contracts/load-status';
import type { AirportSceneData } from '../contracts/scene-data';
import type { SceneContext } from '../start/scene-context';
import type { SceneInputs, TaoyuanSurroundingsInputs } from '../start/scene-inputs';
import { getAirportPoints } from './attachments';

/** Area in which Taoyuan's mapped buildings have windows, scene metres: [minX, maxX, minZ, maxZ]. */
const FACADE_BOUNDS: [number, number, number, number] = [-8000, 10_000, -8000, 8000];
/**
 * Buildings within this distance from the airport's centre are built while the page loads, all others when they first
 * come into view. The others use the same shader programs, which are compiled by then.
 */
const BUILT_WHILE_LOADING_M = { city: 3000, towns: 4000 };
const isFartherThan =
  (metres: number) =>
  ([x, z]: PlanPoint): boolean =>
    Math.hypot(x, z) > metres;
const UNBUILT_KINDS = new Set(['runway', 'gate', 'stand']);
const PLACE_LABEL_Y = 40;
/**
 * Minimum times between two pauses and between two reports. A build has thousands of steps: to pause and report after
 * each would take a tenth of its time.
 */
const MIN_INTERVAL_MS = { pause: 8, report: 100 };

/** `terrainPair` is the ground near the airport and the hills far away. */
export type LoadedSurroundings = { inputs: TaoyuanSurroundingsInputs; terrainPair: TaoyuanTerrainPair };

/** Builds what surrounds Taoyuan's airport while the loading screen shows the progress. */
export async function buildTaoyuanSurroundings(
  context: SceneContext,
  buildingsResponse: SceneInputs['pendingDownloads']['contextBuildings'],
  townsAndLandscape: LoadedSurroundings | undefined,
  status: SceneLoadStatus,
): Promise<void> {
  await status.stage('surroundings', '準備周邊地景…');
  const callbacks = createBuildCallbacks(status);
  const nearbyBuildings = (await buildingsResponse)?.context;
  if (nearbyBuildings) await addNearbyBuildings(context, nearbyBuildings, callbacks);
  if (!townsAndLandscape) return;
  await addTownsAndLandscape(context, townsAndLandscape, callbacks);
  const { model, data, busStops } = context;
  await finishInSlices(addMotorwayLightingInSlices(model, data, { centers: getAirportPoints(busStops) }));
  registerNewMeshes(context);
}

type BuildCallbacks = ReturnType<typeof createBuildCallbacks>;

/**
 * Creates the callbacks that a build calls after every step. They report the progress and pause only now and then, so
 * most calls do nothing.
 */
function createBuildCallbacks({ progress }: Pick<SceneLoadStatus, 'progress'>) {
  let nextReportAt = 0;
  let nextPauseAt = 0;
  return {
    onProgress(step: SceneProgress): void {
      const now = performance.now();
      if (now < nextReportAt) return;
      nextReportAt = now + MIN_INTERVAL_MS.report;
      progress(step);
    },
    async yieldControl(): Promise<void> {
      if (performance.now() < nextPauseAt) return;
      await yieldToMain();
      nextPauseAt = performance.now() + MIN_INTERVAL_MS.pause;
    },
  };
}

async function addNearbyBuildings(
  context: SceneContext,
  buildings: ContextBuilding[],
  callbacks: BuildCallbacks,
): Promise<void> {
  const { data, model, buildingReview } = context;
  const boundary = data.meta.airport_boundary?.points;
  const group = await buildContextBuildingsAsync(
    model.groups.buildings,
    applyBuildingReview(buildings, buildingReview),
    {
      facadePilot: { bounds: FACADE_BOUNDS },
      selectionId: (building) => building.selection_id ?? null,
      sparseLighting: true,
      unlitAreas: boundary ? [boundary] : [],
      exclude: occupiedOutlines(data),
      shouldBuildOnDemand: isFartherThan(BUILT_WHILE_LOADING_M.city),
    },
    callbacks,
  );
  for (const [id, object] of group.selectionGroups) {
    model.features.set(id, object);
    model.selectables.push(object);
  }
  context.contextBuildings = group;
  model.coreContextFacade = group.facadePilot;
  model.lights.add(group.lighting);
  registerNewMeshes(context);
}

/** Returns outlines of the ground that the airport's own models cover. */
function occupiedOutlines({ features, parking }: AirportSceneData): Polyline[] {
  const outlines = parking.map(({ points }) => points);
  for (const { kind, parts, points } of features) {
    if (UNBUILT_KINDS.has(kind)) continue;
    if (parts) outlines.push(...parts.map((part) => part.points));
    else if (points) outlines.push(points);
  }
  return outlines;
}

async function addTownsAndLandscape(
  context: SceneContext,
  { inputs, terrainPair }: LoadedSurroundings,
  callbacks: BuildCallbacks,
): Promise<void> {
  const { data, model, buildingReview } = context;
  const { data: mapData, attachTaoyuanSurroundingsAsync } = inputs;
  applyBuildingReview(mapData.buildings, buildingReview);
  const surroundings = await attachTaoyuanSurroundingsAsync(model, data, mapData, {
    ...callbacks,
    terrainPair,
    facadePilot: { bounds: mapData.meta.bounds }, // the area in which buildings have windows
    shouldBuildOnDemand: isFartherThan(BUILT_WHILE_LOADING_M.towns),
  });
  for (const place of surroundings?.places ?? []) addPlace(context, place);
}

function addPlace(
  { model, featureIndex, searchItems, selection }: SceneContext,
  place: AirportSceneData['features'][number],
): void {
  const { id, center, name = id, aliases = [], label_visible: hasLabel } = place;
  featureIndex.set(id, place);
  if (!searchItems.some((item) => item.id === id)) {
    searchItems.push({ id, title: name, code: id, keywords: aliases.join(' '), type: 'feature' });
  }
  const object = model.features.get(id);
  if (object) object.name = name;
  if (hasLabel) {
    selection.addMapLabel(id, escapeHtml(name), 'building', new Vector3(center[0], PLACE_LABEL_Y, center[1]));
  }
}

/**
 * Must be called after meshes were added to the model. Updates the layers that keep lists of its meshes, and the dialog
 * about the model and its sources.
 */
function registerNewMeshes({ layers }: SceneContext): void {
  layers.sourcesDialog?.refresh();
  layers.culling?.refresh();
  layers.distantObjectSimplifier?.refresh();
}
