import { kaohsiungSurroundingsData } from '../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import {
  centroid,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  pointInPolygonSet,
  signedArea,
} from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { getPavementWidth } from '../../app/src/scene/blocks/buildings/context-landmarks';
import { readGrounds } from '../airports/grounds';
import { furtherFacilities } from '../airports/kaohsiung/facilities';
import { readAirportRoads, readKaohsiungRoads } from '../airports/kaohsiung/roads';
import { readAirportWater } from '../airports/kaohsiung/water';
import {
  type Address,
  type CityBuilding,
  type CityTrack,
  readAddresses,
  readCityBuildings,
  readCityLand,
  readCityTracks,
} from '../lib/city-map';
import { roundPoint, simplifyRing, withoutNegativeZero } from '../lib/plan';
import { kaohsiungTransit } from '../rail/scene/kaohsiung';
import { findBlockingBuildings, isThroughRoad } from '../surroundings/built-over';
import { estimateHeightByType, guessTypeByName } from '../surroundings/context-buildings';
import { planHouses } from '../surroundings/houses';
import { createLandUseLookup, toLandPatch } from '../surroundings/land-use';
import { createObstacleMap, lotCorners, type Obstacle } from '../surroundings/obstacles';
import { type Block, planBlocks } from './blocks';
import { distanceFromRunway, ICAO, isInCity, roundToDecimetres } from './extent';
import { isRoadOrRunway, planCityFeatures } from './features';
import type { CityGround } from './ground';
import { planLandmarks } from './landmarks';
import { chooseCityRoads } from './roads';
import { planTowers, unmappedTowerOutlines } from './towers';

const FLOOR_M = 3.3;
const TOLERANCE_M = 1;
/**
 * House numbers without a mapped building get estimated houses within this distance of the airport. Farther away, only
 * those with at least `TALL_FLOORS` floors do, and the others are joined into blocks.
 */
const OWN_HOUSES_WITHIN_M = 1300;
const TALL_FLOORS = 10;
const MIN_INFORMATIVE_FLOOR = 3;
/** Minimum footprint of drawn buildings: `near` at the airport, plus `perMetre` for each metre of distance from it. */
const MIN_AREA_M2 = { near: 60, perMetre: 0.045 };
const CLEARANCE_M = { road: 0.5, rail: 7, shore: 3, fence: 12, building: 1, lamp: 1 };
const LIGHTING_USE_BY_TYPE: Record<string, number> = { office: 1, retail: 2, commercial: 2, hotel: 3, industrial: 4 };

const minAreaAt = (point: PlanPoint) => MIN_AREA_M2.near + MIN_AREA_M2.perMetre * distanceFromRunway(point);
const areaObstacle = (points: Polyline, clearance = CLEARANCE_M.building): Obstacle => ({
  points,
  clearance,
  closed: true,
});
const lineObstacle = (points: Polyline, clearance: number): Obstacle => ({ points, clearance, closed: false });
const toPointLot = (center: PlanPoint) => ({ center, along: [1, 0] as PlanPoint, width: 0, depth: 0 });

/**
 * Returns the mapped buildings that no other part of the airport's page draws, and estimated houses where the map has
 * only house numbers.
 */
export function planCityBuildings(ground: CityGround): ContextBuilding[] {
  const landUseAt = createLandUseLookup(readCityLand(ICAO).map(toLandPatch));
  const mapped = selectMappedBuildings(landUseAt);
  const existing = [...mapped, ...kaohsiungSurroundingsData.buildings].map(({ points }) => areaObstacle(points));
  const lamps = kaohsiungSurroundingsData.lamps.map(({ position: [x, , z] }): PlanPoint => [x, z]);
  const obstacles = [
    ...existing,
    ...listReservedAreas(),
    ...listRoadsAndRails(),
    ...listShores(ground),
    ...lamps.map((foot) => lineObstacle([foot, foot], CLEARANCE_M.lamp)),
  ];
  const streets = readKaohsiungRoads()
    .filter(({ level, highway }) => !level && !highway.startsWith('motorway'))
    .map(({ points }) => points);
  const addresses = readAddresses(ICAO).filter(({ point }) => isInCity([point]));
  const getsOwnHouse = ({ point, floors = 0 }: Address) =>
    floors >= TALL_FLOORS || distanceFromRunway(point) < OWN_HOUSES_WITHIN_M;

  const houses = planHouses({ addresses: addresses.filter(getsOwnHouse), streets, obstacles, landUseAt });
  const blocks = planBlocks(
    {
      addresses: addresses.filter((address) => !getsOwnHouse(address)),
      streets,
      obstacles: [...obstacles, ...houses.map(({ points }) => areaObstacle(points))],
    },
    minAreaAt,
  );
  const water = [...ground.waterSurface, ...readAirportWater()];
  const waterObstacles = createObstacleMap(water.map(([outline]) => areaObstacle(outline, 0)));
  const isInWater = ({ center }: ContextBuilding) => {
    const isNearWater = !waterObstacles.isFree(toPointLot(center)); // a quick test, which ignores islands
    return isNearWater && pointInPolygonSet(water, ...center);
  };
  const estimated = [
    ...houses.map(({ id, points, height, tags }) => toContextBuilding(id, points, height!, tags!.building)),
    ...blocks.map((block) => estimateBlockBuilding(block, landUseAt)),
  ];
  return [...mapped, ...estimated.filter((house) => isInCity(house.points) && !isInWater(house))];
}

function selectMappedBuildings(landUseAt: (point: PlanPoint) => string): ContextBuilding[] {
  const grounds = readGrounds(ICAO);
  const drawnElsewhere = new Set([
    ...kaohsiungSurroundingsData.buildings.map(({ source_way }) => `w${source_way}`),
    ...furtherFacilities.map(({ source }) => `w${source?.way}`),
  ]);
  const towers = new Set<unknown>(planTowers().flatMap(({ parts }) => parts));
  const pieceCounts = new Map<string, number>();
  const largestFirst = readCityBuildings(ICAO).sort(
    (a, b) => Math.abs(signedArea(b.points)) - Math.abs(signedArea(a.points)),
  );
  const streets = readKaohsiungRoads().filter(({ level, highway }) => !level && isThroughRoad(highway));
  const blockingBuildings = findBlockingBuildings(largestFirst, streets, readSurfaceTracks());
  return largestFirst.flatMap((building) => {
    const { id, points } = building;
    const center = centroid(points);
    if (!id || drawnElsewhere.has(id) || !isInCity(points) || pointInPolygon(grounds, ...center)) return [];
    if (blockingBuildings.has(building) && !towers.has(id)) return [];
    const size = Math.abs(signedArea(points));
    const isTall = towers.has(id) || countStoreys(building) >= TALL_FLOORS;
    const outline = simplifyRing(points, TOLERANCE_M);
    if (!outline || (!isTall && size < minAreaAt(center))) return [];
    const piece = pieceCounts.get(id) ?? 0;
    pieceCounts.set(id, piece + 1);
    const type = guessTypeByName(building.name ?? '') ?? guessType(landUseAt(center), countStoreys(building));
    const height = building.height ?? (countStoreys(building) * FLOOR_M || estimateHeightByType(type, size, id));
    return toContextBuilding(piece ? `${id}:${piece}` : id, outline, height, type);
  });
}

/**
 * Returns all railway tracks on the surface: those on the map, and those on which the scene's trains run, because the
 * map lacks the newest section of the light rail.
 */
function readSurfaceTracks(): { points: Polyline }[] {
  const isRailway = ({ kind }: CityTrack) => kind !== 'pier' && kind !== 'runway'; // the record has these, too
  const mappedTracks = readCityTracks(ICAO).filter((track) => isRailway(track) && !track.level && !track.service);
  const transitTracks = kaohsiungTransit().tracks.filter(({ underground }) => !underground);
  return [
    ...mappedTracks,
    ...transitTracks.map(({ points }) => ({ points: points.map(([x, , z]): PlanPoint => [x, z]) })),
  ];
}

/** Returns the number of storeys, or 0 if unknown. */
function countStoreys({ levels: mappedFloors, floors: highestAddressFloor = 0 }: CityBuilding): number {
  if (mappedFloors !== undefined) return mappedFloors;
  // Otherwise only the highest floor in an address is known. Most buildings have addresses on their lowest floors, so
  // an address there reveals little about the height.
  return highestAddressFloor >= MIN_INFORMATIVE_FLOOR ? highestAddressFloor : 0;
}

function guessType(land: string, storeys: number): string {
  if (land === 'industrial') return 'industrial';
  return storeys > 5 ? 'apartments' : 'house';
}

function estimateBlockBuilding({ lot, addresses }: Block, landUseAt: (point: PlanPoint) => string): ContextBuilding {
  const id = `estimate-${Math.round(lot.center[0])}_${Math.round(lot.center[1])}`;
  const sortedFloors = addresses.map((address) => address.floors ?? 0).sort((a, b) => a - b);
  const medianFloors = sortedFloors[Math.floor(addresses.length / 2)] ?? 0;
  const type = guessType(landUseAt(lot.center), medianFloors);
  const smallHouseM2 = MIN_AREA_M2.near; // the block stands for many houses, so its height is that of a small one
  return toContextBuilding(
    id,
    lotCorners(lot),
    Math.max(medianFloors * FLOOR_M, estimateHeightByType(type, smallHouseM2, id)),
    type,
  );
}

function toContextBuilding(id: string | number, points: Polyline, height: number, type: string): ContextBuilding {
  const [x, z] = centroid(points);
  return {
    id,
    points: points.map(roundToDecimetres),
    center: [withoutNegativeZero(Math.round(x)), withoutNegativeZero(Math.round(z))],
    height: Math.round(height * 10) / 10,
    building: type,
    ...(LIGHTING_USE_BY_TYPE[type] && { lighting_use: LIGHTING_USE_BY_TYPE[type] }),
  };
}

/**
 * Returns the areas without estimated houses: the airport's grounds, and the landmarks, towers and sports pitches that
 * the page draws from its own tables.
 */
function listReservedAreas(): Obstacle[] {
  return [
    areaObstacle(readGrounds(ICAO), CLEARANCE_M.fence),
    ...furtherFacilities.map(({ points }) => areaObstacle(points!)),
    ...unmappedTowerOutlines().map((points) => areaObstacle(points)),
    ...planLandmarks().features.flatMap((site) => [site, ...site.parts].map(({ points }) => areaObstacle(points))),
    ...planCityFeatures().map((feature) => {
      const points = feature.points.map(roundPoint);
      return isRoadOrRunway(feature)
        ? lineObstacle(points, getPavementWidth(feature) / 2 + CLEARANCE_M.road)
        : areaObstacle(points);
    }),
  ];
}

/**
 * Returns roads and railways as obstacles. Streets separate blocks even where they are too far away to be drawn.
 * Service roads do so only where they are drawn.
 */
function listRoadsAndRails(): Obstacle[] {
  const { roads, smallBridges } = chooseCityRoads();
  const drawn = [...readAirportRoads(), ...roads, ...smallBridges];
  const ways = new Set(drawn.map(({ way }) => way));
  const undrawn = readKaohsiungRoads().filter(({ way, highway }) => !ways.has(way) && highway !== 'service');
  const rails = readCityTracks(ICAO).filter(({ kind, level }) => kind !== 'pier' && level !== 'tunnel');
  return [
    ...[...drawn, ...undrawn].map(({ points, width }) => lineObstacle(points, width / 2 + CLEARANCE_M.road)),
    ...[...rails, ...readSurfaceTracks()].map(({ points }) => lineObstacle(points, CLEARANCE_M.rail)),
  ];
}

/**
 * Returns each edge of the shores as an obstacle of its own. Obstacles are looked up by their bounding boxes, and the
 * box of the whole sea would contain every point of the city.
 */
function listShores({ waterSurface }: CityGround): Obstacle[] {
  const rings = [...waterSurface, ...readAirportWater()].flat();
  return rings.flatMap((ring) => ring.map((point, i) => lineObstacle([ring.at(i - 1)!, point], CLEARANCE_M.shore)));
}
