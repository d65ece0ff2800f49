import { type ClockSettings, createHostClock, type Sound, type Weather } from './clock';

/** Command-line options of all commands that start a host. */
export const CLOCK_OPTIONS = {
  hour: { type: 'string' },
  date: { type: 'string' },
  speed: { type: 'string' },
  weather: { type: 'string' },
  sound: { type: 'string' },
  marked: { type: 'boolean' }, // mark positions as simulated, so that pages treat them accordingly
  unheard: { type: 'boolean' }, // Taichung's receivers report nothing
} as const;

type ClockArguments = Partial<Record<'hour' | 'date' | 'speed' | 'weather' | 'sound', string>> &
  Partial<Record<'marked' | 'unheard', boolean>>;

/** Converts the options. Throws an error with the valid values if one is invalid. */
export function readClockSettings({
  hour,
  date,
  speed,
  weather,
  sound,
  marked,
  unheard,
}: ClockArguments): ClockSettings {
  const settings: ClockSettings = {
    hour: hour === undefined ? undefined : Number(hour),
    date,
    speed: speed === undefined ? undefined : Number(speed),
    weather: weather as Weather | undefined,
    sound: sound as Sound | undefined,
    marked,
    unheard,
  };
  assertValid(settings);
  return settings;
}

function assertValid(settings: ClockSettings): void {
  createHostClock(settings); // throws if a setting is invalid
}
