import { flightLabel } from '../../flights/flight-identity';
import { UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';

/** The aircraft of the scene, found by flight, airline, call sign, registration and type. */
export const flightSearchItems = (flights: readonly TrafficAircraft[]): SearchItem[] =>
  flights.map((aircraft) => ({
    id: aircraft.id,
    title: `${flightLabel(aircraft)} · ${aircraft.airline || UNKNOWN_AIRLINE}`,
    code: [aircraft.callsign, aircraft.registration, aircraft.model].map((text) => text ?? '').join(' '),
    type: 'flight',
  }));
