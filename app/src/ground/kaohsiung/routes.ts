// Not built yet: ways between Kaohsiung's runway and its stands. No stand can be reached.

import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';

/**
 * Members other than `availableRefs` have the type `unknown`, so a caller must narrow them before
 * use.
 */
export type KaohsiungArrivalRoutes = { availableRefs(model: string): string[]; [member: string]: unknown };
export type KaohsiungDepartureRoutes = { availableRefs(model: string): string[]; [member: string]: unknown };

export function createKaohsiungArrivalRoutes(_options: {
  data: AirportSceneData;
  layout: StandPlacer;
  model: SceneModel;
}): KaohsiungArrivalRoutes {
  // The answer is an empty list for whatever model is asked, and none of the options is read.
  return { availableRefs: () => [] };
}

export function createKaohsiungDepartureRoutes(_options: {
  data: AirportSceneData;
  layout: StandPlacer;
  approaches: KaohsiungArrivalRoutes;
}): KaohsiungDepartureRoutes {
  // As with arrivals, each call returns a new array, so callers do not share one.
  return { availableRefs: () => [] };
}
