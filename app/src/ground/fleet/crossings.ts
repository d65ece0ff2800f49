import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { PlanPoint } from '../../core/plan';
import type { AircraftPaths } from '../routing/known-ways';
import { canDriveClearOfAircraft, posesAlong } from '../routing/way-through';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps the fleet's vehicles off the paths of real aircraft, whose positions come from live reports. These aircraft do
// not stop for vehicles.

const CHECK_EVERY_S = 0.5;

const here = createGroundPose();

export function createCrossings({ aircraftPaths, now }: { aircraftPaths: AircraftPaths | undefined; now(): number }) {
  /** Whether an aircraft will roll over a place within `withinS` seconds, or at any time if that is not given. */
  const isInAircraftPath = (place: GroundPose, { kind, reference }: FleetUnit, withinS?: number): boolean =>
    aircraftPaths?.isInPath(place, kind, reference, withinS) ?? false;

  const canCross = (unit: FleetUnit, route: readonly RoutePoint[], from: number, step: 1 | -1): boolean =>
    canDriveClearOfAircraft(posesAlong(groundPoseOf(unit.object), route, from, step), {
      isInPath: (place, withinS) => isInAircraftPath(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });

  /** Whether a vehicle stands in the path of an aircraft. */
  const standsInPath = (unit: FleetUnit): boolean => isInAircraftPath(groundPoseOf(unit.object, here), unit);

  /** Whether a vehicle in the path of an aircraft gets out in time if it drives back. */
  const canReverseOut = (unit: FleetUnit): boolean =>
    unit.route !== null && !unit.givingWay && canCross(unit, unit.route, unit.routeIndex - 1, -1);

  return {
    isInPath: isInAircraftPath,
    /** Minimum distance that a vehicle must drive from a point until no aircraft can roll over it. */
    distanceOutOfAircraftPath: (point: PlanPoint, { kind, reference }: FleetUnit): number =>
      aircraftPaths?.distanceOutOfPath(point, kind, reference) ?? 0,
    standsInPath,
    canReverseOut,

    /**
     * Whether an aircraft will roll over the end of a vehicle's route. Aircraft are drawn half a minute late, so this
     * can be seen from position reports that are not drawn yet.
     */
    endsInPath: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (aircraftPaths?.isInPath(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /**
     * Whether a vehicle must stop, or must not set out, because it cannot cross the path of an aircraft in time. A
     * vehicle that already stands in the path drives on, unless there is a better way out of it.
     */
    mustStopForAircraft(unit: FleetUnit, route: readonly RoutePoint[], maySearchWayOut: boolean): boolean {
      if (!aircraftPaths || unit.givingWay || unit.isLeavingAircraftPath) return false;
      if (now() < (unit.nextPathsCheckAt ?? 0)) return unit.waitsForAircraft === true;
      unit.nextPathsCheckAt = now() + CHECK_EVERY_S;
      const isInPathNow = standsInPath(unit);
      unit.waitsForAircraft =
        !canCross(unit, route, unit.routeIndex, 1) && (!isInPathNow || maySearchWayOut || canReverseOut(unit));
      return unit.waitsForAircraft;
    },
  };
}
