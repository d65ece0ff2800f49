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
  /** Time in the simulated world, milliseconds since 1970. */
  now: number;
  weather: Weather;
  /** Whether to label the positions of aircraft as simulated. Used to test how pages treat such data. */
  labelsPositionsAsSimulated?: boolean;
  /**
   * Whether to leave out all aircraft at Taichung, as if their signals were not received. Used to test how its page
   * then simulates the flights from the airport's board.
   */
  hasNoTaichungReceivers?: boolean;
};

/** An API request. `seconds` is `now` in whole Unix seconds. */
type TimedRequest = ApiRequest & { seconds: number };

/** Returns the data that is sent as the response, with status 200. */
export type Handler = (request: TimedRequest) => unknown | Promise<unknown>;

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

/** Whether an airport has a 3D page. */
export const isSceneAirport = (icao: string): icao is AirportCode =>
  (AIRPORT_CODES as readonly string[]).includes(icao);

export function readSceneAirport(query: URLSearchParams): AirportCode {
  const icao = query.get('airport') ?? '';
  if (!isSceneAirport(icao)) throw new Refusal('unknown airport');
  return icao;
}
