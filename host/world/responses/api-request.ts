import { AIRPORT_CODES, type AirportCode } from '../../../app/src/core/capabilities';
import type { Weather } from '../../server/clock';

export type ApiRequest = {
  method: string;
  /** For example "/api/schedule", decoded and without the query. */
  path: string;
  query: URLSearchParams;
  /** Parsed JSON, or undefined if the request has no body. */
  body: unknown;
  headers: Readonly<Record<string, string | undefined>>;
  /** The host's clock, milliseconds since 1970. */
  now: number;
  weather: Weather;
  /** A setting of the host: whether positions are marked as simulated. */
  marksSimulated?: boolean;
  /** A setting of the host: whether Taichung's receivers report nothing. */
  hasNoTaichungReports?: boolean;
};

/** An API request with the host's time in whole Unix seconds. */
type TimedRequest = ApiRequest & { seconds: number };

/** Returns the body of a response with status 200. */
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
