import { AIRPORT_FACTS } from '../../../airports/facts';
import type { PlanPoint } from '../../../core/plan';
import type { SchedulePayload } from '../../../flights/schedule-payload';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { StandFit, StandPlacer } from '../../placement/stand-placement';
import type { AircraftPose } from '../aircraft-pose';
import { isNumber } from '../motion-units';
import { createArrivalContinuation } from '../runway/arrival-continuation';
import { createExitRoutes } from '../runway/exit-routes';
import type { LandingRouting } from '../runway/phases';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { createDepartureRoutes } from './departure-routes';
import type { GroundOccupancy } from './occupancy';
import { runToEnd } from './route-search';
import { locateOnRoute } from './route-stations';
import { createStandRoutes } from './stand-routes';
import { createTaxiGround } from './taxi-ground';

export type RouteStation = {
  point: PlanPoint;
  /** Metres from the start. */
  distance: number;
  /** Direction of the aircraft's nose. */
  yaw: number;
  /** Maximum speed, m/s. */
  limit: number;
  /** Whether the aircraft is pushed back here. */
  reverse?: boolean;
};

export type TaxiRoute = {
  stations: RouteStation[];
  length: number;
  /** Metres from the start to the point where the route leaves the runway. */
  exitDistance?: number;
  /** Metres that are flown before touchdown. */
  airLength?: number;
  /** Height above the ground at the start, metres. */
  height?: number;
  /** Speed at the start, m/s. */
  initialSpeed?: number;
  runway?: string;
  layout?: StandFit | { center: PlanPoint; yaw: number };
  clearanceRadius?: number;
  model?: string;
  positionKind?: 'model_estimated';
  gate?: string | null;
  destinationKind?: 'stand' | 'taxi-end';
  resource?: string;

  // Only set for departures
  pushLength?: number;
  score?: number;
  distance?: number;
  speed?: number;
};

/** Where an aircraft stands: `center` is the middle of its fuselage, and `u` the direction of its nose as a vector. */
export type StandPose = Pick<StandFit, 'center' | 'u' | 'yaw'>;
/** A route to a stand. `layout` is the requested position there. */
export type StandRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'exitDistance' | 'airLength' | 'height' | 'initialSpeed'>> & { layout: StandFit };
/** A route off a runway. `layout` is where it ends. */
export type ExitRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'exitDistance' | 'airLength' | 'height' | 'initialSpeed' | 'clearanceRadius' | 'model'>> & {
    layout: { center: PlanPoint; yaw: number };
  };
/** A route from a stand to a holding point. */
export type DepartureRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'runway' | 'pushLength' | 'score' | 'distance' | 'speed'>>;

/**
 * The part of the route planner that `arrival-continuation.ts` needs. That module moves a landed aircraft to its stand
 * after its reports have ended.
 */
export type ArrivalRouting = {
  locate: LandingRouting['locate'];
  /** `model` is a type designator. Defaults to that of the aircraft. */
  routeToStand(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    layout: StandFit,
    model?: string,
  ): Generator<void, StandRoute | null>;
  /** Whether the stand is chosen by aircraft type and route, because this airport's schedule names none. */
  standEstimated: boolean;
};

/** Other aircraft that may be in the way: reported ones, and those that are parked according to the schedule. */
export type OtherAircraft = readonly object[];

export type GroundPlanner = LandingRouting & {
  /** `now` is the server's present time in seconds, not the time at which aircraft are drawn. */
  prepare(aircraft: ObservedAircraft, schedule: SchedulePayload | undefined, now: number): void;
  /**
   * Returns the pose to draw: the given one, or that of a simulated arrival. `time` is the moment that is drawn, in
   * seconds of the server's clock.
   */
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
  /**
   * Like `departureRoute`, but a generator, so that the search can pause. The route leads to the runway of current
   * take-offs, if that is known.
   */
  departureRouteSteps(
    layout: StandPose,
    model: string,
    takeOffYaw?: number | null,
    takeOffRunway?: string,
  ): Generator<{ phase: string }, DepartureRoute | null>;
  estimatedRoute(model: string, pose: AircraftPose, layout: StandFit): StandRoute | null;
};

export type GroundPlannerOptions = {
  data: AirportSceneData;
  standLayout: StandPlacer;
  modelFor(aircraft: ObservedAircraft): string;
  /** Whether obstacles never change. If so, results are stored for later searches. */
  staticPreparation?: boolean;
  occupancy?: GroundOccupancy | null;
};

/** Plans the routes of simulated aircraft on the ground of an airport. Each is tested for collisions with buildings. */
export function createGroundPlanner(options: GroundPlannerOptions): GroundPlanner {
  const { data, standLayout, modelFor, staticPreparation = false } = options;
  const hasGround = data.capabilities.ready.includes('ground');
  const isLegacyMap = data.meta.icao === 'RCKH' && !hasGround;
  const ground = createTaxiGround({ data, standLayout, staticPreparation });
  const findStandRoute = createStandRoutes(ground, data, isLegacyMap);
  const planDepartureInSlices = createDepartureRoutes(ground, isLegacyMap);

  return {
    ...createArrivalContinuation({
      ...options,
      locate: locateOnRoute,
      routeToStand: (aircraft, pose, layout, model = modelFor(aircraft)) =>
        findStandRoute(aircraft, pose, layout, model),
      standEstimated: hasGround && !AIRPORT_FACTS[data.meta.icao].traffic.parksAtGates,
    }),
    departureRoute(layout, model) {
      const test = ground.clearanceTestFor(model);
      return runToEnd(planDepartureInSlices({ layout, model, getClearanceTest: () => test }));
    },
    departureRouteSteps: (layout, model, takeOffYaw, takeOffRunway) =>
      planDepartureInSlices({
        layout,
        model,
        takeOffYaw,
        takeOffRunway,
        getClearanceTest: () => ground.clearanceTestFor(model),
      }),
    locate: locateOnRoute,
    estimatedRoute(model, pose, layout) {
      const { position, yaw, speed, ground: onGround } = pose;
      if (onGround !== true || !position?.every(isNumber) || position.length !== 3) return null;
      if (!isNumber(yaw) || !isNumber(speed) || speed < 0) return null;
      const route = runToEnd(findStandRoute({}, pose, layout, model));
      return route && { ...route, positionKind: 'model_estimated', gate: null };
    },
    landingExitRoute: createExitRoutes(ground),
    clearLanding: (model, [x, z], yaw, occupied) =>
      ground.isClear(model, x, z, Math.cos(yaw), -Math.sin(yaw), occupied),
  };
}
