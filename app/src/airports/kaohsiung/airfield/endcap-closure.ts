import type { Material, Mesh, Object3D } from 'three';
import { convexHull } from '../../../aircraft/placement/grown-hull';
import { isPlanPoint, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData, Taxiway } from '../../../scene/contracts/scene-data';
import { addFlatPolygon } from '../kit/meshes';
import { isPaved } from './paved-taxiways';

/**
 * Taxiways J and H meet at `point`, at an angle, which leaves a wedge of grass between their paved strips. The wedge is
 * paved only while both taxiways match this record, which was checked against the chart. `end` is true if a taxiway's
 * last point lies at `point`, and false if its first one does. `adjacent` is the taxiway's next point.
 */
const jhEndcapReview = Object.freeze({
  id: 'J-H-ENDCAP',
  point: [1476.87, 221.41],
  paths: [
    { id: 'TWY-OSM-501300389', ref: 'J', width: 35, end: true, adjacent: [1490.12, 220.99] },
    { id: 'TWY-OSM-526614741', ref: 'H', width: 30, end: false, adjacent: [1456.92, 220.81] },
  ],
  chart_date: '2026-10-01',
  chart_sha256: null, // the project has no copy of the chart
  official_coordinate: null,
  operational_permission: null,
  navigation_ready: false,
  status: 'derived-rendered-endcap-closure-not-surveyed-pavement-or-navigation-permission',
} as const);

/**
 * The wedge between the ends of two taxiways that meet at an angle. `caps` are the corners of both ends, `polygon` is
 * the outline around them.
 */
export type EndcapFootprint = { caps: Polyline; polygon: Polyline; method: string };
type Airfield = Pick<AirportSceneData, 'meta' | 'taxiways'>;
type ReviewedTaxiway = (typeof jhEndcapReview.paths)[number];
const ABOVE_TAXIWAYS_M = 0.001;
const METHOD =
  'convex hull of the two actual rendered end cross-sections at one original shared coordinate;no width or source-point change';

/**
 * Returns the wedge between taxiways J and H, or null if the map data of either differs from the record
 * `jhEndcapReview`.
 */
function computeEndcapFootprint({ meta, taxiways }: Airfield): EndcapFootprint | null {
  if (meta.icao !== 'RCKH') return null;
  const cornersOfBothEnds: PlanPoint[] = [];
  for (const reviewedTaxiway of jhEndcapReview.paths) {
    const taxiway = taxiways.find(({ id }) => id === reviewedTaxiway.id);
    if (!taxiway || !isUnchangedSinceReview(taxiway, reviewedTaxiway) || !isPaved(taxiway)) return null;
    cornersOfBothEnds.push(...cornersAtJunction(taxiway.points, reviewedTaxiway));
  }
  return { caps: cornersOfBothEnds, polygon: convexHull(cornersOfBothEnds), method: METHOD };
}

function isUnchangedSinceReview({ points, ref, width }: Taxiway, reviewed: ReviewedTaxiway): boolean {
  if (!Array.isArray(points) || points.length < 2 || !points.every(isPlanPoint)) return false;
  if (ref !== reviewed.ref || width !== reviewed.width) return false;
  const { end: isLastPointAtJunction } = reviewed;
  const [junction, nextPoint] = isLastPointAtJunction ? points.toReversed() : points;
  return isSame(junction, jhEndcapReview.point) && isSame(nextPoint, reviewed.adjacent);
}

/** Returns the two corners of a taxiway's paved strip at the end where it joins the other taxiway. */
function cornersAtJunction(points: Polyline, { width, end: isLastPointAtJunction }: ReviewedTaxiway): PlanPoint[] {
  const corners = ribbonCorners(points, width, surfaceLayerHeights.taxiway);
  const [rightX, , rightZ, leftX, , leftZ] = isLastPointAtJunction ? corners.subarray(-6) : corners;
  return [
    [rightX, rightZ],
    [leftX, leftZ],
  ];
}

/**
 * Paves the wedge between the ends of taxiways J and H. Returns null if they have changed in the map data, because the
 * wedge might not fit them any more.
 */
export function buildEndcapClosure(airfield: Object3D, data: Airfield, pavement: Material): Mesh | null {
  const wedge = computeEndcapFootprint(data);
  if (!wedge) return null;
  const height = surfaceLayerHeights.taxiway + ABOVE_TAXIWAYS_M;
  const pavedWedge = addFlatPolygon(airfield, 'reviewed-J-H-endcap-closure', wedge.polygon, height, pavement);
  if (!pavedWedge) return null;
  pavedWedge.userData = { review: jhEndcapReview, footprint: wedge };
  return pavedWedge;
}

const isSame = (a: PlanPoint, b: PlanPoint): boolean => a[0] === b[0] && a[1] === b[1];
