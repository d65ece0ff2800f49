import type { FacilityRecord } from '../../../app/src/airports/taichung/surroundings/data';
import {
  boundsOf,
  centroid,
  distance,
  edgesOf,
  midpoint,
  nearestPointOnPolyline,
  type Polyline,
  pointInPolygon,
  signedArea,
} from '../../../app/src/core/plan';
import type { AirportSceneData } from '../../../app/src/scene/contracts/scene-data';
import type { MappedBuilding } from '../../airports/mapped-buildings';
import { round2, roundPoint } from '../../lib/plan';
import type { LandPatch } from '../land-use';
import { MAP_SNAPSHOT_TIME, wayNumberOf } from './extent';

/**
 * Which halls of unknown use are drawn as hangars: at most `max`, which have at least `minM2` and are near a pavement.
 * Hangars have rectangular roofs, so the hall must cover at least `minCoverage` of the rectangle around it.
 */
const LIKELY_HANGARS = { max: 25, minM2: 400, besidePavementM: 280, minCoverage: 0.97 };
/** Maximum distance from the middle of the door side to the pavement. */
const MAX_DOOR_TO_PAVEMENT_M = 25;
/**
 * The map has no heights. A hangar's height is estimated as `ofSpan` times its roof's span, within `min` and `max`
 * metres.
 */
const HEIGHT = { min: 8, max: 20, ofSpan: 0.3 };

/**
 * Returns the hangars and aircraft shelters from the map, and then large buildings that are probably hangars: first
 * those with a side next to a taxiway or apron, then the largest of the others.
 */
export function findHangars(
  buildings: readonly MappedBuilding[],
  land: readonly LandPatch[],
  { meta, taxiways, aprons }: AirportSceneData,
): FacilityRecord[] {
  const mappedHangarCentres = land.filter(({ use }) => use === 'hangar').map(({ rings }) => centroid(rings[0]));
  const inside = buildings.filter(({ center }) => pointInPolygon(meta.airport_boundary.points, ...center));
  const isShelterOrMappedHangar = ({ name, points }: MappedBuilding) =>
    name === 'Shelter' || mappedHangarCentres.some((center) => pointInPolygon(points, ...center));
  const isBesidePavement = ({ points }: MappedBuilding) =>
    [...taxiways, ...aprons].some((pavement) =>
      points.some(
        (corner) => nearestPointOnPolyline(pavement.points, corner).distance < LIKELY_HANGARS.besidePavementM,
      ),
    );
  const pavementLines = [...taxiways, ...aprons.map(({ points }) => ({ points: [...points, points[0]] }))];
  /** Returns the index of the rectangle's side where aircraft enter, if it is next to a pavement. */
  function findDoorSideIndex(rectangle: Polyline): number | undefined {
    const distances = edgesOf(rectangle).map(([from, to]) =>
      Math.min(...pavementLines.map(({ points }) => nearestPointOnPolyline(points, midpoint(from, to)).distance)),
    );
    const nearest = Math.min(...distances);
    return nearest < MAX_DOOR_TO_PAVEMENT_M ? distances.indexOf(nearest) : undefined;
  }
  function toHangar({ id, name, points, center, area }: MappedBuilding): FacilityRecord {
    const rectangle = fitRectangle(points);
    const span = Math.min(distance(rectangle[0], rectangle[1]), distance(rectangle[1], rectangle[2]));
    return {
      id: wayNumberOf(id) ?? id,
      kind: 'hangar',
      ...(name && { name }),
      points,
      center,
      height: Math.round(Math.min(HEIGHT.max, Math.max(HEIGHT.min, span * HEIGHT.ofSpan))),
      rectangle,
      rectangle_coverage: Math.min(1, round2(area / Math.abs(signedArea(rectangle)))),
      door_side: findDoorSideIndex(rectangle),
      timestamp: MAP_SNAPSHOT_TIME,
    };
  }
  const likely = inside
    .filter((building) => !isShelterOrMappedHangar(building) && !building.name && building.area >= LIKELY_HANGARS.minM2)
    .filter(({ area, points }) => area > LIKELY_HANGARS.minCoverage * Math.abs(signedArea(fitRectangle(points))))
    .filter(isBesidePavement)
    .sort((one, other) => other.area - one.area)
    .map((one) => ({ ...toHangar(one), kind_estimated: true }))
    .sort((one, other) => Number(hasDoorSide(other)) - Number(hasDoorSide(one)))
    .slice(0, LIKELY_HANGARS.max);
  return [...inside.filter(isShelterOrMappedHangar).map(toHangar), ...likely];
}

const hasDoorSide = ({ door_side: side }: FacilityRecord): boolean => side !== undefined;

/** Returns the smallest rectangle around a ring that is parallel to one of its edges. */
export function fitRectangle(ring: Polyline): Polyline {
  const rectangles = ring.map((from, index) => {
    const to = ring[(index + 1) % ring.length];
    const turn = Math.atan2(to[1] - from[1], to[0] - from[0]);
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    const [minU, maxU, minV, maxV] = boundsOf(ring.map(([x, z]) => [x * cos + z * sin, z * cos - x * sin]));
    const toPoint = (u: number, v: number) => roundPoint([u * cos - v * sin, u * sin + v * cos]);
    return [toPoint(minU, minV), toPoint(maxU, minV), toPoint(maxU, maxV), toPoint(minU, maxV)];
  });
  return rectangles.reduce((smallest, rectangle) =>
    signedArea(rectangle) < signedArea(smallest) ? rectangle : smallest,
  );
}
