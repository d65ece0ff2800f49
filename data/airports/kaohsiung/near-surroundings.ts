/*
 * Turns the city's mapped buildings and roads into the scenery around the airport: building
 * records with estimated heights and uses, and street lamps set by rule. Each building first
 * passes a test that yields a reason to leave it out or nothing; reasons are tallied, and the rest
 * become records. Lamps come last, because the finished building outlines are among the obstacles
 * they must avoid. The same obstacle map type serves both steps, once to find what lies near a
 * road and once to find free ground.
 */
import type { KaohsiungSceneData } from '../../../app/src/airports/kaohsiung/scene-data';
import type {
  KaohsiungSurroundingsData,
  SurroundingBuilding,
} from '../../../app/src/airports/kaohsiung/surroundings/record';
import {
  centroid,
  distance,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  pointsAlongPolyline,
  resample,
  signedArea,
} from '../../../app/src/core/plan';
import { OFFICIAL_PAGES } from '../../../app/src/core/sources';
import type { MappedLampRecord } from '../../../app/src/scene/blocks/lights/regional-road-lights';
import { type CityBuilding, cityRecordPath, readCityBuildings } from '../../lib/city-map';
import { isWithin } from '../../lib/core-bounds';
import { sourceLinks } from '../../lib/credits';
import { digestOf } from '../../lib/digest';
import { once } from '../../lib/once';
import { round2, roundPoint } from '../../lib/plan';
import { sourcesOf } from '../../lib/records';
import { guessTypeByName } from '../../surroundings/context-buildings';
import { createObstacleMap, type Obstacle } from '../../surroundings/obstacles';
import { createDepartureRoadPaths } from './departure-road';
import { MODEL_WINDOW } from './extent';
import { isLandside, isViaduct, type NumberedRoad, readAirportRoads, readKaohsiungRoads } from './roads';

type Airport = Pick<KaohsiungSceneData, 'meta' | 'features'>;

const RECORD = cityRecordPath('RCKH', 'buildings.pack');
/**
 * Measured from a road's centre line to a building's centroid, not to its nearest wall. The
 * `scope` text repeats the number, so change both together.
 */
const ROAD_BAND_M = 180;
const AREA_M2 = { min: 12, max: 60_000 };
/**
 * The 3.2 and 9 also appear in the status strings and the `limitations` text, which do not follow
 * these values.
 */
const HEIGHT_M = { unknown: 9, underViaduct: 6, level: 3.2 };
/**
 * `everyM` spaces lamps along one road, while `apartM` applies across all roads, so parallel or
 * crossing roads do not double their lamps.
 */
const LAMP = { everyM: 80, apartM: 45, fromKerbM: 0.9 };
const DECK_HALF_WIDTH_M = 13;
const MIN_FLOORS_OF_FLATS = 4;
const MAX_HOUSE_M2 = 300;
/**
 * The fallback for any kind missing from `WINDOW_USE`, including `yes`, which marks an unknown
 * kind.
 */
const NEVER_LIT = 4;
const WINDOW_USE: Record<string, number> = {
  house: 0,
  apartments: 0,
  residential: 0,
  office: 1,
  retail: 2,
  commercial: 2,
};

/** Returns the mapped buildings and the street lamps within the area of the airport's model. */
export function planNearSurroundings(airport: Airport): KaohsiungSurroundingsData {
  // The digest further down covers this full list, so it changes even if only a skipped building
  // does.
  const mapped = readCityBuildings('RCKH');
  const findSkipReason = createSkipReasonLookup(airport);
  const skipped: Record<string, number> = {};
  const buildings = mapped.flatMap((building) => {
    const reason = findSkipReason(building);
    if (reason) skipped[reason] = (skipped[reason] ?? 0) + 1;
    return reason ? [] : describeBuilding(building);
  });
  return {
    meta: {
      airport: 'RCKH',
      phase: 'near-airport-surroundings',
      source_scene_sha256: digestOf([airport.meta.airport_boundary, readAirportRoads()]),
      osm_sha256: digestOf(mapped),
      osm_base: sourcesOf(RECORD)[0].date,
      bounds: MODEL_WINDOW,
      scope:
        'Closed, current mapped building outlines within 180 m of mapped public roads, inside the model window, outside the airport, its facilities and airside; not a complete city',
      mapped_lamp_nodes: 0,
      lamp_placement:
        'Lamps sampled every 80 m, de-duplicated within 45 m and placed outside the road edges; estimated fixtures and light pools, not a street-light survey',
    },
    buildings,
    lamps: placeLamps(airport, buildings),
    skipped_buildings: skipped,
    sources: [
      ...sourceLinks(RECORD),
      { title: '高雄航空站交通資訊', url: OFFICIAL_PAGES.RCKH, date: '僅供查詢交通資訊，非路燈或建物調查' },
    ],
    limitations: [
      'Only mapped outlines are shown; most houses of the district are not mapped.',
      'Heights are estimates: mapped levels or floors with an address times 3.2 m, else 9 m.',
      'Facades and lit windows are illustrative.',
      'The map holds no lamp positions; all lamps are placed by rule.',
      'Lighting times follow the sun, not the real switching.',
      'Nothing built or removed since the date of the map is known.',
    ],
  };
}

const isPublic = ({ highway, restricted }: NumberedRoad) => highway !== 'service' && !restricted;
/**
 * With zero width and depth the footprint shrinks to the point itself, so the direction given has
 * no influence.
 */
const isPointFree = (point: PlanPoint, obstacles: ReturnType<typeof createObstacleMap>): boolean =>
  obstacles.isFree({ center: point, along: [1, 0], width: 0, depth: 0 });
const toAreaObstacle = (points: Polyline): Obstacle => ({ points, clearance: 0, closed: true });
const toRoadObstacle = (points: Polyline, clearance: number): Obstacle => ({ points, clearance, closed: false });
/** Returns the outlines of everything that stands on the airport's ground. */
const listAirportOutlines = ({ features }: Airport) =>
  features.flatMap(({ kind, type, points }) => (points && kind !== 'runway' && type !== 'surface' ? [points] : []));

/**
 * Returns a function that tells why a building is left out. For buildings that are shown, it returns undefined. The
 * data file contains the number of buildings for each reason.
 */
function createSkipReasonLookup(airport: Airport): (building: CityBuilding) => string | undefined {
  // One point inside the window is enough, and the road is then kept whole, including its part
  // beyond the edge.
  const nearbyRoads = readKaohsiungRoads().filter(
    (road) => isPublic(road) && road.points.some((point) => isWithin(point, MODEL_WINDOW)),
  );
  // Obstacles are used the other way round here: a centre that is not free lies within the band,
  // which is what a building needs to be shown.
  const roadBands = createObstacleMap(nearbyRoads.map(({ points }) => toRoadObstacle(points, ROAD_BAND_M)));
  const airportAreas = createObstacleMap(
    [airport.meta.airport_boundary.points, ...listAirportOutlines(airport)].map(toAreaObstacle),
  );
  // The order of the checks decides the tally, since a building gets just the first reason that
  // applies. A 5 m² hut on the airport counts as an airport exclusion, not as too small.
  return ({ id, points, minHeight }) => {
    if (!points.every((point) => isWithin(point, MODEL_WINDOW))) return 'outside-current-model-window';
    const center = centroid(points);
    // The sign of the area depends on the direction in which the outline is drawn.
    const areaM2 = Math.abs(signedArea(points));
    const isOnAirport = !isPointFree(center, airportAreas);
    const isMappedAsWay = id?.startsWith('w'); // relations have no way number, which `describeBuilding` needs
    const isAboveGround = Boolean(minHeight);
    const isBesidePublicRoad = !isPointFree(center, roadBands);
    if (isOnAirport) return 'airport-facility-or-airside-exclusion';
    if (!isMappedAsWay || isAboveGround) return 'non-current-or-unsupported-structure';
    if (points.length < 3 || areaM2 < AREA_M2.min || areaM2 > AREA_M2.max) return 'degenerate-or-outside-size-scope';
    return isBesidePublicRoad ? undefined : 'outside-public-road-context-band';
  };
}

/** Returns a building's height in metres. `status` says where it comes from. */
function estimateHeight(building: CityBuilding): { metres: number; status: string } {
  // Mapped levels win over a mapped height: 5 levels give 16 m even if the map also says 20 m. A
  // missing or zero value falls through to the next source.
  const { points, height, levels: mappedFloors, floors: highestFloorInAddress } = building;
  if (mappedFloors) return { metres: mappedFloors * HEIGHT_M.level, status: 'OSM-levels-times-estimated-3.2m' };
  if (height) return { metres: height, status: 'OSM-height-unverified' };
  // Address floors below the minimum are ignored: 4 give 12.8 m, but 3 lead to the default of 9 m,
  // or 6 m under a viaduct.
  if (highestFloorInAddress && highestFloorInAddress >= MIN_FLOORS_OF_FLATS) {
    return { metres: highestFloorInAddress * HEIGHT_M.level, status: 'address-floors-times-estimated-3.2m' };
  }
  const metres = isUnderViaduct(points) ? HEIGHT_M.underViaduct : HEIGHT_M.unknown;
  return { metres, status: 'visual-estimate-unknown-height' };
}

function describeBuilding(building: CityBuilding): SurroundingBuilding {
  const { id, points, name = '', use, height, levels: mappedFloors, floors: highestFloorInAddress } = building;
  // The id is certain to exist and to start with `w`, because buildings without such an id were
  // skipped before.
  const way = Number(id!.slice(1));
  // A large unnamed building, say 450 m² with no known floors, passes every guess and ends as
  // `yes`.
  const kind = use ?? guessTypeByName(name) ?? guessHomeKind(points, mappedFloors ?? highestFloorInAddress) ?? 'yes';
  const estimate = estimateHeight(building);
  return {
    id: `OSM-WAY-${way}`,
    source_way: way,
    points,
    center: roundPoint(centroid(points)),
    height: round2(estimate.metres),
    height_status: estimate.status,
    source_height: height ?? null,
    source_levels: mappedFloors ? String(mappedFloors) : null,
    building_kind: kind,
    lighting_use: WINDOW_USE[kind] ?? NEVER_LIT,
  };
}

/**
 * Resampling to 2 m matters because a long straight span may cross a house without having a mapped
 * point inside it.
 */
const viaductPoints = once(() =>
  readKaohsiungRoads()
    .filter(isViaduct)
    .flatMap(({ points }) => resample(points, 2))
    .filter((point) => isWithin(point, MODEL_WINDOW)),
);

const isUnderViaduct = (outline: Polyline): boolean =>
  viaductPoints().some((point) => pointInPolygon(outline, ...point));

/**
 * Guesses the kind of a home, because the map rarely has it: buildings with many floors are flats, and small ones are
 * houses.
 */
function guessHomeKind(points: Polyline, floors = 0): string | undefined {
  // Unknown floors count as 0, so size alone decides then.
  if (floors >= MIN_FLOORS_OF_FLATS) return 'apartments';
  return Math.abs(signedArea(points)) < MAX_HOUSE_M2 ? 'house' : undefined;
}

/**
 * Places lamps along public roads and the roads in front of the terminals, starting with the widest. None stands on the
 * airfield, a road or a building.
 */
function placeLamps(airport: Airport, buildings: readonly SurroundingBuilding[]): MappedLampRecord[] {
  const inWindow = readKaohsiungRoads().filter(({ points }) => points.some((point) => isWithin(point, MODEL_WINDOW)));
  // Roads within the airport's model occur twice, with their class width and their landside width;
  // the wider one keeps lamps off.
  const obstacles = createObstacleMap([
    ...[...inWindow, ...readAirportRoads()].map(({ points, width }) => toRoadObstacle(points, width / 2)),
    ...createDepartureRoadPaths().map(({ points }) => toRoadObstacle(points, DECK_HALF_WIDTH_M)),
    ...[...listAirportOutlines(airport), ...buildings.map(({ points }) => points)].map(toAreaObstacle),
  ]);
  const lit = readAirportRoads().filter((road) => isPublic(road) || isLandside(road));
  const lamps: MappedLampRecord[] = [];
  // `filter` made a new array, so sorting in place leaves the shared road list alone. The way
  // number breaks ties and keeps the result stable.
  for (const road of lit.sort((a, b) => b.width - a.width || a.way - b.way)) {
    for (const { point: center, direction } of pointsAlongPolyline(road.points, LAMP.everyM / 4, LAMP.everyM)) {
      if (!isLandside(road) && pointInPolygon(airport.meta.airport_boundary.points, ...center)) continue;
      // Compares points on the centre lines, not the lamps' feet, so the side on which a lamp
      // stands makes no difference.
      if (lamps.some((lamp) => distance(lamp.road_center, center) < LAMP.apartM)) continue;
      // A road 7 m wide gives 3.5 + 0.9 = 4.4 m, just outside the clearance of half its width that
      // it has as an obstacle.
      const kerbOffset = road.width / 2 + LAMP.fromKerbM;
      const foot = [kerbOffset, -kerbOffset]
        .map((offset) => roundPoint(offsetPoint(center, direction, 0, offset)))
        .find((point) => isPointFree(point, obstacles));
      // With both sides blocked the place is dropped without being recorded, so it does not keep a
      // later road from having a lamp nearby.
      if (!foot) continue;
      lamps.push({
        position: [foot[0], 0, foot[1]],
        road_center: roundPoint(center),
        direction: roundPoint(direction),
        road_width: road.width,
        source_road: road.id,
      });
    }
  }
  return lamps;
}
