import { secondsAfterMidnight } from '../taipei';
import { airlineOf, identityOf } from './flight-codes';
import { gateToGateSeconds, isHomeAirline, roundTripSeconds, TIME_IN_TAIWAN_S } from './round-trips';
import type { Service } from './timetable';
import { momentInTrafficDay } from './traffic-day';

/** The departure from Taoyuan, and the arrival of the same aircraft from the same place. */
type RoundTrip = readonly [departureCode: string, arrivalCode: string, place: string, departureClock: string];

// Flights at Taoyuan that neither the timetable nor the recorded board contains. The timetable is from October 2023,
// and the board was only recorded for some hours. Codes and routes are real. The departure times (Taipei) are
// estimates.
const ROUND_TRIPS: readonly RoundTrip[] = [
  ['CI158', 'CI159', 'KIX', '08:30'],
  ['CI186', 'CI187', 'PUS', '09:10'],
  ['CI601', 'CI602', 'HKG', '07:50'],
  ['CI108', 'CI109', 'NRT', '08:20'],
  ['CI775', 'CI776', 'DPS', '09:05'],
  ['CI394', 'CI395', 'KMJ', '09:40'],
  ['CI607', 'CI608', 'HKG', '15:00'],
  ['CI709', 'CI710', 'MNL', '15:10'],
  ['CI154', 'CI155', 'NGO', '14:50'],
  ['CI613', 'CI614', 'HKG', '16:00'],
  ['CI122', 'CI123', 'OKA', '15:10'],
  ['CI148', 'CI149', 'ICN', '15:35'],
  ['CI619', 'CI620', 'HKG', '18:10'],
  ['BR180', 'BR179', 'KIX', '08:20'],
  ['BR104', 'BR103', 'FUK', '08:15'],
  ['BR851', 'BR852', 'HKG', '08:50'],
  ['BR138', 'BR137', 'HKD', '09:25'],
  ['BR166', 'BR165', 'CTS', '09:20'],
  ['BR1118', 'BR1117', 'SDJ', '09:15'],
  ['BR855', 'BR856', 'HKG', '14:50'],
  ['BR807', 'BR808', 'MFM', '14:45'],
  ['BR154', 'BR153', 'ICN', '15:15'],
  ['BR865', 'BR866', 'HKG', '16:20'],
  ['JX203', 'JX204', 'MFM', '14:30'],
  ['JX838', 'JX839', 'NGO', '08:35'],
  ['JX231', 'JX232', 'HKG', '15:05'],
  ['JX860', 'JX861', 'HKD', '10:50'],
  ['JX705', 'JX706', 'PQC', '15:20'],
  ['JX804', 'JX805', 'NRT', '14:40'],
  ['JX235', 'JX236', 'HKG', '17:20'],
  ['IT212', 'IT213', 'KIX', '08:10'],
  ['IT714', 'IT715', 'OKJ', '14:40'],
  ['IT303', 'IT304', 'MFM', '14:50'],
  ['IT720', 'IT721', 'FUK', '15:50'],
  ['IT505', 'IT506', 'DMK', '17:10'],
  ['CX401', 'CX400', 'HKG', '09:20'],
  ['CX463', 'CX464', 'HKG', '19:15'],
  ['MM624', 'MM623', 'NRT', '20:30'],
  ['LJ756', 'LJ755', 'TAE', '16:10'],
  ['VN577', 'VN576', 'HAN', '13:55'],
  ['Z2121', 'Z2120', 'MNL', '18:40'],
  ['PR874', 'PR873', 'MNL', '19:40'],
  ['TR997', 'TR996', 'SIN', '20:10'],
];

/** Cargo flights that depart during the day. The published timetable contains no cargo flights. */
const FREIGHT_ROUND_TRIPS: readonly RoundTrip[] = [
  ['BR6021', 'BR6022', 'HAN', '07:20'],
  ['BR6003', 'BR6004', 'BKK', '09:30'],
  ['BR6372', 'BR6371', 'PVG', '13:10'],
  ['BR6327', 'BR6328', 'CAN', '17:45'],
  ['BR621', 'BR622', 'LAX', '20:55'],
  ['CI5897', 'CI5898', 'PVG', '06:35'],
  ['CI5871', 'CI5872', 'SIN', '08:40'],
  ['CI5847', 'CI5848', 'MNL', '10:25'],
  ['CI5927', 'CI5928', 'SZX', '12:40'],
  ['CI6885', 'CI6886', 'HAN', '15:05'],
  ['CI5993', 'CI5994', 'NKG', '18:25'],
  ['CI5138', 'CI5137', 'LAX', '21:15'],
];

export const passengerServicesMissingInTimetable = (date: string): Service[] =>
  ROUND_TRIPS.flatMap((trip) => createRoundTrip(trip, 'international', date));

export const cargoServicesMissingInTimetable = (date: string): Service[] =>
  FREIGHT_ROUND_TRIPS.flatMap((trip) => createRoundTrip(trip, 'cargo', date));

function createRoundTrip(
  [departureCode, arrivalCode, place, departureClock]: RoundTrip,
  kind: Service['kind'],
  date: string,
): Service[] {
  const route = { from: 'TPE', to: place };
  const flightS = gateToGateSeconds(route);
  const departureClockS = secondsAfterMidnight(departureClock);
  // a Taiwanese aircraft departs first and comes back later, and a foreign one arrives first
  const isBasedInTaiwan = isHomeAirline(airlineOf(departureCode));
  const arrivalClockS = isBasedInTaiwan
    ? departureClockS + roundTripSeconds(route)
    : departureClockS - TIME_IN_TAIWAN_S;
  const departs = momentInTrafficDay(date, departureClockS);
  const arrives = momentInTrafficDay(date, arrivalClockS);
  return [
    { ...identityOf(departureCode), partners: [], kind, ...route, departs, arrives: departs + flightS },
    { ...identityOf(arrivalCode), partners: [], kind, from: place, to: 'TPE', departs: arrives - flightS, arrives },
  ];
}
