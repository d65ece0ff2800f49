import { readDomesticFlights } from '../../../data/lib/flight-tables';
import { AIRLINES, type Place, placeByIcao } from '../places';
import { MINUTE, midnightOf } from '../taipei';
import { blockSeconds } from './round-trips';
import type { Service } from './timetable';

type Route = readonly [airline: string, from: string, to: string, perDay: number, first: number, last: number];

// Flights from Tainan and Chiayi to Kinmen and Penghu. The departure boards of these airports were not recorded, so the
// number of flights and their times are estimates. The call signs are real. Each entry has the number of return flights
// per day, and the hours of the first and last departure.
const ROUTES: readonly Route[] = [
  ['UIA', 'RCNN', 'RCBS', 2, 8.4, 15.9],
  ['UIA', 'RCNN', 'RCQC', 3, 7.8, 16.8],
  ['UIA', 'RCKU', 'RCBS', 1, 10.9, 10.9],
  ['UIA', 'RCKU', 'RCQC', 1, 14.1, 14.1],
];

const callsigns = readDomesticFlights();
const TURNAROUND_S = 30 * MINUTE;

export function domesticServices(date: string): Service[] {
  const midnight = midnightOf(date);
  return ROUTES.flatMap(([airline, fromIcao, toIcao, perDay, first, last], route) => {
    const from = placeByIcao.get(fromIcao)!;
    const to = placeByIcao.get(toIcao)!;
    const block = blockSeconds({ from: from.iata, to: to.iata });
    return findRoundTrips(airline, fromIcao, toIcao)
      .slice(0, perDay)
      .flatMap(([out, back], index) => {
        const hour = first + ((last - first) * index) / Math.max(1, perDay - 1);
        // The departure times are rounded to five minutes. Each route is shifted a little, so that the flights do not
        // all depart at the same time.
        const departs = midnight + Math.round((hour * 60 + (route % 3) * 5) / 5) * 5 * MINUTE;
        const returns = departs + block + TURNAROUND_S;
        return [
          createService(airline, out, from, to, departs, departs + block),
          createService(airline, back, to, from, returns, returns + block),
        ];
      });
  });
}

/**
 * Returns the flight numbers of an airline's round trips between two airports. The return flight has the number after
 * that of the outbound flight.
 */
function findRoundTrips(airline: string, from: string, to: string): [number, number][] {
  const findNumbers = (start: string, end: string) =>
    callsigns.filter((row) => row.airline === airline && row.from === start && row.to === end).map((row) => row.number);
  const back = new Set(findNumbers(to, from));
  return findNumbers(from, to)
    .filter((number) => back.has(number + 1))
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
