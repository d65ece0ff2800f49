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
  let pendingCheck: Promise<void> | undefined;
  const listeners = new AbortController();
  signal.addEventListener('abort', () => listeners.abort());

  async function check(): Promise<void> {
    let enabled: boolean | undefined;
    try {
      enabled = asRecord(await readStatus())['enabled'] === true;
    } catch (cause) {
      console.warn('The status of the live stream could not be read', cause);
    }
    pendingCheck = undefined;
    if (signal.aborted) return;
    if (enabled !== undefined) listeners.abort();
    onAvailability(enabled);
  }
  const checkAgain = () => {
    if (!pendingCheck && isPageVisible(page) && isOnline()) pendingCheck = check();
  };

  onVisibilityChange(checkAgain, listeners.signal, page);
  events.addEventListener('online', checkAgain, { signal: listeners.signal });
  pendingCheck = check();
  return pendingCheck;
}
