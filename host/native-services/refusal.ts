import type { HostHandler, HostRequest } from '../server/router';

/** A request that cannot be done: its message reaches the person in front of the page. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly code = 'REFUSED',
  ) {
    super(message);
  }
}

/** Turns a refusal into its answer. */
export const refusing =
  (handler: HostHandler): HostHandler =>
  async (request) => {
    try {
      return await handler(request);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: error.status, json: { error: error.message, code: error.code } };
    }
  };

/** Answers with what the work gives, as JSON. */
export const answering = (work: (request: HostRequest) => unknown): HostHandler =>
  refusing(async (request) => ({ status: 200, json: (await work(request)) ?? null }));

/** The JSON record that a request carries. Only our own pages can send one: a foreign page would need leave first. */
export function recordOf(body: unknown): Readonly<Record<string, unknown>> {
  if (typeof body !== 'object' || body === null || Array.isArray(body) || ArrayBuffer.isView(body))
    throw new Refusal(400, '請求格式不正確。', 'INVALID_REQUEST');
  return body as Record<string, unknown>;
}
