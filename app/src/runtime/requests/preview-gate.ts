import type { NativeHttpResult } from '../native/native-bridge';
import { deviceClock } from '../page/device-clock';
import { parseRetryAfter, usualWaitSeconds } from './request-rules';

const MAX_HEADER_LENGTH = 128;

/** The Retry-After value of a header map, when it is fit to be sent on. */
export function readRetryAfterHeader(headers: unknown): string | undefined {
  const value = Object.entries(headers ?? {}).find(([name]) => name.toLowerCase() === 'retry-after')?.[1];
  const fit = typeof value === 'string' && value && value.length <= MAX_HEADER_LENGTH && !/[\r\n]/.test(value);
  return fit ? value : undefined;
}

/**
 * Lets one journeys preview at a time reach the server, and none while the server asked to wait.
 * A call counts until the native side has settled it, even when its caller has long given up.
 */
export function createPreviewGate(now = deviceClock.now) {
  let inFlight = false;
  let waitUntil = 0;
  let waitReason = '';

  /** The answer in place of a call that may not start now; none when it may. */
  function refusal(): NativeHttpResult | undefined {
    const waitMs = waitUntil - now();
    if (waitMs <= 0 && !inFlight) return undefined;
    const [reason, seconds] = waitMs > 0 ? [waitReason, Math.ceil(waitMs / 1000)] : ['busy', usualWaitSeconds('busy')];
    return {
      status: 429,
      data: { schema_version: 2, status: 'unavailable', reason },
      headers: { 'Retry-After': String(seconds) },
    };
  }

  function remember({ status, data, headers }: NativeHttpResult): void {
    if (status < 400) {
      waitUntil = 0;
      waitReason = '';
      return;
    }
    const given = (data as { reason?: unknown } | null)?.reason;
    const reason = typeof given === 'string' ? given : '';
    const asked = parseRetryAfter(readRetryAfterHeader(headers));
    const seconds = asked || (status === 429 ? usualWaitSeconds(reason) : 0);
    if (!seconds) return;
    waitUntil = now() + seconds * 1000;
    waitReason = reason;
  }

  async function run(call: () => Promise<NativeHttpResult>): Promise<NativeHttpResult> {
    const refused = refusal(); // another preview may have started since the caller asked
    if (refused) return refused;
    inFlight = true;
    try {
      const result = await call();
      remember(result);
      return result;
    } finally {
      inFlight = false;
    }
  }

  return { refusal, run };
}
