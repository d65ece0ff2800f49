import { distance } from '../../core/plan';
import { poseOf } from '../vehicles/motion';
import { type FleetUnit, isUnderWay, type RoutePoint, shapeRouteSpeeds, type UnitMoveTest } from './fleet-unit';

// Two vehicles that meet on their recorded ways home would stand there for good: neither finds a way round the other.
// One of them draws back along its own way, and waits until the other has passed.

/** How a unit gives way: it goes on from `index` of its route once `place` is free, where the two met. */
export type GivingWay = { route: RoutePoint[]; index: number; place: RoutePoint; until: number };

const MEETS_M = 30;
const DRAWS_BACK_M = 20;
const LONGEST_WAIT_S = 60;

export function createMeetings({
  units,
  now,
  canMove,
}: {
  units: readonly FleetUnit[];
  now(): number;
  canMove: UnitMoveTest;
}) {
  const apart = (one: FleetUnit, other: FleetUnit) => distance(poseOf(one.object).point, poseOf(other.object).point);
  const hasMet = (unit: FleetUnit) => (other: FleetUnit) =>
    other !== unit && isUnderWay(other) && (other.blocked > 0 || other.givesWay) && apart(unit, other) < MEETS_M;

  /** For one that is stuck on its way home. False when nobody else is stuck there, or it has drawn back before. */
  function settle(unit: FleetUnit): boolean {
    const { route, routeIndex, object } = unit;
    const other = units.find(hasMet(unit));
    if (!route || !other || unit.gaveWay) return false;
    unit.blocked = 0;
    if (other.givesWay) return true; // goes on when that one is out of its way
    const back = [poseOf(object)];
    let index = routeIndex;
    for (let metres = 0; index > 0 && metres < DRAWS_BACK_M; ) {
      index--;
      metres += distance(back[back.length - 1].point, route[index].point);
      back.push(route[index]);
    }
    unit.gaveWay = true;
    unit.givesWay = { route, index: index + 1, place: route[routeIndex], until: now() + LONGEST_WAIT_S };
    unit.route = shapeRouteSpeeds(back);
    unit.routeIndex = 1;
    unit.cachedReturn = undefined;
    return true;
  }

  /** Whether a unit that has drawn back goes on standing there. Else it has its route again. */
  function waits(unit: FleetUnit): boolean {
    const { givesWay } = unit;
    if (!givesWay || unit.route) return false;
    const { route, index, place, until } = givesWay;
    if (now() < until && !canMove(place.point, place.yaw, unit, true)) return true;
    Object.assign(unit, { route, routeIndex: index, cachedReturn: true, givesWay: undefined });
    return false;
  }

  /** Whether one that was stopped here passes it, or looks for a way round: by moving on it would shut that way again. */
  function isPassed(unit: FleetUnit): boolean {
    if (!unit.cachedReturn || unit.blocked === 0) return false;
    return units.some((other) => {
      const { stuckAt, cachedReturn, search, route } = other;
      if (!stuckAt || cachedReturn || !(search || route) || !isUnderWay(other)) return false;
      return apart(unit, other) < MEETS_M && distance(stuckAt, poseOf(other.object).point) < MEETS_M;
    });
  }

  return { settle, waits, isPassed };
}
