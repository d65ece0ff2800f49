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

// Length of the ramps at the ends of a bridge, because the scene raises all bridges to the same height.
const RAMP_M = 100;
const MIN_FLYOVER_M = 90;

/**
 * Maximum height of buildings below a flyover. The map has no heights for them, and estimates from their neighbours
 * would be too high.
 */
const MAX_HEIGHT_BELOW_DECK_M = 6;

const endsOf = ({ points }: RoadSegment) => [points[0], points.at(-1)!];
const withoutBridge = ({ bridge: _, ...street }: RoadSegment): RoadSegment => street;

function createStreetLookup(streets: readonly RoadSegment[]): (point: PlanPoint) => RoadSegment[] {
  const entries = streets.flatMap((street) => street.points.map((point) => ({ street, key: String(point) })));
  const byPoint = groupBy(entries, ({ key }) => key);
  return (point) => byPoint.get(String(point))?.map(({ street }) => street) ?? [];
}

/** Turns bridges shorter than `MIN_FLYOVER_M` into ordinary streets, because these only cross ditches. */
export function lowerShortBridges(streets: readonly RoadSegment[]): RoadSegment[] {
  const bridgesAt = createStreetLookup(streets.filter(({ bridge }) => bridge));
  function isShort(bridge: RoadSegment): boolean {
    const joined = new Set([bridge]);
    let length = 0;
    for (const piece of joined) {
      length += polylineLength(piece.points);
      if (length >= MIN_FLYOVER_M) return false;
      for (const next of endsOf(piece).flatMap(bridgesAt)) joined.add(next);
    }
    return true;
  }
  return streets.map((street) => (street.bridge && isShort(street) ? withoutBridge(street) : street));
}

/**
 * Turns the last `RAMP_M` of each flyover into an ordinary street, which the scene can let climb. Otherwise the scene
 * would raise the whole junction at the flyover's foot, because the map shows flyovers as bridges as far as there. A
 * flyover that ends at a river bridge from `decks` also gets a ramp.
 */
export function addFlyoverRamps(streets: readonly RoadSegment[], decks: readonly RiverBridge[]): RoadSegment[] {
  const streetsAt = createStreetLookup(streets);
  const isAtDeck = (end: PlanPoint) =>
    decks.some(({ points, width }) =>
      [points[0], points.at(-1)!].some((deckEnd) => distance(deckEnd, end) < 1.2 * width),
    );
  const isOnDeck = (end: PlanPoint) =>
    taipeiRiverBridges.some(
      ({ points, width, existing }) => existing && nearestPointOnPolyline(points, end).distance < width,
    );

  function needsRamp(flyover: RoadSegment, end: PlanPoint): boolean {
    const others = streetsAt(end).filter((street) => street !== flyover);
    if (others.some(({ bridge }) => bridge)) return false;
    // If a single street continues from here and is long enough, that street climbs instead.
    const [next] = others;
    const hasRamp =
      others.length === 1 &&
      endsOf(next).some((point) => distance(point, end) === 0) &&
      polylineLength(next.points) > 0.6 * RAMP_M;
    return others.length === 0 ? isAtDeck(end) : !hasRamp;
  }

  return streets.flatMap((street) => {
    if (!street.bridge) return [street];
    const pieces: RoadSegment[] = [];
    let points = street.points;
    for (const isStart of [true, false]) {
      if (points.length === 0 || !needsRamp(street, endsOf(street)[isStart ? 0 : 1])) continue;
      const fromEnd = (line: Polyline) => (isStart ? line : [...line].reverse());
      const [ramp, rest] = cutLineAt(fromEnd(points), RAMP_M);
      if (isOnDeck(ramp.at(-1)!)) continue;
      pieces.push(withoutBridge({ ...street, points: fromEnd(ramp) }));
      points = fromEnd(rest);
    }
    return points.length > 0 ? [...pieces, { ...street, points }] : pieces;
  });
}

/** Lowers the buildings that a flyover crosses, so that they fit below its deck. */
export function lowerUnderFlyovers<House extends { points: Polyline; height?: number }>(
  houses: readonly House[],
  streets: readonly RoadSegment[],
): House[] {
  const index = indexRings(houses.map(({ points }) => points));
  const crossed = new Set<House>();
  for (const [x, z] of streets.filter(({ bridge }) => bridge).flatMap(({ points }) => resample(points, 5))) {
    for (const houseIndex of index.search(x, z, x, z)) {
      if (pointInPolygon(houses[houseIndex].points, x, z)) crossed.add(houses[houseIndex]);
    }
  }
  return houses.map((house) =>
    crossed.has(house)
      ? { ...house, height: Math.min(MAX_HEIGHT_BELOW_DECK_M, house.height ?? MAX_HEIGHT_BELOW_DECK_M) }
      : house,
  );
}
