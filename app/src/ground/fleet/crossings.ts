import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../core/plan';
import type { AircraftReference } from '../routing/aircraft-clearance';
import type { AircraftPaths } from '../routing/known-ways';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps the fleet's vehicles off the paths of real aircraft, because these aircraft do not stop for vehicles.

const CHECK_EVERY_S = 0.5;
/** Passed to `createRouteWalker`, for a vehicle that reverses along its route. */
const BACKWARDS = -1;

const here = createGroundPose();

/**
 * Whether an aircraft other than `ignoredAircraft` will certainly roll over a place. Aircraft are drawn half a minute
 * later than they are reported, so the next part of their path is already known. Predicted positions do not count.
 */
export function isAircraftSureToReach(
  place: GroundPose,
  aircraftPaths: AircraftPaths | undefined,
  kind: ServiceVehicleKind,
  ignoredAircraft: AircraftReference,
): boolean {
  const withinS = Infinity;
  const onlyReportedPositions = true;
  return aircraftPaths?.isInPath(place, kind, ignoredAircraft, withinS, onlyReportedPositions) ?? false;
}

export function createCrossings({ aircraftPaths, now }: { aircraftPaths: AircraftPaths | undefined; now(): number }) {
  /** Whether an aircraft will roll over a place within `withinS` seconds. Without `withinS`, at any time. */
  const isInAircraftPath = (
    place: GroundPose,
    { kind, reference: servedAircraft }: FleetUnit,
    withinS?: number,
  ): boolean => aircraftPaths?.isInPath(place, kind, servedAircraft, withinS) ?? false;

  /** Whether a vehicle can drive along its route, forwards or back, without getting in the way of an aircraft. */
  function canDriveAlong(unit: FleetUnit, route: readonly RoutePoint[], direction: 'forwards' | 'back'): boolean {
    const start = groundPoseOf(unit.object);
    const poseAfterMetres =
      direction === 'forwards'
        ? createRouteWalker(start, route, unit.routeIndex)
        : createRouteWalker(start, route, unit.routeIndex - 1, BACKWARDS);
    return canDriveClearOfAircraft(poseAfterMetres, {
      isInPath: (place, withinS) => isInAircraftPath(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });
  }

  /** Whether a vehicle stands in the path of an aircraft. */
  const standsInAircraftPath = (unit: FleetUnit): boolean => isInAircraftPath(groundPoseOf(unit.object, here), unit);

  /** Whether a vehicle that stands in the path of an aircraft can leave that path in time by driving back. */
  function canReverseOutOfAircraftPath(unit: FleetUnit): boolean {
    const isAlreadyDrivingBack = unit.givingWay !== undefined;
    return unit.route !== null && !isAlreadyDrivingBack && canDriveAlong(unit, unit.route, 'back');
  }

  /**
   * Whether a vehicle may leave its route and search for a new path, to get out of the path of an aircraft. Baggage
   * trains may not, because they can only get home on the path that they came on.
   */
  function maySearchWayOutOfAircraftPath({ kind, nextWayOutSearchAt = 0 }: FleetUnit): boolean {
    const mustStayOnRoute = kind === 'baggage';
    return !mustStayOnRoute && now() >= nextWayOutSearchAt;
  }

  const isTrappedInAircraftPath = (unit: FleetUnit): boolean =>
    standsInAircraftPath(unit) && !maySearchWayOutOfAircraftPath(unit) && !canReverseOutOfAircraftPath(unit);

  return {
    isInAircraftPath,
    /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
    metresToEdgeOfAircraftPath: (point: PlanPoint, { kind, reference: servedAircraft }: FleetUnit): number =>
      aircraftPaths?.distanceOutOfPath(point, kind, servedAircraft) ?? 0,
    standsInAircraftPath,
    canReverseOutOfAircraftPath,
    maySearchWayOutOfAircraftPath,

    /** Whether an aircraft will certainly roll over the place where a vehicle's route ends. */
    isAircraftSureToReachEndOfRoute: ({ route, kind, reference: servedAircraft }: FleetUnit): boolean =>
      route !== null && isAircraftSureToReach(route[route.length - 1], aircraftPaths, kind, servedAircraft),

    /**
     * Whether a vehicle must stop on its route for an aircraft. A vehicle that is already in the aircraft's path only
     * stops if it can then leave that path backwards or on a new route. Otherwise it keeps driving, to leave the path
     * at the other side.
     */
    mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
      const isGettingOutOfTheWay = Boolean(unit.givingWay || unit.isLeavingAircraftPath);
      if (!aircraftPaths || isGettingOutOfTheWay) return false;
      if (now() >= (unit.nextPathsCheckAt ?? 0)) {
        unit.nextPathsCheckAt = now() + CHECK_EVERY_S;
        unit.waitsForAircraft = !canDriveAlong(unit, route, 'forwards') && !isTrappedInAircraftPath(unit);
      }
      return unit.waitsForAircraft === true;
    },
  };
}
