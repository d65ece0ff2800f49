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

// These values were chosen by eye.
/** Light from the sky by day, and what a high sun and a cloudy sky add. */
const SKY_LIGHT = { day: 1.05, highSun: 0.5, clouds: 0.3 };
/**
 * A low sun reduces the light from the sky by up to `share`. Under full cloud, this reduction is smaller by the share
 * `lessUnderClouds`.
 */
const LOW_SUN_DIMMING = { share: 0.55, lessUnderClouds: 0.35 };
/** Sunlight at the horizon, and what a high sun adds, as shares of `max`. Clouds absorb up to `absorbedByClouds`. */
const SUNLIGHT = { max: 3, horizon: 0.3, highSun: 0.7, absorbedByClouds: 0.65 };
const EXPOSURE = { night: 0.92, day: 0.16, highSun: 0.12 };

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
  const sunlightShare =
    sunAltitude > 0
      ? (SUNLIGHT.horizon + SUNLIGHT.highSun * sineOfAltitude ** 0.35) * smoothstep(0, 2, sunAltitude)
      : 0;
  const nightSky = AIRPORT_FACTS[airport].nightSkyBrightness;
  const daySky =
    day * (SKY_LIGHT.day + SKY_LIGHT.highSun * sineOfAltitude + SKY_LIGHT.clouds * cloudCover) * brightness;
  const lowSunDimming = LOW_SUN_DIMMING.share * golden * (1 - LOW_SUN_DIMMING.lessUnderClouds * cloudCover);
  return {
    ...lighting,
    day,
    cloud: cloudCover,
    elevation: sineOfAltitude,
    golden,
    ambient: (nightSky + daySky) * (1 - lowSunDimming),
    direct: sunlightShare * SUNLIGHT.max * (1 - SUNLIGHT.absorbedByClouds * cloudCover) * brightness,
    exposure: EXPOSURE.night + (EXPOSURE.day * day + EXPOSURE.highSun * sineOfAltitude) * brightness,
  };
}
