// Not built yet: where a model aircraft stands at a gate. No place is ever found, and nothing is in the way.
import type { AirportSceneData, SceneFeature } from '../scene/scene-data';
import type { Footprint } from './footprints';

export type StandFit = Footprint & {
  /** The model's turn about the vertical axis. */
  yaw: number;
  /** The pose had to be moved back or sideways. */
  adjusted: boolean;
};

export type StandPlacer = {
  place(
    model: string,
    stand: SceneFeature,
    occupied?: readonly Footprint[],
    accept?: (fit: StandFit) => boolean,
  ): StandFit | null;
  clear(footprint: Footprint, others?: readonly Footprint[]): boolean;
};

export function createStandPlacer(
  _data: Pick<AirportSceneData, 'meta' | 'features' | 'aprons' | 'bridges'>,
): StandPlacer {
  return { place: () => null, clear: () => true };
}
