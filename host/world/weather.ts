import type { AirportCode } from '../../app/src/core/capabilities';
import type { RunwayEnd } from './movement/airfield';
import { normalRandom, seededRandom, seedOf } from './random';
import { turnBetween } from './region';
import { AHEAD_OF_UTC_S, clockSecondsAt, HOUR } from './taipei';
import { DAY_START_CLOCK_S } from './timetable/timetable';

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
const REPORT_DELAY_S = 120; // time between an observation and its report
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
const DRY_KINDS: readonly SkyKind[] = ['clear', 'partial', 'cloudy'];
const WARMEST_HOUR = 14;
const WET_SUMMER_SHARE = 0.22; // share of wet days in summer, at all airports
const MIN_SUMMERNESS_FOR_STORMS = 0.6; // 0 is midwinter, and 1 midsummer
const STORM_SHARE = 0.4; // share of wet summer days with thunderstorms
/**
 * Wind speeds, km/h. `extraInWinter` and `extraInRain` are added in winter and in heavy rain. Below `variableBelow`,
 * the direction varies.
 */
const WIND_KMH = { summer: 13, extraInWinter: 9, extraInRain: 8, deviation: 4, min: 3, variableBelow: 6 };
const WIND_DIRECTION_DEVIATION_DEG = 14;
/** Share of the time in which the wind blows from the south-west. `extraInSummer` is added in summer. */
const SOUTH_WEST_WIND_SHARE = { winter: 0.12, extraInSummer: 0.76 };
/** How far the dew point lies below the temperature, °C. `extraInDryAir` is added in completely dry air. */
const DEW_POINT_BELOW = { wet: 2, extraInDryAir: 8 };
const KNOT_KMH = 1.852;

/** Returns how close a date is to the middle of summer: 0 is midwinter, and 1 midsummer. */
function summernessAt(seconds: number): number {
  const date = new Date(seconds * 1000);
  const dayOfYear = (date.getTime() - Date.UTC(date.getUTCFullYear(), 0, 1)) / 86_400_000;
  const coldestDay = 20;
  return (1 - Math.cos(((dayOfYear - coldestDay) / 365) * 2 * Math.PI)) / 2;
}

/**
 * Returns the direction from which the wind usually blows in one half of a traffic day, degrees. It changes seldom,
 * because the runways in use depend on it.
 */
function prevailingWindDirection(station: AirportCode, seconds: number): number {
  const { northEast, southWest } = CLIMATE[station];
  const halfDayIndex = Math.floor((seconds + AHEAD_OF_UTC_S - DAY_START_CLOCK_S) / (12 * HOUR));
  const southWestShare = SOUTH_WEST_WIND_SHARE.winter + SOUTH_WEST_WIND_SHARE.extraInSummer * summernessAt(seconds);
  return seededRandom(seedOf('wind', halfDayIndex)) < southWestShare ? southWest : northEast;
}

/**
 * Returns an airport's latest weather report at a time. `fixedSky` sets the kind of weather, for screenshots and tests.
 */
export function weatherReportAt(station: AirportCode, seconds: number, fixedSky?: SkyKind): Observation {
  const observedAt = Math.floor((seconds - REPORT_DELAY_S) / REPORT_S) * REPORT_S;
  const summerness = summernessAt(observedAt);
  const sky = fixedSky ? SKIES[fixedSky] : interpolateSky(station, observedAt, summerness);
  const temperature = temperatureAt(station, observedAt, summerness, sky);
  return {
    ...sky,
    station,
    observedAt,
    temperature: Math.round(temperature),
    dewPoint: Math.round(dewPointOf(temperature, sky)),
    ...windAt(station, observedAt, summerness, sky),
    pressure: Math.round(pressureAt(observedAt, summerness)),
  };
}

function windAt(station: AirportCode, seconds: number, summerness: number, { rain }: Sky) {
  const seed = seedOf(station, seconds);
  const seasonalMean = WIND_KMH.summer + WIND_KMH.extraInWinter * (1 - summerness);
  const deviation = normalRandom(seed) * WIND_KMH.deviation;
  const windKmh = Math.max(WIND_KMH.min, seasonalMean + deviation + rain * WIND_KMH.extraInRain);
  const directionDeviation = normalRandom(seed, 2) * WIND_DIRECTION_DEVIATION_DEG;
  return {
    windFrom: roundWindDirection(prevailingWindDirection(station, seconds) + directionDeviation),
    windKmh: Math.round(windKmh),
    variable: windKmh < WIND_KMH.variableBelow,
  };
}

/** Returns the temperature at which the air would be saturated, °C. */
function dewPointOf(temperature: number, { cloud, rain }: Sky): number {
  const dryness = (1 - cloud) * (1 - rain);
  return temperature - DEW_POINT_BELOW.wet - DEW_POINT_BELOW.extraInDryAir * dryness;
}

/** Returns the temperature at an airport, °C. */
function temperatureAt(station: AirportCode, seconds: number, summerness: number, { cloud, rain }: Sky): number {
  const { winter, summer } = CLIMATE[station];
  const dailyMean = winter + (summer - winter) * summerness;
  const hour = clockSecondsAt(seconds) / HOUR;
  const maxDeviation = 4.2 - 2.5 * cloud; // clouds keep the days cooler and the nights warmer
  const deviation = Math.cos(((hour - WARMEST_HOUR) / 24) * 2 * Math.PI) * maxDeviation;
  return dailyMean + deviation - 2 * rain;
}

/** Returns the air pressure, hPa. It is the same at all airports. */
function pressureAt(seconds: number, summerness: number): number {
  const seasonalMean = 1021 - 14 * summerness;
  return seasonalMean + normalRandom(seedOf('pressure', Math.floor(seconds / BLOCK_S))) * 2;
}

/** Rounds a wind direction to ten degrees, as weather reports do. They write 360 for wind from the north, not 0. */
function roundWindDirection(degrees: number): number {
  const rounded = (Math.round(degrees / 10) * 10 + 360) % 360;
  return rounded === 0 ? 360 : rounded;
}

const RAIN_CLOUD = 0.6; // if the sky has less cloud than this, it does not rain
const MIN_RAIN = 0.15;

/**
 * Returns the sky at a time. Each block of six hours begins with one kind of weather, which gradually changes to that
 * of the next block.
 */
function interpolateSky(station: AirportCode, seconds: number, summerness: number): Sky {
  const block = Math.floor(seconds / BLOCK_S);
  const shareOfBlock = seconds / BLOCK_S - block;
  const from = SKIES[skyKindIn(station, block, summerness)];
  const to = SKIES[skyKindIn(station, block + 1, summerness)];
  const interpolate = (start: number, end: number) => start + (end - start) * shareOfBlock;
  const cloud = interpolate(from.cloud, to.cloud);
  const possibleRain = interpolate(from.rain, to.rain);
  const rains = cloud >= RAIN_CLOUD && possibleRain >= MIN_RAIN;
  const sky = {
    cloud: Math.round(cloud * 100) / 100,
    rain: rains ? Math.round(possibleRain * 100) / 100 : 0,
    visibilityM: Math.round(interpolate(from.visibilityM, to.visibilityM) / 500) * 500,
  };
  return { ...sky, description: describe(sky) };
}

function describe({ cloud, rain }: Pick<Sky, 'cloud' | 'rain'>): string {
  if (rain > 0.75) return SKIES.storm.description;
  if (rain > 0) return SKIES.rain.description;
  if (cloud < 0.2) return SKIES.clear.description;
  return cloud < 0.65 ? SKIES.partial.description : SKIES.cloudy.description;
}

/**
 * Returns the kind of weather at the beginning of a block of six hours. It is usually the same at the two airports in
 * the north.
 */
function skyKindIn(station: AirportCode, block: number, summerness: number): SkyKind {
  const region = station === 'RCTP' || station === 'RCSS' ? 'north' : station;
  const seed = seedOf('sky', region, block);
  const wetShare = CLIMATE[station].wetWinter * (1 - summerness) + WET_SUMMER_SHARE * summerness;
  const random = seededRandom(seed);
  const isWet = random < wetShare;
  if (isWet) {
    const isStorm = summerness > MIN_SUMMERNESS_FOR_STORMS && seededRandom(seed, 1) < STORM_SHARE;
    return isStorm ? 'storm' : 'rain';
  }
  // here `random` lies between `wetShare` and 1; stretched to the range from 0 to 1, it also chooses the kind
  const dryRandom = (random - wetShare) / (1 - wetShare);
  return DRY_KINDS[Math.floor(dryRandom * DRY_KINDS.length)];
}

/** Returns an observation as a METAR, the standard text format of airport weather reports. */
export function metarOf(observation: Observation): string {
  const { station, observedAt, visibilityM, windFrom, windKmh, variable, temperature, dewPoint, pressure } =
    observation;
  const date = new Date(observedAt * 1000);
  const time = `${twoDigits(date.getUTCDate())}${twoDigits(date.getUTCHours())}${twoDigits(date.getUTCMinutes())}Z`;
  const windDirection = variable ? 'VRB' : String(windFrom).padStart(3, '0');
  const wind = `${windDirection}${twoDigits(Math.round(windKmh / KNOT_KMH))}KT`;
  const visibility = visibilityM >= 10_000 ? '9999' : String(visibilityM).padStart(4, '0');
  const parts = [
    'METAR',
    station,
    time,
    wind,
    visibility,
    metarWeather(observation),
    metarClouds(observation),
    `${metarDegrees(temperature)}/${metarDegrees(dewPoint)}`,
    `Q${pressure}=`,
  ];
  return parts.filter((part) => part !== undefined).join(' ');
}

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** Returns a temperature with two digits. A METAR has an M instead of the minus sign. */
const metarDegrees = (value: number): string => (value < 0 ? 'M' : '') + twoDigits(Math.abs(value));

/** Returns the METAR code for rain or fog. Returns undefined in other weather. */
function metarWeather({ rain, visibilityM }: Observation): string | undefined {
  if (rain > 0.8) return 'TSRA';
  if (rain > 0.5) return 'RA';
  if (rain > 0) return '-RA';
  return visibilityM < 1000 ? 'FG' : undefined;
}

/** Returns the METAR code for the clouds, which are always 2,500 feet above the ground. */
function metarClouds({ cloud }: Observation): string {
  if (cloud < 0.1) return 'NSC';
  if (cloud < 0.3) return 'FEW025';
  if (cloud < 0.55) return 'SCT025';
  return cloud < 0.9 ? 'BKN025' : 'OVC025';
}

/** Returns the end of a runway from which aircraft take off and land against the wind. */
export function findEndAgainstWind(
  ends: readonly [RunwayEnd, RunwayEnd],
  station: AirportCode,
  seconds: number,
): RunwayEnd {
  const windFrom = prevailingWindDirection(station, seconds);
  return ends.find(({ course }) => Math.abs(turnBetween(course, windFrom)) < 90) ?? ends[0];
}
