import type { AirportCode } from '../../app/src/core/capabilities';
import {
  type PlanBounds,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  signedArea,
  withoutClosingPoint,
} from '../../app/src/core/plan';
import { readNearWaterAreas, readNearWaterLines } from '../lib/airport-map';
import { subtractPolygons, unionPolygons } from '../lib/offset';
import { ringsOf } from '../lib/packing';
import { simplifyRing } from '../lib/plan';
import { rectangle } from '../surroundings/land-and-water';

const BANK_TOLERANCE_M = 1.5;
const MIN_AREA_M2 = 2000;

/** Returns all rivers with mapped banks as one surface. The map has many of their parts as lakes. */
export function readRivers(icao: AirportCode): PolygonSet {
  const riverPoints = readNearWaterLines(icao).flatMap(({ kind, points }) => (kind === 'river' ? points : []));
  const areas = readNearWaterAreas(icao).filter(
    ({ kind, points }) => kind === 'river' || riverPoints.some((point) => pointInPolygon(points, ...point)),
  );
  return unionPolygons(areas.map(ringsOf))
    .map((rings) => rings.map(simplifyBank).filter((ring) => ring !== null))
    .filter(([outline]) => outline && Math.abs(signedArea(outline)) > MIN_AREA_M2);
}

const simplifyBank = (ring: Polyline) => simplifyRing(withoutClosingPoint(ring), BANK_TOLERANCE_M);

/** Returns the area of a rectangle that is not covered by water. */
export function subtractWater(water: PolygonSet, bounds: PlanBounds): PolygonSet {
  return subtractPolygons(rectangle(bounds), water);
}
