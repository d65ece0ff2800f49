import Flatbush from 'flatbush';
import {
  boundsOf,
  distanceToSegment,
  edgesOf,
  type Polyline,
  planLine,
  pointInPolygon,
  polylineLength,
  resample,
  segmentsOf,
} from '../../app/src/core/plan';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { uncoveredPieces } from '../lib/lines';

const STEP_M = 1.5;
const GUTTER_M = 0.8; // houses may overlap a road's edge by this much, because the map is no more precise
const LANE_M = 4;
// Streets are narrowed where houses overlap them, but never below this share of their width. A house that covers more
// of a street is itself mapped wrongly.
const MIN_WIDTH_SHARE = 0.5;
const MAX_ALLEY_M = 8; // streets up to this width are cut off where the houses leave no room for a lane
const MIN_LANE_TO_HOUSE_M = 1.2;
const MIN_PIECE_M = 12;

const minWidth = (width: number): number => Math.max(LANE_M, MIN_WIDTH_SHARE * width);
/** Returns how far a house must be from a street's centre line, so that the street can still have its minimum width. */
export const minHalfWidth = (width: number): number => minWidth(width) / 2 - GUTTER_M;

/**
 * Narrows each street to the space between the houses beside it, in whole metres, so that connected pieces get the same
 * width. Alleys are cut off where the houses leave no room for a lane. Roads on bridges stay as they are, because they
 * pass above the houses. `underViaducts` are obstacles such as piers, which narrow a street but never cut it off.
 */
export function fitStreetsBetweenHouses<Road extends RoadSegment>(
  roads: readonly Road[],
  houses: readonly { points: Polyline }[],
  underViaducts: readonly { points: Polyline }[] = [],
): Road[] {
  const streets = roads.map((road) => ({ road, width: road.width ?? DEFAULT_ROAD_WIDTH_M }));
  const pieces = streets
    .filter(({ road, width }) => !road.bridge && !road.tunnel && width > LANE_M)
    .flatMap((street) =>
      segmentsOf(street.road.points).map(([from, to]) => ({ street, from, to, line: planLine(from, to) })),
    );
  if (!pieces.length) return [...roads];
  const index = new Flatbush(pieces.length);
  for (const { street, from, to } of pieces) {
    const [minX, maxX, minZ, maxZ] = boundsOf([from, to], street.width / 2);
    index.add(minX, minZ, maxX, maxZ);
  }
  index.finish();
  for (const { points } of [...houses, ...underViaducts]) {
    const [minX, maxX, minZ, maxZ] = boundsOf(points);
    const nearbySegments = index.search(minX, minZ, maxX, maxZ).map((found) => pieces[found]);
    if (!nearbySegments.length) continue;
    for (const corner of edgesOf(points).flatMap((edge) => resample(edge, STEP_M).slice(1))) {
      for (const { street, line } of nearbySegments) {
        const [along, across] = line.toLocal(corner);
        const room = 2 * (Math.abs(across) + GUTTER_M);
        if (along > 0 && along < line.length && room >= minWidth(street.road.width ?? DEFAULT_ROAD_WIDTH_M)) {
          street.width = Math.min(street.width, Math.floor(room));
        }
      }
    }
  }
  const isTooNearHouse = createHouseProximityTest(houses);
  return streets.flatMap(({ road, width }) => {
    const usualWidth = road.width ?? DEFAULT_ROAD_WIDTH_M;
    const fitted = width < usualWidth ? { ...road, width, usualWidth } : road;
    if (road.bridge || road.tunnel || width > MAX_ALLEY_M) return [fitted];
    const pieces = uncoveredPieces(road.points, (point) => isTooNearHouse(...point));
    if (String(pieces) === String([road.points])) return [fitted];
    return pieces
      .filter((points) => polylineLength(points) > MIN_PIECE_M)
      .map((points, i) => ({ ...fitted, points, ...(i && { id: `${road.id}+${i}` }) }));
  });
}

function createHouseProximityTest(houses: readonly { points: Polyline }[]) {
  const index = new Flatbush(houses.length);
  for (const { points } of houses) {
    const [minX, maxX, minZ, maxZ] = boundsOf(points, MIN_LANE_TO_HOUSE_M);
    index.add(minX, minZ, maxX, maxZ);
  }
  index.finish();
  return (x: number, z: number): boolean =>
    index.search(x, z, x, z).some((found) => {
      const { points } = houses[found];
      if (pointInPolygon(points, x, z)) return true;
      return edgesOf(points).some(([from, to]) => distanceToSegment(from, to, x, z) < MIN_LANE_TO_HOUSE_M);
    });
}
