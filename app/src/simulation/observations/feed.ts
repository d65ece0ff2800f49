import { isAppForeground } from '../../runtime/page/sight';
import { startTimedRequest, type TimedRequest } from '../../runtime/requests/timed-request';
import { acceptObservationPayload, type TaichungObservations } from '../../traffic/feed/taichung-observations';

type ObservationFeedOptions = {
  fetcher: typeof fetch;
  doc: Document;
  /** The layer is switched on and not disposed. */
  isWanted(): boolean;
  onAnswer(payload: TaichungObservations): void;
  /** Not for a request that was aborted. */
  onFailure(): void;
};

const FEED_URL = '/api/flights?airport=RCMQ';
const PERIOD_MS = 15_000;
const LIMIT_MS = 12_000;

/** Asks for Taichung's positions, one request at a time, from its start on and while somebody can see them. */
export function createObservationFeed({ fetcher, doc, isWanted, onAnswer, onFailure }: ObservationFeedOptions) {
  let started = false;
  let request: TimedRequest | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isSeen = () => !doc.hidden && isAppForeground({ document: doc });
  const mayAsk = () => started && isWanted() && isSeen();

  async function poll(): Promise<void> {
    if (request || !mayAsk()) return;
    request = startTimedRequest(fetcher, FEED_URL, LIMIT_MS);
    try {
      const payload = acceptObservationPayload(await request.answer);
      if (mayAsk()) onAnswer(payload);
    } catch (cause) {
      if (request.signal.aborted || !mayAsk()) return;
      console.warn('No observed positions', cause);
      onFailure();
    } finally {
      request = undefined;
      clearTimeout(timer);
      if (mayAsk()) timer = setTimeout(poll, PERIOD_MS);
    }
  }

  return {
    isSeen,
    /** Nothing before the start. */
    poll,
    start(): Promise<void> {
      started = true;
      return poll();
    },
    pause(): void {
      clearTimeout(timer);
      request?.abort();
    },
  };
}
