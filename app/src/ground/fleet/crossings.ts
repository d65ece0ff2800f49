import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../core/plan';
import type { AircraftReference } from '../routing/aircraft-clearance';
import type { AircraftPaths } from '../routing/aircraft-paths';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import type { ServiceVehicleKind } from '../vehicles/kinds';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps the fleet's vehicles off the paths of real aircraft, because these aircraft do not stop for vehicles.

const CHECK_EVERY_S = 0.5;
/** Passed to `createRouteWalker` for a vehicle that drives back along its route. */
const BACKWARDS = -1;

/** Overwritten by each use, so that no memory is allocated. */
const scratchPose = createGroundPose();

/** Used where the paths of aircraft are not known. */
export const NO_AIRCRAFT_PATHS: AircraftPaths = {
  update() {},
  isInPath: () => false,
  distanceOutOfPath: () => 0,
};

/**
 * Whether an aircraft is certain to roll over a place. Aircraft are drawn half a minute after their position reports,
 * so the next part of their path is already known. What comes after it is only predicted, and does not count here.
 */
export function isAircraftCertainToReach(
  place: GroundPose,
  aircraftPaths: AircraftPaths,
  kind: ServiceVehicleKind,
  ignoredAircraft: AircraftReference,
): boolean {
  const atAnyTime = Infinity;
  const onlyReportedPositions = true;
  return aircraftPaths.isInPath(place, kind, ignoredAircraft, atAnyTime, onlyReportedPositions);
}

export function createCrossings({ aircraftPaths, now }: { aircraftPaths: AircraftPaths; now(): number }) {
  const willAircraftArriveWithin = (seconds: number, place: GroundPose, unit: FleetUnit): boolean => {
    const { kind, reference: servedAircraft } = unit;
    return aircraftPaths.isInPath(place, kind, servedAircraft, seconds);
  };

  /** Whether an aircraft will roll over a place at any time. */
  const isInAircraftPath = (place: GroundPose, unit: FleetUnit): boolean =>
    willAircraftArriveWithin(Infinity, place, unit);

  /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
  const metresToLeaveAircraftPath = (point: PlanPoint, unit: FleetUnit): number => {
    const { kind, reference: servedAircraft } = unit;
    return aircraftPaths.distanceOutOfPath(point, kind, servedAircraft);
  };

  /** Whether a vehicle can drive along its route, forwards or back, without getting in the way of an aircraft. */
  function canDriveAlong(unit: FleetUnit, route: readonly RoutePoint[], direction: 'forwards' | 'back'): boolean {
    const start = groundPoseOf(unit.object);
    const poseAfterMetres =
      direction === 'forwards'
        ? createRouteWalker(start, route, unit.routeIndex)
        : createRouteWalker(start, route, unit.routeIndex - 1, BACKWARDS);
    return canDriveClearOfAircraft(poseAfterMetres, {
      isInPath: (place, withinS = Infinity) => willAircraftArriveWithin(withinS, place, unit),
      speedMps: DRIVE.speedMps,
    });
  }

  /** Whether a vehicle stands in the path of an aircraft. */
  const standsInAircraftPath = (unit: FleetUnit): boolean =>
    isInAircraftPath(groundPoseOf(unit.object, scratchPose), unit);

  /**
   * Whether a vehicle that stands in the path of an aircraft can drive back along its route, and is out of that path
   * before the aircraft comes.
   */
  const canRetreatBeforeAircraftComes = (unit: FleetUnit): boolean =>
    unit.route !== null && canDriveAlong(unit, unit.route, 'back');

  /**
   * Whether a vehicle may leave its route and search for a new path, to get out of the path of an aircraft. Baggage
   * trains may not, because they can only get home on the path that they came on.
   */
  function maySearchForWayOut({ kind, nextWayOutSearchAt = 0 }: FleetUnit): boolean {
    return kind !== 'baggage' && now() >= nextWayOutSearchAt;
  }

  /** Whether a vehicle stands in the path of an aircraft, and can only leave it by driving on along its route. */
  const canOnlyEscapeForwards = (unit: FleetUnit): boolean =>
    standsInAircraftPath(unit) && !maySearchForWayOut(unit) && !canRetreatBeforeAircraftComes(unit);

  return {
    isInAircraftPath,
    willAircraftArriveWithin,
    metresToLeaveAircraftPath,
    standsInAircraftPath,
    canRetreatBeforeAircraftComes,
    maySearchForWayOut,

    /** Whether an aircraft is certain to roll over the end of a vehicle's route (see `isAircraftCertainToReach`). */
    isAircraftCertainToReachEndOfRoute({ route, kind, reference: servedAircraft }: FleetUnit): boolean {
      if (!route) return false;
      return isAircraftCertainToReach(route[route.length - 1], aircraftPaths, kind, servedAircraft);
    },

    /**
     * Whether a vehicle must stop on its route to let an aircraft pass. Vehicles that are retreating, or already
     * leaving the path of an aircraft, do not stop. The result is updated every half second.
     */
    mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
      if (unit.retreat || unit.isLeavingAircraftPath) return false;
      const isCheckDue = now() >= (unit.nextPathsCheckAt ?? 0);
      if (isCheckDue) {
        unit.nextPathsCheckAt = now() + CHECK_EVERY_S;
        unit.waitsForAircraft = !canDriveAlong(unit, route, 'forwards') && !canOnlyEscapeForwards(unit);
      }
      return unit.waitsForAircraft === true;
    },
  };
}
