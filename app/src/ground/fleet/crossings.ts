import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../core/plan';
import type { AircraftPaths } from '../routing/known-ways';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps the fleet's vehicles off the paths of real aircraft, because these aircraft do not stop for vehicles.

const CHECK_EVERY_S = 0.5;
/** Minimum time between two searches for a path on which a vehicle can leave the path of an aircraft. */
const SEARCH_EVERY_S = 5;

const here = createGroundPose();

export function createCrossings({ aircraftPaths, now }: { aircraftPaths: AircraftPaths | undefined; now(): number }) {
  /** Whether an aircraft will roll over a place within `withinS` seconds. Without `withinS`, at any time. */
  const isInAircraftPath = (place: GroundPose, { kind, reference }: FleetUnit, withinS?: number): boolean =>
    aircraftPaths?.isInPath(place, kind, reference, withinS) ?? false;

  /** Whether a vehicle can drive along its route, forwards or back, without getting in the way of an aircraft. */
  function canDriveAlong(unit: FleetUnit, route: readonly RoutePoint[], direction: 'forwards' | 'back'): boolean {
    const start = groundPoseOf(unit.object);
    const poseAfter =
      direction === 'forwards'
        ? createRouteWalker(start, route, unit.routeIndex, 1)
        : createRouteWalker(start, route, unit.routeIndex - 1, -1);
    return canDriveClearOfAircraft(poseAfter, {
      isInPath: (place, withinS) => isInAircraftPath(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });
  }

  /** Whether a vehicle stands in the path of an aircraft. */
  const standsInAircraftPath = (unit: FleetUnit): boolean => isInAircraftPath(groundPoseOf(unit.object, here), unit);

  /** Whether a vehicle that stands in the path of an aircraft can leave that path in time by driving back. */
  const canReverseOut = (unit: FleetUnit): boolean =>
    unit.route !== null && !unit.givingWay && canDriveAlong(unit, unit.route, 'back');

  /**
   * Whether a vehicle may search for a path that leads out of the path of an aircraft. Baggage trains must stay on
   * their routes, because they can only get home on their recorded path.
   */
  function maySearchWayOut({ kind, searchedWayOutAt = -Infinity }: FleetUnit): boolean {
    const canLeaveRoute = kind !== 'baggage';
    return canLeaveRoute && now() >= searchedWayOutAt + SEARCH_EVERY_S;
  }

  const isTrappedInAircraftPath = (unit: FleetUnit): boolean =>
    standsInAircraftPath(unit) && !maySearchWayOut(unit) && !canReverseOut(unit);

  return {
    isInAircraftPath,
    /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
    metresToEdgeOfAircraftPath: (point: PlanPoint, { kind, reference }: FleetUnit): number =>
      aircraftPaths?.distanceOutOfPath(point, kind, reference) ?? 0,
    standsInAircraftPath,
    canReverseOut,
    maySearchWayOut,

    /**
     * Whether a vehicle's route ends on the part of an aircraft's path that is already known from its position reports.
     * Predicted positions do not count.
     */
    endsInReportedAircraftPath: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (aircraftPaths?.isInPath(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /**
     * Whether a vehicle must stop on its route for an aircraft. If it already stands in the aircraft's path, it stops
     * only if it can then get out backwards or on a new route. Otherwise it drives on.
     */
    mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[]): boolean {
      if (!aircraftPaths || unit.givingWay || unit.isLeavingAircraftPath) return false;
      if (now() >= (unit.nextPathsCheckAt ?? 0)) {
        unit.nextPathsCheckAt = now() + CHECK_EVERY_S;
        unit.waitsForAircraft = !canDriveAlong(unit, route, 'forwards') && !isTrappedInAircraftPath(unit);
      }
      return unit.waitsForAircraft === true;
    },
  };
}
