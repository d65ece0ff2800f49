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

/** One report of an aircraft's movement. Scene metres, seconds of the server's clock, degrees from north. */
export type ObservationSample = {
  position: ScenePoint;
  observed_at: number;
  /** Unknown when absent: some tests need it to be exactly false. */
  on_ground?: Maybe<boolean>;
  heading?: Maybe<number>;
  track?: Maybe<number>;
  speed_kmh?: Maybe<number>;
  /** ft/min */
  vertical_rate?: Maybe<number>;
  roll?: Maybe<number>;
  /** The receiver; reports of different ones never join. */
  source?: Maybe<string>;
};

/** What a track takes from a report of the position feed, which carries more. */
export type PositionReport = ObservationSample & {
  id: string;
  /** Earlier fixes since the report before; one without a source has that of the report. */
  samples?: Maybe<readonly ObservationSample[]>;
  /** A place that is not yet confirmed, used where `position` is absent. */
  candidate_position?: Maybe<ScenePoint>;
  /** Type designator. */
  model?: string;
  speed_reference?: Maybe<string>;
  altitude_m?: Maybe<number>;
  /** "last_observed" marks a last known position. */
  position_kind?: Maybe<string>;
  predicted?: Maybe<boolean>;
};

/** The history of an aircraft's reports, and how its drawn motion goes on from frame to frame. */
export type ObservationTrack = {
  /** Ascending by time. Never changed in place: a new report brings a new list. */
  history: readonly ObservationSample[];
  model?: string;
  /** Seconds since its last report of which no answer could tell yet: whoever is in the air flies on. */
  untoldS?: number;
  /** The pose drawn last. */
  renderState?: AircraftPose;
  /** A copy of the pose that the track gave last; later blends start here, and each call writes into it. */
  motionOutput?: AircraftPose;
  /** Render time of `motionOutput`. */
  motionTime?: number;
  /** Time of the newest accepted sample when `motionOutput` was made. */
  motionStamp?: number;
  /** Time of the newest of all samples then. */
  motionHeard?: number;
  /** m/s */
  motionVelocity?: ScenePoint;
  /** The jump that is being blended away. */
  motionJoin?: MotionJoin;
  /** Time of the last sample at which the filter found the aircraft again. */
  motionReacquisition?: number;
};

export type MotionJoin = {
  /** Render time at which it began. */
  at: number;
  offset: ScenePoint;
  /** m/s by which the drawn motion differed from the track, and the seconds in which that fades. */
  drift: ScenePoint;
  settles: number;
  yaw: number;
  pitch: number;
  roll: number;
  /** Seconds. */
  duration: number;
};

/** Everything that the scene knows of one reported aircraft. Each feature keeps its state under its own fields. */
export type ObservedAircraft = PositionReport &
  ObservationTrack &
  ObservedIdentity & {
    object?: AircraftModel;
    /** Consecutive reports on the ground. */
    groundSamples?: number;
    /** Time of the last report from the air. */
    lastAirborne?: number;

    goAround?: GoAroundState;
    visualAttitude?: VisualAttitude;

    lastPositionPose?: AircraftPose;
    /** Page clock at which a modelled continuation ended. */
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
