import { boundsOf, distanceToSegment, type PlanPoint, pointInPolygon, stepsOf } from '../../../core/plan';
import { createPlanCells } from '../../../ground/routing/plan-cells';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { runwaysOf } from '../runway/runways';

type Strip = { a: PlanPoint; b: PlanPoint; reach: number };

const USUAL_WIDTH_M = 23;
const BESIDE_M = 3;
const CELL_M = 100;

/** Tells whether a place lies on a runway or taxiway, or just beside one. */
export function nearPavedSurface(
  data: Pick<AirportSceneData, 'features' | 'taxiways'>,
): (point: Readonly<PlanPoint>) => boolean {
  const cells = createPlanCells(CELL_M, (): Strip[] => []);
  for (const { points, width = USUAL_WIDTH_M } of [...(data.taxiways ?? []), ...runwaysOf(data)]) {
    const reach = width / 2 + BESIDE_M;
    for (const [a, b] of stepsOf(points)) {
      const strip = { a, b, reach };
      for (const cell of cells.under(boundsOf([a, b], reach))) cell.push(strip);
    }
  }
  return ([x, z]) => cells.at(x, z)?.some(({ a, b, reach }) => distanceToSegment(a, b, x, z) <= reach) ?? false;
}

/** Where aircraft stand, which no centre line reaches. */
export const isOnApron = (
  { aprons = [] }: Partial<Pick<AirportSceneData, 'aprons'>>,
  [x, z]: Readonly<PlanPoint>,
): boolean => aprons.some(({ points }) => pointInPolygon(points, x, z));
