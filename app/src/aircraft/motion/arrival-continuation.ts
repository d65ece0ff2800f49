// Not built yet: taxiing a landed aircraft to its scheduled stand. The records that it keeps on an aircraft.
import type { ScheduleRow } from '../../flights/schedule-payload';
import type { SceneFeature } from '../../scene/scene-data';
import type { StandFit } from '../stand-placement';
import type { ArrivalRouting, GroundPlanner, GroundPlannerOptions } from './ground-planner';

export type ArrivalCandidate = {
  row: ScheduleRow;
  gate: SceneFeature | null;
  stands: SceneFeature[];
  at: number;
};

export type ArrivalPlan = {
  resource: string;
  layout: StandFit;
  length: number;
  distance: number;
  speed: number;
  started: number;
  /** Page clock, seconds. */
  expires: number;
  runway?: string;
  gate: string | null;
  standRef: string | null;
  standEstimated: boolean;
  parkedAt: number | null;
  blocked: boolean;
};

export type ArrivalContinuationOptions = Omit<GroundPlannerOptions, 'staticPreparation'> & ArrivalRouting;

/** The half of the ground planner that follows the schedule. */
export type ArrivalContinuation = Pick<GroundPlanner, 'prepare' | 'sample' | 'end' | 'retain' | 'retainCandidate'> &
  Required<Pick<GroundPlanner, 'matchedArrivalRoute'>>;

export function createArrivalContinuation(_options: ArrivalContinuationOptions): ArrivalContinuation {
  return {
    prepare() {},
    sample: (_aircraft, pose) => pose,
    end: () => null,
    retain: () => false,
    retainCandidate: () => false,
    matchedArrivalRoute: () => null,
  };
}
