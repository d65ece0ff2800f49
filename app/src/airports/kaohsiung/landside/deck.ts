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

const RAMP_FOOT = { length: 15, width: 7 };

export function createDeck({ points, elevations_m: heights, width, source }: ElevatedRoadPath): Deck {
  const deck = { points, heights, widths: points.map(() => width), distances: distancesAlong(points) };
  return source?.way === DEPARTURE_RAMP_WAY ? buildDepartureRampRibbon(deck) : deck;
}

/**
 * Returns the departure road's deck with other widths: it widens towards the kerb in front of the hall, and at both
 * ends it is as wide as the roads on the ground.
 */
function buildDepartureRampRibbon(mappedDeck: Deck): Deck {
  const length = mappedDeck.distances.at(-1)!;
  const distances = [...mappedDeck.distances, RAMP_FOOT.length, length - RAMP_FOOT.length].sort((a, b) => a - b);
  const crossSections = distances.map((along) => locateOnDeck(mappedDeck, along));
  const widths = crossSections.map(({ height }, i) => {
    const distanceToEnd = Math.min(distances[i], length - distances[i]);
    return MathUtils.lerp(RAMP_FOOT.width, rampWidthAt(height), Math.min(1, distanceToEnd / RAMP_FOOT.length));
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
