import { BufferAttribute, type BufferGeometry } from 'three';
import type { PlanBounds } from '../../../core/plan';
import {
  buildingHeight,
  type ContextBuilding,
  classifyBuilding,
  type FacadeKind,
  facadeSeedCode,
  resolveRoofMaterial,
} from './classes';
import { findBuildingFrontEdge, SHORTEST_WALL_M } from './footprints';
import { roofReviewProfiles } from './palettes';

/** The seed holds the roof's material, too; only selected buildings show their facade. */
export type FacadeMeta = [height: number, seed: number, kind: FacadeKind, selected: 0 | 1];

export function computeFacadeMeta(building: ContextBuilding, selected = true): FacadeMeta {
  const facade = classifyBuilding(building);
  const seed = facadeSeedCode(building, resolveRoofMaterial(building, facade));
  return [buildingHeight(building), seed, facade.kind, selected ? 1 : 0];
}

/** Counts the lower limits in and the upper ones out, so that neighbouring areas share no building. */
export function insideFacadeBounds(
  { center: [x, z] }: Pick<ContextBuilding, 'center'>,
  [minX, maxX, minZ, maxZ]: PlanBounds = [2000, 3000, 6000, 7000],
): boolean {
  return x >= minX && x < maxX && z >= minZ && z < maxZ;
}

/** Says where on a reviewed roof each vertex lies: 0 to 1 along and across the front, then the roof's profile. */
export function applyRoofReview(geometry: BufferGeometry, building: ContextBuilding): BufferGeometry {
  const position = geometry.getAttribute('position');
  const review = new Float32Array(position.count * 3);
  const profile = roofReviewProfiles[building.id];
  const measure = profile && frontFrame(building);
  if (measure) {
    const corners = building.points.map(([x, z]) => measure(x, z));
    const [along, across] = [0, 1].map((axis) => rangeOf(corners.map((corner) => corner[axis]!))) as [Range, Range];
    for (let vertex = 0; vertex < position.count; vertex += 1) {
      const [u, v] = measure(position.getX(vertex), position.getZ(vertex));
      review.set([(u - along.least) / along.extent, (v - across.least) / across.extent, profile], vertex * 3);
    }
  }
  return geometry.setAttribute('contextRoofReview', new BufferAttribute(review, 3));
}

/** Writes what the facade shader reads onto the block that `buildPrismGeometry` made of the building's own ring. */
export function applyFacadeAttributes(
  geometry: BufferGeometry,
  building: ContextBuilding,
  selected: boolean,
): BufferGeometry {
  const { points } = building;
  const position = geometry.getAttribute('position');
  const meta = new Float32Array(position.count * 4);
  const local = new Float32Array(position.count * 3);
  const facts = computeFacadeMeta(building, selected);
  for (let vertex = 0; vertex < position.count; vertex += 1) meta.set(facts, vertex * 4);

  const measure = frontFrame(building);
  points.forEach(([x, z], corner) => {
    if (measure) local.set(measure(x, z), corner * 3);
  });
  let wall = points.length;
  points.forEach(([x, z], corner) => {
    const [endX, endZ] = points[(corner + 1) % points.length]!;
    const length = Math.hypot(endX - x, endZ - z);
    if (length < SHORTEST_WALL_M) return;
    const height = position.getY(wall + 2) - position.getY(wall);
    local.set([0, 0, 1, length, 0, 1, 0, height, 1, length, height, 1], wall * 3);
    wall += 4;
  });

  geometry.setAttribute('contextFacadeMeta', new BufferAttribute(meta, 4));
  geometry.setAttribute('contextFacadeLocal', new BufferAttribute(local, 3));
  geometry.userData['facadeSelected'] = selected;
  return applyRoofReview(geometry, building);
}

/** Measures places in metres along the building's front and out of it, from the front's middle. */
function frontFrame(building: ContextBuilding): ((x: number, z: number) => [number, number]) | null {
  const front = findBuildingFrontEdge(building);
  if (!front) return null;
  const [[middleX, middleZ], [outX, outZ]] = [front.point, front.normal];
  return (x, z) => [(z - middleZ) * outX - (x - middleX) * outZ, (x - middleX) * outX + (z - middleZ) * outZ];
}

type Range = { least: number; extent: number };

function rangeOf(values: readonly number[]): Range {
  const least = Math.min(...values);
  return { least, extent: Math.max(...values) - least || 1 };
}
