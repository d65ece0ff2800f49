import type { PlanBounds, PlanPoint, Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import type { GroundHeight, SceneModel } from '../../contracts/scene-model';
import type { SlicedBuild } from '../geometry/sliced-build';
import type { RoadSegment } from '../roads/surfaces';
import {
  buildRoadLampSteps,
  lampCellKey,
  lampHeight,
  placeRoadLamps,
  placeRoadLampsInSlices,
  type RoadLampNetwork,
  type RoadLampSite,
} from './road-lamps';

/** A street lamp in the format of older map data. */
export type MappedLampRecord = {
  /** Position of the pole's foot. */
  position: readonly [x: number, y: number, z: number];
  road_center: PlanPoint;
  pavement_y?: number;
  direction: readonly [dx: number, dz: number];
  road_width?: number;
  source_road?: string;
};

export type RegionalRoads = { meta?: { bounds?: PlanBounds }; roads?: readonly RoadSegment[] };

export type RegionalRoadLightOptions = {
  /** Areas whose roads get no lamps, in addition to the airport. */
  exclude?: readonly Polyline[];
  /** Outlines of houses, in which no lamp may stand. */
  houses?: readonly Polyline[];
  /** Exact positions of all lamps. If given, the roads are not used. */
  sites?: readonly RoadLampSite[] | null;
  name?: string;
};

type LitModel = Pick<SceneModel, 'contextReviewLights'> & { groups: Pick<SceneModel['groups'], 'roads'> };
type Airport = { meta: Partial<Pick<AirportSceneData['meta'], 'airport_boundary'>> };

const EVERYWHERE: PlanBounds = [-1_000_000, 1_000_000, -1_000_000, 1_000_000];
const LIGHT_POOL_ABOVE_GROUND_M = 0.1;
/**
 * For lamps from older map data. The light on the pavement is drawn `lightAboveCenterM` above a lamp's `center`, so
 * `center` is placed that far below the pavement.
 */
const LEGACY = { pavementY: 0.095, lightAboveCenterM: 0.04, roadWidthM: 12, road: 'legacy-mapped-road' };
const ROADS_PER_STEP = 25;

export function convertLegacyStreetLights(records: readonly MappedLampRecord[]): RoadLampSite[] {
  return records.map((record) => {
    const { pavement_y: pavementY = LEGACY.pavementY, road_width: width = LEGACY.roadWidthM } = record;
    return {
      position: [...record.position],
      center: [record.road_center[0], pavementY - LEGACY.lightAboveCenterM, record.road_center[1]],
      direction: [...record.direction],
      width,
      height: lampHeight(width),
      slope: 0,
      sourceRoad: record.source_road ?? LEGACY.road,
    };
  });
}

/** Adds the lamps of all streets around an airport. Lamps that are added later keep their distance from these. */
export function* addRegionalRoadLightsInSlices(
  model: LitModel,
  airport: Airport,
  region: RegionalRoads,
  heightAt: GroundHeight = () => 0,
  {
    exclude = [],
    houses = [],
    sites: givenLamps = null,
    name = 'Regional mapped roads',
  }: RegionalRoadLightOptions = {},
): SlicedBuild<RoadLampNetwork> {
  const airportBoundary = airport.meta.airport_boundary?.points;
  const areasWithoutLamps = airportBoundary ? [...exclude, airportBoundary] : exclude;
  const { contextReviewLights: earlierNetworks = [] } = model;
  let lamps = givenLamps;
  if (!lamps) {
    const lampsAlongRoads = yield* placeLampsAlongRoads(region, heightAt, areasWithoutLamps, earlierNetworks);
    lamps = yield* placeRoadLampsInSlices(lampsAlongRoads, { roads: model.groups.roads, houses });
  }
  yield;
  const network = yield* buildRoadLampSteps(model.groups.roads, lamps);
  network.root.name = `${name} · curved LED lights`;
  const hasGivenPositions = givenLamps !== null;
  Object.assign(network.root.userData, { cityContext: true, sourceLayoutPreserved: hasGivenPositions });

  const allNetworks = (model.contextReviewLights ??= []);
  allNetworks.push(network);
  return network;
}

function* placeLampsAlongRoads(
  { meta, roads = [] }: RegionalRoads,
  heightAt: GroundHeight,
  areasWithoutLamps: readonly Polyline[],
  earlierNetworks: readonly Pick<RoadLampNetwork, 'lamps'>[],
): SlicedBuild<RoadLampSite[]> {
  const earlierLamps = earlierNetworks.flatMap((network) => network.lamps);
  const takenCells = new Set(earlierLamps.map(({ center }) => lampCellKey(center[0], center[2])));
  const lamps: RoadLampSite[] = [];
  for (const [i, road] of roads.entries()) {
    if (road.tunnel || Number(road.layer) < 0) continue;
    const heights = road.points.map(([x, z]) => heightAt(x, z));
    lamps.push(
      ...placeRoadLamps(road, road.points, heights, meta?.bounds ?? EVERYWHERE, takenCells, {
        exclude: areasWithoutLamps,
      }),
    );
    if (i % ROADS_PER_STEP === 0) yield;
  }
  for (const { center } of lamps) center[1] += LIGHT_POOL_ABOVE_GROUND_M;
  return lamps;
}
