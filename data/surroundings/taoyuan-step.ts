import { taoyuanSportsParkFeatures } from '../../app/src/airports/taoyuan/surroundings/sports-park';
import {
  centroid,
  nearestPointOnPolyline,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  pointInPolygon,
  pointInPolygonSet,
} from '../../app/src/core/plan';
import { readGrounds } from '../airports/grounds';
import { MAP_STATE } from '../airports/sources';
import { taoyuanRoads } from '../airports/taoyuan/roads';
import { outlineTaoyuanCuttings } from '../airports/taoyuan/surface-layout';
import { FRAMES } from '../frames';
import { cityRecordPath, readCityLand } from '../lib/city-map';
import { isWithin, TAOYUAN_CORE } from '../lib/core-bounds';
import { sourceLinks } from '../lib/credits';
import { importedDataFiles } from '../lib/imported-files';
import { intersect, subtract } from '../lib/plan';
import type { DataStep } from '../lib/steps';
import { createHeightLookup } from '../lib/terrain';
import { type ElevationGrid, sampleGrid } from './elevation';
import { cutIntoTiles, findFlatGround } from './flat-ground';
import { readInlandWater, readLandAreas, rectangle, uniteLandcover } from './land-and-water';
import { toLandPatch } from './land-use';
import { listPlaces, placeIdOf } from './places';
import { fitStreetsBetweenHouses } from './street-room';
import { buildCity, TAOYUAN_BOUNDS } from './taoyuan-city';
import { taoyuanMetroPierOutlines } from './taoyuan-piers';
import { taoyuanSurroundingRoads } from './taoyuan-roads';

// The sea and the plain extend so far that haze hides their ends.
const HORIZON: PlanBounds = [-100_000, 100_000, -100_000, 100_000];
// The area with terrain heights. It ends sooner on the side of the sea, which is flat.
const HILLS: PlanBounds = [-40_000, 40_000, -12_000, 40_000];
const AIRPORT_ELEVATION_M = 25;
/** Higher ground is certainly land and needs no test against the whole coast, which is slow. */
const ALWAYS_LAND_ABOVE_M = 30;
const MAX_SELECTABLE_BUILDINGS = 6; // each is a separate draw call; users can still find the others by the search
const OVERLAP_M = 0.3;
const SPORTS_PARK = taoyuanSportsParkFeatures.find(({ kind }) => kind === 'park')!.points;
// Width of the flat ground around the sports park. It must exceed a cell of the terrain grid, so that no slope reaches
// in.
const PARK_MARGIN_M = 150;
const NOTE = `機場周邊依 ${MAP_STATE} OpenStreetMap 與內政部 20 公尺網格數值地形模型繪製；地圖未載的房屋依門牌坐標以示意房屋補足，並非實際輪廓。建物高度與道路寬度為估計。`;
const SOURCE_30M = '內政部 20 公尺網格數值地形模型，重取樣為 100 公尺';
const SOURCE_180M = '內政部 20 公尺網格數值地形模型，重取樣為 500 公尺';

/** Makes the surroundings of Taoyuan's airport: everything that the airport's own data leaves out. */
export const taoyuanSurroundingsStep: DataStep = {
  name: 'taoyuan-surroundings',
  inputs: [
    'app/src/airports/taoyuan/facts.ts',
    'app/src/scene/blocks/roads/ramps.ts',
    'app/src/airports/taoyuan/surroundings/sports-park.ts',
    'app/src/airports/taoyuan/surroundings/terrain.ts',
    'app/src/transit/kit/network/track-parts.ts',
    'data/surroundings',
    ...importedDataFiles('data/surroundings/taoyuan-step.ts'),
    'data/rail/scene',
    'data/records/rail',
    'data/records/map/rctp',
    'data/records/city/rctp',
    'data/records/island',
    'data/records/terrain',
  ],
  run(output) {
    output.writeStaticFile('data/taoyuan-surroundings.json', buildTaoyuanSurroundings());
  },
};

export function buildTaoyuanSurroundings() {
  const core = rectangle(TAOYUAN_CORE);
  const surroundings = rectangle(TAOYUAN_BOUNDS);
  const land = readLandAreas(TAOYUAN_BOUNDS, 2);
  const sea = subtract(surroundings, land);
  const farLand = readLandAreas(HORIZON, 120);
  const meta = {
    airport: 'RCTP',
    bearing: FRAMES.RCTP.bearing,
    bounds: TAOYUAN_BOUNDS,
    core_bounds: TAOYUAN_CORE,
  };
  const elevation = buildHeights(TAOYUAN_BOUNDS, 100, land, SOURCE_30M);
  const horizon = {
    landSurface: subtract(farLand, surroundings),
    waterSurface: subtract(rectangle(HORIZON), farLand, surroundings),
    elevation: buildHeights(HILLS, 500, farLand, SOURCE_180M),
  };

  // The airport's grounds and the cuttings of its roads have surfaces of their own.
  const airport: PolygonSet = [[readGrounds('RCTP')]];
  const cuttings = outlineTaoyuanCuttings(taoyuanRoads());
  const inland = subtract(intersect(readInlandWater(TAOYUAN_BOUNDS), land), airport, cuttings);
  const flatGround = findFlatGround({ meta, elevation, horizon, waterSurface: sea });
  const waterOnFlatGround = intersect(inland, flatGround);
  const waterOnHills = subtract(inland, flatGround);
  const landcover = uniteLandcover(readCityLand('RCTP').map(toLandPatch)).map(({ kind, polygons }) => ({
    kind,
    polygons: subtract(intersect(polygons, surroundings), airport, cuttings, sea, inland),
  }));

  const city = buildCity();
  const places = listPlaces(
    city.mapped.filter(({ center }) => !isWithin(center, TAOYUAN_CORE)),
    TAOYUAN_BOUNDS,
  );
  const listed = new Set(places.map(({ id }) => id));
  const listedBuildings = city.mapped.filter((building) => listed.has(placeIdOf(building)));
  const placeIds = new Set(
    listedBuildings
      .sort((left, right) => right.area - left.area)
      .slice(0, MAX_SELECTABLE_BUILDINGS)
      .map(placeIdOf),
  );
  const cutSurface = (surface: PolygonSet) => cutIntoTiles(surface, TAOYUAN_BOUNDS);

  return {
    meta,
    note: NOTE,
    sources: sourceLinks(cityRecordPath('RCTP', 'doors.pack')),
    horizon,
    elevation,
    // Overlaps the airport's ground slightly, because the sky would shine through edges that only touch.
    landSurface: cutSurface(subtract(land, rectangle(shrink(TAOYUAN_CORE, OVERLAP_M)), waterOnFlatGround)),
    coreSurface: cutIntoTiles(subtract(intersect(land, core), cuttings, waterOnFlatGround), TAOYUAN_CORE),
    waterSurface: cutSurface([...sea, ...waterOnFlatGround]),
    landcover: [...landcover, { kind: 'water', polygons: waterOnHills }],
    buildings: city.buildings
      .filter(({ center }) => !isWithin(center, TAOYUAN_CORE))
      .map((building) =>
        placeIds.has(`PLACE-${building.id}`) ? { ...building, selection_id: `PLACE-${building.id}` } : building,
      ),
    roads: fitStreetsBetweenHouses(taoyuanSurroundingRoads(), city.buildings, taoyuanMetroPierOutlines()),
    places,
  };
}

/** Whether a point is in or near the sports park. The park is drawn flat, so the ground below it must be flat, too. */
function isAtSportsPark(point: PlanPoint): boolean {
  const edge = nearestPointOnPolyline([...SPORTS_PARK, SPORTS_PARK[0]], point);
  return edge.distance < PARK_MARGIN_M || pointInPolygon(SPORTS_PARK, ...point);
}

function shrink([minX, maxX, minZ, maxZ]: PlanBounds, by: number): PlanBounds {
  return [minX + by, maxX - by, minZ + by, maxZ - by];
}

/** Returns a grid of ground heights. The sea is at 0. The airfield has a single height, as in the airport's scene. */
function buildHeights(bounds: PlanBounds, step: number, land: PolygonSet, source: string): ElevationGrid {
  const groundAt = createHeightLookup('RCTP');
  const parkHeight = groundAt(centroid(SPORTS_PARK));
  const heightAt = (point: PlanPoint) => {
    if (isWithin(point, TAOYUAN_CORE)) return AIRPORT_ELEVATION_M;
    if (isAtSportsPark(point)) return parkHeight;
    const ground = groundAt(point);
    const isLand = ground > ALWAYS_LAND_ABOVE_M || pointInPolygonSet(land, ...point);
    return isLand ? Math.max(ground, 0) : 0;
  };
  return sampleGrid(bounds, step, heightAt, { airport_elevation: AIRPORT_ELEVATION_M, source });
}
