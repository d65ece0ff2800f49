import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import type { Weather } from '../../server/clock';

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
  /** The host's setting to mark positions as simulated. */
  marked?: boolean;
  /** Its setting that Taichung's receivers hear nothing. */
  unheard?: boolean;
};

/** A request with the host's time in whole Unix seconds. */
type Asked = ApiRequest & { seconds: number };

/** Its result is the body of an answer with status 200. */
export type Handler = (asked: Asked) => unknown | Promise<unknown>;

/** Why a request gets no answer: 400 for what it got wrong, unless the handler knows better. */
export class Refusal extends Error {
  constructor(
    reason: string,
    readonly status = 400,
  ) {
    super(reason);
  }

  get answer() {
    return { status: this.status, json: { status: 'unavailable', error: this.message, reason: this.message } };
  }
}

export const isSceneAirport = (icao: string): icao is AirportCode =>
  (AIRPORT_CODES as readonly string[]).includes(icao);

export function sceneAirport(query: URLSearchParams): AirportCode {
  const icao = query.get('airport') ?? '';
  if (!isSceneAirport(icao)) throw new Refusal('unknown airport');
  return icao;
}
