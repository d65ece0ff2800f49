// Not built yet: carrying on Kaohsiung's observed aircraft over the ground. There is no continuation.

import type { AircraftPose } from '../../aircraft/motion/aircraft-pose';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { KaohsiungArrivalRoutes, KaohsiungDepartureRoutes } from './routes';

export type GroundContinuationResult = {
  /** The continuation draws the aircraft, from the fix of this time on. */
  override: boolean;
  observedAt: number;
  status:
    | 'observed'
    | 'last-observed'
    | 'preparing'
    | 'estimated'
    | 'blocked'
    | 'holding'
    | 'parked'
    | 'disabled'
    | 'invalid';
  pose?: AircraftPose | null;
  standRef?: string | null;
};

export type GroundContinuation = {
  beginFrame(frame: { visible: boolean }): void;
  update(step: Record<string, unknown>): GroundContinuationResult | null;
  reset(id: string): void;
  prune(now: number): void;
  readonly preparationStats: unknown;
  readonly preparationPending: number;
  readonly size: number;
};

export function createGroundContinuation(_options: {
  data: AirportSceneData;
  preview: boolean;
  layout: StandPlacer | null;
  approaches: KaohsiungArrivalRoutes | null;
  departures: KaohsiungDepartureRoutes | null;
}): GroundContinuation | null {
  return null;
}
