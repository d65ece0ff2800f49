import { nearestPointOnPolyline, type Polyline, pointInPolygon, resample, signedArea } from '../../app/src/core/plan';
import { indexRings } from './land-use';
import { createOverlapTest } from './metro-room';

type Line = { points: Polyline };

const THROUGH_ROAD = /^(motorway|trunk|primary|secondary|tertiary)/;
const TOLERANCE_M = 1;
// Maximum length of street or track inside a building. Some overlap is allowed, because mapped lines can be off by the
// width of a lane.
const MAX_OVERLAP_M = 12;
const HOUSE = { maxM2: 700, fromMiddleM: 1.2 };

export const isThroughRoad = (kind: string): boolean => THROUGH_ROAD.test(kind);

/**
 * Finds buildings that would block a street or a track:
 * - halls and stations that span it in reality, because buildings are drawn as solid blocks
 * - small houses that reach the middle of a street
 * Large buildings that only reach the middle are kept, and the street is bent around them.
 */
export function findBlockingBuildings<Building extends Line>(
  buildings: readonly Building[],
  streets: readonly Line[],
  tracks: readonly Line[] = [],
): Set<Building> {
  const index = indexRings(buildings.map(({ points }) => points));
  const overlapsM = new Map<Building, number>(); // metres of street and track inside each building
  for (const [x, z] of [...tracks, ...streets].flatMap(({ points }) => resample(points, 1))) {
    for (const found of index.search(x, z, x, z)) {
      const building = buildings[found];
      const { points } = building;
      const isInside =
        pointInPolygon(points, x, z) && nearestPointOnPolyline([...points, points[0]], [x, z]).distance > TOLERANCE_M;
      if (isInside) overlapsM.set(building, (overlapsM.get(building) ?? 0) + 1);
    }
  }
  const spansStreetOrTrack = (building: Building) => (overlapsM.get(building) ?? 0) > MAX_OVERLAP_M;
  const isSmall = ({ points }: Building) => Math.abs(signedArea(points)) < HOUSE.maxM2;
  const reachesMiddleOfStreet = createOverlapTest(
    streets.flatMap(({ points }) => resample(points, 1).map((point) => ({ point, clearance: HOUSE.fromMiddleM }))),
  );
  return new Set(
    buildings.filter(
      (building) => spansStreetOrTrack(building) || (isSmall(building) && reachesMiddleOfStreet(building.points)),
    ),
  );
}
