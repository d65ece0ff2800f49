import { smoothstep } from '../../../core/plan';
import { number } from '../../../core/readers';

/** The weather data that affect the lighting. */
export type LightingWeather = {
  status?: 'live' | 'stale' | 'unavailable';
  cloud_cover?: number | null;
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

// Share of lit windows by hour, for homes, offices, shops and hotels. Estimated.
const occupancyCurves: readonly OccupancyCurve[] = [
  [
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
  [
    [0, 0.008],
    [6, 0.012],
    [9, 0.14],
    [17, 0.12],
    [19, 0.065],
    [21, 0.025],
    [23, 0.012],
    [24, 0.008],
  ],
  [
    [0, 0.018],
    [5, 0.008],
    [11, 0.1],
    [18, 0.15],
    [21, 0.12],
    [22, 0.065],
    [23, 0.028],
    [24, 0.018],
  ],
  [
    [0, 0.08],
    [3, 0.035],
    [6, 0.018],
    [12, 0.02],
    [18, 0.07],
    [21, 0.11],
    [24, 0.08],
  ],
];

/** Colours of the lights at the top of towers, one for each weekday from Monday on. */
export const weekdayTowerColours = [0xff463d, 0xff9a38, 0xffdd58, 0x50cb75, 0x489bff, 0x555edb, 0xb16bec] as const;

const TAIPEI_OFFSET_MS = 8 * 3_600_000;
const NIGHT_PREVIEW_HOUR = 20;

/** Computes the lighting. All fields of the input are optional. */
export function computeCityLighting(input: CityLightingInput = {}): CityLightingState {
  const { date = new Date(), altitude: sunAltitude = 30, weather = {}, preview = false, enabled = true } = input;
  const taipei = new Date(date.getTime() + TAIPEI_OFFSET_MS);
  const clockHour = taipei.getUTCHours() + taipei.getUTCMinutes() / 60 + taipei.getUTCSeconds() / 3600;
  const hour = preview && sunAltitude < 0 ? NIGHT_PREVIEW_HOUR : clockHour;
  const weekday = (taipei.getUTCDay() + 6) % 7;
  const cloudOffset = getCloudOffset(weather);
  const darkness = 1 - smoothstep(-4, 9 + cloudOffset, sunAltitude);
  const switchedOn = enabled ? 1 : 0;
  const litWindows = (kind: number) => sampleOccupancyCurve(occupancyCurves[kind]!, hour) * darkness * switchedOn;
  const lateNight = smoothstep(0.75, 1.25, hour) * (1 - smoothstep(4.75, 5.25, hour));
  const streetLamps = switchedOn * (1 - smoothstep(-3, 7 + cloudOffset, sunAltitude)) * (1 - 0.18 * lateNight);
  const isEvening = hour >= 16 && hour < 23;
  const decorativeLamps = isEvening ? switchedOn * (1 - smoothstep(-2, 1, sunAltitude)) : 0;
  const warningLightsOnTowers = switchedOn * (1 - smoothstep(-2, 6, sunAltitude));
  return {
    hour,
    weekday,
    towerColor: weekdayTowerColours[weekday]!,
    daylight: 1 - darkness,
    darkness,
    windows: [litWindows(0), litWindows(1), litWindows(2), litWindows(3)],
    street: streetLamps,
    decorative: decorativeLamps,
    obstruction: warningLightsOnTowers,
  };
}

/**
 * Returns how much higher the sun stands when it gets dark under clouds or in rain, compared with a clear sky. Degrees.
 */
function getCloudOffset({ status, cloud_cover, rain }: LightingWeather): number {
  const isKnown = status === 'live' || status === 'stale';
  if (!isKnown) return 0;
  return Math.max(0, (number(cloud_cover) ?? 0) - 0.6) * 6 + (number(rain) ?? 0) * 2;
}

function sampleOccupancyCurve(curve: OccupancyCurve, hour: number): number {
  const next = curve.findIndex(([at], index) => index > 0 && at >= hour);
  if (next < 0) return curve[curve.length - 1]![1];
  const [fromHour, from] = curve[next - 1]!;
  const [toHour, to] = curve[next]!;
  return from + (to - from) * smoothstep(fromHour, toHour, hour);
}
