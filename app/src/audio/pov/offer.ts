import { fields } from '../../core/shape';
import { isSeen, onSight } from '../../runtime/page/sight';
import { isOnline } from '../../runtime/requests/app-fetch';

type OfferOptions = {
  /** Requests the status of the stream from the server. */
  read(): Promise<unknown>;
  page: Document;
  events: EventTarget;
  signal: AbortSignal;
  /** `enabled` is undefined if the request has failed; it will be repeated. */
  onAnswer(enabled: boolean | undefined): void;
};

/**
 * Checks whether the server offers the live stream. After a failure, checks again when the page becomes visible or the
 * device comes online. The first response is final.
 */
export function askForOffer({ read, page, events, signal, onAnswer }: OfferOptions): Promise<void> {
  let asking: Promise<void> | undefined;
  const settled = new AbortController();
  signal.addEventListener('abort', () => settled.abort());

  async function ask(): Promise<void> {
    let enabled: boolean | undefined;
    try {
      enabled = fields(await read())['enabled'] === true;
    } catch (cause) {
      console.warn('No live sound', cause);
    }
    asking = undefined;
    if (signal.aborted) return;
    if (enabled !== undefined) settled.abort();
    onAnswer(enabled);
  }
  const askAgain = () => {
    if (!asking && isSeen(page) && isOnline()) asking = ask();
  };

  onSight(askAgain, settled.signal, page);
  events.addEventListener('online', askAgain, { signal: settled.signal });
  asking = ask();
  return asking;
}
