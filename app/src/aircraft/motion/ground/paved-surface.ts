import { distanceToSegment, type PlanPoint, pointInPolygon, segmentsOf } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { runwaysOf } from '../runway/runways';
import { createPlanGrid } from './plan-grid';

type Strip = { a: PlanPoint; b: PlanPoint; reach: number };

const USUAL_WIDTH_M = 23;
const BESIDE_M = 3;

/** Returns a function that tests whether a point lies on a runway or taxiway, or just beside one. */
export function nearPavedSurface(
  data: Pick<AirportSceneData, 'features' | 'taxiways'>,
): (point: Readonly<PlanPoint>) => boolean {
  const strips = createPlanGrid<Strip>();
  for (const { points, width = USUAL_WIDTH_M } of [...(data.taxiways ?? []), ...runwaysOf(data)]) {
    const reach = width / 2 + BESIDE_M;
    for (const [a, b] of segmentsOf(points)) strips.addBox(a, b, reach, { a, b, reach });
  }
  const isNearPavedSurface = ([x, z]: Readonly<PlanPoint>) =>
    strips.entriesAt(x, z).some(({ a, b, reach }) => distanceToSegment(a, b, x, z) <= reach);
  return isNearPavedSurface;
}

/** Whether a point lies on an apron. Aircraft may park there far from all centre lines. */
export const isOnApron = (
  { aprons = [] }: Partial<Pick<AirportSceneData, 'aprons'>>,
  [x, z]: Readonly<PlanPoint>,
): boolean => aprons.some(({ points }) => pointInPolygon(points, x, z));
