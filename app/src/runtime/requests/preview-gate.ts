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

  /** Returns the response that refuses a call, or undefined if the call may start now. */
  function refuseIfBusy(): NativeHttpResult | undefined {
    const waitMs = waitUntil - now();
    if (waitMs <= 0 && !isRequesting) return undefined;
    const reason = waitMs > 0 ? waitReason : 'busy';
    const seconds = waitMs > 0 ? Math.ceil(waitMs / 1000) : defaultWaitSeconds('busy');
    return {
      status: 429,
      data: { schema_version: 2, status: 'unavailable', reason },
      headers: { 'Retry-After': String(seconds) },
    };
  }

  function updateWait({ status, data, headers }: NativeHttpResult): void {
    if (status < 400) {
      waitUntil = 0;
      waitReason = '';
      return;
    }
    const givenReason = (data as { reason?: unknown } | null)?.reason;
    const reason = typeof givenReason === 'string' ? givenReason : '';
    const requestedSeconds = parseRetryAfter(readRetryAfterHeader(headers));
    const seconds = requestedSeconds || (status === 429 ? defaultWaitSeconds(reason) : 0);
    if (!seconds) return;
    waitUntil = now() + seconds * 1000;
    waitReason = reason;
  }

  async function run(call: () => Promise<NativeHttpResult>): Promise<NativeHttpResult> {
    const refusal = refuseIfBusy(); // Another preview may have started since the caller checked.
    if (refusal) return refusal;
    isRequesting = true;
    try {
      const result = await call();
      updateWait(result);
      return result;
    } finally {
      isRequesting = false;
    }
  }

  return { refusal: refuseIfBusy, run };
}
