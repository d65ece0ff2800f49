import { MathUtils } from 'three';
import type { ElevatedRoadPath } from '../scene-data';

/** The road that climbs to the departures floor, and the one that leaves it before the domestic terminal. */
export const DEPARTURE_RAMP_WAY = 119613284;
const EXIT_RAMP_WAY = 119613275;

const DOMESTIC_DECK = { y: 4.25, fromPoint: 1, toPoint: 3 };
const EXIT_LIFT_M = 0.25;
const RAMP = { narrowM: 12, wideM: 24, widensFromY: 10, widestFromY: 12 };

/** The departure road widens as it rises to the kerb of the international terminal. */
export function rampWidthAt(height: number): number {
  const share = MathUtils.clamp(MathUtils.inverseLerp(RAMP.widensFromY, RAMP.widestFromY, height), 0, 1);
  return MathUtils.lerp(RAMP.narrowM, RAMP.wideM, share);
}

/** A copy whose low stretch lies level with the domestic terminal's upper walkway, and whose exit still meets it. */
export function correctRampElevations(path: ElevatedRoadPath): ElevatedRoadPath {
  const way = path.source?.way;
  const elevations = path.elevations_m.map((height, i, { length }) => {
    if (way === DEPARTURE_RAMP_WAY && i >= DOMESTIC_DECK.fromPoint && i <= DOMESTIC_DECK.toPoint)
      return DOMESTIC_DECK.y;
    return way === EXIT_RAMP_WAY ? height + EXIT_LIFT_M * (1 - i / (length - 1)) : height;
  });
  return { ...path, elevations_m: elevations };
}
