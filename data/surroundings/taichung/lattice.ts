import { boundsOf, type PlanBounds, type PolygonSet } from '../../../app/src/core/plan';
import { intersectPolygons } from '../../lib/offset';
import { rectangle } from '../land-and-water';
import { STEP_M } from './extent';

const STEP = STEP_M.near;

/**
 * Cuts surfaces along the lines and diagonals of the fine grid, where the terrain has its edges. So each piece is flat.
 */
export function cutAlongGrid(polygons: PolygonSet): PolygonSet {
  return polygons.flatMap((rings) => {
    const [minX, maxX, minZ, maxZ] = boundsOf(rings[0]);
    return cutWithin([rings], [gridLineBefore(minX), gridLineAfter(maxX), gridLineBefore(minZ), gridLineAfter(maxZ)]);
  });
}

const gridLineBefore = (position: number) => Math.floor(position / STEP) * STEP;
const gridLineAfter = (position: number) => Math.ceil(position / STEP) * STEP;

function cutWithin(surface: PolygonSet, [minX, maxX, minZ, maxZ]: PlanBounds): PolygonSet {
  if (!surface.length) return [];
  const middle = (from: number, to: number) => from + Math.floor((to - from) / STEP / 2) * STEP;
  const cutParts = (...parts: PlanBounds[]) =>
    parts.flatMap((part) => cutWithin(intersectPolygons(surface, rectangle(part)), part));
  if (maxX - minX > STEP && maxX - minX >= maxZ - minZ) {
    return cutParts([minX, middle(minX, maxX), minZ, maxZ], [middle(minX, maxX), maxX, minZ, maxZ]);
  }
  if (maxZ - minZ > STEP)
    return cutParts([minX, maxX, minZ, middle(minZ, maxZ)], [minX, maxX, middle(minZ, maxZ), maxZ]);
  const [[[a, b, c, d]]] = rectangle([minX, maxX, minZ, maxZ]);
  return [...intersectPolygons(surface, [[[a, b, d]]]), ...intersectPolygons(surface, [[[b, c, d]]])];
}
