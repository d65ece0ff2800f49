import { distance } from '../../core/plan';
import type { KnownWays } from '../routing/known-ways';
import { secondsFor } from '../routing/way-out-search';
import { newPose, poseOf } from '../vehicles/motion';
import { DRIVE, type FleetUnit, type RoutePoint } from './fleet-unit';

// A reported aircraft waits for no one: who would meet it on its known way stops before that.

const LOOK = { everyS: 0.5, brakesM: 5, everyM: 2, mostM: 120 };

const here = newPose();

export function createCrossings({ ways, now }: { ways: KnownWays | undefined; now(): number }) {
  /** Whether a unit gets along a route to where no aircraft comes, before one comes to it. */
  function getsThrough(
    { object, kind, reference }: FleetUnit,
    route: readonly RoutePoint[],
    from: number,
    step: 1 | -1,
    isCaught: boolean,
  ): boolean {
    let metres = 0;
    let tested = -Infinity;
    let last = poseOf(object, here).point;
    let isOnWay = isCaught;
    for (let index = from; index >= 0 && index < route.length && metres < LOOK.mostM; index += step) {
      const place = route[index];
      metres += distance(last, place.point);
      last = place.point;
      if (metres - tested < LOOK.everyM) continue;
      tested = metres;
      if (!ways!.isCrossed(place, kind, reference)) {
        if (isOnWay || metres > LOOK.brakesM) return true;
      } else if (ways!.isCrossed(place, kind, reference, secondsFor(metres, DRIVE.speedMs))) return false;
      else isOnWay = true;
    }
    return !isOnWay;
  }

  /** Whether a unit stands where an aircraft comes. */
  const isCaught = (unit: FleetUnit): boolean =>
    ways?.isCrossed(poseOf(unit.object, here), unit.kind, unit.reference) ?? false;

  /** Whether one that is caught gets out in time as it came. */
  function leadsBack(unit: FleetUnit): boolean {
    if (!unit.route || unit.givesWay) return false;
    return getsThrough(unit, unit.route, unit.routeIndex - 1, -1, true);
  }

  return {
    isCaught,
    leadsBack,

    /** Whether an aircraft surely comes to where a unit's route ends. */
    endsOnWay: ({ route, kind, reference }: FleetUnit): boolean =>
      route !== null && (ways?.isCrossed(route[route.length - 1], kind, reference, Infinity, true) ?? false),

    /** Whether a unit must not go on along its route. One that is caught does, if it knows nothing better. */
    stops(unit: FleetUnit, route: readonly RoutePoint[], mayFlee: boolean): boolean {
      if (!ways || unit.givesWay || unit.flees) return false;
      if (now() < (unit.looksAgainAt ?? 0)) return unit.letsPass === true;
      unit.looksAgainAt = now() + LOOK.everyS;
      const caught = isCaught(unit);
      unit.letsPass = !getsThrough(unit, route, unit.routeIndex, 1, caught) && (!caught || mayFlee || leadsBack(unit));
      return unit.letsPass;
    },
  };
}
