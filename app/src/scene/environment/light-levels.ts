import { MathUtils } from 'three';
import { AIRPORT_FACTS } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import { smoothstep } from '../../core/plan';
import { type LightingState, type LightWeather, lightingState } from './scene-theme';

export type SceneLightLevels = LightingState & {
  /** Daylight, from 0 at night to 1 by day. */
  day: number;
  /** Share of the sky under clouds, 0 to 1. */
  cloud: number;
  /** Sine of the sun's altitude, at least 0. */
  elevation: number;
  /** How warm the light of a low sun is, 0 to 1. */
  golden: number;
  /** Intensity of the light from the sky. */
  ambient: number;
  /** Intensity of the sunlight. */
  direct: number;
  /** Exposure of the tone mapping. */
  exposure: number;
};

const DEFAULT_CLOUD = 0.45;

/** Returns the brightness of a scene. The sun's altitude is in degrees. */
export function sceneLightLevels(
  sunAltitude: number,
  cloud: number = DEFAULT_CLOUD,
  airport: AirportCode = 'RCTP',
  weather: LightWeather = {},
): SceneLightLevels {
  const day = smoothstep(-6, 10, sunAltitude);
  const sineOfAltitude = Math.max(0, Math.sin(MathUtils.degToRad(sunAltitude)));
  const cloudCover = Number.isFinite(cloud) ? MathUtils.clamp(cloud, 0, 1) : DEFAULT_CLOUD;
  const lighting = lightingState(sunAltitude, weather);
  const brightness = 1 - lighting.weatherDimming;
  const golden = (1 - smoothstep(8, 22, sunAltitude)) * smoothstep(-6, 1, sunAltitude);
  const sunlight = sunAltitude > 0 ? (0.3 + 0.7 * sineOfAltitude ** 0.35) * smoothstep(0, 2, sunAltitude) : 0;
  const nightSky = AIRPORT_FACTS[airport].nightSkyBrightness;
  const daySky = day * (1.05 + 0.5 * sineOfAltitude + 0.3 * cloudCover) * brightness;
  return {
    ...lighting,
    day,
    cloud: cloudCover,
    elevation: sineOfAltitude,
    golden,
    ambient: (nightSky + daySky) * (1 - 0.55 * golden * (1 - 0.35 * cloudCover)),
    direct: sunlight * 3 * (1 - 0.65 * cloudCover) * brightness,
    exposure: 0.92 + (0.16 * day + 0.12 * sineOfAltitude) * brightness,
  };
}
