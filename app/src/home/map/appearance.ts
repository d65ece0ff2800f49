const MAP_COLOURS = {
  sea: { day: '#c3dfeb', dusk: '#424c65', dark: '#020711' },
  landStart: { day: '#c5dfd2', dusk: '#656b69', dark: '#101923' },
  landEnd: { day: '#93b9aa', dusk: '#434b55', dark: '#080e16' },
  edge: { day: '#6b978c', dusk: '#74777a', dark: '#35414f' },
  ink: { day: '#355c70', dusk: '#bac0d0', dark: '#8c9bb0' },
} as const;

/**
 * Names and times on the sea turn black while it loses its light, then white, and calmer by night. Where they change
 * over, black and white stand out from the sea alike: 4.6 : 1, which no softer pair reaches.
 */
const TEXT_COLOURS = { day: '#06202e', black: '#000000', white: '#ffffff', whiteFrom: 0.355 };

/** Twilight lasts while the sun stands within so many degrees of the horizon. */
const TWILIGHT_DEG = 6;

export type MapPhase = 'day' | 'twilight' | 'night';
export type MapAppearance = Record<keyof typeof MAP_COLOURS, string> & {
  phase: MapPhase;
  /** Reads well on the sea in every light; the ink of lines passes through the sea's own colour at dusk. */
  text: string;
  /** 0 by day, 1 by night. */
  night: number;
  /** 1 at the moment of sunrise or sunset. */
  twilight: number;
  relief: number;
  oceanOpacity: number;
  terrainOpacity: number;
};

/** How the island map looks when the sun stands at an altitude (degrees above the horizon). */
export function mapAppearance(altitude: number): MapAppearance {
  const darkness = Math.min(1, Math.max(0, (TWILIGHT_DEG - altitude) / (2 * TWILIGHT_DEG)));
  const night = darkness * darkness * (3 - 2 * darkness);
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

/** Colours as #rrggbb. */
function mixColours(from: string, to: string, share: number): string {
  const channel = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16);
  const mixed = [1, 3, 5].map((at) => {
    const start = channel(from, at);
    return Math.round(start + (channel(to, at) - start) * share);
  });
  return `#${mixed.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}
