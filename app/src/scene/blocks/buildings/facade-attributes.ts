import type { BufferGeometry } from 'three';
import type { PlanBounds } from '../../../core/plan';
import { getOrAddAttribute } from '../geometry/vertex-attributes';
import {
  type ContextBuilding,
  classifyBuilding,
  type FacadeKind,
  getBuildingHeight,
  packRandomSeedAndRoof,
  resolveRoofMaterial,
} from './classes';
import { findBuildingFrontEdge, MIN_WALL_M } from './footprints';
import { roofReviewProfiles } from './palettes';

/** Data of a building for the facade shader. Buildings without a detailed facade have plain walls. */
export type FacadeMeta = [height: number, seedAndRoof: number, kind: FacadeKind, hasDetailedFacade: 0 | 1];

export function computeFacadeMeta(building: ContextBuilding, hasDetailedFacade = true): FacadeMeta {
  const facade = classifyBuilding(building);
  const seedAndRoof = packRandomSeedAndRoof(building, resolveRoofMaterial(building, facade));
  return [getBuildingHeight(building), seedAndRoof, facade.kind, hasDetailedFacade ? 1 : 0];
}

/** The area that `insideFacadeBounds` uses by default: [minX, maxX, minZ, maxZ] in scene metres. */
const DEFAULT_AREA_WITH_FACADES: PlanBounds = [2000, 3000, 6000, 7000];

/**
 * Whether a building's centre lies in the area whose buildings have complete facades. Includes the minimum but not the
 * maximum, so that neighbouring areas share no building.
 */
export function insideFacadeBounds(
  { center: [x, z] }: Pick<ContextBuilding, 'center'>,
  areaWithFacades: PlanBounds = DEFAULT_AREA_WITH_FACADES,
): boolean {
  const [minX, maxX, minZ, maxZ] = areaWithFacades;
  return x >= minX && x < maxX && z >= minZ && z < maxZ;
}

/**
 * Adds the vertex attribute from which the facade shader draws roofs with a pattern of their own (see
 * `roofReviewProfiles`). The attribute holds the position on the roof (0 to 1 along its width and depth) and the number
 * of the pattern. For all other roofs it holds zeros. Changes only the vertices from `first` up to, but not including,
 * `end`.
 */
export function applyRoofReview(
  geometry: BufferGeometry,
  building: ContextBuilding,
  first = 0,
  end = geometry.getAttribute('position').count,
): BufferGeometry {
  const roofAttributes = getOrAddAttribute(geometry, 'contextRoofReview', Float32Array, 3);
  const roofProfile = roofReviewProfiles[building.id];
  if (!roofProfile) return geometry;
  const toFrontCoordinates = createFrontCoordinateConverter(building);
  if (!toFrontCoordinates) return geometry;
  const position = geometry.getAttribute('position');
  const corners = building.points.map(([x, z]) => toFrontCoordinates(x, z));
  const widthRange = getRange(corners.map(([along]) => along));
  const depthRange = getRange(corners.map(([, out]) => out));
  for (let vertex = first; vertex < end; vertex += 1) {
    const [along, out] = toFrontCoordinates(position.getX(vertex), position.getZ(vertex));
    const widthShare = (along - widthRange.min) / widthRange.extent;
    const depthShare = (out - depthRange.min) / depthRange.extent;
    roofAttributes.set([widthShare, depthShare, roofProfile], vertex * 3);
  }
  return geometry;
}

/** Writes the attributes of the facade shader for a building, whose vertices start at `first`. */
export function applyFacadeAttributes(
  geometry: BufferGeometry,
  building: ContextBuilding,
  hasDetailedFacade: boolean,
  first = 0,
): BufferGeometry {
  const { points } = building;
  const position = geometry.getAttribute('position');
  const meta = getOrAddAttribute(geometry, 'contextFacadeMeta', Float32Array, 4);
  const local = getOrAddAttribute(geometry, 'contextFacadeLocal', Float32Array, 3);

  const toFrontCoordinates = createFrontCoordinateConverter(building);
  let end = first;
  for (const [x, z] of points) {
    if (toFrontCoordinates) local.set(toFrontCoordinates(x, z), end * 3);
    end += 1;
  }
  for (let corner = 0; corner < points.length; corner += 1) {
    const [x, z] = points[corner]!;
    const [endX, endZ] = points[(corner + 1) % points.length]!;
    const length = Math.hypot(endX - x, endZ - z);
    if (length < MIN_WALL_M) continue;
    const span = position.getY(end + 2) - position.getY(end);
    local.set([0, 0, 1, length, 0, 1, 0, span, 1, length, span, 1], end * 3);
    end += 4;
  }
  const [height, seedAndRoof, kind, detailedFacadeFlag] = computeFacadeMeta(building, hasDetailedFacade);
  for (let at = first * 4; at < end * 4; at += 4) {
    meta[at] = height;
    meta[at + 1] = seedAndRoof;
    meta[at + 2] = kind;
    meta[at + 3] = detailedFacadeFlag;
  }

  return applyRoofReview(geometry, building, first, end);
}

/**
 * Returns a function that converts a position in the scene to a position relative to the building's front: metres along
 * the front from its middle, and metres out from it.
 */
function createFrontCoordinateConverter(
  building: ContextBuilding,
): ((x: number, z: number) => [alongFront: number, outFromFront: number]) | null {
  const front = findBuildingFrontEdge(building);
  if (!front) return null;
  const [[middleX, middleZ], [outX, outZ]] = [front.point, front.normal];
  return (x, z) => {
    const [dx, dz] = [x - middleX, z - middleZ];
    const along = dz * outX - dx * outZ;
    const out = dx * outX + dz * outZ;
    return [along, out];
  };
}

function getRange(values: readonly number[]): { min: number; extent: number } {
  const min = Math.min(...values);
  return { min, extent: Math.max(...values) - min || 1 };
}
