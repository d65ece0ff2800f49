import { MathUtils } from 'three';
import { distancesAlong, type Polyline, planLine, pointAlongPolyline } from '../../../core/plan';
import type { ElevatedRoadPath } from '../scene-data';
import { DEPARTURE_RAMP_WAY, rampWidthAt } from './ramp-profile';

/**
 * The centre line of an elevated road, with a height and a width for each point. `distances` are those of the points
 * from the start of the line.
 */
export type Deck = {
  points: Polyline;
  heights: readonly number[];
  widths: readonly number[];
  distances: readonly number[];
};

const RAMP_END = { length: 15, width: 7 };

export function createDeck({ points, elevations_m: heights, width, source }: ElevatedRoadPath): Deck {
  const deck = { points, heights, widths: points.map(() => width), distances: distancesAlong(points) };
  return source?.way === DEPARTURE_RAMP_WAY ? buildDepartureRampRibbon(deck) : deck;
}

/**
 * Returns the deck of the departure road with other widths: it widens in front of the international terminal, and at
 * both ends it is as wide as the roads on the ground.
 */
function buildDepartureRampRibbon(deckOfEqualWidth: Deck): Deck {
  const length = deckOfEqualWidth.distances.at(-1)!;
  const distances = [...deckOfEqualWidth.distances, RAMP_END.length, length - RAMP_END.length].sort((a, b) => a - b);
  const crossSections = distances.map((along) => locateOnDeck(deckOfEqualWidth, along));
  const widths = crossSections.map(({ height }, i) => {
    const distanceToEnd = Math.min(distances[i], length - distances[i]);
    return MathUtils.lerp(RAMP_END.width, rampWidthAt(height), Math.min(1, distanceToEnd / RAMP_END.length));
  });
  return {
    distances,
    points: crossSections.map(({ point }) => point),
    heights: crossSections.map(({ height }) => height),
    widths,
  };
}

/** Returns the centre, height, width and direction of a deck at a distance from its start. */
export function locateOnDeck({ points, heights, widths, distances }: Deck, along: number) {
  const { point, segment: i } = pointAlongPolyline(points, along, distances);
  const share = MathUtils.inverseLerp(distances[i], distances[i + 1], along);
  return {
    point,
    height: MathUtils.lerp(heights[i], heights[i + 1], share),
    width: MathUtils.lerp(widths[i], widths[i + 1], share),
    line: planLine(points[i], points[i + 1]),
  };
}
