import type { NativeHttpResult } from '../native/native-bridge';
import { deviceClock } from '../page/device-clock';
import { defaultWaitSeconds, parseRetryAfter } from './request-rules';

const MAX_HEADER_LENGTH = 128;

/** Returns the Retry-After value of a header map if it is valid. */
export function readRetryAfterHeader(headers: unknown): string | undefined {
  const value = Object.entries(headers ?? {}).find(([name]) => name.toLowerCase() === 'retry-after')?.[1];
  const isValid = typeof value === 'string' && value && value.length <= MAX_HEADER_LENGTH && !/[\r\n]/.test(value);
  return isValid ? value : undefined;
}

/**
 * Allows one journey preview at a time, and none while the server asks to wait. A native call counts until it has
 * finished, even if its caller has given up.
 */
export function createPreviewGate(now = deviceClock.now) {
  let isRequesting = false;
  let waitUntil = 0;
  let waitReason = '';

  function updateWait({ status, data, headers }: NativeHttpResult): void {
    if (status < 400) {
      waitUntil = 0;
      waitReason = '';
      return;
    }
    const givenReason = (data as { reason?: unknown } | null)?.reason;
    const reason = typeof givenReason === 'string' ? givenReason : '';
    const defaultWaitS = status === 429 ? defaultWaitSeconds(reason) : 0;
    const waitS = parseRetryAfter(readRetryAfterHeader(headers)) || defaultWaitS;
    if (waitS === 0) return;
    waitUntil = now() + waitS * 1000;
    waitReason = reason;
  }

  /** Sends a preview request. If none may be sent now, resolves with a 429 result of its own. */
  async function sendOrRefuse(send: () => Promise<NativeHttpResult>): Promise<NativeHttpResult> {
    const waitMs = waitUntil - now();
    if (waitMs > 0) return createRefusal(waitReason, Math.ceil(waitMs / 1000));
    if (isRequesting) return createRefusal('busy', defaultWaitSeconds('busy'));
    isRequesting = true;
    try {
      const result = await send();
      updateWait(result);
      return result;
    } finally {
      isRequesting = false;
    }
  }

  return { sendOrRefuse };
}

const createRefusal = (reason: string, waitS: number): NativeHttpResult => ({
  status: 429,
  data: { schema_version: 2, status: 'unavailable', reason },
  headers: { 'Retry-After': String(waitS) },
});
