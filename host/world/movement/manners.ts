import { pick } from '../random';

/** How a single flight differs from other flights with the same aircraft type. */
export type FlightVariation = {
  /** How strongly the aircraft brakes on the runway, m/s². */
  braking: number;
  /** Distance from the threshold of the runway to the touchdown, metres. */
  touchdownM: number;
  /** Speed that the aircraft loses only in the last part of its approach, from 5 to 2 km before touchdown, m/s. */
  lateSpeedLossMps: number;
  /** The aircraft's weight as a share of its maximum take-off weight. */
  weightShare: number;
  /** How long the aircraft stands on the runway before its take-off, seconds. */
  lineUpWaitS: number;
};

// The variations that occur. There are only four, because all movements on the ground have to be calculated for each of
// them.
export const FLIGHT_VARIATIONS: readonly FlightVariation[] = [
  { braking: 1.2, touchdownM: 300, lateSpeedLossMps: 0, weightShare: 0.85, lineUpWaitS: 0 },
  { braking: 1.6, touchdownM: 480, lateSpeedLossMps: 8, weightShare: 1, lineUpWaitS: 25 },
  { braking: 2, touchdownM: 380, lateSpeedLossMps: 15, weightShare: 0.92, lineUpWaitS: 0 },
  { braking: 2.5, touchdownM: 560, lateSpeedLossMps: 4, weightShare: 0.72, lineUpWaitS: 55 },
];

export const flightVariationOf = ({ seed }: { seed: number }): FlightVariation => pick(FLIGHT_VARIATIONS, seed, 17);
