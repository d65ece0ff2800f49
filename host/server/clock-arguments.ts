import { type ClockSettings, createHostClock, type Sound, type Weather } from './clock';

/** The options of every command that starts a host. */
export const CLOCK_OPTIONS = {
  hour: { type: 'string' },
  date: { type: 'string' },
  speed: { type: 'string' },
  weather: { type: 'string' },
  sound: { type: 'string' },
  marked: { type: 'boolean' }, // positions say that they are simulated, so that pages treat them as such
  unheard: { type: 'boolean' }, // Taichung's receivers hear nothing
} as const;

type ClockArguments = Partial<Record<'hour' | 'date' | 'speed' | 'weather' | 'sound', string>> &
  Partial<Record<'marked' | 'unheard', boolean>>;

/** Throws on a value that makes no sense, with those that do. */
export function readClock({ hour, date, speed, weather, sound, marked, unheard }: ClockArguments): ClockSettings {
  const settings: ClockSettings = {
    hour: hour === undefined ? undefined : Number(hour),
    date,
    speed: speed === undefined ? undefined : Number(speed),
    weather: weather as Weather | undefined,
    sound: sound as Sound | undefined,
    marked,
    unheard,
  };
  createHostClock(settings);
  return settings;
}
