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
import { finish } from './route-search';
import { locateOnRoute } from './route-stations';
import { createStandRoutes } from './stand-routes';
import { createTaxiGround } from './taxi-ground';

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
/** Off a runway; `layout` is where it ends. */
export type ExitRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'exitDistance' | 'airLength' | 'height' | 'initialSpeed' | 'clearanceRadius' | 'model'>> & {
    layout: { center: PlanPoint; yaw: number };
  };
/** From a stand to a holding point. */
export type DepartureRoute = TaxiRoute &
  Required<Pick<TaxiRoute, 'runway' | 'pushLength' | 'score' | 'distance' | 'speed'>>;

/** What the continuation of scheduled arrivals needs of the planner. */
export type ArrivalRouting = {
  locate: LandingRouting['locate'];
  /** The type is that of the aircraft unless another one is given. */
  routeToStand(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    layout: StandFit,
    model?: string,
  ): Generator<void, StandRoute | null>;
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
  /** The same in small steps: pause at any of them. It leads to where others take off from, if that is known. */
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
  /** Nothing in the way ever changes. */
  staticPreparation?: boolean;
  occupancy?: GroundOccupancy | null;
};

/** The ways of modelled aircraft over an airport's ground, each tested against everything that is built there. */
export function createGroundPlanner(options: GroundPlannerOptions): GroundPlanner {
  const { data, standLayout, modelFor, staticPreparation = false } = options;
  const hasGround = data.capabilities.ready.includes('ground');
  const keepRepeats = data.meta.icao === 'RCKH' && !hasGround;
  const ground = createTaxiGround({ data, standLayout, staticPreparation });
  const findStandRoute = createStandRoutes(ground, data, keepRepeats);
  const planDepartureInSlices = createDepartureRoutes(ground, keepRepeats);

  return {
    ...createArrivalContinuation({
      ...options,
      locate: locateOnRoute,
      routeToStand: (aircraft, pose, layout, model = modelFor(aircraft)) =>
        findStandRoute(aircraft, pose, layout, model),
      standEstimated: hasGround && !AIRPORT_FACTS[data.meta.icao].traffic.parksAtGates,
    }),
    departureRoute(layout, model) {
      const test = ground.edgeTest(model);
      return finish(planDepartureInSlices({ layout, model, edgeTest: () => test }));
    },
    departureRouteSteps: (layout, model, takeOffYaw, takeOffRunway) =>
      planDepartureInSlices({ layout, model, takeOffYaw, takeOffRunway, edgeTest: () => ground.edgeTest(model) }),
    locate: locateOnRoute,
    estimatedRoute(model, pose, layout) {
      const { position, yaw, speed, ground: onGround } = pose;
      if (onGround !== true || !position?.every(isNumber) || position.length !== 3) return null;
      if (!isNumber(yaw) || !isNumber(speed) || speed < 0) return null;
      const route = finish(findStandRoute({}, pose, layout, model));
      return route && { ...route, positionKind: 'model_estimated', gate: null };
    },
    landingExitRoute: createExitRoutes(ground),
    clearLanding: (model, [x, z], yaw, occupied) =>
      ground.isClear(model, x, z, Math.cos(yaw), -Math.sin(yaw), occupied),
  };
}
