import type { GeoPoint } from '../../core/geo-frame';

/** Positions of the airports. Maps show them as long as there is no route. */
export const airportCentres: Readonly<Record<string, GeoPoint>> = {
  RCTP: { latitude: 25.0797, longitude: 121.2342 },
  RCSS: { latitude: 25.0697, longitude: 121.552 },
  RCKH: { latitude: 22.5771, longitude: 120.35 },
  RCMQ: { latitude: 24.2647, longitude: 120.6206 },
};
