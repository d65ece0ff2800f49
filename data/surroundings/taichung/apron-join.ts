import { type PlanPoint, signedArea } from '../../../app/src/core/plan';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import { bufferLines, intersectPolygons, offsetPolygons, subtractPolygons, unionPolygons } from '../../lib/offset';

/** Round the northern end of the terminal apron, where the map lets it stop short of its neighbour and of taxiway W. */
// biome-ignore format: corners
const WINDOW: PlanPoint[] = [[800, 1890], [900, 1944], [845, 2045], [745, 1991]];
/** A gap that is less than twice as wide is taken for paved. */
const CLOSES_M = 45;

/** The gap between the mapped pavements there. An estimate: nothing but their outlines speaks for it. */
export function joinAprons({ aprons, taxiways, features }: AirportSceneData) {
  const paved = unionPolygons(
    aprons.map(({ points }) => [points]),
    bufferLines(taxiways),
  );
  const built = features.flatMap(({ kind, points }) =>
    points && (kind === 'terminal' || kind === 'building') ? [[points]] : [],
  );
  const near = intersectPolygons(paved, offsetPolygons([[WINDOW]], 3 * CLOSES_M));
  const gaps = subtractPolygons(
    intersectPolygons(offsetPolygons(offsetPolygons(near, CLOSES_M), -CLOSES_M), [[WINDOW]]),
    near,
    unionPolygons(built),
  );
  const [largest] = gaps.toSorted((a, b) => Math.abs(signedArea(b[0])) - Math.abs(signedArea(a[0])));
  return { status: 'visual-estimate', operational: false, polygons: [largest] };
}
