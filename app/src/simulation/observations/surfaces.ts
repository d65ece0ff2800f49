import type { TaichungSurroundingsData } from '../../airports/taichung/surroundings/data';
import { boundsOf, distanceToSegment, type PlanPoint, type Polyline, pointInPolygon } from '../../core/plan';
import { createPlanCells } from '../../ground/routing/plan-cells';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

export type SurfaceKind = 'apron' | 'taxiway' | 'runway';
/** Returns the surface under a point, or null off the pavement. */
export type SurfaceAt = (point: PlanPoint) => SurfaceKind | null;

type Strip = { kind: SurfaceKind; a: PlanPoint; b: PlanPoint; half: number };

const CELL_M = 100;
const DEFAULT_WIDTH_M = 23;
const SHOULDER_M = 3;

/**
 * Returns a function that finds the surface under a point. Where surfaces overlap, aprons win over taxiways, and
 * taxiways over runways.
 */
export function createSurfaceIndex(
  data: Pick<AirportSceneData, 'aprons' | 'features'>,
  context: Pick<TaichungSurroundingsData, 'taxiways'>,
): SurfaceAt {
  const cells = createPlanCells(CELL_M, () => ({ aprons: [] as Polyline[], strips: [] as Strip[] }));
  for (const { points } of data.aprons)
    for (const cell of cells.overlapping(boundsOf(points))) cell.aprons.push(points);

  function addCorridor(
    kind: SurfaceKind,
    { points = [], width = DEFAULT_WIDTH_M }: { points?: Polyline; width?: number },
  ) {
    const half = width / 2 + SHOULDER_M;
    for (let index = 1; index < points.length; index++) {
      const strip = { kind, a: points[index - 1], b: points[index], half };
      for (const cell of cells.overlapping(boundsOf([strip.a, strip.b], half))) cell.strips.push(strip);
    }
  }
  for (const taxiway of context.taxiways) addCorridor('taxiway', taxiway);
  for (const feature of data.features) if (feature.kind === 'runway') addCorridor('runway', feature);

  return (point) => {
    const x = point[0];
    const z = point[1];
    const cell = cells.at(x, z);
    if (!cell) return null;
    for (const ring of cell.aprons) if (pointInPolygon(ring, x, z)) return 'apron';
    for (const { kind, a, b, half } of cell.strips) if (distanceToSegment(a, b, x, z) < half) return kind;
    return null;
  };
}
