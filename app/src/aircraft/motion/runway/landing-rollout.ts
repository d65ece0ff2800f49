import type { Footprint } from '../../placement/footprints';
import { aircraftFootprint } from '../../placement/footprints';
import { type AircraftPose, copyAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import type { TaxiRoute } from '../ground/planner';
import { createRouteBlockScanner } from '../ground/route-block-scanner';
import { createTaxiMotion } from '../ground/taxi-motion';
import { KMH_PER_MPS, wrapAngle } from '../motion-units';
import type { ObservedAircraft } from '../track/observed-aircraft';
import { OBSERVATION_DISPLAY_DELAY } from '../track/render-clock';
import { approachMatchOf, runwayProjection } from './evidence';
import { MIN_LANDING_MPS } from './exit-routes';
import {
  enterPhase,
  enterWait,
  moveAhead,
  type RunwayLifecycleState,
  type RunwayPhaseOptions,
  updateDistanceAlongRunway,
} from './phases';
import { offsetFromCentreLine } from './runways';

const RETRY_S = { exit: 2, stand: 5 };
export const TOUCHDOWN_S = 3;
const BRAKE_MPS2 = { usual: 1.5, hardest: 4 };
const STOP_BEFORE_END_M = 80;
const STOPPED_MPS = 0.05;
const BEYOND_WINGS_M = 2;
const BESIDE_RUNWAY_M = 3;
const MAX_WAIT_FOR_STAND_S = 90;
const RESERVED_LONGER_S = 30;

/** Moves a landed aircraft from touchdown to its stand. Without a route, it rolls straight on until it stops. */
export function createLandingRollout({
  routing = null,
  occupancy = null,
  aircraftOf = () => undefined,
}: Pick<RunwayPhaseOptions, 'routing' | 'occupancy' | 'aircraftOf'>) {
  function reserveRouteEnd(
    aircraft: ObservedAircraft,
    state: RunwayLifecycleState,
    { layout: endPose, resource, destinationKind: kind = 'taxi-end' }: TaxiRoute,
    time: number,
  ): boolean {
    if (!occupancy) return true;
    if (!endPose) return false;
    const { center, yaw } = endPose;
    const [x, z] = center;
    const simulationEndsAt = kind === 'stand' ? latestEndOf(state) : state.expires;
    return occupancy.reserve(
      `flight:${aircraft.id}`,
      {
        resource: resource ?? `taxi-end:${x.toFixed(1)},${z.toFixed(1)}`,
        layout: aircraftFootprint(state.model, [x, z], [Math.cos(yaw), -Math.sin(yaw)]),
        until: simulationEndsAt + RESERVED_LONGER_S,
        kind,
      },
      time + OBSERVATION_DISPLAY_DELAY,
    );
  }

  /** Returns a function that accepts a route if its end can be reserved. */
  const createRouteCheck = (state: RunwayLifecycleState, time: number) => (route: TaxiRoute) => {
    const aircraft = aircraftOf(state);
    return !occupancy || (aircraft !== undefined && reserveRouteEnd(aircraft, state, route, time));
  };

  /** Searches for a route to the stand of the flight, but only every few seconds. */
  function findRouteToStand(state: RunwayLifecycleState, time: number): TaxiRoute | null {
    const aircraft = aircraftOf(state);
    if (!occupancy || !routing?.matchedArrivalRoute || !aircraft) return null;
    const { standRetry: lastSearchAt = -Infinity } = state;
    if (time - lastSearchAt < RETRY_S.stand) return null;
    state.standRetry = time;
    const now = time + OBSERVATION_DISPLAY_DELAY;
    const canReserve = createRouteCheck(state, time);
    return routing.matchedArrivalRoute(aircraft, groundPoseOf(state), state.model, canReserve, now);
  }

  /** Searches for a route off the runway that ends on a taxiway. */
  function findExitRoute(state: RunwayLifecycleState, time: number): TaxiRoute | null {
    const pose = groundPoseOf(state);
    // The reports may have ended when the aircraft was already slow. It is given a minimum speed, because it still has
    // to leave the runway.
    pose.speed = Math.max(state.speed, MIN_LANDING_MPS) * KMH_PER_MPS;
    const projection = runwayProjection(state.runwayFrame.runway, pose.position, state.runwayFrame.yaw);
    if (!routing || !projection) return null;
    const accept = createRouteCheck(state, time);
    return routing.landingExitRoute(pose, approachMatchOf(projection), state.model, { accept });
  }

  /** Searches for a route to a stand, or at least off the runway, but only every few seconds. */
  function tryStartRouteOffRunway(state: RunwayLifecycleState, time: number): void {
    const { routeRetry: lastSearchAt = -Infinity } = state;
    if (!routing || state.route || time - lastSearchAt < RETRY_S.exit) return;
    state.routeRetry = time;
    const route = findRouteToStand(state, time) ?? findExitRoute(state, time);
    if (route) startRoute(state, route);
  }

  function startRoute(state: RunwayLifecycleState, route: TaxiRoute): void {
    const { layout, clearanceRadius } = route;
    if (!routing || !layout) return;
    const { length, span } = state.profile;
    const { locate, clearLanding: isPositionClear } = routing;
    const motionRoute = { ...route, layout, model: state.model, initialSpeed: state.speed };
    const radius = clearanceRadius ?? Math.hypot(length, span) / 2 + BEYOND_WINGS_M;
    state.route = route;
    state.motion = createTaxiMotion(motionRoute, {
      locate,
      clear: isPositionClear,
      blockedAt: createRouteBlockScanner(motionRoute, { locate, clear: isPositionClear, radius }),
    });
    if (occupancy && route.destinationKind === 'stand') state.expires = latestEndOf(state);
  }

  /** Stops the aircraft. If it has no stand yet, it waits for one, but no longer than `MAX_WAIT_FOR_STAND_S`. */
  function stopAtRouteEnd(state: RunwayLifecycleState, time: number): void {
    enterWait(state, time);
    const isWaitingForStand = occupancy !== null && state.route?.destinationKind !== 'stand';
    if (isWaitingForStand) state.expires = Math.min(state.expires, time + MAX_WAIT_FOR_STAND_S);
  }

  return {
    reserveRouteEnd,
    step(state: RunwayLifecycleState, dt: number, time: number, occupants: readonly Footprint[]): void {
      tryStartRouteOffRunway(state, time);
      state.height = 0;
      const isTouchingDown = time - (state.touchdownAt ?? -Infinity) < TOUCHDOWN_S;
      const { motion, route } = state;
      if (!motion || !route) {
        brakeStraightAhead(state, dt);
        if (state.speed < STOPPED_MPS) stopAtRouteEnd(state, time);
        else if (!isTouchingDown) enterPhase(state, 'rollout');
        return;
      }
      const { point, yaw, speed, distance, blocked, parked } = motion.sample(dt, occupants);
      [state.x, state.z] = point;
      state.yaw = yaw;
      state.speed = speed;
      state.motionBlocked = blocked;
      updateDistanceAlongRunway(state);
      state.runwayClear = isClearOfRunway(state, state.x, state.z, yaw);
      if (parked) stopAtRouteEnd(state, time);
      else if (state.runwayClear) enterPhase(state, 'taxi');
      else if (distance >= (route.exitDistance ?? Infinity)) enterPhase(state, 'exit');
      else enterPhase(state, isTouchingDown ? 'touchdown' : 'rollout');
    },
    /** Searches for a route to a stand again, if the first route did not end at a stand. */
    wait(state: RunwayLifecycleState, _dt: number, time: number): void {
      state.speed = 0;
      if (state.kind !== 'arrival' || state.route?.destinationKind === 'stand') return;
      const route = findRouteToStand(state, time);
      if (!route) return;
      startRoute(state, route);
      enterPhase(state, 'taxi');
    },
  };
}

/**
 * Returns when the simulation ends at the latest: the original value of `expires`. While an aircraft waits for a route
 * to a stand, `expires` is earlier.
 */
const latestEndOf = ({ expires, operationExpires }: RunwayLifecycleState): number => operationExpires ?? expires;

function groundPoseOf({ pose, x, z, yaw, speed }: RunwayLifecycleState): AircraftPose {
  const position: AircraftPose['position'] = [x, POSE_GROUND_Y, z];
  return Object.assign(copyAircraftPose(pose), { position, yaw, ground: true, speed: speed * KMH_PER_MPS });
}

/** Lets the aircraft roll straight on, and brake early enough to stop before the end of the runway. */
function brakeStraightAhead(state: RunwayLifecycleState, dt: number): void {
  const { speed: previousMps, runwayFrame, along } = state;
  const remainingM = Math.max(0, runwayFrame.length - along - STOP_BEFORE_END_M);
  const maxStoppingMps = Math.sqrt(2 * BRAKE_MPS2.usual * remainingM);
  const wantedMps = Math.min(previousMps - BRAKE_MPS2.usual * dt, maxStoppingMps);
  state.speed = Math.max(0, wantedMps, previousMps - BRAKE_MPS2.hardest * dt);
  moveAhead(state, ((previousMps + state.speed) / 2) * dt);
}

/** Whether no part of an aircraft at this position would extend over the runway. */
export function isClearOfRunway(
  { runwayFrame, profile }: RunwayLifecycleState,
  x: number,
  z: number,
  yaw: number,
): boolean {
  const offset = Math.abs(offsetFromCentreLine(runwayFrame, x, z));
  const turn = wrapAngle(yaw - runwayFrame.yaw);
  const reach = (Math.abs(Math.sin(turn)) * profile.length + Math.abs(Math.cos(turn)) * profile.span) / 2;
  return offset > (runwayFrame.runway.width ?? 0) / 2 + reach + BESIDE_RUNWAY_M;
}
