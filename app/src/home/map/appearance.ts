import { smoothstep } from '../../core/plan';
import { clamp } from './boxes';

const MAP_COLOURS = {
  sea: { day: '#c3dfeb', dusk: '#424c65', dark: '#020711' },
  landStart: { day: '#c5dfd2', dusk: '#656b69', dark: '#101923' },
  landEnd: { day: '#93b9aa', dusk: '#434b55', dark: '#080e16' },
  edge: { day: '#6b978c', dusk: '#74777a', dark: '#35414f' },
  ink: { day: '#355c70', dusk: '#bac0d0', dark: '#8c9bb0' },
} as const;

/**
 * Colours of text on the sea. While the sea darkens, text turns black, then white, and grey by night. When it changes
 * from black to white, both have a contrast of 4.6 : 1 to the sea, the highest that is possible there.
 */
const TEXT_COLOURS = { day: '#06202e', black: '#000000', white: '#ffffff', whiteFrom: 0.355 };

/** Maximum altitude of the sun above or below the horizon during twilight, degrees. */
const TWILIGHT_DEG = 6;

export type MapPhase = 'day' | 'twilight' | 'night';
export type MapAppearance = Record<keyof typeof MAP_COLOURS, string> & {
  phase: MapPhase;
  /**
   * For text on the sea, readable in every light. `ink` is for lines only: at dusk it is close to the colour of the
   * sea.
   */
  text: string;
  /** 0 by day, 1 by night. */
  night: number;
  /** 1 at sunrise and sunset, 0 by day and by night. */
  twilight: number;
  relief: number;
  oceanOpacity: number;
  terrainOpacity: number;
};

/** Returns the colours and opacities of the island map for the sun's altitude, in degrees above the horizon. */
export function mapAppearance(altitude: number): MapAppearance {
  const darkness = clamp((TWILIGHT_DEG - altitude) / (2 * TWILIGHT_DEG), 0, 1);
  const night = smoothstep(0, 1, darkness);
  const colour = (name: keyof typeof MAP_COLOURS) => {
    const { day, dusk, dark } = MAP_COLOURS[name];
    return darkness <= 0.5 ? mixColours(day, dusk, darkness * 2) : mixColours(dusk, dark, (darkness - 0.5) * 2);
  };
  return {
    phase: altitude >= TWILIGHT_DEG ? 'day' : altitude <= -TWILIGHT_DEG ? 'night' : 'twilight',
    night,
    twilight: Math.max(0, Math.sin(Math.PI * darkness)) ** 1.4,
    relief: 1 - night * 0.88,
    oceanOpacity: 0.85 - night * 0.5,
    terrainOpacity: 0.65 - night * 0.48,
    sea: colour('sea'),
    landStart: colour('landStart'),
    landEnd: colour('landEnd'),
    edge: colour('edge'),
    ink: colour('ink'),
    text: textColour(darkness),
  };
}

function textColour(darkness: number): string {
  const { day, black, white, whiteFrom } = TEXT_COLOURS;
  if (darkness < whiteFrom) return mixColours(day, black, darkness / whiteFrom);
  return mixColours(white, MAP_COLOURS.ink.dark, (darkness - whiteFrom) / (1 - whiteFrom));
}

/** Mixes two colours, given as #rrggbb. `share` is the proportion of the second one. */
function mixColours(from: string, to: string, share: number): string {
  const channel = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16);
  const mixed = [1, 3, 5].map((at) => {
    const start = channel(from, at);
    return Math.round(start + (channel(to, at) - start) * share);
  });
  return `#${mixed.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}
