import { smoothstep } from '../../../core/plan';
import { number } from '../../../core/readers';

/** The weather data that affect the lighting. */
export type LightingWeather = {
  status?: 'live' | 'stale' | 'unavailable';
  /** 0 to 1 */
  cloud_cover?: number | null;
  /** Intensity, 0 to 1 */
  rain?: number | null;
};

/** The conditions from which the lighting of a scene is computed. */
export type CityLightingInput = {
  date?: Date;
  /** Elevation of the sun, degrees. */
  altitude?: number;
  weather?: LightingWeather;
  preview?: boolean;
  enabled?: boolean;
};

export type CityLightingState = {
  hour: number;
  /** 0 = Monday */
  weekday: number;
  towerColor: number;
  daylight: number;
  darkness: number;
  /** Share of lit windows in homes, offices, shops and hotels. */
  windows: [number, number, number, number];
  /** Brightness of the street lamps, 0 to 1. */
  street: number;
  /** Brightness of lamps that only decorate, 0 to 1. They are switched off at 23:00. */
  decorative: number;
  /** Brightness of the red warning lights on high buildings, 0 to 1. */
  obstruction: number;
};

type OccupancyCurve = readonly (readonly [hour: number, lit: number])[];

/** Share of lit windows by hour. Estimated. */
const occupancyCurves: Record<'homes' | 'offices' | 'shops' | 'hotels', OccupancyCurve> = {
  homes: [
    [0, 0.065],
    [2, 0.018],
    [5, 0.01],
    [7, 0.025],
    [12, 0.008],
    [16, 0.025],
    [18, 0.08],
    [20, 0.14],
    [22, 0.11],
    [24, 0.065],
  ],
  offices: [
    [0, 0.008],
    [6, 0.012],
    [9, 0.14],
    [17, 0.12],
    [19, 0.065],
    [21, 0.025],
    [23, 0.012],
    [24, 0.008],
  ],
  shops: [
    [0, 0.018],
    [5, 0.008],
    [11, 0.1],
    [18, 0.15],
    [21, 0.12],
    [22, 0.065],
    [23, 0.028],
    [24, 0.018],
  ],
  hotels: [
    [0, 0.08],
    [3, 0.035],
    [6, 0.018],
    [12, 0.02],
    [18, 0.07],
    [21, 0.11],
    [24, 0.08],
  ],
};

/** Colours of the lights at the top of towers, one for each weekday from Monday on. */
export const weekdayTowerColours = [0xff463d, 0xff9a38, 0xffdd58, 0x50cb75, 0x489bff, 0x555edb, 0xb16bec] as const;

const TAIPEI_OFFSET_MS = 8 * 3_600_000;
const NIGHT_PREVIEW_HOUR = 20;

/** Altitudes of the sun, degrees, between which lights become brighter: from `off` down to `full`. */
type Dusk = { full: number; off: number };
const DUSK = {
  windows: { full: -4, off: 9 },
  streetLamps: { full: -3, off: 7 },
  decorativeLamps: { full: -2, off: 1 },
  warningLights: { full: -2, off: 6 },
} satisfies Record<string, Dusk>;
const DECORATIVE_HOURS = { from: 16, to: 23 };
/** Street lamps are dimmed by this share in the small hours. */
const LATE_NIGHT_DIMMING = 0.18;
/** In bad weather, lights come on as if the sun stood lower. Only cloud cover above `minClouds` counts. */
const EARLIER_DUSK = { minClouds: 0.6, degPerCloudCover: 6, degPerRain: 2 };

/** Computes the lighting. All fields of the input are optional. */
export function computeCityLighting(input: CityLightingInput = {}): CityLightingState {
  const { date = new Date(), altitude: sunAltitude = 30, weather = {}, preview = false, enabled = true } = input;
  const taipei = new Date(date.getTime() + TAIPEI_OFFSET_MS);
  const clockHour = taipei.getUTCHours() + taipei.getUTCMinutes() / 60 + taipei.getUTCSeconds() / 3600;
  const hour = preview && sunAltitude < 0 ? NIGHT_PREVIEW_HOUR : clockHour;
  const weekday = (taipei.getUTCDay() + 6) % 7;
  const earlierDuskDeg = getEarlierDuskDeg(weather);
  const darkness = getLampLevel(DUSK.windows, sunAltitude, earlierDuskDeg);
  const switchLevel = enabled ? 1 : 0;
  const getLitWindowShare = (curve: OccupancyCurve) => sampleOccupancyCurve(curve, hour) * darkness * switchLevel;
  const { homes, offices, shops, hotels } = occupancyCurves;
  const lateNight = smoothstep(0.75, 1.25, hour) * (1 - smoothstep(4.75, 5.25, hour));
  const streetLampLevel = getLampLevel(DUSK.streetLamps, sunAltitude, earlierDuskDeg);
  const isEvening = hour >= DECORATIVE_HOURS.from && hour < DECORATIVE_HOURS.to;
  return {
    hour,
    weekday,
    towerColor: weekdayTowerColours[weekday]!,
    daylight: 1 - darkness,
    darkness,
    windows: [
      getLitWindowShare(homes),
      getLitWindowShare(offices),
      getLitWindowShare(shops),
      getLitWindowShare(hotels),
    ],
    street: switchLevel * streetLampLevel * (1 - LATE_NIGHT_DIMMING * lateNight),
    decorative: isEvening ? switchLevel * getLampLevel(DUSK.decorativeLamps, sunAltitude) : 0,
    obstruction: switchLevel * getLampLevel(DUSK.warningLights, sunAltitude),
  };
}

/**
 * Returns the brightness of lamps, 0 to 1, for an altitude of the sun in degrees. They come on while the sun is still
 * higher by `earlierDuskDeg`.
 */
const getLampLevel = ({ full, off }: Dusk, sunAltitude: number, earlierDuskDeg = 0): number =>
  1 - smoothstep(full, off + earlierDuskDeg, sunAltitude);

/**
 * Returns how much higher the sun stands when it gets dark under clouds or in rain, compared with a clear sky. Degrees.
 */
function getEarlierDuskDeg({ status, cloud_cover, rain }: LightingWeather): number {
  const isKnown = status === 'live' || status === 'stale';
  if (!isKnown) return 0;
  const { minClouds, degPerCloudCover, degPerRain } = EARLIER_DUSK;
  const cloudCoverAboveMin = Math.max(0, (number(cloud_cover) ?? 0) - minClouds);
  return cloudCoverAboveMin * degPerCloudCover + (number(rain) ?? 0) * degPerRain;
}

function sampleOccupancyCurve(curve: OccupancyCurve, hour: number): number {
  const nextIndex = curve.findIndex(([pointHour], i) => i > 0 && pointHour >= hour);
  if (nextIndex < 0) return curve.at(-1)![1];
  const [fromHour, fromShare] = curve[nextIndex - 1]!;
  const [toHour, toShare] = curve[nextIndex]!;
  return fromShare + (toShare - fromShare) * smoothstep(fromHour, toHour, hour);
}
