// Not built yet: no aircraft goes around.
import type { AirportSceneData, PlanPoint, SceneFeature } from '../../scene/scene-data';
import type { AircraftPose } from './aircraft-pose';
import type { RunwayApproachMatch } from './approach-alignment';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';
import type { TrackEntry } from './observed-track';

/**
 * Distances here are measured from start, so with a length of 3000, an along of -200 lies before
 * the runway and one of 3200 beyond its end.
 */
export type RunwayProjection = {
  runway: SceneFeature;
  start: PlanPoint;
  end: PlanPoint;
  /** Unit vector from start to end. */
  u: PlanPoint;
  length: number;
  /** Metres from start; negative before it. */
  along: number;
  /** Signed metres from the centre line. */
  cross: number;
  yaw: number;
  point(distance: number): PlanPoint;
};

export type RunwayEvidence = {
  entries: readonly TrackEntry[];
  fixes: readonly ObservationSample[];
  /** The second newest and the newest fix. */
  a?: ObservationSample;
  b?: ObservationSample;
  gap: number;
  connected: boolean;
  /** m/s */
  rise?: number;
  vr?: number;
  fresh: boolean;
  rising: boolean;
  descending: boolean;
  decelerating: boolean;
};

/**
 * Kept on the aircraft as goAround, where isGoAroundActive reads it. The phase alone decides
 * whether a go-around counts as active.
 */
export type GoAroundState = {
  phase: 'idle' | 'pending' | 'climbing';
  stamp: number;
  source?: string | null;
  armedAt: number;
  climbs: number;
  descents: number;
  grounds: number;
  runway?: string;
  climbStart?: number;
};

export declare function runwayProjection(
  runway: SceneFeature,
  position: readonly number[],
  yaw: number,
): RunwayProjection | null;
/**
 * The pose's yaw may be null, but runwayProjection takes only a number, so an unknown direction
 * has to be dealt with before projecting.
 */
export declare function runwayCandidates(
  data: AirportSceneData,
  pose: Pick<AircraftPose, 'position' | 'yaw'>,
): RunwayProjection[];
/**
 * The match also needs displaced, touchdownDistance and weight, for which a projection has no
 * members.
 */
export declare function approachMatchOf(projection: RunwayProjection): RunwayApproachMatch;
export declare function onRunwayCorridor(projection: RunwayProjection, sample: ObservationSample): boolean;
export declare function runwayEvidence(
  aircraft: ObservedAircraft,
  data: AirportSceneData,
  time: number,
): RunwayEvidence;
/**
 * Evidence passed in should come from runwayEvidence for the same aircraft, data and time.
 */
export declare function updateGoAround(
  aircraft: ObservedAircraft,
  data: AirportSceneData,
  time: number,
  evidence?: RunwayEvidence,
): GoAroundState;
/**
 * A pending go-around counts as active, before any climbing phase. An aircraft without a goAround
 * record yields undefined in both comparisons, and so false, just like an idle one.
 */
export const isGoAroundActive = (aircraft: Pick<ObservedAircraft, 'goAround'>): boolean =>
  aircraft.goAround?.phase === 'pending' || aircraft.goAround?.phase === 'climbing';
export const goAroundLabel = (_aircraft: Pick<ObservedAircraft, 'goAround'>): string => '';
export function clearArrivalPlan(_aircraft: ObservedAircraft): void {}
