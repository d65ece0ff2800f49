import { dateAt, midnightOf } from '../world/taipei';
import type { HostRouter } from './router';

/**
 * Settings for the weather. With "day", the weather changes during the simulated day. All others keep one kind of
 * weather, for screenshots and tests.
 */
export const WEATHERS = ['day', 'clear', 'partial', 'cloudy', 'rain', 'storm', 'fog'] as const;
export type Weather = (typeof WEATHERS)[number];

/**
 * Settings for the sound of airport pages. "scene": each page makes its own sounds. "live": the app plays the host's
 * live stream by its native player. "web": pages play the same stream themselves, as in a browser.
 */
export const SOUNDS = ['scene', 'live', 'web'] as const;
export type Sound = (typeof SOUNDS)[number];

/**
 * Settings for the simulated day. All except `date`, `hour` and `speed` can change without a new start of the clock.
 */
export type SimulationSettings = {
  /**
   * Hour in Taipei that the host's clock shows when it starts, from 0 to 24 with fractions (21.5 is 21:30). By default
   * the real time.
   */
  hour?: number | undefined;
  /** Date in Taipei that the host's clock shows when it starts, such as 2028-01-01. By default today. */
  date?: string | undefined;
  weather?: Weather | undefined;
  sound?: Sound | undefined;
  /** Seconds of the host's clock per real second. */
  speed?: number | undefined;
  /** Whether the positions of aircraft are labelled as simulated. Used to test how pages treat such data. */
  labelsPositionsAsSimulated?: boolean | undefined;
  /**
   * Whether no signals of aircraft at Taichung are received. Its page then has to simulate the flights from the
   * airport's board.
   */
  hasNoTaichungReceivers?: boolean | undefined;
};

const HOUR_MS = 3_600_000;

export type HostSimulation = ReturnType<typeof createHostSimulation>;

/**
 * Creates the clock and the other settings of the simulated day. The API responses and the pages both use them.
 * `realNow` returns the real time in milliseconds.
 */
export function createHostSimulation(initial: SimulationSettings = {}, realNow: () => number = Date.now) {
  let realTimeAtStart = 0;
  let hostTimeAtStart = 0;
  let settings: SimulationSettings = {};

  /** Sets the clock to a time, from which it continues to run. */
  function restartClockAt(hostTime: number): void {
    hostTimeAtStart = hostTime;
    realTimeAtStart = realNow();
  }

  /** Returns the host's time in milliseconds since 1970. */
  function now(): number {
    return hostTimeAtStart + (realNow() - realTimeAtStart) * (settings.speed ?? 1);
  }

  /**
   * Replaces all settings. Those that are missing in `next` return to their defaults. The clock continues to run,
   * unless hour, date or speed have changed: then it starts at the new time. Throws an error if a value is invalid.
   */
  function set(next: SimulationSettings): void {
    assertValidSettings(next);
    const { hour, date, weather, sound, speed, labelsPositionsAsSimulated, hasNoTaichungReceivers } = next;
    const hasTimeChanged = hour !== settings.hour || date !== settings.date || speed !== settings.speed;
    const nextTime = hasTimeChanged ? startTimeFor(next, realNow()) : now();
    restartClockAt(nextTime);
    settings = {
      hour,
      date,
      weather,
      sound,
      speed,
      labelsPositionsAsSimulated: labelsPositionsAsSimulated === true,
      hasNoTaichungReceivers: hasNoTaichungReceivers === true,
    };
  }

  set(initial);
  return {
    now,
    set,
    get settings(): Readonly<SimulationSettings> {
      return settings;
    },
    get weather(): Weather {
      return settings.weather ?? 'day';
    },
    get sound(): Sound {
      return settings.sound ?? 'scene';
    },
    get labelsPositionsAsSimulated(): boolean {
      return settings.labelsPositionsAsSimulated ?? false;
    },
    get hasNoTaichungReceivers(): boolean {
      return settings.hasNoTaichungReceivers ?? false;
    },
    /** What a page needs to continue this clock by itself. */
    get start() {
      return { real: realTimeAtStart, host: hostTimeAtStart, speed: settings.speed ?? 1 };
    },
  };
}

/** Returns the time that the host's clock shows when it starts. All times are in milliseconds since 1970. */
function startTimeFor({ hour, date }: SimulationSettings, realTime: number): number {
  const realMidnight = midnightOf(dateAt(realTime / 1000)) * 1000;
  const midnight = date === undefined ? realMidnight : midnightOf(date) * 1000;
  const sinceMidnight = hour === undefined ? realTime - realMidnight : hour * HOUR_MS;
  return midnight + sinceMidnight;
}

/**
 * Whether a date exists. `Date` reads 30 February as 2 March, so the text is converted to a time and back, and must be
 * unchanged.
 */
function isExistingDate(text: string): boolean {
  const midnight = midnightOf(text);
  return !Number.isNaN(midnight) && dateAt(midnight) === text;
}

/** Adds GET and PUT /__host/clock, with which the host's panel reads and changes the settings of the simulated day. */
export function mountSimulationSettings({ get, put, simulation }: HostRouter): void {
  const createResponse = () => ({
    status: 200,
    json: { ...simulation.settings, now: simulation.now(), weathers: WEATHERS },
  });
  get('/__host/clock', createResponse);
  put('/__host/clock', ({ body }) => {
    try {
      simulation.set((body ?? {}) as SimulationSettings);
    } catch (error) {
      return { status: 400, json: { error: (error as Error).message } };
    }
    return createResponse();
  });
}

/** Throws an error if one of the settings has an invalid value. */
export function assertValidSettings({ hour, date, weather, sound, speed }: SimulationSettings): void {
  if (date !== undefined && !isExistingDate(date)) throw new Error(`a date is one such as 2028-01-01, not ${date}`);
  if (hour !== undefined && !(hour >= 0 && hour <= 24)) throw new Error(`an hour lies between 0 and 24, not ${hour}`);
  if (speed !== undefined && !(speed > 0 && speed <= 600))
    throw new Error(`a speed lies between 0 and 600, not ${speed}`);
  if (weather !== undefined && !WEATHERS.includes(weather))
    throw new Error(`weather is one of ${WEATHERS.join(', ')}, not ${weather}`);
  if (sound !== undefined && !SOUNDS.includes(sound))
    throw new Error(`sound is one of ${SOUNDS.join(', ')}, not ${sound}`);
}
