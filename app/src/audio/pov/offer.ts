import { asRecord } from '../../core/readers';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { isOnline } from '../../runtime/requests/app-fetch';

type OfferOptions = {
  /** Asks the server; rejects without an answer. */
  read(): Promise<unknown>;
  page: Document;
  events: EventTarget;
  signal: AbortSignal;
  /** Undefined after a failure: the next answer may come. */
  onAnswer(enabled: boolean | undefined): void;
};

/**
 * Asks whether there is a live sound. Whoever looked away while the page loaded, or had no network, is asked for again
 * when both are back: the answer holds for the whole visit.
 */
export function askForOffer({ read, page, events, signal, onAnswer }: OfferOptions): Promise<void> {
  let asking: Promise<void> | undefined;
  const settled = new AbortController();
  signal.addEventListener('abort', () => settled.abort());

  async function ask(): Promise<void> {
    let enabled: boolean | undefined;
    try {
      enabled = asRecord(await read())['enabled'] === true;
    } catch (cause) {
      console.warn('No live sound', cause);
    }
    asking = undefined;
    if (signal.aborted) return;
    if (enabled !== undefined) settled.abort();
    onAnswer(enabled);
  }
  const askAgain = () => {
    if (!asking && isPageVisible(page) && isOnline()) asking = ask();
  };

  onVisibilityChange(askAgain, settled.signal, page);
  events.addEventListener('online', askAgain, { signal: settled.signal });
  asking = ask();
  return asking;
}
