import { readDomesticFlights } from '../../../data/lib/flight-tables';
import { AIRLINES, type Place, placeByIcao } from '../places';
import { MINUTE, midnightOf } from '../taipei';
import { blockSeconds } from './round-trips';
import type { Service } from './timetable';

type Route = {
  airline: string;
  from: string;
  to: string;
  roundTripsPerDay: number;
  /** Hours of the first and last departure, with fractions: 8.5 is 08:30. */
  firstHour: number;
  lastHour: number;
};

// Flights from Tainan and Chiayi to Kinmen and Penghu. The departure boards of these airports were not recorded, so the
// number of flights and their times are estimates. The call signs are real.
const ROUTES: readonly Route[] = [
  { airline: 'UIA', from: 'RCNN', to: 'RCBS', roundTripsPerDay: 2, firstHour: 8.4, lastHour: 15.9 },
  { airline: 'UIA', from: 'RCNN', to: 'RCQC', roundTripsPerDay: 3, firstHour: 7.8, lastHour: 16.8 },
  { airline: 'UIA', from: 'RCKU', to: 'RCBS', roundTripsPerDay: 1, firstHour: 10.9, lastHour: 10.9 },
  { airline: 'UIA', from: 'RCKU', to: 'RCQC', roundTripsPerDay: 1, firstHour: 14.1, lastHour: 14.1 },
];

const callsigns = readDomesticFlights();
const TURNAROUND_S = 30 * MINUTE;

export const domesticServices = (date: string): Service[] =>
  ROUTES.flatMap((route, routeIndex) => {
    // each route is shifted a little, so that the flights do not all depart at the same time
    const shiftMin = 5 * (routeIndex % 3);
    return createRoundTrips(route, midnightOf(date), shiftMin);
  });

function createRoundTrips(route: Route, midnight: number, shiftMin: number): Service[] {
  const { airline, roundTripsPerDay, firstHour, lastHour } = route;
  const from = placeByIcao.get(route.from)!;
  const to = placeByIcao.get(route.to)!;
  const flightS = blockSeconds({ from: from.iata, to: to.iata });
  const hoursBetween = (lastHour - firstHour) / Math.max(1, roundTripsPerDay - 1);
  const numbers = findRoundTrips(airline, route.from, route.to).slice(0, roundTripsPerDay);
  return numbers.flatMap(([outboundNumber, returnNumber], index) => {
    const departureMin = (firstHour + hoursBetween * index) * 60 + shiftMin;
    const departs = midnight + Math.round(departureMin / 5) * 5 * MINUTE;
    const returns = departs + flightS + TURNAROUND_S;
    return [
      createService(airline, outboundNumber, from, to, departs, departs + flightS),
      createService(airline, returnNumber, to, from, returns, returns + flightS),
    ];
  });
}

/**
 * Returns the flight numbers of an airline's round trips between two airports. The return flight has the number after
 * that of the outbound flight.
 */
function findRoundTrips(airline: string, from: string, to: string): [number, number][] {
  const findNumbers = (start: string, end: string) =>
    callsigns.filter((row) => row.airline === airline && row.from === start && row.to === end).map((row) => row.number);
  const returnNumbers = new Set(findNumbers(to, from));
  return findNumbers(from, to)
    .filter((number) => returnNumbers.has(number + 1))
    .sort((left, right) => left - right)
    .map((number) => [number, number + 1]);
}

function createService(
  icao: string,
  number: number,
  from: Place,
  to: Place,
  departs: number,
  arrives: number,
): Service {
  const { iata } = [...AIRLINES.values()].find((airline) => airline.icao === icao)!;
  return {
    code: `${iata}${number}`,
    airline: iata,
    callsign: `${icao}${number}`,
    partners: [],
    from: from.iata,
    to: to.iata,
    departs,
    arrives,
    kind: 'domestic',
  };
}
