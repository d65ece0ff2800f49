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
  marked?: boolean | undefined;
  /**
   * Whether no signals of aircraft at Taichung are received. Its page then has to simulate the flights from the
   * airport's board.
   */
  unheard?: boolean | undefined;
};

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const TAIPEI_OFFSET_MS = 8 * HOUR_MS;

export type HostClock = ReturnType<typeof createHostClock>;

/** Creates the host's clock. The API responses and the pages both use it. */
export function createHostClock(initial: SimulationSettings = {}, realNow: () => number = Date.now) {
  let startReal = 0;
  let startHost = 0;
  let settings: SimulationSettings = {};

  /** Returns the host's time in milliseconds since 1970. */
  function now(): number {
    return startHost + (realNow() - startReal) * (settings.speed ?? 1);
  }

  /**
   * Replaces all settings. Those that are missing in `next` return to their defaults. The clock continues to run,
   * unless hour, date or speed have changed: then it starts at the new time. Throws an error if a value is invalid.
   */
  function set(next: SimulationSettings): void {
    const { hour, date, weather, sound, speed, marked, unheard } = next;
    assertValidSettings(next);
    const currentTime = now();
    const keepsTime = hour === settings.hour && date === settings.date && speed === settings.speed;
    settings = { hour, date, weather, sound, speed, marked: marked === true, unheard: unheard === true };
    startReal = realNow();
    const taipeiMidnight = Math.floor((startReal + TAIPEI_OFFSET_MS) / DAY_MS) * DAY_MS - TAIPEI_OFFSET_MS;
    const sinceMidnight = hour === undefined ? startReal - taipeiMidnight : hour * HOUR_MS;
    const midnight = date === undefined ? taipeiMidnight : midnightOf(date) * 1000;
    startHost = keepsTime ? currentTime : midnight + sinceMidnight;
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
    get marksSimulated(): boolean {
      return settings.marked ?? false;
    },
    get hasNoTaichungReports(): boolean {
      return settings.unheard ?? false;
    },
    /** What a page needs to continue this clock by itself. */
    get start() {
      return { real: startReal, host: startHost, speed: settings.speed ?? 1 };
    },
  };
}

/** Whether a date exists. `Date` would read 30 February as 2 March, so the result must be the same date again. */
const isExistingDate = (text: string) => !Number.isNaN(midnightOf(text)) && dateAt(midnightOf(text)) === text;

/** Adds GET and PUT /__host/clock, with which the host's panel reads and changes the clock. */
export function mountClock({ get, put, clock }: HostRouter): void {
  const createResponse = () => ({ status: 200, json: { ...clock.settings, now: clock.now(), weathers: WEATHERS } });
  get('/__host/clock', createResponse);
  put('/__host/clock', ({ body }) => {
    try {
      clock.set((body ?? {}) as SimulationSettings);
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
