import { readDomesticFlights } from '../../../data/lib/flight-tables';
import { AIRLINES, kilometresBetween, type Place, placeByIcao } from '../places';
import { HOUR, MINUTE, midnightOf } from '../taipei';
import type { Service } from './timetable';

type Route = readonly [airline: string, from: string, to: string, perDay: number, first: number, last: number];

// Round trips a day and the hours of the first and last departure. The call signs are real; how often and when they
// fly is an estimate, since no open source has the domestic timetable.
const ROUTES: readonly Route[] = [
  ['UIA', 'RCSS', 'RCBS', 9, 6.8, 18.7],
  ['MDA', 'RCSS', 'RCBS', 7, 7.1, 18.2],
  ['UIA', 'RCSS', 'RCQC', 6, 6.9, 18.6],
  ['MDA', 'RCSS', 'RCQC', 7, 7.2, 19],
  ['UIA', 'RCSS', 'RCFG', 7, 6.7, 17.2],
  ['UIA', 'RCSS', 'RCMT', 3, 7.9, 15.8],
  ['UIA', 'RCSS', 'RCFN', 3, 7.3, 17.6],
  ['MDA', 'RCSS', 'RCFN', 3, 8.5, 18.1],
  ['UIA', 'RCSS', 'RCYU', 2, 7.6, 17.9],
  ['UIA', 'RCKH', 'RCQC', 9, 7, 19.1],
  ['MDA', 'RCKH', 'RCQC', 8, 7.3, 18.8],
  ['UIA', 'RCKH', 'RCBS', 6, 7.1, 17.9],
  ['MDA', 'RCKH', 'RCBS', 4, 7.9, 17.2],
  ['MDA', 'RCKH', 'RCYU', 1, 10.4, 10.4],
  ['UIA', 'RCMQ', 'RCBS', 6, 7.1, 18.1],
  ['MDA', 'RCMQ', 'RCBS', 5, 7.6, 17.3],
  ['UIA', 'RCMQ', 'RCQC', 5, 7.3, 18.4],
  ['MDA', 'RCMQ', 'RCQC', 5, 8.1, 17.8],
  ['UIA', 'RCMQ', 'RCFG', 2, 8.6, 14.2],
  ['MDA', 'RCMQ', 'RCYU', 1, 12.3, 12.3],
  ['UIA', 'RCNN', 'RCBS', 2, 8.4, 15.9],
  ['UIA', 'RCNN', 'RCQC', 3, 7.8, 16.8],
  ['UIA', 'RCKU', 'RCBS', 1, 10.9, 10.9],
  ['UIA', 'RCKU', 'RCQC', 1, 14.1, 14.1],
];

const callsigns = readDomesticFlights();
const TURNAROUND_S = 30 * MINUTE;

/** From gate to gate: a turboprop at 510 km/h, climb and approach, and the taxiing at both ends. */
const blockSeconds = (from: Place, to: Place): number =>
  Math.ceil(((kilometresBetween(from, to) / 510) * HOUR + 20 * MINUTE) / (5 * MINUTE)) * 5 * MINUTE;

export function domesticServices(date: string): Service[] {
  const midnight = midnightOf(date);
  return ROUTES.flatMap(([airline, fromIcao, toIcao, perDay, first, last], route) => {
    const from = placeByIcao.get(fromIcao)!;
    const to = placeByIcao.get(toIcao)!;
    const block = blockSeconds(from, to);
    return roundTrips(airline, fromIcao, toIcao)
      .slice(0, perDay)
      .flatMap(([out, back], index) => {
        const hour = first + ((last - first) * index) / Math.max(1, perDay - 1);
        // five-minute times, moved a little so that the routes do not all leave together
        const departs = midnight + Math.round((hour * 60 + (route % 3) * 5) / 5) * 5 * MINUTE;
        const returns = departs + block + TURNAROUND_S;
        return [
          service(airline, out, from, to, departs, departs + block),
          service(airline, back, to, from, returns, returns + block),
        ];
      });
  });
}

/** Numbers of flights that go out and come back as the next even number. */
function roundTrips(airline: string, from: string, to: string): [number, number][] {
  const numbers = (start: string, end: string) =>
    callsigns.filter((row) => row.airline === airline && row.from === start && row.to === end).map((row) => row.number);
  const back = new Set(numbers(to, from));
  return numbers(from, to)
    .filter((number) => back.has(number + 1))
    .sort((left, right) => left - right)
    .map((number) => [number, number + 1]);
}

function service(icao: string, number: number, from: Place, to: Place, departs: number, arrives: number): Service {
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
