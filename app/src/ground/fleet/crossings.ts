import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { AircraftPaths } from '../routing/known-ways';
import { canCrossInTime, posesAlong } from '../routing/way-through';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// Keeps vehicles of the fleet off the paths of reported aircraft, which do not stop for anybody.

const LOOKS_EVERY_S = 0.5;

const here = createGroundPose();

export function createCrossings({ ways, now }: { ways: AircraftPaths | undefined; now(): number }) {
  /** Whether an aircraft will roll over a place, at any time or within so many seconds. */
  const isCrossed = (place: GroundPose, { kind, reference }: FleetUnit, withinS?: number): boolean =>
    ways?.isInPath(place, kind, reference, withinS) ?? false;

  const leads = (unit: FleetUnit, route: readonly RoutePoint[], from: number, step: 1 | -1): boolean =>
    canCrossInTime(posesAlong(groundPoseOf(unit.object), route, from, step), {
      isInPath: (place, withinS) => isCrossed(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });

  /** Whether a vehicle stands in the path of an aircraft. */
  const isCaught = (unit: FleetUnit): boolean => isCrossed(groundPoseOf(unit.object, here), unit);

  /** Whether a vehicle in the path of an aircraft gets out in time if it drives back. */
  const leadsBack = (unit: FleetUnit): boolean =>
    unit.route !== null && !unit.givesWay && leads(unit, unit.route, unit.routeIndex - 1, -1);

  return {
    isCrossed,
    isCaught,
    leadsBack,

    /** Whether an aircraft has been reported to roll over the end of a vehicle's route. */
    endsOnWay: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (ways?.isInPath(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /**
     * Whether a vehicle must stop on its route, or must not set out. A vehicle in the path of an aircraft continues if
     * there is no better way out.
     */
    stops(unit: FleetUnit, route: readonly RoutePoint[], mayFlee: boolean): boolean {
      if (!ways || unit.givesWay || unit.flees) return false;
      if (now() < (unit.looksAgainAt ?? 0)) return unit.letsPass === true;
      unit.looksAgainAt = now() + LOOKS_EVERY_S;
      const caught = isCaught(unit);
      unit.letsPass = !leads(unit, route, unit.routeIndex, 1) && (!caught || mayFlee || leadsBack(unit));
      return unit.letsPass;
    },
  };
}
