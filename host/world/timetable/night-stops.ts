import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import { airfieldOf, type Stand } from '../movement/airfield';
import { leavesTaxiwaysFree, parkingPoseOn } from '../movement/ground-ways';
import { HOUR, midnightOf, nextDate } from '../taipei';
import { type Leg, linkAircraft } from './aircraft-links';
import type { Aircraft, Performance } from './fleet';
import { createStandReservations, fitsOn } from './stand-book';
import { DAY_STARTS, type Service, servicesOf } from './timetable';

/** An aircraft that arrives in the evening, stays on its stand for the night, and departs from there in the morning. */
export type NightStop = {
  airport: AirportCode;
  arrival: Service;
  departure: Service;
  aircraft: Aircraft;
  performance: Performance;
  stand: Stand;
};

// only aircraft that arrive in this time before the end of the traffic day (at 3:30) stay for the night
const EVENING_S = 12 * HOUR;
// only aircraft that depart in this time after the start of the traffic day (at 3:30) have stayed for the night
const MORNING_S = 9 * HOUR;
// Maximum share of the suitable stands on which aircraft stay for the night. All others are needed for aircraft that
// come and go.
const MAX_NIGHT_SHARE = 0.46;
// If an aircraft departs later than this after the start of the traffic day, it spends the night on a stand without a
// gate, because the gates are needed for earlier flights.
const LATE_DEPARTURE_S = 5 * HOUR;
const FEW_STANDS = 8; // an airport with fewer suitable stands needs them all until the evening rush is over
const AFTER_RUSH_S = 7 * HOUR;
const KEPT_NIGHTS = 8;

const nights = new Map<string, readonly NightStop[]>();

/**
 * Returns which aircraft have spent the night before a date on which stands. This is calculated from the timetables
 * alone, so that each day can be planned without planning the previous one.
 */
export function nightStopsBefore(date: string): readonly NightStop[] {
  let night = nights.get(date);
  if (!night) {
    nights.set(date, (night = planNight(date)));
    for (const old of nights.keys()) if (nights.size > KEPT_NIGHTS) nights.delete(old);
  }
  return night;
}

function planNight(date: string): NightStop[] {
  const previousDate = nextDate(date, -1);
  const start = midnightOf(date) + DAY_STARTS;
  // Only aircraft of international passenger flights stay for the night. Domestic aircraft fly back and forth all day,
  // so their last flight would depend on the plan of the whole day. Cargo aircraft fly at night.
  const isInternational = ({ service }: Leg) => service.kind === 'international';
  const eveningArrivals = linkAircraft(previousDate, servicesOf(previousDate)).filter(
    (leg) => leg.to && !leg.next && isInternational(leg) && leg.service.arrives > start - EVENING_S,
  );
  const morningDepartures = linkAircraft(date, servicesOf(date)).filter(
    (leg) => leg.from && !leg.previous && isInternational(leg) && leg.service.departs < start + MORNING_S,
  );
  return AIRPORT_CODES.flatMap((airport) => {
    const { stands } = airfieldOf(airport);
    const reservations = createStandReservations({ icao: airport, stands });
    const usedStands = new Set<Stand>();
    return eveningArrivals.flatMap((arrival): NightStop[] => {
      if (arrival.to !== airport) return [];
      const { aircraft, performance, service } = arrival;
      const departureIndex = morningDepartures.findLastIndex(
        ({ from, aircraft: { airline, type }, service: { kind } }) =>
          from === airport && airline === aircraft.airline && type === aircraft.type && kind === service.kind,
      );
      const suitableStands = stands.filter((stand) => fitsOn(stand, performance, service));
      const usedCount = suitableStands.filter((stand) => usedStands.has(stand)).length;
      const areNightStandsFull = usedCount + 1 > MAX_NIGHT_SHARE * suitableStands.length - 1;
      if (departureIndex < 0 || areNightStandsFull) return [];
      if (suitableStands.length < FEW_STANDS && service.arrives < start - AFTER_RUSH_S) return [];
      const { service: departure } = morningDepartures[departureIndex];
      const free = reservations.findFreeStands(performance, departure, start, Number.POSITIVE_INFINITY, stands.length);
      const standsOffTaxiways = free.filter((one) => leavesTaxiwaysFree(airport, parkingPoseOn(one, performance)));
      const isLate = departure.departs > start + LATE_DEPARTURE_S;
      const standWithoutGate = standsOffTaxiways.find(({ gate }) => !gate);
      const stand = isLate && standWithoutGate ? standWithoutGate : standsOffTaxiways[0];
      if (!stand) return [];
      reservations.occupy(stand, performance, start, Number.POSITIVE_INFINITY);
      morningDepartures.splice(departureIndex, 1); // no other aircraft may take this departure
      usedStands.add(stand);
      return [{ airport, arrival: service, departure, aircraft, performance, stand }];
    });
  });
}
