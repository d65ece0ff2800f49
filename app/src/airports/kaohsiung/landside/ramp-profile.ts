import { MathUtils } from 'three';
import type { ElevatedRoadPath } from '../scene-data';

/** OSM ways of the road that climbs to the departures level, and of its exit in front of the domestic terminal. */
export const DEPARTURE_RAMP_WAY = 119613284;
const EXIT_RAMP_WAY = 119613275;

const DOMESTIC_DECK = { y: 4.25, fromPoint: 1, toPoint: 3 };
const EXIT_LIFT_M = 0.25;
const RAMP = { narrowM: 12, wideM: 24, widensFromY: 10, widestFromY: 12 };

/** Returns the width of the departure road, which widens as it climbs to the kerb of the international terminal. */
export function rampWidthAt(height: number): number {
  const share = MathUtils.clamp(MathUtils.inverseLerp(RAMP.widensFromY, RAMP.widestFromY, height), 0, 1);
  return MathUtils.lerp(RAMP.narrowM, RAMP.wideM, share);
}

/**
 * Corrects the heights of two roads: the departure road, so that it passes the domestic terminal at the level of the
 * terminal's upper walkway, and its exit ramp, so that it still meets the departure road. Other roads stay as they are.
 */
export function correctRampElevations(path: ElevatedRoadPath): ElevatedRoadPath {
  const way = path.source?.way;
  const lastPoint = path.elevations_m.length - 1;
  const elevations = path.elevations_m.map((height, i) => {
    const isAtDomesticTerminal = i >= DOMESTIC_DECK.fromPoint && i <= DOMESTIC_DECK.toPoint;
    if (way === DEPARTURE_RAMP_WAY && isAtDomesticTerminal) return DOMESTIC_DECK.y;
    const liftOfExit = EXIT_LIFT_M * (1 - i / lastPoint); // decreases to 0 at the end of the ramp
    return way === EXIT_RAMP_WAY ? height + liftOfExit : height;
  });
  return { ...path, elevations_m: elevations };
}
