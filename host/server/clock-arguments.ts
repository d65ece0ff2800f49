import { assertValidSettings, type SimulationSettings, type Sound, type Weather } from './clock';

/** Command-line options for the host's clock. All commands that start a host have them. */
export const SIMULATION_OPTIONS = {
  hour: { type: 'string' },
  date: { type: 'string' },
  speed: { type: 'string' },
  weather: { type: 'string' },
  sound: { type: 'string' },
  marked: { type: 'boolean' }, // label the aircraft's positions as simulated, so that pages show a note
  unheard: { type: 'boolean' }, // simulate that no signals of aircraft at Taichung airport are received
} as const;

type ClockArguments = Partial<Record<'hour' | 'date' | 'speed' | 'weather' | 'sound', string>> &
  Partial<Record<'marked' | 'unheard', boolean>>;

/** Converts the command-line options to settings. If a value is invalid, throws an error that lists the valid ones. */
export function readSimulationSettings({
  hour,
  date,
  speed,
  weather,
  sound,
  marked,
  unheard,
}: ClockArguments): SimulationSettings {
  const settings: SimulationSettings = {
    hour: hour === undefined ? undefined : Number(hour),
    date,
    speed: speed === undefined ? undefined : Number(speed),
    weather: weather as Weather | undefined,
    sound: sound as Sound | undefined,
    marked,
    unheard,
  };
  assertValidSettings(settings);
  return settings;
}
