import { asRecord } from '../../core/readers';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isOnline } from '../../runtime/requests/app-fetch';

type AvailabilityOptions = {
  /** Requests the status of the stream from the server. */
  readStatus(): Promise<unknown>;
  page: Document;
  events: EventTarget;
  signal: AbortSignal;
  /** `enabled` tells whether the server offers the stream. Undefined after a failed request, which will be repeated. */
  onAvailability(enabled: boolean | undefined): void;
};

/**
 * Asks the server whether it offers the live stream. After a failed request, asks again when the page becomes visible
 * or the device comes online. After the first response, does not ask again.
 */
export function checkAvailability({
  readStatus,
  page,
  events,
  signal,
  onAvailability,
}: AvailabilityOptions): Promise<void> {
  let pendingRequest: Promise<void> | undefined;
  const retryListeners = new AbortController();
  const stopRetrying = () => retryListeners.abort();
  signal.addEventListener('abort', stopRetrying);

  async function requestAvailability(): Promise<void> {
    let enabled: boolean | undefined;
    try {
      enabled = asRecord(await readStatus())['enabled'] === true;
    } catch (cause) {
      console.warn('The status of the live stream could not be read', cause);
    }
    pendingRequest = undefined;
    if (signal.aborted) return;
    const hasServerAnswered = enabled !== undefined;
    if (hasServerAnswered) stopRetrying();
    onAvailability(enabled);
  }
  const retry = () => {
    if (!pendingRequest && isPageVisible(page) && isOnline()) pendingRequest = requestAvailability();
  };

  onVisibilityChange(retry, retryListeners.signal, page);
  events.addEventListener('online', retry, { signal: retryListeners.signal });
  pendingRequest = requestAvailability();
  return pendingRequest;
}
