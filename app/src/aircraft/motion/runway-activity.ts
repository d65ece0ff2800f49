// Not built yet: no aircraft uses a runway.
import type { AirportSceneData } from '../../scene/scene-data';
import type { ObservedAircraft } from './observed-aircraft';

export type RunwayActivity = {
  id: string;
  code?: string;
  /** Designator of the end in use. */
  runway: string;
  /** "runway": fast over the runway, direction undecided. */
  kind: 'departure' | 'arrival' | 'runway';
  state: string;
  /** Metres along the runway in the direction of travel. */
  order: number;
};

export type RunwayActivityAirport = {
  meta: Pick<AirportSceneData['meta'], 'bearing'>;
  features: AirportSceneData['features'];
};

export type RunwayActivityAircraft = Partial<ObservedAircraft> & Pick<ObservedAircraft, 'id'>;

/** `now` in seconds of the server's clock. */
export function classifyRunwayActivity(
  _airport: RunwayActivityAirport,
  _aircraft: RunwayActivityAircraft,
  _now: number,
): RunwayActivity | null {
  return null;
}
