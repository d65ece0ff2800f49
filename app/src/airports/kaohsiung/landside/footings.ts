import { MathUtils } from 'three';
import { edgesOf, type PlanPoint, rangeInclusive } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { kaohsiungLandsideLayout } from './layout-table';

const STEP_M = 0.5;
const ROW_M = 4;

/**
 * Finds a position for a pier, in metres along its road, as close as possible to `idealAlong`. The pier's footings,
 * which are squares along the scene's axes, must not stand in the lanes below. Returns undefined if lanes fill the
 * whole stretch.
 */
export function findPierPosition(
  idealAlong: number,
  [from, to]: readonly [from: number, to: number],
  footingM: number,
  footingsAt: (along: number) => readonly PlanPoint[],
): number | undefined {
  const offsetsFromIdeal = rangeInclusive(0, to - from, STEP_M);
  const positions = offsetsFromIdeal.flatMap((metres) => [idealAlong + metres, idealAlong - metres]);
  return positions.find((along) => {
    const isOnStretch = along >= from && along <= to;
    return isOnStretch && footingsAt(along).every((footing) => isClearOfLanes(footing, footingM / 2));
  });
}

const isClearOfLanes = ([x, z]: PlanPoint, halfSide: number): boolean =>
  BOTH_SIDES.every((signX) => BOTH_SIDES.every((signZ) => !isOnAsphalt(x + signX * halfSide, z + signZ * halfSide)));

type Edge = readonly [from: PlanPoint, to: PlanPoint];
let edgesByRow: Map<number, Edge[]> | undefined;

/**
 * Whether a point lies on the asphalt. The asphalt has thousands of edges, so only those in the point's row of the
 * scene are tested.
 */
function isOnAsphalt(x: number, z: number): boolean {
  edgesByRow ??= groupEdgesByRow(kaohsiungLandsideLayout.asphalt.flat().flatMap(edgesOf));
  const edgesInRow = edgesByRow.get(Math.floor(z / ROW_M)) ?? [];
  let isInside = false; // changes at each edge between the point and the eastern end of the scene
  for (const [[fromX, fromZ], [toX, toZ]] of edgesInRow) {
    const [startsSouth, endsSouth] = [fromZ > z, toZ > z];
    if (startsSouth === endsSouth) continue;
    const isEdgeToTheEast = x < MathUtils.mapLinear(z, fromZ, toZ, fromX, toX);
    if (isEdgeToTheEast) isInside = !isInside;
  }
  return isInside;
}

function groupEdgesByRow(edges: readonly Edge[]): Map<number, Edge[]> {
  const rows = new Map<number, Edge[]>();
  for (const edge of edges) {
    const [[, fromZ], [, toZ]] = edge;
    const firstRow = Math.floor(Math.min(fromZ, toZ) / ROW_M);
    const lastRow = Math.floor(Math.max(fromZ, toZ) / ROW_M);
    for (let row = firstRow; row <= lastRow; row++) rows.set(row, [...(rows.get(row) ?? []), edge]);
  }
  return rows;
}
