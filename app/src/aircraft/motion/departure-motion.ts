// Not built yet: pushing an aircraft back and taxiing it to the runway. No route can be driven.
import type { PlanPoint } from '../../scene/scene-data';
import type { Footprint } from '../footprints';
import type { DepartureRoute, RouteStation, TaxiRoute } from './ground-planner';
import type { DispatchActorState, DispatchOptions, GroundDispatchState, GroundPose } from './pushback-crew';

/** Distances begin at 0 in each. */
export type DepartureSegment = { kind: 'pushback' | 'taxi'; stations: RouteStation[]; length: number };
export type DepartureSegments = [DepartureSegment, DepartureSegment];
/** A route that was checked and split. */
export type DeparturePlan = DepartureRoute & { segments: DepartureSegments; model: string };

export type DepartureSample = {
  point: PlanPoint;
  yaw: number;
  /** m/s */
  speed: number;
  /** Metres from the start of the route. */
  distance: number;
  remaining: number;
  parked: false;
  blocked: boolean;
  phase?: string;
  reverse: boolean;
  /** Stands at the holding point. */
  finished: boolean;
  /** The push has ended, and the crew withdraws. */
  pushStopped: boolean;
  groundDispatch: GroundDispatchState | null;
};

export type DepartureMotion = { sample(dt: number, occupants?: readonly Footprint[]): DepartureSample };

export type PendingDispatchOptions = DispatchOptions & {
  pending?: boolean;
  label?: string;
  actors?: GroundDispatchState['actors'];
};
export type DepartureMotionOptions = {
  locate(route: Pick<TaxiRoute, 'stations'>, distance: number): { point: PlanPoint; yaw: number; limit: number };
  clear(model: string, point: PlanPoint, yaw: number, occupants: readonly Footprint[]): boolean;
  serviceClear?(actor: DispatchActorState, occupants: readonly Footprint[]): boolean;
  serviceReady?(): boolean;
  dispatchOptions?: PendingDispatchOptions | ((pose: GroundPose) => PendingDispatchOptions);
};

export function createDepartureMotion(
  { stations: [{ point, yaw }], length }: DeparturePlan,
  _options: DepartureMotionOptions,
  _start?: { distance: number; speed: number },
): DepartureMotion {
  const standing = { speed: 0, distance: 0, remaining: length, parked: false, finished: false } as const;
  const waiting = { blocked: true, reverse: true, pushStopped: false, groundDispatch: null };
  return { sample: () => ({ point, yaw, ...standing, ...waiting }) };
}

export function buildDepartureSegments(_route: Pick<TaxiRoute, 'stations' | 'length' | 'pushLength'>): {
  segments: DepartureSegments | null;
  reason: string | null;
  station: number | null;
} {
  return { segments: null, reason: 'not-built', station: null };
}
