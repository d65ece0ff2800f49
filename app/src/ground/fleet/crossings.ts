import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../core/plan';
import type { AircraftPaths } from '../routing/known-ways';
import { canDriveClearOfAircraft, createRouteWalker } from '../routing/way-through';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps the fleet's vehicles off the paths of real aircraft, because these aircraft do not stop for vehicles.

const CHECK_EVERY_S = 0.5;

const here = createGroundPose();

export function createCrossings({ aircraftPaths, now }: { aircraftPaths: AircraftPaths | undefined; now(): number }) {
  /** Whether an aircraft will roll over a place within `withinS` seconds. Without `withinS`, at any time. */
  const isInAircraftPath = (place: GroundPose, { kind, reference }: FleetUnit, withinS?: number): boolean =>
    aircraftPaths?.isInPath(place, kind, reference, withinS) ?? false;

  const canCross = (unit: FleetUnit, route: readonly RoutePoint[], from: number, step: 1 | -1): boolean =>
    canDriveClearOfAircraft(createRouteWalker(groundPoseOf(unit.object), route, from, step), {
      isInPath: (place, withinS) => isInAircraftPath(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });

  /** Whether a vehicle stands in the path of an aircraft. */
  const standsInPath = (unit: FleetUnit): boolean => isInAircraftPath(groundPoseOf(unit.object, here), unit);

  /** Whether a vehicle that stands in the path of an aircraft can leave that path in time by driving back. */
  const canReverseOut = (unit: FleetUnit): boolean =>
    unit.route !== null && !unit.givingWay && canCross(unit, unit.route, unit.routeIndex - 1, -1);

  return {
    isInPath: isInAircraftPath,
    /** Distance that a vehicle must drive from a point to be out of the paths of all aircraft, in metres. */
    metresToEdgeOfAircraftPath: (point: PlanPoint, { kind, reference }: FleetUnit): number =>
      aircraftPaths?.distanceOutOfPath(point, kind, reference) ?? 0,
    standsInPath,
    canReverseOut,

    /** Whether a vehicle's route ends where an aircraft will roll, according to the aircraft's position reports. */
    endsInPath: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (aircraftPaths?.isInPath(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /**
     * Whether a vehicle must wait for an aircraft. A vehicle that already stands in the aircraft's path only waits if
     * it can leave that path in another way: backwards, or on a new route.
     */
    mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[], canLeavePathOnNewRoute: boolean): boolean {
      if (!aircraftPaths || unit.givingWay || unit.isLeavingAircraftPath) return false;
      if (now() < (unit.nextPathsCheckAt ?? 0)) return unit.waitsForAircraft === true;
      unit.nextPathsCheckAt = now() + CHECK_EVERY_S;
      const isInPathNow = standsInPath(unit);
      unit.waitsForAircraft =
        !canCross(unit, route, unit.routeIndex, 1) && (!isInPathNow || canLeavePathOnNewRoute || canReverseOut(unit));
      return unit.waitsForAircraft;
    },
  };
}
