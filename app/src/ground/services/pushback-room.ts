import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandFit, StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

const STEP_M = 2;
const FARTHEST = { m: 35, ofLength: 0.65 };
const WORTH_IT_M = 12;

type PushbackRoomOptions = {
  layout: Pick<StandFit, 'center' | 'u'>;
  profile: Pick<AircraftProfile, 'length'>;
  /** Type designator. */
  model: string;
  data: Pick<AirportSceneData, 'aprons'>;
  standLayout: Pick<StandPlacer, 'clear'>;
  occupied: readonly Footprint[];
  footprint(model: string, center: PlanPoint, u: PlanPoint): Footprint;
  inside(polygon: Polyline, x: number, z: number): boolean;
};

/**
 * Returns how many metres a parked aircraft can be pushed straight back. Returns 0 if that is too short for a pushback.
 */
export function pushbackRoom({
  layout: { center, u },
  profile: { length },
  model,
  data: { aprons },
  standLayout,
  occupied,
  footprint,
  inside,
}: PushbackRoomOptions): number {
  const onApron = ([x, z]: PlanPoint) => aprons.some(({ points }) => inside(points, x, z));
  const limit = Math.min(FARTHEST.m, FARTHEST.ofLength * length);
  let room = 0;
  for (let back = STEP_M; back <= limit; back += STEP_M) {
    const pushed = footprint(model, [center[0] - u[0] * back, center[1] - u[1] * back], u);
    if (!standLayout.clear(pushed, occupied) || !pushed.wheels.every(onApron)) break;
    room = back;
  }
  return room >= WORTH_IT_M ? room : 0;
}
