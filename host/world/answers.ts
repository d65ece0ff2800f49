// Not built yet: the simulated day behind /api/. Until then every path answers that it is unavailable.
import type { Weather } from '../server/clock';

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

export async function answerApi(_request: ApiRequest): Promise<ApiAnswer> {
  return { status: 503, json: { status: 'unavailable', error: 'the simulated day is not built yet' } };
}
