import { type RecordedFlight, readBoards } from '../../../data/lib/flight-tables';
import { AIRLINES } from '../places';
import { clockSeconds, DAY, HOUR, midnightOf } from '../taipei';
import { blockSeconds, isHomeAirline, isWithinTaiwan, roundTripSeconds, VISIT_S } from './round-trips';
import type { Service } from './timetable';

// These boards told their whole day. Taoyuan's only told the hours round noon, so its other flights are older ones.
const WHOLE_DAY = new Set(['TSA', 'KHH', 'RMQ']);
const isOwn = (iata: string): boolean => iata === 'TPE' || WHOLE_DAY.has(iata);
/** Foreign aircraft that leave those three in the morning have come the evening before. */
const NIGHT_STOP = { leavesBefore: 10 * HOUR, comes: 21.75 * HOUR };

type Named = Pick<RecordedFlight, 'code' | 'from' | 'to'>;
/** Airlines whose flights out and back are an odd number and the one above it, whichever comes first. */
const NUMBERED_IN_PAIRS = new Set(['AE', 'B7', 'BR', 'DA']);

type Trip = Pick<RecordedFlight, 'code' | 'from' | 'to' | 'type' | 'terminal' | 'partners'> & {
  /** When it is on the ground in Taiwan, at its own airport: seconds after midnight there. */
  local: number;
};

const RECORDED: readonly Trip[] = readBoards()
  .flat()
  .map(({ departure, arrival, ...flight }) => ({ ...flight, local: clockSeconds(departure ?? arrival) }));
const RECORDED_KEYS = new Set(RECORDED.map(keyOf));
const RECORDED_CODES = new Set(RECORDED.map(codeKeyOf));
const TYPES_OF_RETURNS = new Map(RECORDED.flatMap((trip) => returnKeysOf(trip).map((key) => [key, trip.type])));
const NOON = spanOf(RECORDED.filter(({ from, to }) => from === 'TPE' || to === 'TPE'));

/**
 * The passenger flights of a traffic day, which begins `dayStarts` seconds after midnight: those of the recorded boards
 * on every day, and the older ones of which the boards could not tell.
 */
export function withRecordedBoards(older: readonly Service[], date: string, dayStarts: number): Service[] {
  const midnight = midnightOf(date);
  const isTold = (service: Service) => {
    const local = (isOwn(service.from) ? service.departs : service.arrives) - midnight;
    const isNoon = local >= NOON.from && local <= NOON.to;
    return isNoon || WHOLE_DAY.has(service.from) || WHOLE_DAY.has(service.to) || RECORDED_CODES.has(codeKeyOf(service));
  };
  const untold = older.filter((service) => !isTold(service));
  const known = new Set([...RECORDED_KEYS, ...untold.map(keyOf)]);
  const returns = RECORDED.filter(
    (trip) => !WHOLE_DAY.has(trip.to) && !returnKeysOf(trip).some((key) => known.has(key)),
  ).map(returnOf);
  const taken = new Set(returns.map(codeKeyOf));
  const kept = untold.filter((service) => !taken.has(codeKeyOf(service)));
  const onDay = (local: number) => midnight + dayStarts + ((((local - dayStarts) % DAY) + DAY) % DAY);
  return [
    ...kept.map((service) => {
      const type = TYPES_OF_RETURNS.get(keyOf(service));
      return type ? { ...service, type } : service;
    }),
    ...[...RECORDED, ...returns].map((trip) => serviceOf(trip, onDay(trip.local))),
  ];
}

function serviceOf({ code, from, to, type, terminal, partners = [] }: Trip, local: number): Service {
  const airline = AIRLINES.get(airlineOf(code))!;
  const flying = blockSeconds({ from, to });
  const isOut = isOwn(from);
  return {
    code,
    airline: airline.iata,
    callsign: `${airline.icao}${numberOf(code)}`,
    partners,
    from,
    to,
    departs: isOut ? local : local - flying,
    arrives: isOut ? local + flying : local,
    ...(terminal && { terminal }),
    ...(type && { type }),
    kind: isWithinTaiwan({ from, to }) ? 'domestic' : 'international',
  };
}

/** The other half of a round trip of which the boards tell one. Its number and time are estimates. */
function returnOf(trip: Trip): Trip {
  const { code, from, to, type, terminal, local } = trip;
  const isOut = isOwn(from);
  const isHome = isHomeAirline(airlineOf(code));
  // flights that stop in Taiwan and go on under their number come back the same way
  const onward = isOut ? undefined : RECORDED.find((other) => other.code === code && isOwn(other.from));
  const isOnward = isOut && RECORDED.some((other) => other.code === code && !isOwn(other.from));
  const isFirst = isHome === isOut || isOnward || onward !== undefined;
  const gap = onward
    ? onward.local - local + roundTripSeconds(onward) + VISIT_S
    : isHome || isOnward
      ? roundTripSeconds(trip)
      : VISIT_S;
  const cameInTheEvening = !isFirst && !isHome && WHOLE_DAY.has(from) && local < NIGHT_STOP.leavesBefore;
  const number = numberOf(code);
  const isInPair = NUMBERED_IN_PAIRS.has(airlineOf(code));
  return {
    code: `${airlineOf(code)}${isInPair ? pairedWith(number) : isFirst ? number + 1 : number - 1}`,
    from: to,
    to: from,
    local: cameInTheEvening ? NIGHT_STOP.comes : isFirst ? local + gap : local - gap,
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

/** Timetable and boards write some numbers with zeros in front. */
function keyOf({ code, from, to }: Named): string {
  return `${airlineOf(code)}${numberOf(code)} ${from} ${to}`;
}

function codeKeyOf({ code, from }: Named): string {
  return `${airlineOf(code)}${numberOf(code)} ${isOwn(from)}`;
}

/** What the other half of a round trip may be called. */
function returnKeysOf({ code, from, to }: Named): string[] {
  const number = numberOf(code);
  const isInPair = NUMBERED_IN_PAIRS.has(airlineOf(code));
  const numbers = isInPair ? [pairedWith(number)] : [number - 1, number + 1];
  return numbers.map((other) => keyOf({ code: `${airlineOf(code)}${other}`, from: to, to: from }));
}

function pairedWith(number: number): number {
  return number % 2 ? number + 1 : number - 1;
}

function spanOf(trips: readonly Trip[]): { from: number; to: number } {
  const times = trips.map(({ local }) => local);
  return { from: Math.min(...times), to: Math.max(...times) };
}
