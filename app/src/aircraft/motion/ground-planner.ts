// Not built yet: ways over taxiways to a stand or a runway. None is found, and aircraft keep their observed poses.
import type { SchedulePayload } from '../../flights/schedule-payload';
import type { AirportSceneData, PlanPoint } from '../../scene/scene-data';
import type { StandFit, StandPlacer } from '../stand-placement';
import type { AircraftPose } from './aircraft-pose';
import type { GroundOccupancy } from './ground-occupancy';
import type { ObservedAircraft } from './observed-aircraft';
import type { LandingRouting } from './runway-phases';

export type RouteStation = {
  point: PlanPoint;
  /** Metres from the start. */
  distance: number;
  /** Facing of the aircraft there. */
  yaw: number;
  /** m/s */
  limit: number;
  /** On the pushback part. */
  reverse?: boolean;
};

export type TaxiRoute = {
  stations: RouteStation[];
  length: number;
  /** Metres from the start to where the route leaves the runway. */
  exitDistance?: number;
  /** Metres flown before touchdown. */
  airLength?: number;
  /** Metres above the ground at the start. */
  height?: number;
  /** m/s */
  initialSpeed?: number;
  runway?: string;
  layout?: StandFit | { center: PlanPoint; yaw: number };
  clearanceRadius?: number;
  model?: string;
  positionKind?: 'model_estimated';
  gate?: string | null;
  destinationKind?: 'stand' | 'taxi-end';
  resource?: string;

  // Departures
  pushLength?: number;
  score?: number;
  distance?: number;
  speed?: number;
};

/** Where an aircraft stands: the middle of its fuselage, its nose's direction, and the yaw of that. */
export type StandPose = Pick<StandFit, 'center' | 'u' | 'yaw'>;
/** To a stand: `layout` is the fit that was asked for. */
export type StandRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'exitDistance' | 'airLength' | 'height' | 'initialSpeed'>> & { layout: StandFit };
/** From a stand to a holding point. */
export type DepartureRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'runway' | 'pushLength' | 'score' | 'distance' | 'speed'>>;

/** What the continuation of scheduled arrivals needs of the planner. */
export type ArrivalRouting = {
  locate: LandingRouting['locate'];
  /** The type is that of the aircraft unless another one is given. */
  routeToStand(aircraft: ObservedAircraft, pose: AircraftPose, layout: StandFit, model?: string): StandRoute | null;
  /** The schedule names no stand here: one is chosen by aircraft type and route. */
  standEstimated: boolean;
};

/** What else may be in a taxiing aircraft's way: reported ones, and parked ones that the schedule suggests. */
export type OtherAircraft = readonly object[];

export type GroundPlanner = LandingRouting & {
  /** `now` on the page clock. */
  prepare(aircraft: ObservedAircraft, schedule: SchedulePayload | undefined, now: number): void;
  /** The pose to draw: the given one, or that of a modelled arrival. `time` on the render clock. */
  sample(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    time: number,
    dt: number,
    everyone: OtherAircraft,
  ): AircraftPose;
  end(aircraft: ObservedAircraft, time: number): AircraftPose | null;
  retain(aircraft: ObservedAircraft, now: number): boolean;
  retainCandidate(aircraft: ObservedAircraft, now: number): boolean;
  departureRoute(layout: StandPose, model: string): DepartureRoute | null;
  /** The same in small steps: pause at any of them. */
  departureRouteSteps(layout: StandPose, model: string): Generator<{ phase: string }, DepartureRoute | null>;
  estimatedRoute(model: string, pose: AircraftPose, layout: StandFit): StandRoute | null;
};

export type GroundPlannerOptions = {
  data: AirportSceneData;
  standLayout: StandPlacer;
  modelFor(aircraft: ObservedAircraft): string;
  /** Nothing in the way ever changes. */
  staticPreparation?: boolean;
  occupancy?: GroundOccupancy | null;
};

export function createGroundPlanner(_options: GroundPlannerOptions): GroundPlanner {
  return {
    prepare() {},
    sample: (_aircraft, pose) => pose,
    end: () => null,
    retain: () => false,
    retainCandidate: () => false,
    departureRoute: () => null,
    // biome-ignore lint/correctness/useYield: there is no step yet
    *departureRouteSteps() {
      return null;
    },
    locate: ({ stations: [first] }) => first ?? { point: [0, 0], yaw: 0, limit: 0 },
    estimatedRoute: () => null,
    landingExitRoute: () => null,
    matchedArrivalRoute: () => null,
    clearLanding: () => false,
  };
}
