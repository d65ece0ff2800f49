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
import { createLandUseLookup, indexRings, toLandPatch } from '../surroundings/land-use';
import { createMetroOverlapTest } from '../surroundings/metro-room';
import { taipeiLandmarkSites } from './landmark-sites';
import { CITY_BOUNDS, distanceFromAirport, osmNumberOf, outlinesOf } from './outlines';
import { grandHotelOutline } from './skyline';
import { PLAZA_ROOF_IDS } from './station-plazas';

export const CITY_CONTEXT_NOTE =
  '市區建築依開放地圖與臺北市建物模型的輪廓及高度；沒有高度者依樓層數或鄰近建築估計，離機場越遠保留越少。';

const FLOOR_HEIGHT_M = { mapped: 3.3, fromAddresses: 3.45 };
const GRAND_HOTEL_M = 87;
const UNDERGROUND = /地下|^誠品站前店$/;
/**
 * Landmarks that the scene draws as part of its skyline. Their mapped buildings are left out here, because the scene
 * itself only removes those of the landmarks in `taipeiLandmarkSites`.
 */
const SKYLINE_SITES = ['taipei-101', 'shinkong', 'taipei-station', 'twins-c1', 'twins-d1', 'nanshan-plaza'];
/** Sites of the two office towers opposite the airport. They are newer than the map. */
export const OFFICE_TOWER_SITES = [boundsRing([-150, -70, 922, 982]), boundsRing([-180, -92, 982, 1050])];
/** Site of the tower that stands across a mapped alley: a line with a width. The alley is cut off there. */
export const ALLEY_TOWER_SITE: { points: Polyline; width: number } = {
  points: [
    [-164, 1004],
    [-108, 1027],
  ],
  width: 42,
};
/** Mapped buildings that were demolished for the southern carriageway of 信義路六段. */
const CLEARED_IDS = ['588113391', '588109980', '588110312', '588109825'];
const OMITTED_IDS = new Set([...PLAZA_ROOF_IDS, ...CLEARED_IDS]);
const PAVEMENT_M = 1;
const MIN_HOUSE_WIDTH_M = 5;
const MAX_OVERLAP_M = 1; // overlap allowed between neighbouring buildings, because they share their walls
/**
 * Only buildings of a minimum bulk are drawn (ground area times the square root of the height). The minimum increases
 * with the distance from the airport, and steeply near the edge of the map, so that the city has no visible border.
 */
const MIN_BULK = { nearM: 1300, nearBulk: 120, bulkPerKm: 400, edgeM: 900, extraAtEdge: 5 };
const OUTLINE_TOLERANCE = { nearM: 0.7, perKm: 0.5 };

/**
 * Returns the city's buildings, except those that overlap `reservedAreas`, a metro viaduct or the model of a landmark.
 * The mapped buildings that such a model replaces stay in the data, because the scene removes them itself.
 */
export function taipeiBuildings(reservedAreas: PolygonSet, streets: readonly RoadSegment[]): ContextBuilding[] {
  const inCity = ({ points }: { points: Polyline }) => isWithin(points[0], CITY_BOUNDS);
  const surveyed = measureBuildings(
    readTaipeiSurveyedBuildings()
      .filter(inCity)
      .map((block, index) => ({ ...block, id: `survey-${index}` })),
  );
  const surveyedSearch = createAreaSearch(surveyed.map(({ points }) => [points]));
  const mapped = measureBuildings(
    readCityBuildings('RCSS')
      .filter((building) => inCity(building) && !UNDERGROUND.test(building.name ?? ''))
      .map((building) => ({
        ...building,
        id: osmNumberOf(building.id),
        height: heightOf(building, surveyed[surveyedSearch.findContaining(centroid(building.points))]),
      })),
  );
  const mappedSearch = createAreaSearch(mapped.map(({ points }) => [points]));
  const unmapped = subtractStreets(
    surveyed.filter((block) => !mappedSearch.overlapsAny(block)),
    streets,
  );

  const sites = taipeiLandmarkSites();
  const replaced = new Set(sites.flatMap(({ sourceIds }) => sourceIds));
  const skyline = SKYLINE_SITES.flatMap(outlinesOf).map(({ points }) => points);
  const hotel = grandHotelOutline();
  const modelled = [...sites.flatMap(({ rings }) => rings), ...skyline, hotel, ...OFFICE_TOWER_SITES];
  const reservedSearch = createAreaSearch([
    ...reservedAreas,
    ...modelled.flatMap((ring) => offsetPolygons([[ring]], -MAX_OVERLAP_M)),
  ]);
  const remaining = [...mapped, ...unmapped].filter(
    (building) => replaced.has(building.id) || !(reservedSearch.overlapsAny(building) || OMITTED_IDS.has(building.id)),
  );

  const landUseAt = createLandUseLookup(readCityLand('RCSS').map(toLandPatch));
  const isOnMetro = createMetroOverlapTest([...wenhuTracks(), ...taipeiRegionalRail().tracks]);
  const blocks = describeBuildings('RCSS', remaining, landUseAt)
    .filter((block, index) => isLargeEnoughToDraw(block, remaining[index].area))
    .map(simplifyOutline)
    .filter(
      (block) => replaced.has(String(block.id)) || !(reservedSearch.overlapsAny(block) || isOnMetro(block.points)),
    );
  return [...blocks, { id: GRAND_HOTEL_ID, points: hotel, center: roundPoint(centroid(hotel)), height: GRAND_HOTEL_M }];
}

/**
 * Cuts surveyed buildings where streets run through them. The survey has only coarse rectangles in a fixed grid, some
 * as large as a whole city block.
 */
function subtractStreets(buildings: readonly MappedBuilding[], streets: readonly RoadSegment[]): MappedBuilding[] {
  const pavedStreets = streets
    .filter(({ bridge, tunnel }) => !bridge && !tunnel)
    .map(({ points, width = DEFAULT_ROAD_WIDTH_M }) => ({ points, width: width + 2 * PAVEMENT_M }));
  const segments = pavedStreets.flatMap((street) => segmentsOf(street.points).map((points) => ({ street, points })));
  const segmentSearch = indexRings(
    segments.map(({ street, points }) => boundsRing(boundsOf(points, street.width / 2))),
  );
  return measureBuildings(
    buildings.flatMap(({ id, height, points }) => {
      const [minX, maxX, minZ, maxZ] = boundsOf(points);
      const nearbySegments = segmentSearch.search(minX, minZ, maxX, maxZ).map((index) => segments[index]);
      const nearbyStreets = new Set(nearbySegments.map(({ street }) => street));
      const isWideEnough = (ring: Polyline) => offsetPolygons([[ring]], -MIN_HOUSE_WIDTH_M / 2).length > 0;
      return splitAtHoles(subtractPolygons([[points]], bufferLines([...nearbyStreets])))
        .filter(isWideEnough)
        .map((ring, index) => ({ id: index ? `${id}-${index}` : id, points: ring, ...(height && { height }) }));
    }),
  );
}

function heightOf(
  { height, levels: mappedFloors, floors: highestAddressFloor }: CityBuilding,
  surveyed: MappedBuilding | undefined,
): number | undefined {
  if (height !== undefined) return height;
  if (mappedFloors !== undefined) return mappedFloors * FLOOR_HEIGHT_M.mapped;
  const minHeight = highestAddressFloor === undefined ? undefined : highestAddressFloor * FLOOR_HEIGHT_M.fromAddresses;
  return surveyed?.height ?? minHeight;
}

function isLargeEnoughToDraw({ id, center, height = 0 }: ContextBuilding, area: number): boolean {
  const [minX, maxX, minZ, maxZ] = CITY_BOUNDS;
  const distanceToEdge = Math.min(center[0] - minX, maxX - center[0], center[1] - minZ, maxZ - center[1]);
  const edgeFactor = 1 + MIN_BULK.extraAtEdge * Math.max(0, 1 - distanceToEdge / MIN_BULK.edgeM) ** 2;
  const kmBeyondNear = Math.max(0, distanceFromAirport(center) - MIN_BULK.nearM) / 1000;
  const minBulk = (MIN_BULK.nearBulk + MIN_BULK.bulkPerKm * kmBeyondNear) * edgeFactor;
  // Otherwise, all buildings of one size would be missing from the same distance on.
  const randomFactor = 0.5 + seededRandom(String(id));
  const bulk = area * Math.sqrt(height);
  return bulk > minBulk * randomFactor;
}

function simplifyOutline(building: ContextBuilding): ContextBuilding {
  const roundToDecimetres = ([x, z]: PlanPoint): PlanPoint => [Math.round(x * 10) / 10, Math.round(z * 10) / 10];
  const distanceKm = distanceFromAirport(building.center) / 1000;
  const toleranceM = OUTLINE_TOLERANCE.nearM + OUTLINE_TOLERANCE.perKm * distanceKm;
  const simplified = simplifyRing(building.points, toleranceM);
  const outline = simplified && simplified.length > 3 ? simplified : building.points;
  return { ...building, points: outline.map(roundToDecimetres), center: roundToDecimetres(building.center) };
}

function createAreaSearch(areas: PolygonSet) {
  const boundsSearch = indexRings(areas.map(([outline]) => outline));
  /** Returns the index of an area that contains the point, or -1. */
  const findContaining = (point: PlanPoint): number =>
    boundsSearch.search(...point, ...point).find((index) => pointInPolygonSet([areas[index]], ...point)) ?? -1;
  /**
   * Whether a building overlaps one of the areas: its centre or a corner lies in the area, or a corner of the area lies
   * in the building.
   */
  function overlapsAny({ points, center }: Pick<MappedBuilding, 'points' | 'center'>): boolean {
    const bounds = boundsOf(points);
    const [minX, maxX, minZ, maxZ] = bounds;
    return boundsSearch.search(minX, minZ, maxX, maxZ).some((index) => {
      const area = areas[index];
      return (
        [center, ...points].some((point) => pointInPolygonSet([area], ...point)) ||
        area[0].some((corner) => isWithin(corner, bounds) && pointInPolygon(points, ...corner))
      );
    });
  }
  return { findContaining, overlapsAny };
}
