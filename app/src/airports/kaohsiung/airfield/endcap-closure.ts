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

/** The wedge. `caps` are the corners of both paved strips where they meet, `polygon` is the outline around them. */
export type EndcapFootprint = { caps: Polyline; polygon: Polyline; method: string };
type Airfield = Pick<AirportSceneData, 'meta' | 'taxiways'>;
type ExpectedTaxiway = (typeof jhEndcapReview.paths)[number];
const ABOVE_TAXIWAYS_M = 0.001;
const METHOD =
  'convex hull of the two actual rendered end cross-sections at one original shared coordinate;no width or source-point change';

/**
 * Returns the polygon that paves the wedge between both taxiways, or null if one of them differs from the checked data.
 */
function computeEndcapFootprint({ meta, taxiways }: Airfield): EndcapFootprint | null {
  if (meta.icao !== 'RCKH') return null;
  const { paths: taxiwaysThatMeet } = jhEndcapReview;
  const pavementCorners: PlanPoint[] = [];
  for (const expectedTaxiway of taxiwaysThatMeet) {
    const taxiway = taxiways.find(({ id }) => id === expectedTaxiway.id);
    if (!taxiway || !isUnchanged(taxiway, expectedTaxiway) || !isPaved(taxiway)) return null;
    pavementCorners.push(...pavementCornersAtEnd(taxiway.points, expectedTaxiway));
  }
  const outlineOfGap = convexHull(pavementCorners);
  return { caps: pavementCorners, polygon: outlineOfGap, method: METHOD };
}

function isUnchanged({ points, ref, width }: Taxiway, expected: ExpectedTaxiway): boolean {
  if (!Array.isArray(points) || points.length < 2 || !points.every(isPlanPoint)) return false;
  if (ref !== expected.ref || width !== expected.width) return false;
  const { end: meetsAtLastPoint, adjacent: expectedNextPoint } = expected;
  const [meetingPoint, nextPoint] = meetsAtLastPoint ? points.toReversed() : points;
  return isSame(meetingPoint, jhEndcapReview.point) && isSame(nextPoint, expectedNextPoint);
}

/** Returns both corners of a taxiway's paved strip where it meets the other taxiway. */
function pavementCornersAtEnd(points: Polyline, { width, end: meetsAtLastPoint }: ExpectedTaxiway): PlanPoint[] {
  const corners = ribbonCorners(points, width, surfaceLayerHeights.taxiway);
  const [rightX, , rightZ, leftX, , leftZ] = meetsAtLastPoint ? corners.subarray(-6) : corners;
  return [
    [rightX, rightZ],
    [leftX, leftZ],
  ];
}

/** Paves the wedge between the ends of taxiways J and H. Returns null if one of the taxiways has changed. */
export function buildEndcapClosure(airfield: Object3D, data: Airfield, pavement: Material): Mesh | null {
  const gapBetweenTaxiways = computeEndcapFootprint(data);
  if (!gapBetweenTaxiways) return null;
  const { polygon } = gapBetweenTaxiways;
  const height = surfaceLayerHeights.taxiway + ABOVE_TAXIWAYS_M;
  const pavedGap = addFlatPolygon(airfield, 'reviewed-J-H-endcap-closure', polygon, height, pavement);
  if (!pavedGap) return null;
  pavedGap.userData = { review: jhEndcapReview, footprint: gapBetweenTaxiways };
  return pavedGap;
}

const isSame = (a: PlanPoint, b: PlanPoint): boolean => a[0] === b[0] && a[1] === b[1];
