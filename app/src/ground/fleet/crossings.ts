import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import type { KnownWays } from '../routing/known-ways';
import { leadsThrough, wayAlong } from '../routing/way-through';
import { createGroundPose, groundPoseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// A reported aircraft waits for no one: who would meet it on its known way stops before that.

const LOOKS_EVERY_S = 0.5;

const here = createGroundPose();

export function createCrossings({ ways, now }: { ways: KnownWays | undefined; now(): number }) {
  /** Whether an aircraft comes there, within so many seconds. */
  const isCrossed = (place: GroundPose, { kind, reference }: FleetUnit, withinS?: number): boolean =>
    ways?.isCrossed(place, kind, reference, withinS) ?? false;

  const leads = (unit: FleetUnit, route: readonly RoutePoint[], from: number, step: 1 | -1): boolean =>
    leadsThrough(wayAlong(groundPoseOf(unit.object), route, from, step), {
      isCrossed: (place, withinS) => isCrossed(place, unit, withinS),
      speedMps: DRIVE.speedMps,
    });

  /** Whether a unit stands where an aircraft comes. */
  const isCaught = (unit: FleetUnit): boolean => isCrossed(groundPoseOf(unit.object, here), unit);

  /** Whether one that is caught gets out in time as it came. */
  const leadsBack = (unit: FleetUnit): boolean =>
    unit.route !== null && !unit.givesWay && leads(unit, unit.route, unit.routeIndex - 1, -1);

  return {
    isCrossed,
    isCaught,
    leadsBack,

    /** Whether an aircraft surely comes to where a unit's route ends. */
    endsOnWay: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (ways?.isCrossed(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /** Whether a unit must not go on along its route. One that is caught does, if it knows nothing better. */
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
