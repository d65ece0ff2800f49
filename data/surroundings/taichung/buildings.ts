import { nearestPointOnPolyline, type PlanPoint, type PolygonSet, pointInPolygon } from '../../../app/src/core/plan';
import type { ContextBuilding } from '../../../app/src/scene/blocks/buildings/classes';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { type MappedBuilding, measureBuildings } from '../../airports/mapped-buildings';
import { estimateHeight } from '../../airports/named-buildings';
import { type Address, readCityTracks } from '../../lib/city-map';
import { isWithin } from '../../lib/core-bounds';
import { describeBuildings } from '../context-buildings';
import { planHouses } from '../houses';
import { createLandUseLookup, type LandPatch } from '../land-use';
import { isInTownArea, NEAR_BOUNDS } from './extent';
import { findHangars } from './facilities';
import type { MappedRoad } from './roads';
import type { StreetRoads } from './street-roads';

type Ground = {
  houses: StreetRoads['houses'];
  land: readonly LandPatch[];
  addresses: readonly Address[];
  roads: readonly MappedRoad[];
  /** Water and pavements, where no house can stand. */
  occupiedAreas: PolygonSet;
};

const FLOOR_M = 3.3;
const MAX_ESTIMATED_HEIGHT_M = 14;
const CARPORT = { fromAisleM: 18, heightM: 3.4 };
const KERB_M = 0.8;
const FROM_TRACK_M = 7;
/**
 * Outside the towns near the airfield, only large or high buildings are kept, such as those of the port, the industrial
 * parks and the distant town of Dajia.
 */
const FAR_OFF = { fromM2: 4000, fromHeightM: 40 };

/**
 * Returns the mapped buildings, with hangars listed separately, and estimated houses at house numbers without a
 * building.
 */
export function planBuildings(
  airport: AirportSceneData,
  { houses: mappedHouses, land, addresses, roads, occupiedAreas }: Ground,
) {
  const seen = new Set<string>();
  const mapped = measureBuildings(
    mappedHouses.flatMap(({ id, name, points, height, levels, floors }) => {
      if (!id || seen.has(id) || !isWithin(points[0], NEAR_BOUNDS)) return [];
      seen.add(id);
      return [{ id, name, points, height: height ?? (levels ?? floors ?? 0) * FLOOR_M }];
    }),
  ).filter(
    ({ center, area, height }) =>
      isInTownArea(center) || area >= FAR_OFF.fromM2 || (height ?? 0) >= FAR_OFF.fromHeightM,
  );

  const aisles = roads.filter(({ service }) => service === 'parking_aisle');
  const isCarport = ({ name, center }: MappedBuilding) =>
    !name && aisles.some(({ points }) => nearestPointOnPolyline(points, center).distance < CARPORT.fromAisleM);
  /**
   * Corrects estimated heights. The usual rules are made for cities and would produce blocks of flats here. Real blocks
   * of flats have floors in their addresses, from which their height is known.
   */
  function correctEstimates(contextBuilding: ContextBuilding, mappedBuilding: MappedBuilding): ContextBuilding {
    const { height, center } = mappedBuilding;
    if (height) return contextBuilding;
    if (pointInPolygon(airport.meta.airport_boundary.points, ...center)) {
      return { ...contextBuilding, height: estimateHeight(mappedBuilding, 'building') };
    }
    if (isCarport(mappedBuilding))
      return { ...contextBuilding, height: CARPORT.heightM, tags: { building: 'garages' } };
    return { ...contextBuilding, height: Math.min(contextBuilding.height!, MAX_ESTIMATED_HEIGHT_M) };
  }
  const facilities = findHangars(mapped, land, airport);
  const hangars = new Set(facilities.map(({ points }) => points));
  const others = mapped.filter(({ points }) => !hangars.has(points));
  const plain = describeBuildings('RCMQ', others).map((contextBuilding, index) =>
    correctEstimates(contextBuilding, others[index]),
  );
  const outlines = [
    airport.meta.airport_boundary.points,
    ...mapped.map(({ points }) => points),
    ...occupiedAreas.map(([outline]) => outline),
  ];
  const tracks = readCityTracks('RCMQ').filter(({ level }) => level !== 'tunnel');
  const houses = planHouses({
    addresses: addresses.filter(({ point }) => isInTownArea(point)),
    streets: roads.map(({ points }) => points),
    obstacles: [
      ...roads.map(({ points, width }) => ({ points, clearance: width / 2 + KERB_M, closed: false })),
      ...tracks.map(({ points }) => ({ points, clearance: FROM_TRACK_M, closed: false })),
      ...outlines.map((points) => ({ points, clearance: KERB_M, closed: true })),
    ],
    landUseAt: createLandUseLookup(land),
  });
  return { buildings: [...plain, ...houses.map(roundHouse)], facilities };
}

const roundToDecimetres = ([x, z]: PlanPoint): PlanPoint => [Math.round(x * 10) / 10, Math.round(z * 10) / 10];

/** Rounds the coordinates of a house. They are only estimated, and fewer decimals compress better. */
const roundHouse = (house: ContextBuilding): ContextBuilding => ({
  ...house,
  points: house.points.map(roundToDecimetres),
  center: [Math.round(house.center[0]), Math.round(house.center[1])],
});
