import { asRecord, isFiniteNumber } from '../../core/readers';

const POLL_INTERVAL_MS = 5000;
const READ_TIMEOUT_MS = 8000;
const MAX_AGE_MS = 15_000;
const MAX_ENTRIES = 24;
const MAX_ID_LENGTH = 64;
const MAX_DURATION_S = 240;

/**
 * An announcement in the live stream, with the Unix seconds between which it is heard. `onCaption` receives all of its
 * fields, also those that are not listed here.
 */
export type PovCaption = { id: string; start: number; end: number; spec: object };
export type PovCaptionFeed = { generation?: unknown; captions?: unknown };

export type CaptionPollerOptions = {
  /** Returns when the sound that is heard now was broadcast, in Unix seconds. Undefined if unknown. */
  getDate(): number | undefined;
  getUrl(): string;
  onCaption(caption: PovCaption | null): void;
  read?: ((url: string, signal: AbortSignal) => Promise<PovCaptionFeed>) | undefined;
  now?: () => number;
  schedule?: (callback: () => void, delayMs: number) => unknown;
  cancel?: (timer: never) => void;
};

async function readFeed(url: string, signal: AbortSignal): Promise<PovCaptionFeed> {
  const response = await fetch(url, { signal, cache: 'no-store' });
  if (!response.ok) throw new Error('Caption unavailable');
  return response.json();
}

function isCaption(entry: unknown): entry is PovCaption {
  const { id, start, end, spec } = asRecord(entry);
  if (typeof id !== 'string' || id.length > MAX_ID_LENGTH || typeof spec !== 'object' || spec === null) return false;
  return isFiniteNumber(start) && isFiniteNumber(end) && end > start && end - start <= MAX_DURATION_S;
}

/** Polls the captions of the live stream. `onCaption` receives the one that is heard now, or null. */
export function createPovCaptionPoller({
  getDate: getPlayedTimeS,
  getUrl,
  onCaption,
  read = readFeed,
  now = Date.now,
  schedule = setTimeout,
  cancel = clearTimeout,
}: CaptionPollerOptions) {
  /** Data that the poller keeps only while it is active. */
  type ActiveState = {
    captions: PovCaption[];
    readAt: number;
    generation?: unknown;
    timer?: unknown;
    request?: AbortController;
  };
  let activePoll: ActiveState | undefined;
  let reportedId: string | undefined;
  let disposed = false;

  function reportCaption(caption: PovCaption | undefined): void {
    if (caption?.id === reportedId) return;
    reportedId = caption?.id;
    onCaption(caption ?? null);
  }

  function findCurrentCaption(): PovCaption | undefined {
    if (!activePoll || now() - activePoll.readAt >= MAX_AGE_MS) return undefined;
    const playedTimeS = getPlayedTimeS();
    if (!isFiniteNumber(playedTimeS)) return undefined;
    return activePoll.captions.find(({ start, end }) => start <= playedTimeS && playedTimeS < end);
  }

  const update = () => reportCaption(findCurrentCaption());

  async function poll(current: ActiveState): Promise<void> {
    const request = new AbortController();
    const timeout = schedule(() => request.abort(), READ_TIMEOUT_MS);
    current.request = request;
    try {
      const { generation, captions } = await read(getUrl(), request.signal);
      if (activePoll !== current) return;
      if (generation !== current.generation) reportCaption(undefined);
      current.generation = generation;
      current.captions = Array.isArray(captions) ? captions.slice(-MAX_ENTRIES).filter(isCaption) : [];
      current.readAt = now();
    } catch (cause) {
      if (activePoll !== current) return;
      console.warn('The captions of the live stream could not be read', cause);
    } finally {
      cancel(timeout as never);
    }
    update();
    if (activePoll === current) current.timer = schedule(() => void poll(current), POLL_INTERVAL_MS);
  }

  function setActive(isActive: boolean): void {
    const previous = activePoll;
    const wasActive = previous !== undefined;
    if (disposed || isActive === wasActive) return;
    activePoll = isActive ? { captions: [], readAt: 0 } : undefined;
    if (previous?.timer !== undefined) cancel(previous.timer as never);
    previous?.request?.abort();
    reportCaption(undefined);
    if (activePoll) void poll(activePoll);
  }

  return {
    setActive,
    update,
    dispose(): void {
      setActive(false);
      disposed = true;
    },
  };
}
