import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import type { Weather } from '../../server/clock';

export type ApiRequest = {
  method: string;
  /** Path of the request without its query, such as "/api/schedule". */
  path: string;
  query: URLSearchParams;
  /** Parsed JSON, or undefined if the request has no body. */
  body: unknown;
  headers: Readonly<Record<string, string | undefined>>;
  /** The host's time, milliseconds since 1970. */
  now: number;
  weather: Weather;
  /** Whether the response should label the positions of aircraft as simulated. This is a setting of the host. */
  marksSimulated?: boolean;
  /** Whether no signals of aircraft at Taichung are received. This is a setting of the host. */
  hasNoTaichungReports?: boolean;
};

/** An API request. `seconds` is the host's time in whole Unix seconds. */
type TimedRequest = ApiRequest & { seconds: number };

/** Returns the data that is sent as the response, with status 200. */
export type Handler = (asked: TimedRequest) => unknown | Promise<unknown>;

/** An error whose text is sent as the response, by default with status 400. */
export class Refusal extends Error {
  constructor(
    reason: string,
    readonly status = 400,
  ) {
    super(reason);
  }

  get response() {
    return { status: this.status, json: { status: 'unavailable', error: this.message, reason: this.message } };
  }
}

export const isSceneAirport = (icao: string): icao is AirportCode =>
  (AIRPORT_CODES as readonly string[]).includes(icao);

export function readSceneAirport(query: URLSearchParams): AirportCode {
  const icao = query.get('airport') ?? '';
  if (!isSceneAirport(icao)) throw new Refusal('unknown airport');
  return icao;
}
