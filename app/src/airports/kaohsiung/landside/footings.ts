import { MathUtils } from 'three';
import { edgesOf, type PlanPoint, rangeInclusive } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { kaohsiungLandsideLayout } from './layout-table';

const STEP_M = 0.5;
const ROW_M = 4;

/**
 * Finds a position for a pier, in metres along its road, as close as possible to the one where it is due. Its footings
 * must not stand in the lanes below. Returns undefined if lanes fill the whole stretch. Footings are squares along the
 * scene's axes.
 */
export function findPierPosition(
  dueAlong: number,
  [from, to]: readonly [from: number, to: number],
  footingM: number,
  footingsAt: (along: number) => readonly PlanPoint[],
): number | undefined {
  return rangeInclusive(0, to - from, STEP_M)
    .flatMap((offset) => [dueAlong + offset, dueAlong - offset])
    .find(
      (along) => along >= from && along <= to && footingsAt(along).every((foot) => isClearOfLanes(foot, footingM / 2)),
    );
}

const isClearOfLanes = ([x, z]: PlanPoint, halfSide: number): boolean =>
  BOTH_SIDES.every((signX) => BOTH_SIDES.every((signZ) => !isOnAsphalt(x + signX * halfSide, z + signZ * halfSide)));

type Edge = readonly [from: PlanPoint, to: PlanPoint];
let edgesByRow: Map<number, Edge[]> | undefined;

/**
 * Whether a point lies on the asphalt. The asphalt has thousands of edges, so only those that cross the point's row are
 * tested.
 */
function isOnAsphalt(x: number, z: number): boolean {
  edgesByRow ??= groupEdgesByRow(kaohsiungLandsideLayout.asphalt.flat().flatMap(edgesOf));
  const crossed = edgesByRow
    .get(Math.floor(z / ROW_M))
    ?.filter(([a, b]) => a[1] > z !== b[1] > z && x < MathUtils.mapLinear(z, a[1], b[1], a[0], b[0]));
  return (crossed?.length ?? 0) % 2 === 1;
}

function groupEdgesByRow(edges: readonly Edge[]): Map<number, Edge[]> {
  const rows = new Map<number, Edge[]>();
  for (const edge of edges) {
    const [low, high] = [edge[0][1], edge[1][1]].sort((a, b) => a - b).map((z) => Math.floor(z / ROW_M));
    for (let row = low; row <= high; row++) rows.set(row, [...(rows.get(row) ?? []), edge]);
  }
  return rows;
}
