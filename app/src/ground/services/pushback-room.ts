import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandFit, StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

const STEP_M = 2;
/** Maximum length of a pushback: in metres, and as a share of the aircraft's length. */
const MAX_PUSHBACK = { m: 35, ofLength: 0.65 };
const MIN_PUSHBACK_M = 12;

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
  const maxMetres = Math.min(MAX_PUSHBACK.m, MAX_PUSHBACK.ofLength * length);
  let room = 0;
  for (let metres = STEP_M; metres <= maxMetres; metres += STEP_M) {
    const pushed = footprint(model, [center[0] - u[0] * metres, center[1] - u[1] * metres], u);
    const hasRoom = standLayout.clear(pushed, occupied) && pushed.wheels.every(onApron);
    if (!hasRoom) break;
    room = metres;
  }
  return room >= MIN_PUSHBACK_M ? room : 0;
}
