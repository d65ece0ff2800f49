import { type RecordedFlight, readBoards } from '../../../data/lib/flight-tables';
import { AIRLINES } from '../places';
import { clockSeconds, DAY, HOUR, midnightOf, weekdayOf } from '../taipei';
import { blockSeconds, isHomeAirline, isWithinTaiwan, roundTripSeconds, VISIT_S } from './round-trips';
import type { Service } from './timetable';

// Airports whose boards were recorded for a whole day. Taoyuan is missing: its board was only recorded around noon, so
// its other flights come from an older timetable.
const FULLY_RECORDED = new Set(['TSA', 'KHH', 'RMQ']);
const hasRecordedBoard = (iata: string): boolean => iata === 'TPE' || FULLY_RECORDED.has(iata);
/**
 * If a foreign aircraft departs before `leavesBefore`, it must have spent the night here. It then arrived on the
 * evening before, at about `arrivesAt`.
 */
const NIGHT_STOP = { leavesBefore: 10 * HOUR, arrivesAt: 21.75 * HOUR };

type Named = Pick<RecordedFlight, 'code' | 'from' | 'to'>;
/**
 * Airlines that use an odd flight number and the next even one for the two flights of a round trip. The outbound flight
 * can have either of them.
 */
const NUMBERED_IN_PAIRS = new Set(['AE', 'B7', 'BR', 'DA']);

type Trip = Pick<RecordedFlight, 'code' | 'from' | 'to' | 'type' | 'terminal' | 'partners'> & {
  /** Time of the departure or arrival on the recorded board, in seconds after midnight. */
  recordedClockS: number;
};

function readRecordedDay(day: Parameters<typeof readBoards>[0]) {
  const trips: readonly Trip[] = readBoards(day).map(({ departure, arrival, ...flight }) => {
    return { ...flight, recordedClockS: clockSeconds(departure ?? arrival) };
  });
  return {
    trips,
    tripKeys: new Set(trips.map(keyOf)),
    tripCodeKeys: new Set(trips.map(codeKeyOf)),
    aircraftTypeByReturnKey: new Map(trips.flatMap((trip) => returnKeysOf(trip).map((key) => [key, trip.type]))),
    recordedHours: timeSpanOf(trips.filter(({ from, to }) => from === 'TPE' || to === 'TPE')),
  };
}
type RecordedDay = ReturnType<typeof readRecordedDay>;
const RECORDED = { monday: readRecordedDay('monday'), tuesday: readRecordedDay('tuesday') };

/**
 * Returns the passenger flights of a date. Most come from the recorded boards, and those that the boards do not cover
 * from the timetable. There are boards of a Monday and of a Tuesday: Tuesday's are used for all other days. The
 * simulated day begins `dayStarts` seconds after midnight.
 */
export function passengerServices(timetableServices: readonly Service[], date: string, dayStarts: number): Service[] {
  const recordedDay = RECORDED[weekdayOf(date) === 0 ? 'monday' : 'tuesday'];
  const midnight = midnightOf(date);
  const unrecordedServices = selectUnrecordedServices(timetableServices, recordedDay, midnight);
  const returnTrips = createMissingReturnTrips(recordedDay, unrecordedServices);
  const returnCodeKeys = new Set(returnTrips.map(codeKeyOf));
  /** Returns the moment of the simulated day at which clocks show a time. */
  const toTrafficDay = (clockS: number) => midnight + dayStarts + ((((clockS - dayStarts) % DAY) + DAY) % DAY);
  const fromTimetable = unrecordedServices
    .filter((service) => !returnCodeKeys.has(codeKeyOf(service)))
    .map((service) => {
      // If a recorded board contains the return flight, use its aircraft type: the same aircraft flies both ways.
      const type = recordedDay.aircraftTypeByReturnKey.get(keyOf(service));
      return type ? { ...service, type } : service;
    });
  const fromBoards = [...recordedDay.trips, ...returnTrips].map((trip) =>
    createService(trip, toTrafficDay(trip.recordedClockS)),
  );
  return [...fromTimetable, ...fromBoards];
}

/** Returns the timetable's flights that are not on the recorded boards. */
function selectUnrecordedServices(
  timetableServices: readonly Service[],
  { recordedHours, tripCodeKeys }: RecordedDay,
  midnight: number,
): Service[] {
  return timetableServices.filter((service) => {
    const clockS = (hasRecordedBoard(service.from) ? service.departs : service.arrives) - midnight;
    const isInRecordedHours = clockS >= recordedHours.from && clockS <= recordedHours.to;
    const usesFullyRecordedAirport = FULLY_RECORDED.has(service.from) || FULLY_RECORDED.has(service.to);
    return !isInRecordedHours && !usesFullyRecordedAirport && !tripCodeKeys.has(codeKeyOf(service));
  });
}

/**
 * Some recorded flights have no return flight, neither on the boards nor in the timetable. Creates one for each of
 * them.
 */
function createMissingReturnTrips({ trips, tripKeys }: RecordedDay, unrecordedServices: readonly Service[]): Trip[] {
  const knownKeys = new Set([...tripKeys, ...unrecordedServices.map(keyOf)]);
  const hasReturn = (trip: Trip) => returnKeysOf(trip).some((key) => knownKeys.has(key));
  return trips
    .filter((trip) => !FULLY_RECORDED.has(trip.to) && !hasReturn(trip))
    .map((trip) => createReturnTrip(trip, trips));
}

function createService(
  { code, from, to, type, terminal, partners = [] }: Trip,
  timeAtRecordedAirport: number,
): Service {
  const airline = AIRLINES.get(airlineOf(code))!;
  const blockS = blockSeconds({ from, to });
  const isOutbound = hasRecordedBoard(from);
  return {
    code,
    airline: airline.iata,
    callsign: `${airline.icao}${numberOf(code)}`,
    partners,
    from,
    to,
    departs: isOutbound ? timeAtRecordedAirport : timeAtRecordedAirport - blockS,
    arrives: isOutbound ? timeAtRecordedAirport + blockS : timeAtRecordedAirport,
    ...(terminal && { terminal }),
    ...(type && { type }),
    kind: isWithinTaiwan({ from, to }) ? 'domestic' : 'international',
  };
}

/**
 * Creates the missing return flight, or the missing outbound flight, for a recorded flight. Its number and time are
 * estimates.
 */
function createReturnTrip(trip: Trip, trips: readonly Trip[]): Trip {
  const { code, from, to, type, terminal, recordedClockS } = trip;
  const isOutbound = hasRecordedBoard(from);
  const isHome = isHomeAirline(airlineOf(code));
  // some flights stop in Taiwan and continue under the same number; they return on the same route
  const onwardTrip = isOutbound
    ? undefined
    : trips.find((other) => other.code === code && hasRecordedBoard(other.from));
  const isOnwardTrip = isOutbound && trips.some((other) => other.code === code && !hasRecordedBoard(other.from));
  const isFirstHalf = isHome === isOutbound || isOnwardTrip || onwardTrip !== undefined;
  const gapS = onwardTrip
    ? onwardTrip.recordedClockS - recordedClockS + roundTripSeconds(onwardTrip) + VISIT_S
    : isHome || isOnwardTrip
      ? roundTripSeconds(trip)
      : VISIT_S;
  const arrivedTheEveningBefore =
    !isFirstHalf && !isHome && FULLY_RECORDED.has(from) && recordedClockS < NIGHT_STOP.leavesBefore;
  const number = numberOf(code);
  const isInPair = NUMBERED_IN_PAIRS.has(airlineOf(code));
  return {
    code: `${airlineOf(code)}${isInPair ? pairedNumber(number) : isFirstHalf ? number + 1 : number - 1}`,
    from: to,
    to: from,
    recordedClockS: arrivedTheEveningBefore
      ? NIGHT_STOP.arrivesAt
      : isFirstHalf
        ? recordedClockS + gapS
        : recordedClockS - gapS,
    ...(type && { type }),
    ...(terminal && { terminal }),
  };
}

function airlineOf(code: string): string {
  return code.slice(0, 2);
}

function numberOf(code: string): number {
  return Number.parseInt(code.slice(2), 10);
}

/**
 * Returns a key that identifies a flight by its number and route. It has no leading zeros, because the timetable and
 * the boards write them differently.
 */
function keyOf({ code, from, to }: Named): string {
  return `${airlineOf(code)}${numberOf(code)} ${from} ${to}`;
}

/**
 * Returns a key that identifies a flight by its number, whatever its route. Departures from an airport with a recorded
 * board and arrivals there have different keys, because a flight that stops in Taiwan keeps its number.
 */
function codeKeyOf({ code, from }: Named): string {
  return `${airlineOf(code)}${numberOf(code)} ${hasRecordedBoard(from)}`;
}

/** Returns the keys of all flights that could be the return flight. */
function returnKeysOf({ code, from, to }: Named): string[] {
  const number = numberOf(code);
  const isInPair = NUMBERED_IN_PAIRS.has(airlineOf(code));
  const numbers = isInPair ? [pairedNumber(number)] : [number - 1, number + 1];
  return numbers.map((other) => keyOf({ code: `${airlineOf(code)}${other}`, from: to, to: from }));
}

function pairedNumber(number: number): number {
  return number % 2 ? number + 1 : number - 1;
}

function timeSpanOf(trips: readonly Trip[]): { from: number; to: number } {
  const times = trips.map(({ recordedClockS }) => recordedClockS);
  return { from: Math.min(...times), to: Math.max(...times) };
}
