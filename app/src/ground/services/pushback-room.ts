import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandFit, StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import type { PlanPoint, Polyline } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';

const STEP_M = 2;
/** Two limits for the length of a pushback: in metres, and in lengths of the aircraft. The smaller one applies. */
const MAX_PUSHBACK = { metres: 35, aircraftLengths: 0.65 };
const MIN_PUSHBACK_M = 12;

type PushbackRoomOptions = {
  layout: Pick<StandFit, 'center' | 'u'>;
  profile: Pick<AircraftProfile, 'length'>;
  /** The aircraft's type designator. */
  model: string;
  data: Pick<AirportSceneData, 'aprons'>;
  standLayout: Pick<StandPlacer, 'clear'>;
  occupied: readonly Footprint[];
  /** Returns the footprint of an aircraft whose nose points in the direction `u`. */
  footprint(model: string, center: PlanPoint, u: PlanPoint): Footprint;
  /** Whether a point is in a polygon. */
  inside(polygon: Polyline, x: number, z: number): boolean;
};

/**
 * Returns how many metres a parked aircraft can be pushed straight back. Returns 0 if that is too short for a pushback.
 */
export function pushbackRoom(options: PushbackRoomOptions): number {
  const { layout, profile, model, data, standLayout, occupied } = options;
  const { center, u: forward } = layout;
  const isOnApron = ([x, z]: PlanPoint) => data.aprons.some(({ points }) => options.inside(points, x, z));
  const hasRoomWhenPushedBack = (metres: number) => {
    const pushedCenter: PlanPoint = [center[0] - forward[0] * metres, center[1] - forward[1] * metres];
    const pushedAircraft = options.footprint(model, pushedCenter, forward);
    return standLayout.clear(pushedAircraft, occupied) && pushedAircraft.wheels.every(isOnApron);
  };
  const maxMetres = Math.min(MAX_PUSHBACK.metres, MAX_PUSHBACK.aircraftLengths * profile.length);
  let metres = 0;
  while (metres + STEP_M <= maxMetres && hasRoomWhenPushedBack(metres + STEP_M)) metres += STEP_M;
  return metres >= MIN_PUSHBACK_M ? metres : 0;
}
