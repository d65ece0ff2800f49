import { GRAND_HOTEL_ID } from '../../app/src/airports/songshan/city/tables';
import {
  boundsOf,
  boundsRing,
  centroid,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  pointInPolygonSet,
  segmentsOf,
} from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { type MappedBuilding, measureBuildings } from '../airports/mapped-buildings';
import { splitAtHoles } from '../airports/pavements';
import { type CityBuilding, readCityBuildings, readCityLand, readTaipeiSurveyedBuildings } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { bufferLines, offsetPolygons, subtractPolygons } from '../lib/offset';
import { roundPoint, simplifyRing } from '../lib/plan';
import { wenhuTracks } from '../rail/scene/songshan';
import { taipeiRegionalRail } from '../rail/scene/taipei-lines';
import { describeBuildings } from '../surroundings/context-buildings';
import { seededRandom } from '../surroundings/hash';
import { createLandLookup, indexRings, toLandPatch } from '../surroundings/land-use';
import { createMetroOverlapTest } from '../surroundings/metro-room';
import { taipeiLandmarkSites } from './landmark-sites';
import { bareNumber, CITY_BOUNDS, fromAirport, outlinesOf } from './outlines';
import { grandHotelOutline } from './skyline';
import { PLAZA_ROOF_IDS } from './station-plazas';

export const CITY_CONTEXT_NOTE =
  '市區建築依開放地圖與臺北市建物模型的輪廓及高度；沒有高度者依樓層數或鄰近建築估計，離機場越遠保留越少。';

const FLOOR_M = { mapped: 3.3, addressed: 3.45 };
const GRAND_HOTEL_M = 87;
const UNDERGROUND = /地下|^誠品站前店$/;
/** Sites whose buildings the skyline draws, though the scene doesn't take them out of the context. */
const SKYLINE_SITES = ['taipei-101', 'shinkong', 'taipei-station', 'twins-c1', 'twins-d1', 'nanshan-plaza'];
/** The plots of the two office towers opposite the airport, which are newer than the map. */
export const BACKDROP_PLOTS = [boundsRing([-150, -70, 922, 982]), boundsRing([-180, -92, 982, 1050])];
/** That of the two which stands across an alley of the map. */
export const ALLEY_TOWER: { points: Polyline; width: number } = {
  points: [
    [-164, 1004],
    [-108, 1027],
  ],
  width: 42,
};
/** Houses that stood where 信義路六段 has its southern carriageway now. */
const CLEARED_IDS = ['588113391', '588109980', '588110312', '588109825'];
const LEFT_OUT = new Set([...PLAZA_ROOF_IDS, ...CLEARED_IDS]);
const PAVEMENT_M = 1;
const NARROWEST_M = 5; // house
const TOUCHING_M = 1; // neighbours share their walls
/**
 * The smallest bulk (footprint times the root of the height) that is drawn: it grows with the distance, and steeply
 * towards the edge of the map, so that the city ends at no line.
 */
const THINNING = { wholeM: 1300, nearBulk: 120, bulkPerKm: 400, edgeM: 900, edgeFactor: 5 };
const OUTLINES = { nearM: 0.7, perKm: 0.5 };

/** The blocks of the city. None stands on `keptFree`, on a metro's viaduct or in a landmark, but for those that a landmark replaces. */
export function taipeiBuildings(keptFree: PolygonSet, streets: readonly RoadSegment[]): ContextBuilding[] {
  const inCity = ({ points }: { points: Polyline }) => isWithin(points[0], CITY_BOUNDS);
  const surveyed = measureBuildings(
    readTaipeiSurveyedBuildings()
      .filter(inCity)
      .map((block, index) => ({ ...block, id: `survey-${index}` })),
  );
  const surveyedAt = createFinder(surveyed.map(({ points }) => [points]));
  const mapped = measureBuildings(
    readCityBuildings('RCSS')
      .filter((building) => inCity(building) && !UNDERGROUND.test(building.name ?? ''))
      .map((building) => ({
        ...building,
        id: bareNumber(building.id),
        height: heightOf(building, surveyed[surveyedAt.holding(centroid(building.points))]),
      })),
  );
  const onMap = createFinder(mapped.map(({ points }) => [points]));
  const unmapped = besideStreets(
    surveyed.filter((block) => !onMap.meets(block)),
    streets,
  );

  const sites = taipeiLandmarkSites();
  const replaced = new Set(sites.flatMap(({ sourceIds }) => sourceIds));
  const skyline = SKYLINE_SITES.flatMap(outlinesOf).map(({ points }) => points);
  const hotel = grandHotelOutline();
  const modelled = [...sites.flatMap(({ rings }) => rings), ...skyline, hotel, ...BACKDROP_PLOTS];
  const taken = createFinder([...keptFree, ...modelled.flatMap((ring) => offsetPolygons([[ring]], -TOUCHING_M))]);
  const standing = [...mapped, ...unmapped].filter(
    (building) => replaced.has(building.id) || !(taken.meets(building) || LEFT_OUT.has(building.id)),
  );

  const landAt = createLandLookup(readCityLand('RCSS').map(toLandPatch));
  const isOnMetro = createMetroOverlapTest([...wenhuTracks(), ...taipeiRegionalRail().tracks]);
  const blocks = describeBuildings('RCSS', standing, landAt)
    .filter((block, index) => isDrawn(block, standing[index].area))
    .map(thinOutline)
    .filter((block) => replaced.has(String(block.id)) || !(taken.meets(block) || isOnMetro(block.points)));
  return [...blocks, { id: GRAND_HOTEL_ID, points: hotel, center: roundPoint(centroid(hotel)), height: GRAND_HOTEL_M }];
}

/** The survey knows only boxes along its grid, some as large as a block of the city: the streets cut them apart. */
function besideStreets(boxes: readonly MappedBuilding[], streets: readonly RoadSegment[]): MappedBuilding[] {
  const paved = streets
    .filter(({ bridge, tunnel }) => !bridge && !tunnel)
    .map(({ points, width = DEFAULT_ROAD_WIDTH_M }) => ({ points, width: width + 2 * PAVEMENT_M }));
  const pieces = paved.flatMap((street) => segmentsOf(street.points).map((step) => ({ street, step })));
  const index = indexRings(pieces.map(({ street, step }) => boundsRing(boundsOf(step, street.width / 2))));
  return measureBuildings(
    boxes.flatMap(({ id, height, points }) => {
      const [minX, maxX, minZ, maxZ] = boundsOf(points);
      const near = new Set(index.search(minX, minZ, maxX, maxZ).map((found) => pieces[found].street));
      return splitAtHoles(subtractPolygons([[points]], bufferLines([...near])))
        .filter((ring) => offsetPolygons([[ring]], -NARROWEST_M / 2).length > 0)
        .map((ring, piece) => ({ id: piece ? `${id}-${piece}` : id, points: ring, ...(height && { height }) }));
    }),
  );
}

function heightOf({ height, levels, floors }: CityBuilding, surveyed: MappedBuilding | undefined): number | undefined {
  return height ?? (levels && levels * FLOOR_M.mapped) ?? surveyed?.height ?? (floors && floors * FLOOR_M.addressed);
}

function isDrawn({ id, center, height = 0 }: ContextBuilding, area: number): boolean {
  const [minX, maxX, minZ, maxZ] = CITY_BOUNDS;
  const toEdge = Math.min(center[0] - minX, maxX - center[0], center[1] - minZ, maxZ - center[1]);
  const beyondKm = Math.max(0, fromAirport(center) - THINNING.wholeM) / 1000;
  const atEdge = 1 + THINNING.edgeFactor * Math.max(0, 1 - toEdge / THINNING.edgeM) ** 2;
  const min = (THINNING.nearBulk + THINNING.bulkPerKm * beyondKm) * atEdge;
  return area * Math.sqrt(height) > min * (0.5 + seededRandom(String(id)));
}

function thinOutline(building: ContextBuilding): ContextBuilding {
  const toDecimetres = ([x, z]: PlanPoint): PlanPoint => [Math.round(x * 10) / 10, Math.round(z * 10) / 10];
  const points = simplifyRing(building.points, OUTLINES.nearM + (OUTLINES.perKm * fromAirport(building.center)) / 1000);
  const kept = points && points.length > 3 ? points : building.points;
  return { ...building, points: kept.map(toDecimetres), center: toDecimetres(building.center) };
}

function createFinder(areas: PolygonSet) {
  const index = indexRings(areas.map(([outline]) => outline));
  const holding = (point: PlanPoint) =>
    index.search(...point, ...point).find((found) => pointInPolygonSet([areas[found]], ...point)) ?? -1;
  /** Whether a building has its middle or a corner in one of the areas, or a corner of one in itself. */
  function meets({ points, center }: Pick<MappedBuilding, 'points' | 'center'>): boolean {
    const box = boundsOf(points);
    return index
      .search(box[0], box[2], box[1], box[3])
      .some(
        (found) =>
          [center, ...points].some((point) => pointInPolygonSet([areas[found]], ...point)) ||
          areas[found][0].some((corner) => isWithin(corner, box) && pointInPolygon(points, ...corner)),
      );
  }
  return { holding, meets };
}
