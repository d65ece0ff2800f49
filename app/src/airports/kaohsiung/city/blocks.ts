/*
 * Fills the city with buildings in three passes, pausing between them so that the work can be
 * spread out. The skyline goes first, because the ids it reports as used decide what both later
 * passes leave out. The second pass builds blocks from the feature table, and the third builds
 * those of the city map that nothing else draws. All three take ground levels from the same height
 * function.
 */
import { MathUtils, type Object3D } from 'three';
import { meanPoint, type PlanPoint } from '../../../core/plan';
import type { ContextBuilding } from '../../../scene/blocks/buildings/classes';
import { buildContextBuildingSteps } from '../../../scene/blocks/buildings/context-buildings';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { kaohsiungTransitCorrections } from '../../../transit/kaohsiung-metro/corrections';
import { cityBounds } from './bounds';
import { kaohsiungCityFeatures } from './features-table';
import { landmarkFootprints } from './landmarks/landmarks';
import type { KaohsiungCityData } from './records';
import { buildKaohsiungSkyline } from './skyline';

/** Heights that replace those of the map, by building id. */
const HEIGHT_OVERRIDES_M: Record<string, number> = { r14121365: 16, r14121440: 16 };
const EDGE_FADE = { min: 0.12, withinM: 1800 };
const REGIONAL_WINDOWS = { range: [12_000, 22_000], strength: 1.1 } as const;

/**
 * The changed height goes into a copy, so the records in the city data and the feature table keep
 * their own.
 */
const overrideHeight = (building: ContextBuilding): ContextBuilding =>
  building.id in HEIGHT_OVERRIDES_M ? { ...building, height: HEIGHT_OVERRIDES_M[building.id] } : building;

/** Builds the tall towers, and a plain white block for every other building that has no model of its own. */
export function* buildCityBuildingsInSlices(parent: Object3D, city: KaohsiungCityData, terrainHeight: GroundHeight) {
  const featureBuildings = listFeatureBuildings();
  // Towers may use outlines from either source, so the skyline gets both lists.
  const skyline = buildKaohsiungSkyline(parent, [...city.buildings, ...featureBuildings], terrainHeight);
  const towerIds = skyline.used;
  yield;
  const bounds = cityBounds(city);
  const sharedOptions = { terrainHeight, softEdges: true, exclude: landmarkFootprints() };
  const featureBlocks = yield* buildContextBuildingSteps(
    parent,
    featureBuildings.filter(({ id }) => !towerIds.has(id)).map(overrideHeight),
    {
      ...sharedOptions,
      // Buildings of the feature table keep full edges everywhere, even near the border where
      // regional ones fade.
      edgeOpacity: () => 1,
      facadePilot: { bounds, enabled: true },
    },
  );
  const drawnElsewhereIds = new Set<unknown>([
    ...kaohsiungTransitCorrections.station_shelters,
    ...kaohsiungCityFeatures.filter(({ kind }) => kind !== 'road').map(({ id }) => id),
    ...towerIds,
  ]);
  // The returned `buildingCount` is the length of this list, so it leaves out towers and feature
  // blocks.
  const regionalBuildings = city.buildings.filter(({ id }) => !drawnElsewhereIds.has(id)).map(overrideHeight);
  const [minX, maxX, minZ, maxZ] = bounds;
  const buildings = yield* buildContextBuildingSteps(parent, regionalBuildings, {
    ...sharedOptions,
    sparseLighting: true,
    lightingOptions: REGIONAL_WINDOWS,
    // Edges are faintest at the border and reach full strength 1800 m inside it. At 900 m,
    // smoothstep gives 0.5 and the opacity is 0.12 + 0.88 × 0.5 = 0.56. Outside the border the
    // distance is negative, and smoothstep holds the result at 0.12.
    edgeOpacity([x, z]) {
      const distanceToEdge = Math.min(x - minX, maxX - x, z - minZ, maxZ - z);
      return MathUtils.lerp(EDGE_FADE.min, 1, MathUtils.smoothstep(distanceToEdge, 0, EDGE_FADE.withinM));
    },
  });
  buildings.name = 'Kaohsiung regional mapped white buildings';
  buildings.userData.cityContext = true;
  return { skyline, featureBlocks, buildings, buildingCount: regionalBuildings.length };
}

/** Returns the ordinary buildings and towers of the feature table, in the form of the city's other buildings. */
function listFeatureBuildings(): ContextBuilding[] {
  return kaohsiungCityFeatures
    .filter(({ kind }) => kind === 'urban' || kind === 'tower')
    .map(({ id = '', height, points }) => ({ id, height, points: points as PlanPoint[], center: meanPoint(points) }));
}
