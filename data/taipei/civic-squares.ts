/*
 * Turns mapped land, paths and water into flat polygons for a fixed list of city squares. A square
 * without a site gets only its paths, cut to its extent. For the others, mapped shapes are clipped
 * to the site, and layers are then subtracted in order: paving from paths, then paths and pools
 * from lawns. Every resulting layer is finally rid of tiny pieces and closed.
 */
import type { CivicSquare } from '../../app/src/airports/songshan/city/tables';
import { type PlanBounds, type PolygonSet, type Polyline, signedArea } from '../../app/src/core/plan';
import { splitAtHoles } from '../airports/pavements';
import { readCityLand, readCityPaths, readCityWaterAreas } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { bufferLines, intersectPolygons, subtractPolygons, unionPolygons } from '../lib/offset';
import { ringsOf, type Shape } from '../lib/packing';
import { closeRings } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';
import { outlinesOf, tidyRing } from './outlines';

type SquarePlan = {
  name: string;
  /**
   * Minimum and maximum x, then minimum and maximum z: [528, 899, 3188, 3540] spans 371 m by 352
   * m.
   */
  extent: PlanBounds;
  /** Name of the mapped site that contains the square's paving, lawns and pools. Without it, only paths are drawn. */
  site?: string;
  /** Estimated paving, which the map lacks. */
  paved?: PlanBounds;
  pools?: true;
};

const SQUARES: readonly SquarePlan[] = [
  { name: '中正紀念堂 · 自由廣場與民主大道', extent: [-3551, -3144, 3619, 3944], site: 'cks-park' },
  {
    name: '國父紀念館 · 中山文化園區',
    extent: [528, 899, 3188, 3540],
    site: 'sun-yat-sen-park',
    paved: [708, 860, 3235, 3460],
    pools: true,
  },
  { name: '臺北車站 · 站前與出入口步道', extent: [-3769, -3536, 2494, 2599] },
];
const PATH_M = 3;
const MIN_AREA_M2 = 8;

export function civicSquareTable(): CivicSquare[] {
  const land = readCityLand('RCSS');
  const mappedPaths = readCityPaths('RCSS');
  const waters = readCityWaterAreas('RCSS');
  return SQUARES.map(({ name, extent, site, paved, pools: hasPools }) => {
    // One point inside is enough to keep a shape whole. The intersections further down cut off
    // what reaches beyond.
    const isInExtent = ({ points }: Shape) => points.some((point) => isWithin(point, extent));
    const pathLines = mappedPaths.filter((path) => isInExtent(path) && !path.level);
    const pathSurfaces = bufferLines(pathLines.map(({ points }) => ({ points, width: PATH_M })));
    if (!site) {
      const paths = intersectPolygons(pathSurfaces, rectangle(extent));
      return { name, paving: [], paths: tidyAndCloseRings(paths), gardens: [], pools: [] };
    }

    const siteArea = intersectPolygons(rectangle(extent), [[outlinesOf(site)[0].points]]);
    const clipToSite = (shapes: readonly Shape[]) =>
      intersectPolygons(unionPolygons(shapes.filter(isInExtent).map(ringsOf)), siteArea);
    const mappedPaving = clipToSite(land.filter(({ use }) => use === 'square'));
    // The estimated rectangle is added after clipping, so it is not cut to the site and must be
    // chosen to lie within it.
    const paving = unionPolygons(mappedPaving, paved ? rectangle(paved) : []);
    const paths = subtractPolygons(intersectPolygons(pathSurfaces, siteArea), paving);
    const pools = hasPools ? clipToSite(waters) : [];
    const lawns = clipToSite(land.filter(({ use, detail }) => use === 'grass' && detail !== 'park'));
    // Each ring becomes a polygon of its own, so gardens have no hole rings.
    const gardens = splitAtHoles(subtractPolygons(lawns, paths, pools)).map((ring) => [ring]);
    return {
      name,
      paving: tidyAndCloseRings(paving),
      paths: tidyAndCloseRings(paths),
      gardens: tidyAndCloseRings(gardens),
      pools: tidyAndCloseRings(pools),
    };
  });
}

/** Removes small areas and holes, simplifies the rings, and repeats the first point of each at its end. */
function tidyAndCloseRings(polygons: PolygonSet): PolygonSet {
  const isLargeEnough = (ring: Polyline) => Math.abs(signedArea(ring)) > MIN_AREA_M2;
  // Without this step, a tiny polygon would stay in the set as an empty list of rings.
  const largeAreas = polygons.filter(([outline]) => isLargeEnough(outline));
  // `tidyRing` is wrapped because `map` would otherwise pass the ring's index as the tolerance: 1
  // m for the first hole.
  return closeRings(largeAreas.map((rings) => rings.filter(isLargeEnough).map((ring) => tidyRing(ring))));
}
