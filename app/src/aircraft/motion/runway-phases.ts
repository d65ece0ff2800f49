// Not built yet: the model of take-offs and landings. Its phases, and the part of its state that others read.
import type { PlanPoint } from '../../scene/scene-data';
import type { Footprint } from '../footprints';
import type { AircraftPose, MovementKind } from './aircraft-pose';
import type { RunwayApproachMatch } from './approach-alignment';
import type { TaxiRoute } from './ground-planner';
import type { ObservedAircraft } from './observed-aircraft';

export type RunwayPhase =
  | 'entry'
  | 'align'
  | 'roll'
  | 'rotation'
  | 'climb'
  | 'rtoCandidate'
  | 'rto'
  | 'safetyStop'
  | 'final'
  | 'flare'
  | 'touchdown'
  | 'rollout'
  | 'exit'
  | 'taxi'
  | 'wait'
  | 'goCandidate'
  | 'goAround';

export type RunwayLifecycleState = {
  key: string;
  kind: MovementKind;
  phase: RunwayPhase;
  /** Render time, seconds. */
  expires: number;
  finished?: boolean;
  pose: AircraftPose;
};

/** The way of a landed aircraft off the runway, as a router finds it. */
export type LandingRouting = {
  locate(route: TaxiRoute, distance: number): { point: PlanPoint; yaw: number; limit: number };
  clearLanding(
    model: string,
    point: PlanPoint,
    yaw: number,
    occupied?: readonly Footprint[],
    distance?: number,
  ): boolean;
  landingExitRoute(
    pose: AircraftPose,
    match: RunwayApproachMatch,
    model: string,
    options?: { accept?(route: TaxiRoute): boolean },
  ): TaxiRoute | null;
  /** `now` on the server's clock. */
  matchedArrivalRoute?(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    model: string,
    accept?: (route: TaxiRoute) => boolean,
    now?: number,
  ): TaxiRoute | null;
};
