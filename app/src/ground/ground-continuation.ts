// Not built yet: carrying on Kaohsiung's observed aircraft over the ground. There is no continuation.

import type { StandPlacer } from '../aircraft/stand-placement';
import type { AirportSceneData } from '../scene/scene-data';
import type { KaohsiungArrivalRoutes, KaohsiungDepartureRoutes } from './kaohsiung-routes';

export type GroundContinuation = {
  beginFrame(frame: { visible: boolean }): void;
  update(step: Record<string, unknown>): unknown;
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
