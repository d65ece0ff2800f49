import { MathUtils } from 'three';
import { number, text } from '../../core/readers';

/**
 * The latest report of an airport's weather station, as /api/environment sends it and `normalizeWeather` returns it.
 */
export type WeatherObservation = {
  station: string;
  status: 'live' | 'stale' | 'unavailable';
  /** Time in ISO 8601. */
  observed_at: string | null;
  /** Air temperature, °C. */
  temperature: number | null;
  visibility_m: number | null;
  /** Whether the visibility is at least `visibility_m`, and may be better. */
  visibility_at_least: boolean;
  wind_kmh: number | null;
  /** Direction that the wind comes from, degrees, or "VRB" if it is variable. */
  wind_direction: number | 'VRB' | null;
  /** Limits of a variable wind direction, degrees. */
  wind_direction_range: [number, number] | null;
  /** Share of the sky under clouds, 0 to 1. */
  cloud_cover: number | null;
  /** Strength of the rain, 0 to 1. */
  rain: number;
  description: string;
  raw_metar: string;
  /** Set if the last request for a newer report failed. */
  connection_status?: 'delayed';
};

const MINUTE_MS = 60_000;
/** Reports outside this range count as unavailable. The age is negative if a report's time lies in the future. */
const VALID_AGE_MINUTES = { lowest: -15, highest: 360 };
const STALE_AFTER_MINUTES = 90;
const MAX_WIND_KMH = 300;

/**
 * Returns a checked copy of a report. `status` depends on the report's age at `now`, and is "unavailable" if the report
 * belongs to another station.
 */
export function normalizeWeather(weather: unknown, now: Date, station: string): WeatherObservation {
  const report = (weather ?? {}) as Partial<Record<keyof WeatherObservation, unknown>>;
  const delayedStatus = report.connection_status === 'delayed' ? { connection_status: 'delayed' as const } : {};
  if (report.station !== station) return { ...unknownWeather(station), ...delayedStatus };

  const observedAt = typeof report.observed_at === 'string' ? report.observed_at : '';
  const ageMinutes = (now.getTime() - Date.parse(observedAt)) / MINUTE_MS;
  const isAvailable = report.status === 'live' || report.status === 'stale';
  return {
    station,
    status: isAvailable ? getStatusByAge(ageMinutes) : 'unavailable',
    observed_at: Number.isNaN(ageMinutes) ? null : observedAt,
    temperature: numberIn(report.temperature),
    visibility_m: numberIn(report.visibility_m, 0),
    visibility_at_least: report.visibility_at_least === true,
    wind_kmh: numberIn(report.wind_kmh, 0),
    wind_direction: report.wind_direction === 'VRB' ? 'VRB' : numberIn(report.wind_direction, 0, 360),
    wind_direction_range: readDirectionRange(report.wind_direction_range),
    cloud_cover: numberIn(report.cloud_cover, 0, 1),
    rain: numberIn(report.rain, 0, 1) ?? 0,
    description: text(report.description) ?? '',
    raw_metar: text(report.raw_metar) ?? '',
    ...delayedStatus,
  };
}

function getStatusByAge(ageMinutes: number): WeatherObservation['status'] {
  const { lowest, highest } = VALID_AGE_MINUTES;
  const isValid = ageMinutes >= lowest && ageMinutes <= highest; // false if the age is NaN
  if (!isValid) return 'unavailable';
  return ageMinutes > STALE_AFTER_MINUTES ? 'stale' : 'live';
}

function readDirectionRange(range: unknown): [number, number] | null {
  if (!Array.isArray(range) || range.length !== 2) return null;
  const from = numberIn(range[0], 0, 360);
  const to = numberIn(range[1], 0, 360);
  return from === null || to === null ? null : [from, to];
}

const unknownWeather = (station: string): WeatherObservation => ({
  station,
  status: 'unavailable',
  observed_at: null,
  temperature: null,
  visibility_m: null,
  visibility_at_least: false,
  wind_kmh: null,
  wind_direction: null,
  wind_direction_range: null,
  cloud_cover: null,
  rain: 0,
  description: '',
  raw_metar: '',
});

function numberIn(value: unknown, min = -Infinity, max = Infinity): number | null {
  const given = number(value);
  return given !== undefined && given >= min && given <= max ? given : null;
}

export function windText(weather: WeatherObservation): string {
  const { status, wind_kmh: speed, wind_direction: direction, wind_direction_range: range } = weather;
  if (status === 'unavailable') return '—';
  if (speed === null) return '風速未提供';
  if (speed === 0) return '靜風 · 0 km/h';
  if (direction === 'VRB') return `不定風向 · ${speed} km/h`;
  if (direction === null) return `風向未提供 · ${speed} km/h`;
  const change = range ? `（${range[0]}–${range[1]}°變動）` : '';
  return `${direction}°${change} · ${speed} km/h`;
}

/** Wind in scene axes: x and z point to where it comes from, and `speed` is in km/h. */
export type WindVector = { x: number; z: number; speed: number };

/**
 * Returns the direction that the wind comes from, and its speed. `sceneBearingDeg` is the heading of the scene's +x.
 */
export function windVector(weather: WeatherObservation, sceneBearingDeg: number): WindVector {
  const { status, wind_kmh: speed, wind_direction: comesFromDeg } = weather;
  if (status === 'unavailable' || speed === null || typeof comesFromDeg !== 'number') return { x: 0, z: 0, speed: 0 };
  const upwindAngle = MathUtils.degToRad(comesFromDeg - sceneBearingDeg);
  const upwind = { x: Math.cos(upwindAngle), z: Math.sin(upwindAngle) };
  return { ...upwind, speed: Math.min(speed, MAX_WIND_KMH) };
}
