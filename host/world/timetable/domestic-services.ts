import { readDomesticFlights } from '../../../data/lib/flight-tables';
import { AIRLINES, PLACES } from '../places';
import { MINUTE, midnightOf } from '../taipei';
import { identityOf } from './flight-codes';
import { gateToGateSeconds } from './round-trips';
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
  { airline: 'B7', from: 'TNN', to: 'KNH', roundTripsPerDay: 2, firstHour: 8.4, lastHour: 15.9 },
  { airline: 'B7', from: 'TNN', to: 'MZG', roundTripsPerDay: 3, firstHour: 7.8, lastHour: 16.8 },
  { airline: 'B7', from: 'CYI', to: 'KNH', roundTripsPerDay: 1, firstHour: 10.9, lastHour: 10.9 },
  { airline: 'B7', from: 'CYI', to: 'MZG', roundTripsPerDay: 1, firstHour: 14.1, lastHour: 14.1 },
];

const DOMESTIC_FLIGHTS = readDomesticFlights();
const TURNAROUND_S = 30 * MINUTE;

export const domesticServices = (date: string): Service[] =>
  ROUTES.flatMap((route, routeIndex) => {
    // each route is shifted a little, so that the flights do not all depart at the same time
    const shiftMin = 5 * (routeIndex % 3);
    return createRouteServices(route, midnightOf(date), shiftMin);
  });

function createRouteServices(route: Route, midnight: number, shiftMin: number): Service[] {
  const { from, to, roundTripsPerDay, firstHour, lastHour } = route;
  const flightS = gateToGateSeconds({ from, to });
  const hoursBetween = (lastHour - firstHour) / Math.max(1, roundTripsPerDay - 1);
  const roundTrips = findRoundTripCodes(route).slice(0, roundTripsPerDay);
  return roundTrips.flatMap(({ outboundCode, returnCode }, index): Service[] => {
    const departureMin = (firstHour + hoursBetween * index) * 60 + shiftMin;
    const departs = midnight + Math.round(departureMin / 5) * 5 * MINUTE;
    const returns = departs + flightS + TURNAROUND_S;
    const shared = { partners: [], kind: 'domestic' } as const;
    return [
      { ...identityOf(outboundCode), ...shared, from, to, departs, arrives: departs + flightS },
      { ...identityOf(returnCode), ...shared, from: to, to: from, departs: returns, arrives: returns + flightS },
    ];
  });
}

/** Returns the flight codes of all round trips on a route. The return flight has the next number. */
function findRoundTripCodes({ airline, from, to }: Route): { outboundCode: string; returnCode: string }[] {
  const airlineIcao = AIRLINES.get(airline)!.icao;
  const fromIcao = PLACES.get(from)!.icao;
  const toIcao = PLACES.get(to)!.icao;
  const flights = DOMESTIC_FLIGHTS.filter((flight) => flight.airline === airlineIcao);
  const outboundFlights = flights.filter((flight) => flight.from === fromIcao && flight.to === toIcao);
  const returnFlights = flights.filter((flight) => flight.from === toIcao && flight.to === fromIcao);
  const returnNumbers = new Set(returnFlights.map(({ number }) => number));
  return outboundFlights
    .map(({ number }) => number)
    .filter((number) => returnNumbers.has(number + 1))
    .sort((left, right) => left - right)
    .map((number) => ({ outboundCode: `${airline}${number}`, returnCode: `${airline}${number + 1}` }));
}
