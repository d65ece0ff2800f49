/*
 * Turns the aircraft of a traffic view into entries for the search dialog: first those in
 * `flights` that are shown, then the parked ones. Both have the type `flight`, so the prefix
 * `PARKED-` in the id is what tells them apart. A missing callsign, registration or model of a
 * shown aircraft becomes an empty text in `code`.
 */
import { flightLabel } from '../../flights/flight-identity';
import { UNKNOWN_AIRLINE } from '../../flights/schedule-payload';
import type { SearchItem } from '../../scene/selection/search-dialog';
import type { TrafficView } from '../traffic-view';

type SearchedTraffic = Pick<TrafficView, 'flights' | 'isShown' | 'parking'>;

/**
 * Returns all aircraft in the scene for the search. Flight codes of codeshare partners are included, because tickets
 * may show those.
 */
export const flightSearchItems = ({ flights, isShown, parking }: SearchedTraffic): SearchItem[] => [
  ...[...flights.values()].filter(isShown).map((aircraft) => ({
    id: aircraft.id,
    title: `${flightLabel(aircraft)} · ${aircraft.airline || UNKNOWN_AIRLINE}`,
    code: [aircraft.callsign, aircraft.registration, aircraft.model].map((text) => text ?? '').join(' '),
    keywords: aircraft.matchedService?.aliases?.join(' '),
    type: 'flight' as const,
  })),
  ...[...parking.parked].map(([key, { flight, model }]) => ({
    id: `PARKED-${key}`,
    title: `${flight.code} · ${flight.airline || UNKNOWN_AIRLINE}`,
    code: model,
    keywords: flight.aliases?.join(' '),
    type: 'flight' as const,
  })),
];
