import { TURNAROUND } from '../../../app/src/ground/services/turnaround';
import type { AirportVisit, Flight } from '../flight';
import { leavesTaxiwaysFree } from '../movement/ground-ways';
import { seededRandom } from '../random';
import { MINUTE, nextDate } from '../taipei';
import { type Leg, legSeed, staysAtStand } from '../timetable/aircraft-links';
import { delayOf } from '../timetable/delays';
import type { NightStop } from '../timetable/night-stops';
import { SEEN_PARKED_S } from '../timetable/reservations';
import type { Stay } from '../timetable/stand-book';
import type { Service } from '../timetable/timetable';
import { trafficDayStart } from '../timetable/traffic-day';

/**
 * When an aircraft departs from a gate, this is the probability that its signals are not received until it reaches the
 * runway. Until then, pages know it only from the board.
 */
const HIDDEN_AT_GATE_SHARE = 0.25;
/**
 * If passengers come by bus, Taoyuan's board names only their lounge, not the stand. So that pages can still show the
 * aircraft there, it transmits the call sign of its flight for at least this long before the departure.
 */
const BOARDED_BY_BUS_S = 30 * MINUTE;
/**
 * An aircraft does not transmit for this long between two flights. Otherwise a response could contain the same aircraft
 * twice, once for each flight.
 */
const SILENT_BETWEEN_S = MINUTE;
// share of the crews that switch off the transponder as soon as the engines have stopped
const SWITCHED_OFF_SOON_SHARE = 0.15;
/** Time after which a parked aircraft is towed away, if its next flight is unknown or hours later. */
export const TOWED_AFTER_S = 55 * MINUTE;
const POWER_AFTER_S = 5 * MINUTE; // an aircraft that was towed to its stand has electric power after this time
/**
 * An aircraft stops transmitting this long before it is towed away. Pages still show it for some minutes after its last
 * report, and it must be gone when the next aircraft comes to the stand.
 */
const SILENT_BEFORE_TOW_S = SEEN_PARKED_S.beforePushback + 4 * MINUTE;
/**
 * An aircraft stops transmitting the call sign of its previous flight this long before it departs again. From then on,
 * pages show it at the gate that the board names for its next flight, and would otherwise show it twice.
 */
const SILENT_BEFORE_NEXT_S = TURNAROUND.maxSecondsLeft + 30;

/** Which of a flight's random numbers decides what. */
const RANDOM_INDEX = { switchesOffSoon: 41, hiddenAtGate: 43 };

/**
 * Whether the airport's flight board tells on which stand an aircraft is. Taoyuan's board contains only gates and
 * lounges. So its page can show an aircraft on a stand without a gate only while the aircraft transmits.
 */
const isStandOnFlightBoard = ({ airport, stand }: AirportVisit): boolean =>
  airport !== 'RCTP' || stand.gate !== undefined;

/** Whether passengers come to the aircraft by bus, from a lounge that the flight board names. */
const boardsFromLounge = ({ stand }: AirportVisit): boolean => stand.lounges !== undefined;

/**
 * Sets when parked aircraft transmit their positions. Most of them transmit as long as they have power.
 * `nightStopsByArrival` has the aircraft that stay for the coming night, by the flight with which they arrive.
 */
export function setTransmissionTimes(
  legs: readonly Leg[],
  date: string,
  nightStopsByArrival: ReadonlyMap<Service, NightStop>,
): void {
  // Aircraft of the previous day may still be on their stands when this day begins. They are towed away by this time.
  const overnightAircraftTowedAt = trafficDayStart(date) + TOWED_AFTER_S;
  for (const leg of legs) {
    const { flight } = leg;
    if (!flight) continue;
    const { departure, arrival } = flight;
    if (departure) setTransmissionStart(leg, flight, departure, overnightAircraftTowedAt);
    if (arrival) setTransmissionEnd(leg, flight, arrival, nextPushbackTime(leg, arrival, date, nightStopsByArrival));
  }
}

function setTransmissionStart(
  leg: Leg,
  flight: Flight,
  departure: AirportVisit,
  overnightAircraftTowedAt: number,
): void {
  const { stayBeforeDeparture } = leg;
  const usualStart = usualTransmissionStart(leg, departure);
  flight.transmitsFrom = usualStart;
  if (!stayBeforeDeparture || !transmitsWhileParked(leg, departure, stayBeforeDeparture)) return;
  const powerOnAt = Math.max(stayBeforeDeparture.from + POWER_AFTER_S, overnightAircraftTowedAt);
  // Pages show the aircraft at its stand before the departure. If the flight board does not name the stand, they can
  // only find it by the transponder, so that must already send the call sign of the departing flight.
  if (isStandOnFlightBoard(departure)) transmitPreviousCallsign(leg, flight, powerOnAt);
  else flight.transmitsFrom = Math.min(powerOnAt, usualStart);
}

/** `nextPushbackAt` is undefined if the aircraft is towed away. */
function setTransmissionEnd(leg: Leg, flight: Flight, arrival: AirportVisit, nextPushbackAt: number | undefined): void {
  const { stayAfterArrival } = leg;
  if (!stayAfterArrival || !transmitsWhileParked(leg, arrival, stayAfterArrival)) return;
  const earliestEnd = flight.end + SEEN_PARKED_S.afterArrival;
  const callsignEndsAt =
    nextPushbackAt === undefined
      ? flight.end + TOWED_AFTER_S - SILENT_BEFORE_TOW_S
      : arrivalCallsignEnd(arrival, nextPushbackAt);
  flight.transmitsUntil = Math.max(earliestEnd, callsignEndsAt);
}

/** Returns when an aircraft that is not towed away stops transmitting the call sign of its arrival. */
function arrivalCallsignEnd(arrival: AirportVisit, nextPushbackAt: number): number {
  if (isStandOnFlightBoard(arrival)) return nextPushbackAt - SILENT_BEFORE_NEXT_S;
  const nextCallsignLeadS = boardsFromLounge(arrival) ? BOARDED_BY_BUS_S : SEEN_PARKED_S.beforePushback;
  const nextCallsignStartsAt = nextPushbackAt - nextCallsignLeadS;
  return nextCallsignStartsAt - SILENT_BETWEEN_S;
}

/**
 * Whether an aircraft transmits during its whole stay on a stand. It does not if its crew switches off the transponder
 * early, or if pages would show it so close to other aircraft, parked or taxiing, that they seem to touch.
 */
function transmitsWhileParked({ seed }: Leg, { airport }: AirportVisit, { pose, isTight }: Stay): boolean {
  const isSwitchedOffSoon = seededRandom(seed, RANDOM_INDEX.switchesOffSoon) < SWITCHED_OFF_SOON_SHARE;
  return !isSwitchedOffSoon && !isTight && leavesTaxiwaysFree({ airport, pose });
}

/**
 * Makes a parked aircraft transmit the call sign of its previous flight until shortly before its departure. From then
 * on, pages draw it at the gate that the flight board names.
 */
function transmitPreviousCallsign({ previous, aircraft }: Leg, flight: Flight, powerOnAt: number): void {
  const silentFrom = flight.start - SILENT_BEFORE_NEXT_S;
  if (powerOnAt >= silentFrom) return;
  const registration = aircraft.registration?.replace('-', '') ?? ''; // sent if there was no previous flight
  const callsign = previous?.service.callsign ?? registration;
  flight.previousCallsignSpan = { from: powerOnAt, to: silentFrom, callsign };
}

/** Returns when an aircraft begins to transmit the call sign of a departure, if it does not transmit all the time. */
function usualTransmissionStart(leg: Leg, departure: AirportVisit): number {
  const { move, blockTime: pushbackAt } = departure;
  const reachesRunwayAt = pushbackAt + move.runwayReservedFrom;
  if (isHiddenAtGate(leg, departure)) return reachesRunwayAt;
  const shortlyBeforePushback = pushbackAt - SEEN_PARKED_S.beforePushback;
  if (!boardsFromLounge(departure)) return shortlyBeforePushback;
  const boardingStartsAt = pushbackAt - BOARDED_BY_BUS_S;
  return Math.min(shortlyBeforePushback, Math.max(boardingStartsAt, earliestCallsignStart(leg)));
}

/** Returns when an aircraft has reached its stand, and no longer transmits the call sign of its previous flight. */
function earliestCallsignStart({ previous, stayBeforeDeparture }: Leg): number {
  if (stayBeforeDeparture) return stayBeforeDeparture.from;
  if (!previous?.flight) return Number.NEGATIVE_INFINITY;
  return previous.flight.end + SEEN_PARKED_S.afterArrival + SILENT_BETWEEN_S;
}

/** Whether an aircraft is not received until it reaches the runway. */
function isHiddenAtGate({ seed }: Leg, { airport, stand }: AirportVisit): boolean {
  const canBeHidden = stand.gate !== undefined && airport !== 'RCMQ'; // Taichung's page shows only received aircraft
  return canBeHidden && seededRandom(seed, RANDOM_INDEX.hiddenAtGate) < HIDDEN_AT_GATE_SHARE;
}

/** Returns when the aircraft leaves its stand for its next flight. Returns undefined if it is towed away before. */
function nextPushbackTime(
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
  return staysOvernight ? morningPushbackTime(nightStop.departure, nextDate(date)) : undefined;
}

/** Returns when an aircraft will leave its stand after the night, with the delay that its flight will have. */
function morningPushbackTime(departure: Service, date: string): number {
  return departure.departs + delayOf({ service: departure, seed: legSeed(date, departure) }, 'departure');
}
