import { TURNAROUND_S } from '../../../app/src/ground/services/turnaround';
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
 * Share of the departures from gates whose aircraft are not received before they reach the runway. Until then, pages
 * know these aircraft only from the board.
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
const SOON_OFF_SHARE = 0.15;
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
const SILENT_BEFORE_NEXT_S = TURNAROUND_S.first + 30;

/** Which of a flight's random numbers decides what. */
const RANDOM_INDEX = { soonOff: 41, hiddenAtGate: 43 };

/**
 * Whether the airport's board tells on which stand an aircraft is. Taoyuan's board contains only gates and lounges. So
 * its page can show an aircraft on a stand without a gate only while the aircraft transmits.
 */
const isStandOnBoard = ({ airport, stand }: AirportVisit): boolean => airport !== 'RCTP' || stand.gate !== undefined;

/** Whether passengers come to the aircraft by bus, from a lounge that the board names. */
const hasLounge = ({ stand }: AirportVisit): boolean => stand.lounges !== undefined;

/**
 * Sets when parked aircraft transmit their positions. Most of them transmit as long as they have power. `tonight` has
 * the aircraft that stay for the coming night, by the service with which they arrive.
 */
export function setTransmissionTimes(
  legs: readonly Leg[],
  date: string,
  tonight: ReadonlyMap<Service, NightStop>,
): void {
  // Aircraft of the previous day may still be on their stands when this day begins. They are towed away by this time.
  const standsFreeAt = trafficDayStart(date) + TOWED_AFTER_S;
  for (const leg of legs) {
    const { flight, stayBeforeDeparture, stayAfterArrival } = leg;
    if (!flight) continue;
    const { departure, arrival } = flight;
    if (departure) flight.transmitsFrom = firstReceivedAt(leg, departure);

    const isTransponderSoonOff = seededRandom(leg.seed, RANDOM_INDEX.soonOff) < SOON_OFF_SHARE;
    if (isTransponderSoonOff) continue;
    if (departure && stayBeforeDeparture && hasRoomToBeShown(departure, stayBeforeDeparture)) {
      const powerOnAt = Math.max(stayBeforeDeparture.from + POWER_AFTER_S, standsFreeAt);
      setTransmissionBeforeDeparture(leg, flight, departure, powerOnAt);
    }
    if (arrival && stayAfterArrival && hasRoomToBeShown(arrival, stayAfterArrival)) {
      const nextPushback = nextPushbackTime(leg, arrival, date, tonight);
      const earliestEnd = flight.end + SEEN_PARKED_S.afterArrival;
      flight.transmitsUntil = Math.max(earliestEnd, lastReceivedAt(flight, arrival, nextPushback));
    }
  }
}

/** Whether pages can show the parked aircraft, and it does not seem to touch aircraft on nearby stands or taxiways. */
const hasRoomToBeShown = ({ airport }: AirportVisit, { pose, isTight }: Stay): boolean =>
  !isTight && leavesTaxiwaysFree(airport, pose);

/** Makes a parked aircraft transmit as soon as it has electric power, long before its departure. */
function setTransmissionBeforeDeparture(leg: Leg, flight: Flight, departure: AirportVisit, powerOnAt: number): void {
  if (!isStandOnBoard(departure)) {
    // pages only know from the call sign of its next flight where the aircraft is
    flight.transmitsFrom = Math.min(powerOnAt, flight.transmitsFrom!);
    return;
  }
  // Shortly before the departure, pages draw the aircraft at the gate that the board names. Until then, it transmits the
  // call sign of its previous flight.
  const silentFrom = flight.start - SILENT_BEFORE_NEXT_S;
  if (powerOnAt < silentFrom)
    flight.previousCallsignSpan = { from: powerOnAt, to: silentFrom, callsign: callsignBeforeDeparture(leg) };
}

/** Returns the call sign of the aircraft's previous flight. If there was none, returns the aircraft's registration. */
const callsignBeforeDeparture = ({ previous, aircraft }: Leg): string =>
  previous?.service.callsign ?? aircraft.registration?.replace('-', '') ?? '';

/** Returns when an aircraft begins to transmit the call sign of a departure. */
function firstReceivedAt({ seed, stayBeforeDeparture, previous }: Leg, departure: AirportVisit): number {
  const { airport, stand, move, blockTime } = departure;
  const canBeHidden = stand.gate !== undefined && airport !== 'RCMQ'; // Taichung's page shows only received aircraft
  const isHiddenAtGate = canBeHidden && seededRandom(seed, RANDOM_INDEX.hiddenAtGate) < HIDDEN_AT_GATE_SHARE;
  const reachesRunwayAt = blockTime + move.runwayReservedFrom;
  if (isHiddenAtGate) return reachesRunwayAt;
  const shortlyBeforePushback = blockTime - SEEN_PARKED_S.beforePushback;
  if (!hasLounge(departure)) return shortlyBeforePushback;

  // first, the aircraft must have come to the stand, and must have stopped transmitting its previous call sign
  const previousCallsignEndsAt = previous?.flight
    ? previous.flight.end + SEEN_PARKED_S.afterArrival + SILENT_BETWEEN_S
    : Number.NEGATIVE_INFINITY;
  const possibleFrom = stayBeforeDeparture?.from ?? previousCallsignEndsAt;
  const boardingStartsAt = blockTime - BOARDED_BY_BUS_S;
  return Math.min(shortlyBeforePushback, Math.max(possibleFrom, boardingStartsAt));
}

/** Returns when an aircraft stops transmitting the call sign of its arrival. */
function lastReceivedAt(flight: Flight, arrival: AirportVisit, nextPushback: number | undefined): number {
  if (nextPushback === undefined) {
    const towedAt = flight.end + TOWED_AFTER_S;
    return towedAt - SILENT_BEFORE_TOW_S;
  }
  if (isStandOnBoard(arrival)) return nextPushback - SILENT_BEFORE_NEXT_S;
  const nextCallsignFrom = nextPushback - (hasLounge(arrival) ? BOARDED_BY_BUS_S : SEEN_PARKED_S.beforePushback);
  return nextCallsignFrom - SILENT_BETWEEN_S;
}

/** Returns when the aircraft leaves its stand for its next flight. Returns undefined if it is towed away before. */
function nextPushbackTime(
  leg: Leg,
  { stand }: AirportVisit,
  date: string,
  tonight: ReadonlyMap<Service, NightStop>,
): number | undefined {
  const { next, service } = leg;
  const nextFlightToday = next && staysAtStand(leg, next) ? next.flight : undefined;
  if (nextFlightToday?.departure) return nextFlightToday.start;

  const nightStop = tonight.get(service);
  const staysOvernight = nightStop?.stand === stand;
  if (!staysOvernight) return undefined;
  const { departure: morningService, airport } = nightStop;
  const seed = legSeed(nextDate(date), morningService);
  return morningService.departs + delayOf({ service: morningService, seed, from: airport });
}
