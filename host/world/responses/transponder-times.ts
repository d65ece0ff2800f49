import { TURNAROUND } from '../../../app/src/ground/services/turnaround';
import type { AirportVisit, Flight } from '../flight';
import { leavesTaxiwaysFree } from '../movement/ground-ways';
import { seededRandom } from '../random';
import { MINUTE, nextDate } from '../taipei';
import { type Leg, legSeed, staysAtStand } from '../timetable/aircraft-links';
import { delayOf } from '../timetable/delays';
import type { NightStop } from '../timetable/night-stops';
import { TRANSPONDER_ON_S } from '../timetable/reservations';
import type { Stay } from '../timetable/stand-book';
import type { Service } from '../timetable/timetable';
import { trafficDayStart } from '../timetable/traffic-day';

/**
 * When an aircraft departs from a gate, this is the probability that its signals are not received until it reaches the
 * runway. Until then, pages know it only from the board.
 */
const HIDDEN_AT_GATE_SHARE = 0.25;
/**
 * If passengers come by bus, Taoyuan's board names only their lounge, not the stand. Pages can then find the aircraft
 * only by the call sign that it transmits. So it transmits the call sign for at least this long before the departure.
 */
const BUS_BOARDING_S = 30 * MINUTE;
/**
 * An aircraft does not transmit for this long between two flights. Otherwise a response could contain the same aircraft
 * twice, once for each flight.
 */
const SILENT_BETWEEN_CALLSIGNS_S = MINUTE;
// share of the crews that switch off the transponder as soon as the engines have stopped
const SWITCHED_OFF_SOON_SHARE = 0.15;
/** Time after which a parked aircraft is towed away, if its next flight is unknown or hours later. */
export const TOWED_AFTER_S = 55 * MINUTE;
const POWER_AFTER_TOW_S = 5 * MINUTE; // an aircraft has electric power this long after it was towed to its stand
/**
 * An aircraft stops transmitting this long before it is towed away. Pages still show it for some minutes after its last
 * report, and it must be gone when the next aircraft comes to the stand.
 */
const SILENT_BEFORE_TOW_S = TRANSPONDER_ON_S.beforePushback + 4 * MINUTE;
/**
 * An aircraft stops transmitting the call sign of its previous flight this long before it departs again. From then on,
 * pages show the next flight at its gate on the board. With the old call sign, they would show the aircraft twice.
 */
const SILENT_BEFORE_DEPARTURE_S = TURNAROUND.maxSecondsLeft + 30;

/** Indexes of a flight's random numbers for these decisions. */
const RANDOM_INDEX = { switchesOffSoon: 41, hiddenAtGate: 43 };

/**
 * Whether the airport's flight board shows on which stand an aircraft is. Otherwise pages can show the aircraft only
 * while it transmits its position.
 */
function isStandOnFlightBoard({ airport, stand }: AirportVisit): boolean {
  const namesOnlyGatesAndLounges = airport === 'RCTP';
  return !namesOnlyGatesAndLounges || stand.gate !== undefined;
}

/** Whether passengers come to the aircraft by bus, from a lounge that the flight board names. */
const boardsByBus = ({ stand }: AirportVisit): boolean => stand.lounges !== undefined;

/**
 * Sets when parked aircraft transmit their positions. Most of them transmit as long as they have power.
 * `nightStopsByArrival` has the aircraft that stay for the coming night, by the flight with which they arrive.
 */
export function setTransponderTimes(
  legs: readonly Leg[],
  date: string,
  nightStopsByArrival: ReadonlyMap<Service, NightStop>,
): void {
  // aircraft that stayed overnight may still be on their stands when this day begins; the last is towed away at this
  // time
  const overnightAircraftTowedAt = trafficDayStart(date) + TOWED_AFTER_S;
  for (const leg of legs) {
    const { flight } = leg;
    if (!flight) continue;
    const { departure, arrival } = flight;
    if (departure) setTransponderStart(leg, flight, departure, overnightAircraftTowedAt);
    if (arrival) setTransponderEnd(leg, flight, arrival, nextDepartureTime(leg, arrival, date, nightStopsByArrival));
  }
}

function setTransponderStart(
  leg: Leg,
  flight: Flight,
  departure: AirportVisit,
  overnightAircraftTowedAt: number,
): void {
  const { stayBeforeDeparture } = leg;
  const usualStart = usualTransponderStart(leg, departure);
  flight.transmitsFrom = usualStart;
  if (!stayBeforeDeparture || !transmitsWhileParked(leg, departure, stayBeforeDeparture)) return;
  const powerOnAt = Math.max(stayBeforeDeparture.from + POWER_AFTER_TOW_S, overnightAircraftTowedAt);
  if (isStandOnFlightBoard(departure)) {
    setPreviousCallsignSpan(leg, flight, powerOnAt);
    return;
  }
  // pages can find the aircraft only by its transponder, which must then send the departing flight's call sign
  flight.transmitsFrom = Math.min(powerOnAt, usualStart);
}

/** `departsAgainAt` is undefined if the aircraft is towed away before its next flight. */
function setTransponderEnd(leg: Leg, flight: Flight, arrival: AirportVisit, departsAgainAt: number | undefined): void {
  const { stayAfterArrival } = leg;
  if (!stayAfterArrival || !transmitsWhileParked(leg, arrival, stayAfterArrival)) return;
  const earliestEnd = flight.end + TRANSPONDER_ON_S.afterParking;
  const callsignUsedUntil =
    departsAgainAt === undefined
      ? flight.end + TOWED_AFTER_S - SILENT_BEFORE_TOW_S
      : arrivalCallsignUsedUntil(arrival, departsAgainAt);
  flight.transmitsUntil = Math.max(earliestEnd, callsignUsedUntil);
}

/** Returns until when an aircraft that stays on its stand transmits the call sign with which it arrived. */
function arrivalCallsignUsedUntil(arrival: AirportVisit, departsAgainAt: number): number {
  if (isStandOnFlightBoard(arrival)) return departsAgainAt - SILENT_BEFORE_DEPARTURE_S;
  const nextCallsignLeadS = boardsByBus(arrival) ? BUS_BOARDING_S : TRANSPONDER_ON_S.beforePushback;
  const nextCallsignStartsAt = departsAgainAt - nextCallsignLeadS;
  return nextCallsignStartsAt - SILENT_BETWEEN_CALLSIGNS_S;
}

/**
 * Whether an aircraft transmits during its whole stay on a stand. It does not if its crew switches off the transponder
 * early, or if pages would show it so close to other aircraft, parked or taxiing, that they seem to touch.
 */
function transmitsWhileParked({ seed }: Leg, { airport }: AirportVisit, { pose, isTight }: Stay): boolean {
  const isSwitchedOffSoon = seededRandom(seed, RANDOM_INDEX.switchesOffSoon) < SWITCHED_OFF_SOON_SHARE;
  return !isSwitchedOffSoon && !isTight && leavesTaxiwaysFree({ airport, pose });
}

/** Makes a parked aircraft transmit the call sign of its previous flight until shortly before its departure. */
function setPreviousCallsignSpan({ previous, aircraft }: Leg, flight: Flight, powerOnAt: number): void {
  const silentFrom = flight.start - SILENT_BEFORE_DEPARTURE_S;
  if (powerOnAt >= silentFrom) return;
  const registration = aircraft.registration?.replace('-', '') ?? ''; // sent if there was no previous flight
  const callsign = previous?.service.callsign ?? registration;
  flight.previousCallsignSpan = { from: powerOnAt, to: silentFrom, callsign };
}

/**
 * Returns when a parked aircraft switches on its transponder for a departure. Aircraft that transmit during their whole
 * stay do so earlier.
 */
function usualTransponderStart(leg: Leg, departure: AirportVisit): number {
  const { move, blockTime: pushbackAt } = departure;
  const reachesRunwayAt = pushbackAt + move.runwayReservedFrom;
  if (isHiddenAtGate(leg, departure)) return reachesRunwayAt;
  const shortlyBeforePushback = pushbackAt - TRANSPONDER_ON_S.beforePushback;
  if (!boardsByBus(departure)) return shortlyBeforePushback;
  const boardingStartsAt = pushbackAt - BUS_BOARDING_S;
  return Math.min(shortlyBeforePushback, Math.max(boardingStartsAt, earliestTransponderStart(leg)));
}

/**
 * Returns the earliest time at which an aircraft can transmit the call sign of its departure: when it is on its stand
 * and no longer transmits the previous one.
 */
function earliestTransponderStart({ previous, stayBeforeDeparture }: Leg): number {
  if (stayBeforeDeparture) return stayBeforeDeparture.from;
  if (!previous?.flight) return Number.NEGATIVE_INFINITY;
  return previous.flight.end + TRANSPONDER_ON_S.afterParking + SILENT_BETWEEN_CALLSIGNS_S;
}

/** Whether receivers pick up the signals of a departing aircraft only when it has reached the runway. */
function isHiddenAtGate({ seed }: Leg, { airport, stand }: AirportVisit): boolean {
  const pageNeedsSignals = airport === 'RCMQ'; // Taichung's page does not show aircraft that only the board names
  const canBeHidden = stand.gate !== undefined && !pageNeedsSignals;
  return canBeHidden && seededRandom(seed, RANDOM_INDEX.hiddenAtGate) < HIDDEN_AT_GATE_SHARE;
}

/** Returns when the aircraft leaves its stand for its next flight. Returns undefined if it is towed away before. */
function nextDepartureTime(
  leg: Leg,
  { stand }: AirportVisit,
  date: string,
  nightStopsByArrival: ReadonlyMap<Service, NightStop>,
): number | undefined {
  const { next, service } = leg;
  const nextFlightToday = next && staysAtStand(leg, next) ? next.flight : undefined;
  if (nextFlightToday?.departure) return nextFlightToday.start;

  const nightStop = nightStopsByArrival.get(service);
  const staysOvernight = nightStop?.stand === stand;
  return staysOvernight ? morningDepartureTime(nightStop.departure, nextDate(date)) : undefined;
}

/** Returns when an aircraft will leave its stand after the night, with the delay that its flight will have. */
function morningDepartureTime(departure: Service, date: string): number {
  return departure.departs + delayOf({ service: departure, seed: legSeed(date, departure) }, 'departure');
}
