import { abortError, isAbortError } from '../../runtime/requests/app-fetch';
import type { TransitAnswer, TransitKind, TransitParameters, TransitPayloads } from './responses';
import { metroGuidanceAirports } from './stations';
import { validateTransitPayload } from './validate';

const KINDS: readonly TransitKind[] = ['catalog', 'stations', 'plan', 'status', 'departures'];
const MAX_RESPONSES = 32;

export type TransitClient = ReturnType<typeof createTransitClient>;

/** Requests rail data. If a request fails, returns the last valid response, marked as offline. */
export function createTransitClient(request: typeof fetch) {
  const lastResponses = new Map<string, unknown>(); // Oldest first.

  async function get<Kind extends TransitKind>(
    kind: Kind,
    parameters: TransitParameters,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<TransitAnswer<TransitPayloads[Kind]>> {
    if (!metroGuidanceAirports.includes(parameters.airport) || !KINDS.includes(kind))
      throw new Error('不支援的交通資源');
    const key = `${kind}?${new URLSearchParams(parameters)}`;
    try {
      const response = await request(`/api/transit/${key}`, { signal });
      if (!response.ok) throw new Error('交通服務暫時無法更新', { cause: response.status });
      const payload = validateTransitPayload(await response.json(), parameters.airport, kind, parameters);
      lastResponses.set(key, payload);
      if (lastResponses.size > MAX_RESPONSES) lastResponses.delete(lastResponses.keys().next().value!);
      return { payload, offline: false };
    } catch (error) {
      if (signal?.aborted || isAbortError(error)) throw abortError();
      if (!lastResponses.has(key)) throw error;
      return { payload: lastResponses.get(key) as TransitPayloads[Kind], offline: true };
    }
  }

  return { get, clear: () => lastResponses.clear() };
}
