import { MathUtils } from 'three';
import { distancesAlong, type Polyline, planLine, pointAlongPolyline } from '../../../core/plan';
import type { ElevatedRoadPath } from '../scene-data';
import { DEPARTURE_RAMP_WAY, rampWidthAt } from './ramp-profile';

/**
 * The centre line of an elevated road, with a height and a width for each point. `stations` are the distances of the
 * points from the start of the line.
 */
export type Deck = {
  points: Polyline;
  heights: readonly number[];
  widths: readonly number[];
  stations: readonly number[];
};

const RAMP_FOOT = { length: 15, width: 7 };

export function createDeck({ points, elevations_m: heights, width, source }: ElevatedRoadPath): Deck {
  const deck = { points, heights, widths: points.map(() => width), stations: distancesAlong(points) };
  return source?.way === DEPARTURE_RAMP_WAY ? buildDepartureRampRibbon(deck) : deck;
}

/**
 * Widens the departure road towards the kerb in front of the hall. At both ends it is as wide as the roads on the
 * ground.
 */
function buildDepartureRampRibbon(mappedDeck: Deck): Deck {
  const length = mappedDeck.stations.at(-1)!;
  const stations = [...mappedDeck.stations, RAMP_FOOT.length, length - RAMP_FOOT.length].sort((a, b) => a - b);
  const crossSections = stations.map((along) => locateOnDeck(mappedDeck, along));
  return {
    stations,
    points: crossSections.map(({ point }) => point),
    heights: crossSections.map(({ height }) => height),
    widths: crossSections.map(({ height }, i) => {
      const share = Math.min(1, Math.min(stations[i], length - stations[i]) / RAMP_FOOT.length);
      return MathUtils.lerp(RAMP_FOOT.width, rampWidthAt(height), share);
    }),
  };
}

export function locateOnDeck({ points, heights, widths, stations }: Deck, along: number) {
  const { point, segment: i } = pointAlongPolyline(points, along, stations);
  const share = MathUtils.inverseLerp(stations[i], stations[i + 1], along);
  return {
    point,
    height: MathUtils.lerp(heights[i], heights[i + 1], share),
    width: MathUtils.lerp(widths[i], widths[i + 1], share),
    line: planLine(points[i], points[i + 1]),
  };
}
