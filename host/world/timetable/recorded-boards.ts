import { type RecordedFlight, readBoards } from '../../../data/lib/flight-tables';
import { HOUR, midnightOf, secondsAfterMidnight, weekdayOf } from '../taipei';
import { airlineOf, identityOf, numberOf } from './flight-codes';
import { gateToGateSeconds, isHomeAirline, isWithinTaiwan, roundTripSeconds, TIME_IN_TAIWAN_S } from './round-trips';
import type { Service } from './timetable';
import { momentInTrafficDay } from './traffic-day';

// Airports whose boards were recorded for a whole day. Taoyuan is missing: its board was only recorded around noon, so
// its other flights come from an older timetable.
const RECORDED_ALL_DAY = new Set(['TSA', 'KHH', 'RMQ']);
const hasRecordedFlightBoard = (iata: string): boolean => iata === 'TPE' || RECORDED_ALL_DAY.has(iata);

/** Returns on which of an airport's recorded boards a flight is listed: with the departures or with the arrivals. */
const directionOf = ({ from }: { from: string }): 'departure' | 'arrival' =>
  hasRecordedFlightBoard(from) ? 'departure' : 'arrival';

/**
 * If a foreign aircraft departs before `leavesBefore`, it must have spent the night here. It then arrived on the
 * evening before, at about `arrivesAt`.
 */
const NIGHT_STOP = { leavesBefore: 10 * HOUR, arrivesAt: 21.75 * HOUR };
/**
 * Airlines that use an odd flight number and the next even one for the two flights of a round trip. The outbound flight
 * can have either of them.
 */
const NUMBERED_IN_PAIRS = new Set(['AE', 'B7', 'BR', 'DA']);

type CodeAndRoute = Pick<RecordedFlight, 'code' | 'from' | 'to'>;

/** A flight on the recorded departures and arrivals boards of an airport, or one that was invented to match. */
type RecordedTrip = CodeAndRoute &
  Pick<RecordedFlight, 'type' | 'terminal' | 'partners'> & {
    /** Time of the departure or arrival on the recorded board, in seconds after midnight. */
    recordedClockS: number;
  };

const readTrips = (day: 'monday' | 'tuesday'): readonly RecordedTrip[] =>
  readBoards(day).map(({ departure, arrival, ...flight }) => {
    return { ...flight, recordedClockS: secondsAfterMidnight(departure ?? arrival) };
  });
const RECORDED_TRIPS = { monday: readTrips('monday'), otherDays: readTrips('tuesday') };

/**
 * Returns the passenger flights of a date. Most come from the recorded boards, and those that the boards do not cover
 * from the timetable. There are boards of a Monday and of a Tuesday: Tuesday's are used for all other days.
 */
export function passengerServices(timetableServices: readonly Service[], date: string): Service[] {
  const isMonday = weekdayOf(date) === 0;
  const recordedTrips = isMonday ? RECORDED_TRIPS.monday : RECORDED_TRIPS.otherDays;
  const servicesNotOnBoards = selectServicesNotOnBoards(timetableServices, recordedTrips, midnightOf(date));
  const missingCounterparts = createMissingCounterparts(recordedTrips, servicesNotOnBoards);

  const counterpartKeys = new Set(missingCounterparts.map(codeAndDirectionKey));
  const fromTimetable = servicesNotOnBoards.filter((service) => !counterpartKeys.has(codeAndDirectionKey(service)));
  const fromBoards = [...recordedTrips, ...missingCounterparts].map((trip) => createService(trip, date));
  return [...addAircraftTypes(fromTimetable, recordedTrips), ...fromBoards];
}

/**
 * Returns the timetable's flights that the recorded boards do not have. Leaves out those that the boards would have if
 * they still took place: at airports that were recorded all day, and in the hours that Taoyuan's recording covers.
 */
function selectServicesNotOnBoards(
  timetableServices: readonly Service[],
  recordedTrips: readonly RecordedTrip[],
  midnight: number,
): Service[] {
  const recordedKeys = new Set(recordedTrips.map(codeAndDirectionKey));
  const taoyuanTimes = recordedTrips
    .filter(({ from, to }) => from === 'TPE' || to === 'TPE')
    .map(({ recordedClockS }) => recordedClockS);
  const recordingStartS = Math.min(...taoyuanTimes);
  const recordingEndS = Math.max(...taoyuanTimes);
  return timetableServices.filter((service) => {
    const clockS = (directionOf(service) === 'departure' ? service.departs : service.arrives) - midnight;
    const isInRecordedHours = clockS >= recordingStartS && clockS <= recordingEndS;
    const usesFullyRecordedAirport = RECORDED_ALL_DAY.has(service.from) || RECORDED_ALL_DAY.has(service.to);
    const wouldBeRecorded = isInRecordedHours || usesFullyRecordedAirport;
    // compared without the time, because the board may show another time than the timetable
    const isRecorded = recordedKeys.has(codeAndDirectionKey(service));
    return !wouldBeRecorded && !isRecorded;
  });
}

/**
 * Adds aircraft types to flights of the timetable. If a recorded board contains the other flight of the round trip, its
 * type is used, because the same aircraft flies both ways.
 */
function addAircraftTypes(services: readonly Service[], recordedTrips: readonly RecordedTrip[]): Service[] {
  const typeByCounterpartKey = new Map<string, string | undefined>();
  for (const trip of recordedTrips) {
    for (const key of possibleCounterpartKeys(trip)) typeByCounterpartKey.set(key, trip.type);
  }
  return services.map((service) => {
    const type = typeByCounterpartKey.get(codeAndRouteKey(service));
    return type ? { ...service, type } : service;
  });
}

/**
 * For some recorded flights, the other flight of the round trip is neither on the boards nor in the timetable. Creates
 * one for each of them. Its number and time are estimates.
 */
function createMissingCounterparts(
  recordedTrips: readonly RecordedTrip[],
  servicesNotOnBoards: readonly Service[],
): RecordedTrip[] {
  const knownKeys = new Set([...recordedTrips, ...servicesNotOnBoards].map(codeAndRouteKey));
  const hasCounterpart = (trip: RecordedTrip) => possibleCounterpartKeys(trip).some((key) => knownKeys.has(key));
  return recordedTrips
    .filter((trip) => !RECORDED_ALL_DAY.has(trip.to) && !hasCounterpart(trip))
    .map((trip) => createCounterpart(trip, recordedTrips));
}

/** Creates the missing counterpart of a recorded flight: the return flight, or the outbound one if that is missing. */
function createCounterpart(trip: RecordedTrip, recordedTrips: readonly RecordedTrip[]): RecordedTrip {
  const { code, from, to, type, terminal } = trip;
  const direction = directionOf(trip);
  // some flights stop in Taiwan and continue under the same number, such as Osaka - Taipei - Bangkok
  const otherPartOfStopover = recordedTrips.find((other) => other.code === code && directionOf(other) !== direction);
  const { isAfterRecordedTrip, clockS } =
    direction === 'departure'
      ? estimateArrivalFor(trip, otherPartOfStopover !== undefined)
      : estimateDepartureFor(trip, otherPartOfStopover);
  const possibleCodes = possibleCounterpartCodes(code);
  return {
    code: isAfterRecordedTrip ? possibleCodes[possibleCodes.length - 1] : possibleCodes[0],
    from: to,
    to: from,
    recordedClockS: clockS,
    ...(type && { type }),
    ...(terminal && { terminal }),
  };
}

/** Estimated time of a missing counterpart, in seconds after midnight, and whether it follows the recorded flight. */
type CounterpartTime = { isAfterRecordedTrip: boolean; clockS: number };

/**
 * Estimates the arrival that belongs to a recorded departure. For example, a departure to Osaka was recorded, but no
 * arrival from there. The aircraft either came from Osaka before, or comes back later. `isAfterStopover` is true if
 * the flight comes from abroad and only stops in Taiwan.
 */
function estimateArrivalFor(departure: RecordedTrip, isAfterStopover: boolean): CounterpartTime {
  const { code, from, recordedClockS } = departure;
  const returnsToTaiwan = isHomeAirline(airlineOf(code)) || isAfterStopover;
  if (returnsToTaiwan) {
    const returnsAtS = recordedClockS + roundTripSeconds(departure);
    return { isAfterRecordedTrip: true, clockS: returnsAtS };
  }
  const hasSpentNight = RECORDED_ALL_DAY.has(from) && recordedClockS < NIGHT_STOP.leavesBefore;
  const arrivedAtS = hasSpentNight ? NIGHT_STOP.arrivesAt : recordedClockS - TIME_IN_TAIWAN_S;
  return { isAfterRecordedTrip: false, clockS: arrivedAtS };
}

/**
 * Estimates the departure that belongs to a recorded arrival. Some aircraft fly on to a third place (`continuation`)
 * and stop in Taiwan again on their way home: Osaka - Taipei - Bangkok - Taipei - Osaka. The departure is then that
 * after the second stop.
 */
function estimateDepartureFor(arrival: RecordedTrip, continuation: RecordedTrip | undefined): CounterpartTime {
  const { code, recordedClockS } = arrival;
  if (continuation) {
    const backInTaiwanAtS = continuation.recordedClockS + roundTripSeconds(continuation);
    return { isAfterRecordedTrip: true, clockS: backInTaiwanAtS + TIME_IN_TAIWAN_S };
  }
  if (isHomeAirline(airlineOf(code))) {
    const departedAtS = recordedClockS - roundTripSeconds(arrival);
    return { isAfterRecordedTrip: false, clockS: departedAtS };
  }
  return { isAfterRecordedTrip: true, clockS: recordedClockS + TIME_IN_TAIWAN_S };
}

function createService(
  { code, from, to, type, terminal, partners = [], recordedClockS }: RecordedTrip,
  date: string,
): Service {
  const recordedTime = momentInTrafficDay(date, recordedClockS);
  const flightS = gateToGateSeconds({ from, to });
  const departs = directionOf({ from }) === 'departure' ? recordedTime : recordedTime - flightS;
  return {
    ...identityOf(code),
    partners,
    from,
    to,
    departs,
    arrives: departs + flightS,
    ...(terminal && { terminal }),
    ...(type && { type }),
    kind: isWithinTaiwan({ from, to }) ? 'domestic' : 'international',
  };
}

/**
 * Returns a key for a flight's number and route. Leading zeros of the number are ignored: not all sources have them.
 */
const codeAndRouteKey = ({ code, from, to }: CodeAndRoute): string =>
  `${airlineOf(code)}${numberOf(code)} ${from} ${to}`;

/**
 * Returns a key for a flight's number and direction, whatever its route. The direction is needed because a flight that
 * stops in Taiwan arrives and departs under the same number.
 */
const codeAndDirectionKey = ({ code, from }: CodeAndRoute): string =>
  `${airlineOf(code)}${numberOf(code)} ${directionOf({ from })}`;

/** Returns the keys of all flights that could be the other flight of a round trip. */
const possibleCounterpartKeys = ({ code, from, to }: CodeAndRoute): string[] =>
  possibleCounterpartCodes(code).map((returnCode) => codeAndRouteKey({ code: returnCode, from: to, to: from }));

/** Returns the flight numbers that the other flight of a round trip can have, with the lowest first. */
function possibleCounterpartCodes(code: string): string[] {
  const airline = airlineOf(code);
  const number = numberOf(code);
  const numbers = NUMBERED_IN_PAIRS.has(airline) ? [pairedNumber(number)] : [number - 1, number + 1];
  return numbers.map((returnNumber) => `${airline}${returnNumber}`);
}

/** Returns the other number of a pair: 6 for 5, and 5 for 6. */
function pairedNumber(number: number): number {
  const isOdd = number % 2 === 1;
  return isOdd ? number + 1 : number - 1;
}
