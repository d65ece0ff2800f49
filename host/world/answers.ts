/*
 * Answers the app's API requests. Method and path together pick a handler from a table, which gets
 * the request plus its clock in whole seconds, and whatever the handler returns becomes the JSON
 * of a 200 answer. The query helpers at the end throw a refusal for bad input, which turns into a
 * 400; an unlisted method or path gives 404, and other errors pass on to the caller.
 */
import { airlineBrands } from '../../app/src/flights/brand-table';
import { canonicalFlightCode, isFlightCode } from '../../app/src/flights/schedule-payload';
import type { AirportCode } from '../../app/src/scene/capabilities';
import type { Weather } from '../server/clock';
import { AIRPORTS } from './airfield';
import { environmentAnswer } from './environment-answer';
import { placeByIcao } from './places';
import { islandAnswer, sceneAnswer, taichungAnswer } from './position-answers';
import { lookupAnswer, scheduleAnswer } from './schedule-answers';

export type ApiRequest = {
  method: string;
  /** For example "/api/schedule", decoded, without the query. */
  path: string;
  query: URLSearchParams;
  /** Parsed JSON, or undefined when the request had none. */
  body: unknown;
  headers: Readonly<Record<string, string | undefined>>;
  /** The host's clock, milliseconds since 1970. */
  now: number;
  weather: Weather;
};

export type ApiAnswer = {
  status: number;
  json?: unknown;
  bytes?: Uint8Array;
  contentType?: string;
  headers?: Readonly<Record<string, string>>;
};

type Asked = ApiRequest & { seconds: number };
type Handler = (asked: Asked) => unknown | Promise<unknown>;

/** What the request got wrong; answered with 400. */
class Refusal extends Error {}

/**
 * These airports have a schedule but no scene: the schedule handler accepts them, while flights
 * and environment refuse them through sceneAirport. Each needs an entry in placeByIcao, because
 * the airport list reads it without a check.
 */
const REGIONAL_AIRPORTS = ['RCKU', 'RCYU', 'RCBS', 'RCFG', 'RCMT', 'RCQC', 'RCNN', 'RCFN'];

const ANSWERS: Record<string, Handler> = {
  'GET /api/schedule': ({ query, seconds }) => {
    const icao = query.get('airport') ?? '';
    if (!isSceneAirport(icao) && !REGIONAL_AIRPORTS.includes(icao)) throw new Refusal('unknown airport');
    const view = query.get('view');
    // The arguments are evaluated from left to right, so a request with neither a valid code nor a
    // valid date is refused for the code.
    if (view === 'lookup') return lookupAnswer(icao, flightCode(query), isoDate(query), seconds);
    // A missing or empty view passes here and gets the plain schedule.
    if (view && view !== 'scene') throw new Refusal('unknown view');
    return scheduleAnswer(icao, seconds, view === 'scene');
  },
  'GET /api/flights': ({ query, seconds }) => {
    const icao = sceneAirport(query);
    return icao === 'RCMQ' ? taichungAnswer(seconds, {}) : sceneAnswer(icao, seconds, {});
  },
  'GET /api/island-flights': ({ seconds }) => islandAnswer(seconds),
  'GET /api/environment': ({ query, seconds, weather }) => environmentAnswer(sceneAirport(query), seconds, weather),
  'GET /api/flight-airports': () => ({
    airports: [...AIRPORTS, ...REGIONAL_AIRPORTS].map((icao) => {
      const { iata, name } = placeByIcao.get(icao)!;
      return { icao, iata, short_name: name, available: true };
    }),
  }),
  'GET /api/airline-brands': () => ({ airlines: airlineBrands }),
};

export async function answerApi(request: ApiRequest): Promise<ApiAnswer> {
  const answer = ANSWERS[`${request.method} ${request.path}`];
  if (!answer) return { status: 404, json: { status: 'unavailable', error: `no answer at ${request.path}` } };
  try {
    // Awaiting inside the try block matters: without it, a refusal from an asynchronous handler
    // would skip the catch below. The clock is rounded down, so 1999 ms counts as second 1.
    return { status: 200, json: await answer({ ...request, seconds: Math.floor(request.now / 1000) }) };
  } catch (error) {
    if (error instanceof Refusal) return { status: 400, json: { status: 'unavailable', error: error.message } };
    throw error;
  }
}

const isSceneAirport = (icao: string): icao is AirportCode => (AIRPORTS as readonly string[]).includes(icao);

function sceneAirport(query: URLSearchParams): AirportCode {
  const icao = query.get('airport') ?? '';
  if (!isSceneAirport(icao)) throw new Refusal('unknown airport');
  return icao;
}

function flightCode(query: URLSearchParams): string {
  const code = canonicalFlightCode(query.get('code'));
  if (!isFlightCode(code)) throw new Refusal('no flight code');
  return code;
}

function isoDate(query: URLSearchParams): string {
  const date = query.get('date') ?? '';
  // The pattern checks only the shape; the round trip through Date checks that the day exists. For
  // 2026-13-01 the date is invalid and toJSON gives null, and a 30 February that rolls over into
  // March no longer starts with the text that was asked for.
  const known = /^\d{4}-\d{2}-\d{2}$/.test(date) && new Date(`${date}T00:00:00Z`).toJSON()?.startsWith(date);
  if (!known) throw new Refusal('no date');
  return date;
}
