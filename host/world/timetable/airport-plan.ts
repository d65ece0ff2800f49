import type { AirportCode } from '../../../app/src/core/capabilities';
import type { AirportVisit } from '../flight';
import { airfieldOf, type RunwayEnd, type Stand } from '../movement/airfield';
import type { GroundMove } from '../movement/ground-moves';
import { groundMoveFor, parkingPoseOn, runwaysInUse } from '../movement/ground-ways';
import { flightVariationOf } from '../movement/manners';
import { durationOf } from '../movement/track';
import { MINUTE } from '../taipei';
import type { Leg } from './aircraft-links';
import type { AircraftSpecs } from './fleet';
import { createMovementReservations, createRunwayReservations } from './reservations';
import { createStandReservations } from './stand-book';

/** If no runway or taxiway is free, a flight is postponed in steps of `stepS`, by less than `maxS`. */
export const POSTPONEMENT = { stepS: 15, maxS: 90 * MINUTE };
const SHORT_FINAL_S = 42; // before a landing, the runway must be free for this long
// after the take-off of a heavy aircraft, the runway must stay free for this long, because of the turbulence behind it
const HEAVY_WAKE_S = 35;
// a departure only uses another runway than the preferred one if it can start at least this much earlier there
const OTHER_RUNWAY_PENALTY_S = 75;

/** Which aircraft use an airport's stands, runways and taxiways, and when. */
export type AirportPlan = ReturnType<typeof createAirportPlan>;

export function createAirportPlan(icao: AirportCode) {
  const airfield = airfieldOf(icao);
  return {
    airfield,
    stands: createStandReservations(airfield),
    runways: createRunwayReservations(),
    movements: createMovementReservations(),
  };
}

/**
 * Reserves the way from a stand to a runway, and the runway, at the first possible time from `earliest`. Returns
 * undefined if they are in use for too long.
 */
export function reserveDeparture(
  plan: AirportPlan,
  leg: Leg,
  stand: Stand,
  earliest: number,
): AirportVisit | undefined {
  const { airfield } = plan;
  const moves = runwaysInUse(airfield, earliest, 'departure').flatMap((runwayEnd) => {
    const pose = parkingPoseOn(stand, leg.specs);
    const move = groundMoveFor(airfield, pose, runwayEnd, 'departure', flightVariationOf(leg));
    return move ? [{ runwayEnd, move }] : [];
  });
  for (let delayS = 0; delayS < POSTPONEMENT.maxS; delayS += POSTPONEMENT.stepS) {
    for (const [index, { runwayEnd, move }] of moves.entries()) {
      // the preferred runway comes first, and another one is only used if this saves at least the penalty
      const penaltyS = index * OTHER_RUNWAY_PENALTY_S;
      const startsAt = earliest + delayS - penaltyS;
      if (startsAt < earliest) continue;
      if (!reserveMove(plan, move, runwayEnd, startsAt, leg.specs)) continue;
      const takeOff = startsAt + durationOf(move.track);
      return { airport: airfield.icao, stand, runwayEnd, move, runwayTime: takeOff, blockTime: startsAt };
    }
  }
  return undefined;
}

/**
 * Reserves a runway, a stand and the way between them, at the first possible time from `earliest`. `findStands` returns
 * the possible stands for a touchdown time. Returns undefined if no runway, way or stand becomes free in time.
 */
export function reserveArrival(
  plan: AirportPlan,
  leg: Leg,
  findStands: (touchdown: number) => readonly Stand[],
  earliest: number,
): AirportVisit | undefined {
  const { airfield } = plan;
  for (let delayS = 0; delayS < POSTPONEMENT.maxS; delayS += POSTPONEMENT.stepS) {
    const touchdown = earliest + delayS;
    const runwayEnds = runwaysInUse(airfield, touchdown, 'arrival');
    for (const stand of findStands(touchdown)) {
      for (const runwayEnd of runwayEnds) {
        const pose = parkingPoseOn(stand, leg.specs);
        const move = groundMoveFor(airfield, pose, runwayEnd, 'arrival', flightVariationOf(leg));
        const isReserved = move && reserveMove(plan, move, runwayEnd, touchdown, leg.specs);
        if (!isReserved) continue;
        const parksAt = touchdown + durationOf(move.track);
        return { airport: airfield.icao, stand, runwayEnd, move, runwayTime: touchdown, blockTime: parksAt };
      }
    }
  }
  return undefined;
}

/** Reserves the runway and the taxiways for a movement. Returns false if another aircraft would be in the way. */
function reserveMove(
  { runways, movements }: AirportPlan,
  move: GroundMove,
  runwayEnd: RunwayEnd,
  startsAt: number,
  specs: AircraftSpecs,
): boolean {
  const isArrival = move.kind === 'arrival';
  const wakeS = specs.heavy && !isArrival ? HEAVY_WAKE_S : 0;
  const needsRunwayFrom = startsAt + (isArrival ? -SHORT_FINAL_S : move.runwayReservedFrom);
  const needsRunwayTo = startsAt + move.runwayReservedUntil + wakeS;
  const isFree = runways.isFree(runwayEnd, needsRunwayFrom, needsRunwayTo) && movements.isClear(move, startsAt, specs);
  if (!isFree) return false;
  runways.take(runwayEnd, needsRunwayFrom, needsRunwayTo);
  movements.take(move, startsAt, specs);
  return true;
}
