type Colour = readonly [number, number, number];

/** How the drawn map is coloured; the home theme writes these values on the root element. */
export type MapTheme = {
  sea: string;
  edge: string;
  landStart: Colour;
  landEnd: Colour;
  ocean: number;
  terrain: number;
  brightness: number;
  night: number;
  twilight: number;
  weather: number;
  sunrise: boolean;
};

const LAND_START: Colour = [0xc5, 0xdf, 0xd2];
const LAND_END: Colour = [0x93, 0xb9, 0xaa];

export function readMapTheme(style: Pick<CSSStyleDeclaration, 'getPropertyValue'>): MapTheme {
  const text = (name: string) => style.getPropertyValue(name).trim();
  const share = (name: string, otherwise: number) => {
    const value = Number.parseFloat(text(name));
    return Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : otherwise;
  };
  const colour = (name: string, otherwise: Colour): Colour => {
    const digits = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text(name));
    return digits ? ([1, 2, 3].map((at) => Number.parseInt(digits[at]!, 16)) as unknown as Colour) : otherwise;
  };
  return {
    sea: text('--ocean-bg') || '#c3dfeb',
    edge: text('--land-edge') || '#6b978c',
    landStart: colour('--land-start', LAND_START),
    landEnd: colour('--land-end', LAND_END),
    ocean: share('--map-ocean-opacity', 0.85),
    terrain: share('--map-terrain-opacity', 0.65),
    brightness: share('--map-relief-brightness', 1),
    night: share('--map-night-opacity', 0),
    twilight: share('--map-twilight-opacity', 0),
    weather: share('--home-weather-dimming', 0),
    sunrise: text('--map-twilight-fill').includes('map-sunrise-fill'),
  };
}
