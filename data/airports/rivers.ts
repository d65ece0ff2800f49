import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, PolygonSet } from '../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../frames';
import type { PlanRectangle } from '../lib/core-bounds';
import { merge, without } from '../lib/offset';
import { insideRing, openRing, ringArea, simplifyRing } from '../lib/plan';
import { readMap } from '../lib/sources';
import { rectangle } from '../surroundings/land-and-water';
import { linesOf, polygonsOf } from '../surroundings/map-shapes';

const BANK_TOLERANCE_M = 1.5;
const SMALLEST_M2 = 2000;

/** Rivers as far as the map draws their banks, as one surface. It calls many of their pieces lakes. */
export function readRivers(icao: AirportCode): PolygonSet {
  const project = projectorOf(icao);
  const mapped = readMap<{ class: string }>(`osm/${icao.toLowerCase()}-water.geojson.gz`);
  const courses = mapped
    .filter(({ properties }) => properties.class === 'river')
    .flatMap(({ geometry }) => linesOf(geometry).flat())
    .map(project);
  const areas = mapped
    .flatMap(({ properties, geometry }) => polygonsOf(geometry).map((rings) => ({ kind: properties.class, rings })))
    .map(({ kind, rings }) => ({ kind, rings: rings.map((ring) => openRing(ring.map(project))) }))
    .filter(({ kind, rings: [outline] }) => kind === 'river' || courses.some((place) => insideRing(place, outline)));
  return merge(areas.map(({ rings }) => rings))
    .map((rings) => rings.map(thin).filter((ring) => ring !== null))
    .filter(([outline]) => outline && Math.abs(ringArea(outline)) > SMALLEST_M2);
}

const thin = (ring: PlanPoint[]) => simplifyRing(openRing(ring), BANK_TOLERANCE_M);

/** The dry ground inside a rectangle. */
export function groundBeside(water: PolygonSet, bounds: PlanRectangle): PolygonSet {
  return without(rectangle(bounds), water);
}
