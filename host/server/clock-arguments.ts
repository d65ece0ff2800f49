import { assertValidSettings, type SimulationSettings, type Sound, type Weather } from './clock';

/** Command-line options for the simulated day. All commands that start a host have them. */
export const SIMULATION_OPTIONS = {
  hour: { type: 'string' },
  date: { type: 'string' },
  speed: { type: 'string' },
  weather: { type: 'string' },
  sound: { type: 'string' },
  marked: { type: 'boolean' }, // label the aircraft's positions as simulated, so that pages show a note
  unheard: { type: 'boolean' }, // simulate that no signals of aircraft at Taichung airport are received
} as const;

/** Values of the options on the command line. */
type SimulationArguments = {
  hour?: string | undefined;
  date?: string | undefined;
  speed?: string | undefined;
  weather?: string | undefined;
  sound?: string | undefined;
  marked?: boolean | undefined;
  unheard?: boolean | undefined;
};

/** Converts the command-line options to settings. If a value is invalid, throws an error that lists the valid ones. */
export function readSimulationSettings(values: SimulationArguments): SimulationSettings {
  const { marked: labelsPositionsAsSimulated, unheard: hasNoTaichungReceivers } = values;
  const settings: SimulationSettings = {
    hour: toNumber(values.hour),
    date: values.date,
    speed: toNumber(values.speed),
    weather: values.weather as Weather | undefined,
    sound: values.sound as Sound | undefined,
    labelsPositionsAsSimulated,
    hasNoTaichungReceivers,
  };
  assertValidSettings(settings);
  return settings;
}

const toNumber = (text: string | undefined): number | undefined => (text === undefined ? undefined : Number(text));
