import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import { memoizeLatest } from '../../../data/lib/once';
import { airfieldOf, type Stand } from '../movement/airfield';
import { leavesTaxiwaysFree, parkingPoseOn } from '../movement/ground-ways';
import { addDays, HOUR } from '../taipei';
import { type Leg, linkAircraft } from './aircraft-links';
import type { Aircraft, AircraftSpecs } from './fleet';
import { createStandReservations, fitsOn } from './stand-book';
import { type Service, servicesOf } from './timetable';
import { trafficDayStart } from './traffic-day';

/** An aircraft that arrives in the evening, stays on its stand for the night, and departs from there in the morning. */
export type NightStop = {
  airport: AirportCode;
  arrival: Service;
  departure: Service;
  aircraft: Aircraft;
  specs: AircraftSpecs;
  stand: Stand;
};

// only aircraft that arrive in the last hours of the traffic day, which ends at 3:30, stay for the night
const EVENING_S = 12 * HOUR;
// only aircraft that depart in the first hours of the traffic day, which begins at 3:30, have stayed for the night
const MORNING_S = 9 * HOUR;
// Maximum share of the suitable stands on which aircraft stay for the night. All others are needed for aircraft that
// come and go.
const MAX_NIGHT_SHARE = 0.46;
const ADDITIONAL_FREE_STANDS = 2; // at night, this many more stands stay free than `MAX_NIGHT_SHARE` requires
// If an aircraft departs later than this after the start of the traffic day, it spends the night on a stand without a
// gate, because the gates are needed for earlier flights.
const LATE_DEPARTURE_S = 5 * HOUR;
// if an airport has fewer suitable stands, no aircraft parks there for the night before the evening rush is over
const FEW_STANDS = 8;
const AFTER_RUSH_S = 7 * HOUR; // the evening rush is over this long before the end of the traffic day
const KEPT_NIGHTS = 8;

/**
 * Returns which aircraft stay at the airports in the night before `date`, and on which stands. They are chosen from the
 * timetables alone, so that each day can be planned without planning the previous one.
 */
export const nightStopsBefore = memoizeLatest(KEPT_NIGHTS, (date: string): readonly NightStop[] => {
  const previousDate = addDays(date, -1);
  const dayStart = trafficDayStart(date);
  // Only aircraft of international passenger flights are kept overnight. Domestic aircraft fly back and forth all day,
  // so the whole day would have to be planned first to know where they end it. Cargo aircraft fly at night.
  const isInternational = ({ service }: Leg) => service.kind === 'international';
  const lastArrivals = linkAircraft(previousDate, servicesOf(previousDate)).filter(
    (leg) => isInternational(leg) && !leg.next && leg.service.arrives > dayStart - EVENING_S,
  );
  const firstDepartures = linkAircraft(date, servicesOf(date)).filter(
    (leg) => isInternational(leg) && !leg.previous && leg.service.departs < dayStart + MORNING_S,
  );
  return AIRPORT_CODES.flatMap((airport) =>
    planNightAt(
      airport,
      lastArrivals.filter(({ simulatedDestination }) => simulatedDestination === airport),
      firstDepartures.filter(({ simulatedOrigin }) => simulatedOrigin === airport),
      dayStart,
    ),
  );
});

function planNightAt(
  airport: AirportCode,
  arrivals: readonly Leg[],
  departures: readonly Leg[],
  dayStart: number,
): NightStop[] {
  const { stands } = airfieldOf(airport);
  const reservations = createStandReservations({ icao: airport, stands });
  const nightStops: NightStop[] = [];
  for (const { aircraft, specs, service: arrival } of arrivals) {
    const hasAircraft = (service: Service) => nightStops.some((nightStop) => nightStop.departure === service);
    const lastSuitableDeparture = departures.findLast(
      (leg) =>
        leg.aircraft.airline === aircraft.airline && leg.aircraft.type === aircraft.type && !hasAircraft(leg.service),
    );
    const departure = lastSuitableDeparture?.service;
    if (!departure) continue;

    const suitableStands = stands.filter((stand) => fitsOn(stand, specs, arrival));
    const usedCount = nightStops.filter(({ stand }) => suitableStands.includes(stand)).length;
    const maxUsedCount = MAX_NIGHT_SHARE * suitableStands.length - ADDITIONAL_FREE_STANDS;
    if (usedCount > maxUsedCount) continue;
    const isInEveningRush = arrival.arrives < dayStart - AFTER_RUSH_S;
    if (isInEveningRush && suitableStands.length < FEW_STANDS) continue;

    const freeStands = reservations
      .findFreeStands(specs, departure, dayStart, Number.POSITIVE_INFINITY, stands.length)
      .filter((stand) => leavesTaxiwaysFree({ airport, pose: parkingPoseOn(stand, specs) }));
    const isLateDeparture = departure.departs > dayStart + LATE_DEPARTURE_S;
    const standWithoutGate = freeStands.find(({ gate }) => !gate);
    const stand = isLateDeparture && standWithoutGate ? standWithoutGate : freeStands[0];
    if (!stand) continue;
    reservations.occupy(stand, specs, dayStart, Number.POSITIVE_INFINITY);
    nightStops.push({ airport, arrival, departure, aircraft, specs, stand });
  }
  return nightStops;
}
