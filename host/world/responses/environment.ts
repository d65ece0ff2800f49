import type { AirportCode } from '../../../app/src/core/capabilities';
import type { Weather } from '../../server/clock';
import { placeByIcao } from '../places';
import { metarOf, weatherReportAt } from '../weather';
import { DEMONSTRATION } from './labels';

/** Returns the response to GET /api/environment: an airport's weather. */
export function createEnvironmentResponse(airport: AirportCode, now: number, weather: Weather) {
  const { latitude, longitude } = placeByIcao.get(airport)!;
  const changesDuringDay = weather === 'day';
  const fixedSky = changesDuringDay ? undefined : weather;
  const observation = weatherReportAt(airport, now, fixedSky);
  return {
    airport,
    server_time: new Date(now * 1000).toISOString(),
    latitude,
    longitude,
    source: DEMONSTRATION.weather,
    weather: {
      station: airport,
      status: 'live',
      observed_at: new Date(observation.observedAt * 1000).toISOString(),
      temperature: observation.temperature,
      visibility_m: observation.visibilityM,
      visibility_at_least: observation.visibilityM >= 10_000,
      wind_kmh: observation.windKmh,
      wind_direction: observation.variable ? 'VRB' : observation.windFrom,
      cloud_cover: observation.cloud,
      rain: observation.rain,
      description: observation.description,
      raw_metar: metarOf(observation),
    },
  };
}
