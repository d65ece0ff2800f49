import type { GeoPoint } from '../../core/geo-frame';

/** Where maps are centred while there is no route to show. */
export const airportCentres: Readonly<Record<string, GeoPoint>> = {
  RCTP: { latitude: 25.0797, longitude: 121.2342 },
  RCSS: { latitude: 25.0697, longitude: 121.552 },
  RCKH: { latitude: 22.5771, longitude: 120.35 },
  RCMQ: { latitude: 24.2647, longitude: 120.6206 },
};
