import { rangeInclusive } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { bothSides, type RunwayEnd, runwayFrame } from './runway-frame';

export type ApproachLightRecord = Required<SoftLightSource> & {
  role: string;
  runway: RunwayEnd['name'];
  /** Distance before the threshold, metres. */
  distance?: number;
  /** Distance from the runway's centre line, metres. Positive to the right, as seen by a landing pilot. */
  lateral: number;
};
export type ApproachLightLayout = {
  steady: ApproachLightRecord[];
  /** `phase` is the moment of a cycle at which the light flashes, from 0 to 1. */
  flashers: (ApproachLightRecord & { phase: number })[];
  /**
   * A pilot below the angle `aim`, in degrees, sees the unit red, above it white. `station` is its distance past the
   * threshold, in metres.
   */
  papi: (ApproachLightRecord & { aim: number; station: number })[];
};

/**
 * Angles of the four PAPI units in degrees, from the runway outwards. Together they show an approach path of 3 degrees.
 */
const papiAimAngles = [3.5, 3 + 1 / 6, 3 - 1 / 6, 2.5] as const;

// The approach lights are laid out like the standard systems in the FAA's Aeronautical Information Manual. Their real
// positions are not surveyed.
const LIFT_M = 0.65;
const SPACING_M = 30;
const COLORS = { flash: 0xe7f3ff, white: 0xfff2dc, red: 0xff3024 };
const PAPI = { station: 330, edgeDistanceM: 15, spacingM: 9 };
const FLASHERS = { 18: { nearest: 30, farthest: 300 }, 36: { nearest: 300, farthest: 900 } };
const STEADY_BARS = {
  18: [],
  36: [
    {
      role: 'approach-barrette',
      distances: rangeInclusive(90, 900, SPACING_M),
      laterals: [-2.4, -1.2, 0, 1.2, 2.4],
      color: COLORS.white,
    },
    {
      role: 'approach-crossbar',
      distances: [300],
      laterals: bothSides(rangeInclusive(4.5, 15, 1.5)),
      color: COLORS.white,
    },
    { role: 'approach-terminating-bar', distances: [60], laterals: rangeInclusive(-7.5, 7.5, 1.5), color: COLORS.red },
    {
      role: 'approach-prethreshold-wing',
      distances: [30],
      laterals: bothSides(rangeInclusive(12, 18, 1.5)),
      color: COLORS.red,
    },
  ],
};

export function layoutTaichungApproachLights(
  runway: SceneFeature,
  heightAt: GroundHeight = () => 0,
): ApproachLightLayout {
  const { ends, width } = runwayFrame(runway);
  const layout: ApproachLightLayout = { steady: [], flashers: [], papi: [] };
  for (const { name, outward, pointBefore } of ends) {
    const createLight = (role: string, distance: number, lateral: number, color: number): ApproachLightRecord => {
      const [x, z] = pointBefore(distance, lateral);
      return { position: [x, heightAt(x, z) + LIFT_M, z], direction: outward, color, role, runway: name, lateral };
    };
    const { nearest, farthest } = FLASHERS[name];
    for (const distance of rangeInclusive(nearest, farthest, SPACING_M)) {
      const phase = (farthest - distance) / (farthest - nearest + SPACING_M);
      layout.flashers.push({ ...createLight('sequenced-flasher', distance, 0, COLORS.flash), distance, phase });
    }
    for (const { role, distances, laterals, color } of STEADY_BARS[name]) {
      for (const distance of distances) {
        for (const lateral of laterals)
          layout.steady.push({ ...createLight(role, distance, lateral, color), distance });
      }
    }
    papiAimAngles.forEach((aim, unit) => {
      const lateral = -(width / 2 + PAPI.edgeDistanceM + PAPI.spacingM * unit);
      layout.papi.push({ ...createLight('papi', -PAPI.station, lateral, COLORS.white), aim, station: PAPI.station });
    });
  }
  return layout;
}
