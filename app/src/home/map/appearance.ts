import { clamp } from '../../core/clamp';
import { smoothstep } from '../../core/plan';

const MAP_COLOURS = {
  sea: { day: '#c3dfeb', dusk: '#424c65', dark: '#020711' },
  landStart: { day: '#c5dfd2', dusk: '#656b69', dark: '#101923' },
  landEnd: { day: '#93b9aa', dusk: '#434b55', dark: '#080e16' },
  edge: { day: '#6b978c', dusk: '#74777a', dark: '#35414f' },
  ink: { day: '#355c70', dusk: '#bac0d0', dark: '#8c9bb0' },
} as const;

/**
 * Colours of text on the sea. While the sea darkens, dark text becomes black. Then the sea is too dark for it, so the
 * text changes to white, and turns grey by night.
 */
const TEXT_COLOURS = { day: '#06202e', black: '#000000', white: '#ffffff', night: MAP_COLOURS.ink.dark };
/** At this darkness, black and white text have the same contrast to the sea, 4.6 : 1. */
const WHITE_TEXT_DARKNESS = 0.355;

/** Brightness and opacities of the map's pictures: their values by day, and by how much night reduces them. */
const PICTURE_LIGHT = {
  relief: { dayValue: 1, nightReduction: 0.88 },
  oceanOpacity: { dayValue: 0.85, nightReduction: 0.5 },
  terrainOpacity: { dayValue: 0.65, nightReduction: 0.48 },
} as const;
/** Above 1, this shortens the glow at sunrise and sunset. */
const GLOW_EXPONENT = 1.4;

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
  /** Brightness of the relief and of the sea floor. */
  relief: number;
  oceanOpacity: number;
  terrainOpacity: number;
};

/** Returns the colours and opacities of the island map for the sun's altitude above the horizon. */
export function mapAppearance(sunAltitudeDeg: number): MapAppearance {
  /** 0 by day, 1 by night, linear in the sun's altitude. `easedDarkness` starts and ends gently. */
  const darkness = clamp((TWILIGHT_DEG - sunAltitudeDeg) / (2 * TWILIGHT_DEG), 0, 1);
  const easedDarkness = smoothstep(0, 1, darkness);
  const dimForNight = ({ dayValue, nightReduction }: { dayValue: number; nightReduction: number }) =>
    dayValue - easedDarkness * nightReduction;
  return {
    phase: mapPhase(sunAltitudeDeg),
    night: easedDarkness,
    twilight: Math.max(0, Math.sin(Math.PI * darkness)) ** GLOW_EXPONENT,
    relief: dimForNight(PICTURE_LIGHT.relief),
    oceanOpacity: dimForNight(PICTURE_LIGHT.oceanOpacity),
    terrainOpacity: dimForNight(PICTURE_LIGHT.terrainOpacity),
    sea: colourAt(darkness, MAP_COLOURS.sea),
    landStart: colourAt(darkness, MAP_COLOURS.landStart),
    landEnd: colourAt(darkness, MAP_COLOURS.landEnd),
    edge: colourAt(darkness, MAP_COLOURS.edge),
    ink: colourAt(darkness, MAP_COLOURS.ink),
    text: textColour(darkness),
  };
}

function mapPhase(sunAltitudeDeg: number): MapPhase {
  if (sunAltitudeDeg >= TWILIGHT_DEG) return 'day';
  if (sunAltitudeDeg <= -TWILIGHT_DEG) return 'night';
  return 'twilight';
}

/** Changes from the colour of the day to that of dusk, and then to that of the night. */
function colourAt(darkness: number, { day, dusk, dark }: { day: string; dusk: string; dark: string }): string {
  if (darkness <= 0.5) return mixColours(day, dusk, darkness * 2);
  return mixColours(dusk, dark, (darkness - 0.5) * 2);
}

function textColour(darkness: number): string {
  const { day, black, white, night } = TEXT_COLOURS;
  const isTextDark = darkness < WHITE_TEXT_DARKNESS;
  if (isTextDark) return mixColours(day, black, darkness / WHITE_TEXT_DARKNESS);
  return mixColours(white, night, (darkness - WHITE_TEXT_DARKNESS) / (1 - WHITE_TEXT_DARKNESS));
}

/** Mixes two colours, given as #rrggbb. `share` is the proportion of the second one. */
function mixColours(from: string, to: string, share: number): string {
  const readChannel = (colour: string, index: number) => Number.parseInt(colour.slice(index, index + 2), 16);
  const mixedChannels = [1, 3, 5].map((index) => {
    const start = readChannel(from, index);
    const end = readChannel(to, index);
    return Math.round(start + (end - start) * share);
  });
  return `#${mixedChannels.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}
