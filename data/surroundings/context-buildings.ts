import Flatbush from 'flatbush';
import type { AirportCode } from '../../app/src/core/capabilities';
import { type Polyline, polylineLength } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import type { MappedBuilding } from '../airports/mapped-buildings';
import { LIGHTING_USE_BY_TYPE, STOREYS, TYPES_BY_LAND, TYPES_BY_NAME } from './building-types';
import { seededRandom } from './hash';
import { createLandUseLookup, readLand } from './land-use';

const NEIGHBOUR_M = 120;
const PARAPET_M = 0.8;
const LIKE_NEIGHBOURS = ['house', 'apartments', 'office', 'commercial'];

/**
 * Estimates what the map lacks about buildings. The type follows from name, land use and footprint. The height is that
 * of similar measured buildings nearby, within the limits of the type, or else the usual height of the type.
 */
export function describeBuildings(
  icao: AirportCode,
  buildings: readonly MappedBuilding[],
  landUseAt = createLandUseLookup(readLand(icao)),
): ContextBuilding[] {
  const estimateHeightByNeighbours = createHeightEstimator(buildings);
  return buildings.map((building) => {
    const type = guessType(building, landUseAt(building.center));
    const neighbourHeight = estimateHeightByNeighbours(building);
    const estimated = neighbourHeight
      ? limitHeightToType(neighbourHeight, type)
      : estimateHeightByType(type, building.area, building.id);
    const height = building.height ?? estimated;
    const lightingUse = LIGHTING_USE_BY_TYPE[type] ?? 0;
    return {
      id: building.id,
      points: building.points,
      center: building.center,
      height: Math.round(height * 10) / 10,
      tags: { building: type },
      ...(lightingUse && { lighting_use: lightingUse }),
    };
  });
}

export function guessTypeByName(name: string): string | undefined {
  return name ? TYPES_BY_NAME.find(([pattern]) => pattern.test(name))?.[1] : undefined;
}

function guessType({ name, points, area }: MappedBuilding, land: string): string {
  const named = guessTypeByName(name);
  if (named) return named;
  if (points.length >= 8 && area > 60 && roundness(points, area) > 0.9) return 'storage_tank';
  if (area < 30) return 'shed';
  const byLand = TYPES_BY_LAND[land];
  if (byLand) return byLand;
  if (land === 'residential' || land === '') {
    if (area > 2500) return 'industrial';
    return area > 320 ? 'apartments' : 'house';
  }
  return area > 500 ? 'industrial' : 'house';
}

/** Compares an area with that of a circle of the same perimeter: 1 for a circle, 0.79 for a square. */
function roundness(points: Polyline, area: number): number {
  const perimeter = polylineLength([...points, points[0]]);
  return (4 * Math.PI * area) / perimeter ** 2;
}

export function estimateHeightByType(type: string, area: number, id: string): number {
  const { min, max, height: storeyHeight } = STOREYS[type] ?? STOREYS.house;
  // Larger footprints get more storeys.
  const share = Math.min(seededRandom(id) * 0.7 + Math.min(area / 1500, 0.35), 0.999);
  return (min + Math.floor(share * (max - min + 1))) * storeyHeight + PARAPET_M;
}

/**
 * Limits the neighbours' height to the usual range of the type: a temple is not as high as the bank beside it. Homes
 * and offices keep it unchanged.
 */
function limitHeightToType(neighbourHeight: number, type: string): number {
  if (LIKE_NEIGHBOURS.includes(type)) return neighbourHeight;
  const { min, max, height: storeyHeight } = STOREYS[type] ?? STOREYS.house;
  return Math.min(Math.max(neighbourHeight, min * storeyHeight), max * storeyHeight + PARAPET_M);
}

/**
 * Returns a function that estimates a building's height from similar measured buildings nearby. It returns null if
 * there are fewer than two.
 */
function createHeightEstimator(buildings: readonly MappedBuilding[]): (building: MappedBuilding) => number | null {
  const measured = buildings.filter(({ height }) => height);
  if (!measured.length) return () => null;
  const index = new Flatbush(measured.length);
  for (const { center } of measured) index.add(center[0], center[1]);
  index.finish();
  return ({ center, area, id }) => {
    const isSimilar = (candidate: number) => {
      const ratio = measured[candidate].area / area;
      return ratio > 0.4 && ratio < 2.5;
    };
    const neighbours = index.neighbors(center[0], center[1], 4, NEIGHBOUR_M, isSimilar);
    if (neighbours.length < 2) return null;
    const mean = neighbours.reduce((sum, candidate) => sum + measured[candidate].height!, 0) / neighbours.length;
    return mean * (0.9 + seededRandom(id) * 0.2);
  };
}
