import { distance, type PlanPoint } from '../../../core/plan';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { addRegionalRoadLightsInSlices } from '../../../scene/blocks/lights/regional-road-lights';
import type { RoadLampNetwork } from '../../../scene/blocks/lights/road-lamps';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData, SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight, SceneModel } from '../../../scene/contracts/scene-model';
import { kaohsiungSurroundingsData } from '../surroundings/surroundings-table';
import { cityBounds } from './bounds';
import type { KaohsiungCityData } from './records';
import { kaohsiungTowers } from './towers-table';

const STADIUM = { id: 'KHH-WORLD-GAMES-STADIUM', radiusM: 780, minRoadWidthM: 6 };
/** Roads of these kinds have no lamps, except around the stadium. */
const UNLIT_KINDS = new Set<string | undefined>(['service', 'pedestrian']);
const LIT_KIND = 'unclassified';

/** Adds lamps along the roads of the city's file, and along all wide roads around the World Games stadium. */
export function* addKaohsiungCityStreetLightsInSlices(
  model: SceneModel,
  airport: AirportSceneData,
  city: KaohsiungCityData,
  groundHeight: GroundHeight,
  features: readonly SceneFeature[],
  allRoads: readonly RoadSegment[],
): SlicedBuild<RoadLampNetwork> {
  const stadium = features.find(({ id }) => id === STADIUM.id);
  const stadiumRoads = stadium ? listStadiumRoadsToLight(stadium.center, city, allRoads) : [];
  const buildingOutlines = [...city.buildings, ...kaohsiungSurroundingsData.buildings].map(({ points }) => points);
  // A tower's part is an outline, or the ID of one of the city's buildings.
  const outlinesOfUnmappedTowers = kaohsiungTowers
    .flatMap(({ parts }) => parts)
    .filter((outlineOrBuildingId) => typeof outlineOrBuildingId !== 'string');
  const litArea = { meta: { bounds: cityBounds(city) }, roads: [...city.roads, ...stadiumRoads] };
  return yield* addRegionalRoadLightsInSlices(model, airport, litArea, groundHeight, {
    houses: [...buildingOutlines, ...outlinesOfUnmappedTowers],
    name: 'Kaohsiung city, stadium and harbour public roads',
  });
}

/**
 * Returns the wide roads near the stadium that would otherwise get no lamps: those that the city's file lacks, and its
 * service and pedestrian roads.
 */
function listStadiumRoadsToLight(
  stadiumCentre: PlanPoint,
  city: KaohsiungCityData,
  allRoads: readonly RoadSegment[],
): RoadSegment[] {
  const cityRoadIds = new Set(city.roads.map(({ id }) => id));
  const roadsToLight: RoadSegment[] = [];
  for (const road of allRoads) {
    const { id, kind, width = 0, points } = road;
    const isNearStadium = points.some((point) => distance(point, stadiumCentre) <= STADIUM.radiusM);
    if (width < STADIUM.minRoadWidthM || !isNearStadium) continue;
    const isCityRoad = cityRoadIds.has(id);
    const isLitAnyway = isCityRoad && !UNLIT_KINDS.has(kind);
    if (isLitAnyway) continue;
    roadsToLight.push(isCityRoad ? { ...road, kind: LIT_KIND } : road);
  }
  return roadsToLight;
}
