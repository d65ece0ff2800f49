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
import { roadCenters } from './attachments';

/** Area in which Taoyuan's mapped buildings have windows, scene metres: [minX, maxX, minZ, maxZ]. */
const FACADE_BOUNDS: [number, number, number, number] = [-8000, 10_000, -8000, 8000];
/**
 * Buildings within this distance from the airport's centre are built now, all others when they first come into view.
 * The first ones also bring the shader programs that the others need.
 */
const SHAPED_AT_ONCE_M = { city: 3000, towns: 4000 };
const isFartherThan =
  (metres: number) =>
  ([x, z]: PlanPoint): boolean =>
    Math.hypot(x, z) > metres;
const NOT_BUILT_UP = new Set(['runway', 'gate', 'stand']);
const PLACE_LABEL_Y = 40;
/**
 * Minimum times between two pauses and between two reports. A build has thousands of steps: to pause and report after
 * each would take a tenth of its time.
 */
const PACE_MS = { slice: 8, report: 100 };

export type ArrivedSurroundings = { inputs: TaoyuanSurroundingsInputs; terrainPair: TaoyuanTerrainPair };

/** Builds what surrounds Taoyuan's airport while the loading screen shows the progress. */
export async function buildTaoyuanSurroundings(
  context: SceneContext,
  contextView: SceneInputs['arriving']['contextView'],
  arrived: ArrivedSurroundings | undefined,
  status: SceneLoadStatus,
): Promise<void> {
  await status.stage('surroundings', '準備周邊地景…');
  const pace = createPace(status);
  const city = await contextView;
  if (city) await addContextBuildings(context, city.context, pace);
  if (arrived) await addSurroundings(context, arrived, pace);
}

type Pace = ReturnType<typeof createPace>;

/** Callbacks for a build that reports after every step and offers to pause there. */
function createPace({ progress }: Pick<SceneLoadStatus, 'progress'>) {
  let reportAt = 0;
  let sliceEnd = 0;
  return {
    onProgress(step: SceneProgress): void {
      const now = performance.now();
      if (now < reportAt) return;
      reportAt = now + PACE_MS.report;
      progress(step);
    },
    async yieldControl(): Promise<void> {
      if (performance.now() < sliceEnd) return;
      await yieldToMain();
      sliceEnd = performance.now() + PACE_MS.slice;
    },
  };
}

async function addContextBuildings(context: SceneContext, buildings: ContextBuilding[], pace: Pace): Promise<void> {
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
      isBuiltOnDemand: isFartherThan(SHAPED_AT_ONCE_M.city),
    },
    pace,
  );
  for (const [id, object] of group.selectionGroups) {
    model.features.set(id, object);
    model.selectables.push(object);
  }
  context.contextBuildings = group;
  model.coreContextFacade = group.facadePilot;
  model.lights.add(group.lighting);
  refresh(context);
}

/** Returns outlines of the ground that the airport's own models cover. */
function occupiedOutlines({ features, parking }: AirportSceneData): Polyline[] {
  const outlines = parking.map(({ points }) => points);
  for (const { kind, parts, points } of features) {
    if (NOT_BUILT_UP.has(kind)) continue;
    if (parts) outlines.push(...parts.map((part) => part.points));
    else if (points) outlines.push(points);
  }
  return outlines;
}

async function addSurroundings(
  context: SceneContext,
  { inputs, terrainPair }: ArrivedSurroundings,
  pace: Pace,
): Promise<void> {
  const { data, model, busStops, buildingReview } = context;
  applyBuildingReview(inputs.data.buildings, buildingReview);
  const surroundings = await inputs.attachTaoyuanSurroundingsAsync(model, data, inputs.data, {
    ...pace,
    terrainPair,
    facadePilot: { bounds: inputs.data.meta.bounds },
    isShapedLater: isFartherThan(SHAPED_AT_ONCE_M.towns),
  });
  for (const place of surroundings?.places ?? []) addPlace(context, place);
  await finishInSlices(addMotorwayLightingInSlices(model, data, { centers: roadCenters(busStops) }));
  refresh(context);
}

function addPlace(
  { model, featureIndex, searchItems, selection }: SceneContext,
  place: AirportSceneData['features'][number],
): void {
  const { id, center, name = id, aliases = [], label_visible: labelled } = place;
  featureIndex.set(id, place);
  if (!searchItems.some((item) => item.id === id)) {
    searchItems.push({ id, title: name, code: id, keywords: aliases.join(' '), type: 'feature' });
  }
  const object = model.features.get(id);
  if (object) object.name = name;
  if (labelled) {
    selection.addMapLabel(id, escapeHtml(name), 'building', new Vector3(center[0], PLACE_LABEL_Y, center[1]));
  }
}

/** Called after many meshes were added to the model. */
function refresh({ layers }: SceneContext): void {
  layers.sourcesDialog?.refresh();
  layers.culling?.refresh();
  layers.distantBlocks?.refresh();
}
