import { distanceToSegment, type PlanPoint, type Polyline, pointInPolygon } from '../../../core/plan';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { PlanBox } from '../../placement/footprints';
import { runwaysOf } from '../runway/runways';

type Strip = PlanBox & { a: PlanPoint; b: PlanPoint; reach: number };
type Movements = Pick<AirportSceneData, 'features' | 'taxiways'>;

const USUAL_WIDTH_M = 23;
const BESIDE_M = 3;
const known = new WeakMap<Movements, Strip[]>();

/** Whether a place lies on a runway or taxiway, or just beside one. */
export function nearPavedSurface(data: Movements, [x, z]: Readonly<PlanPoint>): boolean {
  let strips = known.get(data);
  if (!strips) {
    strips = stripsOf(data);
    known.set(data, strips);
  }
  return strips.some(
    ({ a, b, reach, minX, maxX, minZ, maxZ }) =>
      x >= minX && x <= maxX && z >= minZ && z <= maxZ && distanceToSegment(a, b, x, z) <= reach,
  );
}

function stripsOf(data: Movements): Strip[] {
  const lines: { points: Polyline; width?: number }[] = [...(data.taxiways ?? []), ...runwaysOf(data)];
  return lines.flatMap(({ points, width = USUAL_WIDTH_M }) => {
    const reach = width / 2 + BESIDE_M;
    return points.slice(1).map((b, index) => {
      const a = points[index];
      return {
        a,
        b,
        reach,
        minX: Math.min(a[0], b[0]) - reach,
        maxX: Math.max(a[0], b[0]) + reach,
        minZ: Math.min(a[1], b[1]) - reach,
        maxZ: Math.max(a[1], b[1]) + reach,
      };
    });
  });
}

/** Where aircraft stand, which no centre line reaches. */
export const isOnApron = (
  { aprons = [] }: Partial<Pick<AirportSceneData, 'aprons'>>,
  [x, z]: Readonly<PlanPoint>,
): boolean => aprons.some(({ points }) => pointInPolygon(points, x, z));
