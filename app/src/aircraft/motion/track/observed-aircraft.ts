import type { ObservedIdentity } from '../../../flights/flight-identity';
import type { GroundContinuationState } from '../../../ground/kaohsiung/hand-over/ground-continuation';
import type { AircraftModel } from '../../aircraft-model';
import type { AircraftPose, ScenePoint } from '../aircraft-pose';
import type { GroundGuideState } from '../ground/guide-state';
import type { ArrivalCandidate, ArrivalPlan } from '../runway/arrival-continuation';
import type { GoAroundState } from '../runway/go-around';
import type { RunwayLifecycleState } from '../runway/phases';
import type { VisualAttitude } from './attitude';
import type { GroundObservationJoin } from './observation-blend';

type Maybe<T> = T | null | undefined;

/** One report of an aircraft's movement, in scene metres, seconds of the server's clock, and degrees from north. */
export type ObservationSample = {
  position: ScenePoint;
  observed_at: number;
  /** Undefined if unknown. Some rules treat that differently from false. */
  on_ground?: Maybe<boolean>;
  heading?: Maybe<number>;
  track?: Maybe<number>;
  speed_kmh?: Maybe<number>;
  /** ft/min */
  vertical_rate?: Maybe<number>;
  roll?: Maybe<number>;
  /** Name of the receiver network. Reports from different ones never count as one movement. */
  source?: Maybe<string>;
};

/** The part of a position report that the track needs. */
export type PositionReport = ObservationSample & {
  id: string;
  /** Positions between the previous report and this one. If a position has no source, it has that of the report. */
  samples?: Maybe<readonly ObservationSample[]>;
  /** An unconfirmed position, used if `position` is missing. */
  candidate_position?: Maybe<ScenePoint>;
  /** Type designator. */
  model?: string;
  speed_reference?: Maybe<string>;
  altitude_m?: Maybe<number>;
  /** "last_observed" for the last known position of an aircraft that is no longer reported. */
  position_kind?: Maybe<string>;
  predicted?: Maybe<boolean>;
};

/** The reports of an aircraft, and the state of its drawn motion between frames. */
export type ObservationTrack = {
  /** Oldest first. Never changed in place: each new report creates a new list. */
  history: readonly ObservationSample[];
  model?: string;
  /**
   * How long the server has failed to respond since the last report, seconds. The motion of a flying aircraft is
   * predicted for this much longer.
   */
  feedOutageS?: number;
  /** The pose that was drawn last. */
  renderState?: AircraftPose;
  /** The last pose from the reports or a simulation, from which blends start. Each frame overwrites this object. */
  motionOutput?: AircraftPose;
  /** Render time of `motionOutput`. */
  motionTime?: number;
  /** Time of the newest accepted sample when `motionOutput` was written. */
  motionStamp?: number;
  /** Time of the newest sample when `motionOutput` was written, even if it was rejected. */
  motionReportedAt?: number;
  /** Velocity of the drawn motion, m/s. */
  motionVelocity?: ScenePoint;
  /** The difference from the track that is being blended away. */
  motionJoin?: MotionJoin;
  /** Time of the last report at which the track filter gave up the old track and began a new one. */
  motionReacquisition?: number;
};

export type MotionJoin = {
  /** Render time at which the blend began. */
  at: number;
  offset: ScenePoint;
  /** Difference in velocity from the track when the blend began, m/s. */
  velocityDifference: ScenePoint;
  /** Seconds in which the difference in velocity fades. */
  velocityFadeS: number;
  yaw: number;
  pitch: number;
  roll: number;
  /** Seconds in which the offset fades. */
  duration: number;
};

/** Everything that the scene knows about a reported aircraft. Each feature keeps its state in fields of its own. */
export type ObservedAircraft = PositionReport &
  ObservationTrack &
  ObservedIdentity & {
    object?: AircraftModel;
    /** Number of reports in a row from the ground. */
    groundSamples?: number;
    /** Time of the last report from the air. */
    lastAirborne?: number;

    goAround?: GoAroundState;
    visualAttitude?: VisualAttitude;

    lastPositionPose?: AircraftPose;
    /** When the simulated movement after the last report ended, in seconds of the server's clock. */
    continuationEndedAt?: number;

    runwayLifecycle?: RunwayLifecycleState;
    landingSimulation?: RunwayLifecycleState;
    departureSimulation?: RunwayLifecycleState;
    groundRecoveryNoticeUntil?: number;

    arrivalPlan?: ArrivalPlan | null;
    arrivalRetry?: number;
    arrivalCandidate?: ArrivalCandidate | null;
    arrivalHoldUntil?: number;
    arrivalNote?: string;
    arrivalEndedStamp?: number;

    groundGuide?: GroundGuideState | null;
    groundObservationJoin?: GroundObservationJoin | null;
    groundContinuation?: GroundContinuationState | null;
  };
