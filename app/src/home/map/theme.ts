import { clamp } from '../../core/clamp';

type Colour = readonly [number, number, number];

/** Colours and opacities of the painted map. The home theme sets them as CSS variables on the root element. */
export type MapTheme = {
  sea: string;
  /** Colour of the coastline. */
  edge: string;
  landStart: Colour;
  landEnd: Colour;
  /** Opacity of the sea floor. */
  ocean: number;
  /** Opacity of the land's relief. */
  terrain: number;
  /** Brightness of the sea floor and the relief. */
  brightness: number;
  /** Opacity of the night lights. */
  night: number;
  /** Opacity of the glow at sunrise and sunset. */
  twilight: number;
  /** Opacity of the dark layer for bad weather. */
  weather: number;
  /** Whether the glow is that of a sunrise. */
  sunrise: boolean;
};

const DEFAULT_LAND_START: Colour = [0xc5, 0xdf, 0xd2];
const DEFAULT_LAND_END: Colour = [0x93, 0xb9, 0xaa];

export function readMapTheme(style: Pick<CSSStyleDeclaration, 'getPropertyValue'>): MapTheme {
  const readText = (name: string) => style.getPropertyValue(name).trim();
  const readFraction = (name: string, fallback: number) => {
    const value = Number.parseFloat(readText(name));
    return Number.isFinite(value) ? clamp(value, 0, 1) : fallback;
  };
  const readColour = (name: string, fallback: Colour): Colour => {
    const digits = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(readText(name));
    return digits ? ([1, 2, 3].map((at) => Number.parseInt(digits[at]!, 16)) as unknown as Colour) : fallback;
  };
  return {
    sea: readText('--ocean-bg') || '#c3dfeb',
    edge: readText('--land-edge') || '#6b978c',
    landStart: readColour('--land-start', DEFAULT_LAND_START),
    landEnd: readColour('--land-end', DEFAULT_LAND_END),
    ocean: readFraction('--map-ocean-opacity', 0.85),
    terrain: readFraction('--map-terrain-opacity', 0.65),
    brightness: readFraction('--map-relief-brightness', 1),
    night: readFraction('--map-night-opacity', 0),
    twilight: readFraction('--map-twilight-opacity', 0),
    weather: readFraction('--home-weather-dimming', 0),
    sunrise: readText('--map-twilight-fill').includes('map-sunrise-fill'),
  };
}
