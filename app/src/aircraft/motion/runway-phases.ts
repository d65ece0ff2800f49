// Not built yet: the model of take-offs and landings. Its phases, and the part of its state that others read.
import type { AircraftPose, MovementKind } from './aircraft-pose';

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
