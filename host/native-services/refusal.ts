import type { HostHandler, HostRequest } from '../server/router';

/** An error whose message is shown to the user. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code = 'REFUSED',
  ) {
    super(message);
  }
}

const describeRefusal = ({ message, code }: Refusal): object => ({ error: message, code });

/**
 * Wraps a handler so that it responds with a JSON object when a `Refusal` is thrown. `toJson` creates this object, by
 * default with the message in `error`.
 */
export const respondToRefusals =
  (handler: HostHandler, toJson = describeRefusal): HostHandler =>
  async (request) => {
    try {
      return await handler(request);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: error.status, json: toJson(error) };
    }
  };

/** Creates a handler that responds with the result of `work` as JSON. */
export const respondWithJson = (work: (request: HostRequest) => unknown): HostHandler =>
  respondToRefusals(async (request) => ({ status: 200, json: (await work(request)) ?? null }));

/**
 * Returns the JSON object in a request's body. Requiring JSON keeps other web sites out: before such a request,
 * browsers ask the host for permission, which it does not give.
 */
export function readJsonObject(body: unknown): Readonly<Record<string, unknown>> {
  if (typeof body !== 'object' || body === null || Array.isArray(body) || ArrayBuffer.isView(body))
    throw new Refusal('請求格式不正確。', 400, 'INVALID_REQUEST');
  return body as Record<string, unknown>;
}
