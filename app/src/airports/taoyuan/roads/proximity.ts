import { distanceToSegment, type PlanBounds } from '../../../core/plan';
import type { RoadSpan } from '../../../scene/blocks/roads/road-index';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import { roadElevations, roadWidth } from './lines';

const CELL_M = 40;
const WIDEST_MARGIN_M = 2;

/** Whether a place lies on a road or within `margin` (at most 2 m) of its edge. */
export type RoadProximity = (x: number, z: number, margin: number) => boolean;

export const isGroundRoad = ({ road, ya, yb }: RoadSpan): boolean =>
  !road.buried && Math.abs(ya) < 1 && Math.abs(yb) < 1;

/** For places in `area`; `counts` tells which pieces of the roads take part. */
export function createRoadProximity(
  roads: readonly RoadSegment[],
  area: PlanBounds,
  counts: (span: RoadSpan) => boolean,
): RoadProximity {
  const [minX, maxX, minZ, maxZ] = area;
  const columns = Math.floor((maxX - minX) / CELL_M) + 1;
  const rows = Math.floor((maxZ - minZ) / CELL_M) + 1;
  const cells = Array.from({ length: Math.max(0, columns * rows) }, (): RoadSpan[] => []);

  for (const road of roads) {
    const { points } = road;
    const heights = roadElevations(road);
    const width = roadWidth(road);
    const reach = width / 2 + WIDEST_MARGIN_M;
    for (let i = 1; i < points.length; i++) {
      const a = points[i - 1];
      const b = points[i];
      const firstRow = Math.max(0, Math.floor((Math.min(a[1], b[1]) - reach - minZ) / CELL_M));
      const lastRow = Math.min(rows - 1, Math.floor((Math.max(a[1], b[1]) + reach - minZ) / CELL_M));
      const firstColumn = Math.max(0, Math.floor((Math.min(a[0], b[0]) - reach - minX) / CELL_M));
      const lastColumn = Math.min(columns - 1, Math.floor((Math.max(a[0], b[0]) + reach - minX) / CELL_M));
      if (firstRow > lastRow || firstColumn > lastColumn) continue; // as most roads do
      const span: RoadSpan = { road, a, b, ya: heights[i - 1], yb: heights[i], width };
      if (!counts(span)) continue;
      for (let row = firstRow; row <= lastRow; row++) {
        for (let column = firstColumn; column <= lastColumn; column++) cells[row * columns + column].push(span);
      }
    }
  }

  return (x, z, margin) => {
    if (x < minX || x > maxX || z < minZ || z > maxZ) return false;
    const cell = cells[Math.floor((z - minZ) / CELL_M) * columns + Math.floor((x - minX) / CELL_M)];
    return cell.some(({ a, b, width }) => distanceToSegment(a, b, x, z) < width / 2 + margin);
  };
}
