/*
 * Turns a caption list that is downloaded repeatedly into single reports of what is heard at the
 * played time. Activation creates a session; each poll stores its list there, reports the matching
 * caption and schedules the next poll for five seconds after it has finished. After waiting, a
 * poll compares its session with the active one, so that an answer from before a deactivation
 * changes nothing. Between polls, `update` reports from the stored list.
 */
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
  /** Returns the broadcast time of the sound that is heard now, in Unix seconds. Undefined if unknown. */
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
  /** Data that the poller keeps from an activation to the next deactivation. */
  type PollSession = {
    captions: PovCaption[];
    readAt: number;
    generation?: unknown;
    timer?: unknown;
    request?: AbortController;
  };
  let activeSession: PollSession | undefined;
  let reportedId: string | undefined;
  let disposed = false;

  function reportCaption(caption: PovCaption | undefined): void {
    // Both ids are undefined at the beginning and after a clear, so a second "nothing is heard" is
    // not passed on.
    if (caption?.id === reportedId) return;
    reportedId = caption?.id;
    onCaption(caption ?? null);
  }

  function findCurrentCaption(): PovCaption | undefined {
    if (!activeSession || now() - activeSession.readAt >= MAX_AGE_MS) return undefined;
    const playedTimeS = getPlayedTimeS();
    if (!isFiniteNumber(playedTimeS)) return undefined;
    // The end is exclusive: at second 120, a caption from 100 to 120 is over, and one that starts
    // at 120 is found.
    return activeSession.captions.find(({ start, end }) => start <= playedTimeS && playedTimeS < end);
  }

  const reportCurrentCaption = () => reportCaption(findCurrentCaption());

  async function poll(session: PollSession): Promise<void> {
    const request = new AbortController();
    const timeout = schedule(() => request.abort(), READ_TIMEOUT_MS);
    session.request = request;
    try {
      const { generation, captions } = await read(getUrl(), request.signal);
      if (activeSession !== session) return;
      // Clearing first makes reportCaption() pass on a caption of the new generation even if its
      // id was the last one reported.
      if (generation !== session.generation) reportCaption(undefined);
      session.generation = generation;
      // The list is cut before it is checked, so invalid entries also use up places among the last
      // 24.
      session.captions = Array.isArray(captions) ? captions.slice(-MAX_ENTRIES).filter(isCaption) : [];
      // Only a successful read renews the age. After failures, the stored captions stay in use
      // until they are 15 s old.
      session.readAt = now();
    } catch (cause) {
      if (activeSession !== session) return;
      console.warn('The captions of the live stream could not be read', cause);
    } finally {
      cancel(timeout as never);
    }
    reportCurrentCaption();
    // `onCaption` may have deactivated the poller just now, so the session is checked again before
    // a timer is set.
    if (activeSession === session) session.timer = schedule(() => void poll(session), POLL_INTERVAL_MS);
  }

  function setActive(isActive: boolean): void {
    const previous = activeSession;
    const wasActive = previous !== undefined;
    if (disposed || isActive === wasActive) return;
    activeSession = isActive ? { captions: [], readAt: 0 } : undefined;
    if (previous?.timer !== undefined) cancel(previous.timer as never);
    // The session has been replaced already, so the rejection that this abort causes ends poll()
    // without a warning.
    previous?.request?.abort();
    reportCaption(undefined);
    if (activeSession) void poll(activeSession);
  }

  return {
    setActive,
    update: reportCurrentCaption,
    dispose(): void {
      // Must come before the flag, because setActive() does nothing once `disposed` is set.
      setActive(false);
      disposed = true;
    },
  };
}
