import { type PlanPoint, signedArea } from '../../../app/src/core/plan';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import {
  bufferLines,
  closeGaps,
  intersectPolygons,
  offsetPolygons,
  subtractPolygons,
  unionPolygons,
} from '../../lib/offset';

/**
 * Area around the northern end of the terminal apron. The map draws this apron too short to meet the next one and
 * taxiway W.
 */
// biome-ignore format: corners
const SEARCH_AREA: PlanPoint[] = [[800, 1890], [900, 1944], [845, 2045], [745, 1991]];
/** Gaps up to twice this width are paved. */
const MAX_HALF_GAP_M = 45;

/**
 * Paves the largest gap between the mapped pavements in `SEARCH_AREA`. We assume that it is paved in reality, because
 * the outlines around it suggest so.
 */
export function paveLargestApronGap({ aprons, taxiways, features }: AirportSceneData) {
  const paved = unionPolygons(
    aprons.map(({ points }) => [points]),
    bufferLines(taxiways),
  );
  const buildings = features.flatMap(({ kind, points }) =>
    points && (kind === 'terminal' || kind === 'building') ? [[points]] : [],
  );
  const nearbyPavement = intersectPolygons(paved, offsetPolygons([[SEARCH_AREA]], 3 * MAX_HALF_GAP_M));
  const gaps = subtractPolygons(
    intersectPolygons(closeGaps(nearbyPavement, MAX_HALF_GAP_M), [[SEARCH_AREA]]),
    nearbyPavement,
    unionPolygons(buildings),
  );
  const [largest] = gaps.toSorted((a, b) => Math.abs(signedArea(b[0])) - Math.abs(signedArea(a[0])));
  return { status: 'visual-estimate', operational: false, polygons: [largest] };
}
