import type { AirportCode } from '../../app/src/core/capabilities';
import { normalRandom, seededRandom, seedOf } from './random';
import { turnBetween } from './region';
import { dateAt, HOUR, midnightOf } from './taipei';
import { DAY_STARTS } from './timetable/timetable';

type SkyKind = 'clear' | 'partial' | 'cloudy' | 'rain' | 'storm' | 'fog';

type Sky = {
  cloud: number;
  rain: number;
  visibilityM: number;
  description: string;
};

type Observation = Sky & {
  station: AirportCode;
  /** Time of the observation, Unix seconds. There is a new one every half hour. */
  observedAt: number;
  temperature: number;
  dewPoint: number;
  windFrom: number;
  windKmh: number;
  variable: boolean;
  pressure: number;
};

const SKIES: Record<SkyKind, Sky> = {
  clear: { cloud: 0.05, rain: 0, visibilityM: 10_000, description: '晴' },
  partial: { cloud: 0.4, rain: 0, visibilityM: 10_000, description: '多雲' },
  cloudy: { cloud: 0.85, rain: 0, visibilityM: 9000, description: '陰' },
  rain: { cloud: 0.95, rain: 0.45, visibilityM: 5000, description: '短暫雨' },
  storm: { cloud: 1, rain: 0.95, visibilityM: 2500, description: '雷雨' },
  fog: { cloud: 0.7, rain: 0, visibilityM: 600, description: '霧' },
};

const REPORT_S = HOUR / 2;
const BLOCK_S = 6 * HOUR; // the weather changes gradually from one kind to another within this time

// Estimated climate of the airports: mean temperatures in °C, the usual wind directions, and the share of wet days in
// winter.
const CLIMATE: Record<
  AirportCode,
  { winter: number; summer: number; northEast: number; southWest: number; wetWinter: number }
> = {
  RCTP: { winter: 16, summer: 29.5, northEast: 50, southWest: 230, wetWinter: 0.45 },
  RCSS: { winter: 16.5, summer: 30, northEast: 85, southWest: 265, wetWinter: 0.5 },
  RCKH: { winter: 20, summer: 29.5, northEast: 340, southWest: 270, wetWinter: 0.08 },
  RCMQ: { winter: 17, summer: 29, northEast: 5, southWest: 200, wetWinter: 0.15 },
};
const KINDS: readonly SkyKind[] = ['clear', 'partial', 'cloudy', 'rain', 'storm'];

/** Returns how close a date is to the middle of summer: from 0 in the middle of winter to 1. */
function summerShareAt(seconds: number): number {
  const date = new Date(seconds * 1000);
  const day = (date.getTime() - Date.UTC(date.getUTCFullYear(), 0, 1)) / 86_400_000;
  return (1 - Math.cos(((day - 20) / 365) * 2 * Math.PI)) / 2;
}

/**
 * Returns the usual wind direction for one half of a traffic day. It changes seldom, because the runways in use depend
 * on it.
 */
export function prevailingWindDirection(station: AirportCode, seconds: number): number {
  const { northEast, southWest } = CLIMATE[station];
  const half = Math.floor((seconds + 8 * HOUR - DAY_STARTS) / (12 * HOUR));
  return seededRandom(seedOf('wind', half)) < 0.12 + 0.76 * summerShareAt(seconds) ? southWest : northEast;
}

/**
 * Returns an airport's latest weather report at a time. `fixedSky` sets the kind of weather, for screenshots and tests.
 */
export function weatherReportAt(station: AirportCode, seconds: number, fixedSky?: SkyKind): Observation {
  const observedAt = Math.floor((seconds - 120) / REPORT_S) * REPORT_S; // reports arrive two minutes late
  const climate = CLIMATE[station];
  const summer = summerShareAt(observedAt);
  const sky = fixedSky ? SKIES[fixedSky] : interpolateSky(station, observedAt, summer);
  const seed = seedOf(station, observedAt);
  const hour = (observedAt - midnightOf(dateAt(observedAt))) / HOUR;
  const warmth = Math.cos(((hour - 14) / 24) * 2 * Math.PI) * (4.2 - 2.5 * sky.cloud);
  const temperature = climate.winter + (climate.summer - climate.winter) * summer + warmth - 2 * sky.rain;
  const windKmh = Math.max(3, 13 + 9 * (1 - summer) + normalRandom(seed) * 4 + sky.rain * 8);
  return {
    ...sky,
    station,
    observedAt,
    temperature: Math.round(temperature),
    dewPoint: Math.round(temperature - 2 - 8 * (1 - sky.cloud) * (1 - sky.rain)),
    windFrom:
      (Math.round((prevailingWindDirection(station, observedAt) + normalRandom(seed, 2) * 14) / 10) * 10 + 360) % 360 ||
      360,
    windKmh: Math.round(windKmh),
    variable: windKmh < 6,
    pressure: Math.round(1021 - 14 * summer + normalRandom(seedOf('pressure', Math.floor(observedAt / BLOCK_S))) * 2),
  };
}

function interpolateSky(station: AirportCode, seconds: number, summer: number): Sky {
  const block = Math.floor(seconds / BLOCK_S);
  const share = seconds / BLOCK_S - block;
  const from = SKIES[skyKindIn(station, block, summer)];
  const to = SKIES[skyKindIn(station, block + 1, summer)];
  const lerp = (a: number, b: number) => a + (b - a) * share;
  const cloud = lerp(from.cloud, to.cloud);
  const rain = cloud < RAIN_CLOUD ? 0 : lerp(from.rain, to.rain);
  const sky = {
    cloud: Math.round(cloud * 100) / 100,
    rain: rain < MIN_RAIN ? 0 : Math.round(rain * 100) / 100,
    visibilityM: Math.round(lerp(from.visibilityM, to.visibilityM) / 500) * 500,
  };
  return { ...sky, description: describe(sky) };
}

const RAIN_CLOUD = 0.6; // if the sky has less cloud than this, it does not rain
const MIN_RAIN = 0.15;

function describe({ cloud, rain }: Pick<Sky, 'cloud' | 'rain'>): string {
  if (rain > 0.75) return SKIES.storm.description;
  if (rain > 0) return SKIES.rain.description;
  return (cloud < 0.2 ? SKIES.clear : cloud < 0.65 ? SKIES.partial : SKIES.cloudy).description;
}

function skyKindIn(station: AirportCode, block: number, summer: number): SkyKind {
  const region = station === 'RCTP' || station === 'RCSS' ? 'north' : station;
  const seed = seedOf('sky', region, block);
  const wetShare = CLIMATE[station].wetWinter * (1 - summer) + 0.22 * summer;
  const random = seededRandom(seed);
  if (random < wetShare) return summer > 0.6 && seededRandom(seed, 1) < 0.4 ? 'storm' : 'rain';
  return KINDS[Math.floor(((random - wetShare) / (1 - wetShare)) * 3)];
}

/** Returns an observation as a METAR, the standard text format of airport weather reports. */
export function metarOf(observation: Observation): string {
  const {
    station,
    observedAt,
    visibilityM,
    cloud,
    rain,
    windFrom,
    windKmh,
    variable,
    temperature,
    dewPoint,
    pressure,
  } = observation;
  const date = new Date(observedAt * 1000);
  const two = (value: number) => String(Math.abs(value)).padStart(2, '0');
  const degrees = (value: number) => (value < 0 ? 'M' : '') + two(value);
  const wind = `${variable ? 'VRB' : String(windFrom).padStart(3, '0')}${two(Math.round(windKmh / 1.852))}KT`;
  const cover = cloud < 0.1 ? 'NSC' : `${cloud < 0.3 ? 'FEW' : cloud < 0.55 ? 'SCT' : cloud < 0.9 ? 'BKN' : 'OVC'}025`;
  const weather = rain > 0.8 ? ' TSRA' : rain > 0.5 ? ' RA' : rain > 0 ? ' -RA' : visibilityM < 1000 ? ' FG' : '';
  const time = `${two(date.getUTCDate())}${two(date.getUTCHours())}${two(date.getUTCMinutes())}Z`;
  const visibility = visibilityM >= 10_000 ? '9999' : String(visibilityM).padStart(4, '0');
  return `METAR ${station} ${time} ${wind} ${visibility}${weather} ${cover} ${degrees(temperature)}/${degrees(dewPoint)} Q${pressure}=`;
}

/** Whether an aircraft on this course flies against the wind. */
export const isHeadwind = (course: number, windFrom: number): boolean => Math.abs(turnBetween(course, windFrom)) < 90;
