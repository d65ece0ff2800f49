import type { Material, Mesh, Object3D } from 'three';
import { convexHull } from '../../../aircraft/placement/grown-hull';
import { isPlanPoint, type PlanPoint, type Polyline, ribbonCorners } from '../../../core/plan';
import { surfaceLayerHeights } from '../../../scene/blocks/geometry/surface-geometry';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import { addFlatRing } from '../kit/meshes';
import { isPaved } from './paved-taxiways';

/**
 * The ends of taxiways J and H, which meet at an angle. This leaves a wedge of grass between their strips, to be paved.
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

export type EndcapFootprint = { caps: Polyline; polygon: Polyline; method: string };

type Airfield = Pick<AirportSceneData, 'meta' | 'taxiways'>;

const ABOVE_TAXIWAYS_M = 0.001;
const METHOD =
  'convex hull of the two actual rendered end cross-sections at one original shared coordinate;no width or source-point change';

/** Returns the polygon that fills the wedge, or null if either taxiway differs from the reviewed one. */
function computeEndcapFootprint({ meta, taxiways }: Airfield): EndcapFootprint | null {
  if (meta.icao !== 'RCKH') return null;
  const caps: PlanPoint[] = [];
  for (const { id, ref, width, end, adjacent } of jhEndcapReview.paths) {
    const taxiway = taxiways.find((candidate) => candidate.id === id);
    if (!taxiway || !Array.isArray(taxiway.points) || taxiway.points.length < 2) return null;
    const { points } = taxiway;
    const [tip, neighbour] = end ? points.toReversed() : points;
    const isReviewed =
      points.every(isPlanPoint) &&
      taxiway.ref === ref &&
      taxiway.width === width &&
      isSame(tip, jhEndcapReview.point) &&
      isSame(neighbour, adjacent);
    if (!isReviewed || !isPaved(taxiway)) return null;
    const corners = ribbonCorners(points, width, surfaceLayerHeights.taxiway);
    const [leftX, , leftZ, rightX, , rightZ] = end ? corners.subarray(-6) : corners;
    caps.push([leftX, leftZ], [rightX, rightZ]);
  }
  return { caps, polygon: convexHull(caps), method: METHOD };
}

export function buildEndcapClosure(airfield: Object3D, data: Airfield, material: Material): Mesh | null {
  const footprint = computeEndcapFootprint(data);
  const height = surfaceLayerHeights.taxiway + ABOVE_TAXIWAYS_M;
  const mesh = footprint && addFlatRing(airfield, 'reviewed-J-H-endcap-closure', footprint.polygon, height, material);
  if (!mesh) return null;
  mesh.userData = { review: jhEndcapReview, footprint };
  return mesh;
}

const isSame = (a: PlanPoint, b: PlanPoint): boolean => a[0] === b[0] && a[1] === b[1];
