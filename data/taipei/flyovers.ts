import { type RiverBridge, taipeiRiverBridges } from '../../app/src/airports/songshan/city/tables';
import { groupBy } from '../../app/src/core/group-by';
import {
  distance,
  nearestPointOnPolyline,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  polylineLength,
  resample,
} from '../../app/src/core/plan';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { cutLineAt } from '../lib/lines';
import { indexRings } from '../surroundings/land-use';

// Length of the ramp at each end of a bridge. The same for all, because the scene raises all bridges to the same
// height.
const RAMP_M = 100;
const MIN_FLYOVER_M = 90;

/**
 * Maximum height of buildings below a flyover. The map has no heights for them, and estimates from their neighbours
 * would be too high.
 */
const MAX_HEIGHT_BELOW_DECK_M = 6;

const endsOf = ({ points }: { points: Polyline }): [PlanPoint, PlanPoint] => [points[0], points.at(-1)!];
const withoutBridge = ({ bridge: _, ...street }: RoadSegment): RoadSegment => street;

/** Returns a function that finds all streets that have exactly this point. */
function createStreetLookup(streets: readonly RoadSegment[]): (point: PlanPoint) => RoadSegment[] {
  const entries = streets.flatMap((street) => street.points.map((point) => ({ street, point: String(point) })));
  const entriesByPoint = groupBy(entries, ({ point }) => point);
  return (point) => entriesByPoint.get(String(point))?.map(({ street }) => street) ?? [];
}

/** Turns bridges shorter than `MIN_FLYOVER_M` into ordinary streets, because these only cross ditches. */
export function lowerShortBridges(streets: readonly RoadSegment[]): RoadSegment[] {
  const bridgesAt = createStreetLookup(streets.filter(({ bridge }) => bridge));
  function isShort(bridge: RoadSegment): boolean {
    const connectedPieces = new Set([bridge]);
    let length = 0;
    // The loop also visits the pieces that it adds to the set.
    for (const piece of connectedPieces) {
      length += polylineLength(piece.points);
      if (length >= MIN_FLYOVER_M) return false;
      for (const neighbour of endsOf(piece).flatMap(bridgesAt)) connectedPieces.add(neighbour);
    }
    return true;
  }
  return streets.map((street) => (street.bridge && isShort(street) ? withoutBridge(street) : street));
}

/**
 * Turns the last `RAMP_M` of a flyover into an ordinary street wherever it comes down to a junction or to one of
 * `bridgesToBuild`, the river bridges whose decks the scene builds. The scene slopes such a street up to the flyover.
 * The map marks flyovers as bridges right down to the junction, so the scene would otherwise raise the junction, too.
 */
export function addFlyoverRamps(
  streets: readonly RoadSegment[],
  bridgesToBuild: readonly RiverBridge[],
): RoadSegment[] {
  const streetsAt = createStreetLookup(streets);
  const touchesRiverBridgeEnd = (point: PlanPoint) =>
    bridgesToBuild.some((bridge) => endsOf(bridge).some((end) => distance(end, point) < 1.2 * bridge.width));

  function needsRamp(flyover: RoadSegment, end: PlanPoint): boolean {
    const neighbours = streetsAt(end).filter((street) => street !== flyover);
    if (neighbours.length === 0) return touchesRiverBridgeEnd(end);
    if (neighbours.some(({ bridge }) => bridge)) return false;
    // If a single street continues from here and is long enough, that street climbs instead.
    const [neighbour] = neighbours;
    const hasNeighbourRoomForRamp =
      neighbours.length === 1 &&
      endsOf(neighbour).some((point) => distance(point, end) === 0) &&
      polylineLength(neighbour.points) > 0.6 * RAMP_M;
    return !hasNeighbourRoomForRamp;
  }

  return streets.flatMap((street) => {
    if (!street.bridge) return [street];
    const ramps: RoadSegment[] = [];
    let deckPoints = street.points;
    for (const isStart of [true, false]) {
      if (deckPoints.length === 0 || !needsRamp(street, endsOf(street)[isStart ? 0 : 1])) continue;
      const orderFromEnd = (line: Polyline) => (isStart ? line : line.toReversed());
      const [ramp, remainingDeck] = cutLineAt(orderFromEnd(deckPoints), RAMP_M);
      if (isOnMappedRiverBridge(ramp.at(-1)!)) continue;
      ramps.push(withoutBridge({ ...street, points: orderFromEnd(ramp) }));
      deckPoints = orderFromEnd(remainingDeck);
    }
    return deckPoints.length > 0 ? [...ramps, { ...street, points: deckPoints }] : ramps;
  });
}

const isOnMappedRiverBridge = (point: PlanPoint): boolean =>
  taipeiRiverBridges.some(
    ({ points, width, existing: hasMappedDeck }) =>
      hasMappedDeck && nearestPointOnPolyline(points, point).distance < width,
  );

/** Lowers the buildings that a flyover crosses, so that they fit below its deck. */
export function lowerHousesUnderFlyovers<House extends { points: Polyline; height?: number }>(
  houses: readonly House[],
  streets: readonly RoadSegment[],
): House[] {
  const houseSearch = indexRings(houses.map(({ points }) => points));
  const housesBelow = new Set<House>();
  const flyovers = streets.filter(({ bridge }) => bridge);
  for (const [x, z] of flyovers.flatMap(({ points }) => resample(points, 5))) {
    for (const index of houseSearch.search(x, z, x, z)) {
      if (pointInPolygon(houses[index].points, x, z)) housesBelow.add(houses[index]);
    }
  }
  return houses.map((house) => {
    if (!housesBelow.has(house)) return house;
    return { ...house, height: Math.min(MAX_HEIGHT_BELOW_DECK_M, house.height ?? Infinity) };
  });
}
