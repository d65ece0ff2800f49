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

// The scene lifts every bridge to one deck height, and every street that touches its ends climbs to it over this length.
const RAMP_M = 100;
const MIN_FLYOVER_M = 90;

/** The map knows no heights of what is built under a flyover, and its neighbours are towers. */
const UNDER_DECK_M = 6;

const endsOf = ({ points }: RoadSegment) => [points[0], points.at(-1)!];
const onGround = ({ bridge: _, ...street }: RoadSegment): RoadSegment => street;

function meetings(streets: readonly RoadSegment[]): (point: PlanPoint) => RoadSegment[] {
  const visits = streets.flatMap((street) => street.points.map((point) => ({ street, key: String(point) })));
  const byPoint = groupBy(visits, ({ key }) => key);
  return (point) => byPoint.get(String(point))?.map(({ street }) => street) ?? [];
}

/** A bridge over a ditch is no flyover. */
export function groundShortBridges(streets: readonly RoadSegment[]): RoadSegment[] {
  const bridgesAt = meetings(streets.filter(({ bridge }) => bridge));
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
  return streets.map((street) => (street.bridge && isShort(street) ? onGround(street) : street));
}

/**
 * A flyover is mapped as a bridge down to the junction at its foot, which would be lifted with all its streets. So its
 * last stretch becomes a street, and that climbs. The same where it comes down to a deck that the scene lays itself.
 */
export function landFlyovers(streets: readonly RoadSegment[], decks: readonly RiverBridge[]): RoadSegment[] {
  const streetsAt = meetings(streets);
  const isAtDeck = (end: PlanPoint) =>
    decks.some(({ points, width }) =>
      [points[0], points.at(-1)!].some((deckEnd) => distance(deckEnd, end) < 1.2 * width),
    );
  const isOnDeck = (end: PlanPoint) =>
    taipeiRiverBridges.some(
      ({ points, width, existing }) => existing && nearestPointOnPolyline(points, end).distance < width,
    );

  function lands(flyover: RoadSegment, end: PlanPoint): boolean {
    const others = streetsAt(end).filter((street) => street !== flyover);
    if (others.some(({ bridge }) => bridge)) return false;
    // One street that goes on for long enough is the ramp itself.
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
      if (points.length === 0 || !lands(street, endsOf(street)[isStart ? 0 : 1])) continue;
      const inOrder = (line: Polyline) => (isStart ? line : [...line].reverse());
      const [ramp, rest] = cutLineAt(inOrder(points), RAMP_M);
      if (isOnDeck(ramp.at(-1)!)) continue;
      pieces.push(onGround({ ...street, points: inOrder(ramp) }));
      points = inOrder(rest);
    }
    return points.length > 0 ? [...pieces, { ...street, points }] : pieces;
  });
}

/** A house that a flyover crosses ends below its deck. */
export function lowerUnderFlyovers<House extends { points: Polyline; height?: number }>(
  houses: readonly House[],
  streets: readonly RoadSegment[],
): House[] {
  const index = indexRings(houses.map(({ points }) => points));
  const crossed = new Set<House>();
  for (const [x, z] of streets.filter(({ bridge }) => bridge).flatMap(({ points }) => resample(points, 5))) {
    for (const found of index.search(x, z, x, z)) {
      if (pointInPolygon(houses[found].points, x, z)) crossed.add(houses[found]);
    }
  }
  return houses.map((house) =>
    crossed.has(house) ? { ...house, height: Math.min(UNDER_DECK_M, house.height ?? UNDER_DECK_M) } : house,
  );
}
