import { dateAt, midnightOf } from '../world/taipei';
import type { HostRouter } from './router';

/**
 * The sky over the airports as the host sets it: "day" is what the simulated day itself brings, the others hold
 * one kind of weather for pictures and for trying things out.
 */
export const WEATHERS = ['day', 'clear', 'partial', 'cloudy', 'rain', 'storm', 'fog'] as const;
export type Weather = (typeof WEATHERS)[number];

/**
 * "scene": each page makes its own sounds. "live": the host offers its live stream, which the app plays natively.
 * "web": the same stream, to pages that behave as they do outside the app.
 */
export const SOUNDS = ['scene', 'live', 'web'] as const;
export type Sound = (typeof SOUNDS)[number];

export type ClockSettings = {
  /** Taipei hour at which the host's day starts, 0 to 24 with fractions; absent: the real time. */
  hour?: number | undefined;
  /** The Taipei date of the host's day, written 2028-01-01; absent: today. */
  date?: string | undefined;
  weather?: Weather | undefined;
  sound?: Sound | undefined;
  /** Host seconds in a real second. */
  speed?: number | undefined;
  /** Positions carry the marks by which the pages recognise simulated data, to try out what they do then. */
  marked?: boolean | undefined;
  /** Taichung's receivers hear nothing, so that its page plays the board's flights. */
  unheard?: boolean | undefined;
};

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const TAIPEI_OFFSET_MS = 8 * HOUR_MS;

export type HostClock = ReturnType<typeof createHostClock>;

/** The one clock of the host: the answers below /api/ and the pages follow it. */
export function createHostClock(initial: ClockSettings = {}, realNow: () => number = Date.now) {
  let startReal = 0;
  let startHost = 0;
  let settings: ClockSettings = {};

  /** Milliseconds since 1970, like Date.now. */
  function now(): number {
    return startHost + (realNow() - startReal) * (settings.speed ?? 1);
  }

  /**
   * Takes the whole record: what it leaves out is real again. With the same hour, date and speed the day goes on, with
   * others it begins anew. Throws on a value that makes no sense.
   */
  function set(next: ClockSettings): void {
    const { hour, date, weather, sound, speed, marked, unheard } = next;
    const chosenMidnight = date === undefined ? undefined : midnightOf(date) * 1000;
    if (date !== undefined && !isDate(date)) throw new Error(`a date is one such as 2028-01-01, not ${date}`);
    if (hour !== undefined && !(hour >= 0 && hour <= 24)) throw new Error(`an hour lies between 0 and 24, not ${hour}`);
    if (speed !== undefined && !(speed > 0 && speed <= 600))
      throw new Error(`a speed lies between 0 and 600, not ${speed}`);
    if (weather !== undefined && !WEATHERS.includes(weather))
      throw new Error(`weather is one of ${WEATHERS.join(', ')}, not ${weather}`);
    if (sound !== undefined && !SOUNDS.includes(sound))
      throw new Error(`sound is one of ${SOUNDS.join(', ')}, not ${sound}`);
    const reached = now();
    const goesOn = hour === settings.hour && date === settings.date && speed === settings.speed;
    settings = { hour, date, weather, sound, speed, marked: marked === true, unheard: unheard === true };
    startReal = realNow();
    const taipeiMidnight = Math.floor((startReal + TAIPEI_OFFSET_MS) / DAY_MS) * DAY_MS - TAIPEI_OFFSET_MS;
    const sinceMidnight = hour === undefined ? startReal - taipeiMidnight : hour * HOUR_MS;
    startHost = goesOn ? reached : (chosenMidnight ?? taipeiMidnight) + sinceMidnight;
  }

  set(initial);
  return {
    now,
    set,
    get settings(): Readonly<ClockSettings> {
      return settings;
    },
    get weather(): Weather {
      return settings.weather ?? 'day';
    },
    get sound(): Sound {
      return settings.sound ?? 'scene';
    },
    get marked(): boolean {
      return settings.marked ?? false;
    },
    get unheard(): boolean {
      return settings.unheard ?? false;
    },
    /** What a page needs to run on the same clock. */
    get start() {
      return { real: startReal, host: startHost, speed: settings.speed ?? 1 };
    },
  };
}

/** 30 February would be read as 2 March. */
const isDate = (text: string) => !Number.isNaN(midnightOf(text)) && dateAt(midnightOf(text)) === text;

/** GET and PUT /__host/clock: what the host's panel shows and changes. Pages follow after a reload. */
export function mountClock({ get, put, clock }: HostRouter): void {
  const answer = () => ({ status: 200, json: { ...clock.settings, now: clock.now(), weathers: WEATHERS } });
  get('/__host/clock', answer);
  put('/__host/clock', ({ body }) => {
    try {
      clock.set((body ?? {}) as ClockSettings);
    } catch (error) {
      return { status: 400, json: { error: (error as Error).message } };
    }
    return answer();
  });
}
