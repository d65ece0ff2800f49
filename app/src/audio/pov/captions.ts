import { asRecord, isFiniteNumber } from '../../core/readers';

const POLL_MS = 5000;
const READ_MS = 8000;
const GOOD_FOR_MS = 15_000;
const NEWEST_ENTRIES = 24;
const LONGEST = { id: 64, seconds: 240 };

/** A call and when it sounds, in Unix seconds on the stream's clock. Its other fields travel on as they are. */
export type PovCaption = { id: string; start: number; end: number; spec: object };
export type PovCaptionFeed = { generation?: unknown; captions?: unknown };

export type CaptionPollerOptions = {
  /** The stream's playing time, if it has one. */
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
  if (typeof id !== 'string' || id.length > LONGEST.id || typeof spec !== 'object' || spec === null) return false;
  return isFiniteNumber(start) && isFiniteNumber(end) && end > start && end - start <= LONGEST.seconds;
}

/** Reads the captions beside the live stream, and tells which one is being heard. */
export function createPovCaptionPoller({
  getDate,
  getUrl,
  onCaption,
  read = readFeed,
  now = Date.now,
  schedule = setTimeout,
  cancel = clearTimeout,
}: CaptionPollerOptions) {
  /** What is known since the poller became active; none while it rests. */
  type Round = { held: PovCaption[]; readAt: number; generation?: unknown; timer?: unknown; request?: AbortController };
  let round: Round | undefined;
  let announcedId: string | undefined;
  let disposed = false;

  function announce(caption?: PovCaption): void {
    if (caption?.id === announcedId) return;
    announcedId = caption?.id;
    onCaption(caption ?? null);
  }

  function update(): void {
    const time = round && now() - round.readAt < GOOD_FOR_MS ? getDate() : undefined;
    announce(isFiniteNumber(time) ? round?.held.find(({ start, end }) => start <= time && time < end) : undefined);
  }

  async function poll(own: Round): Promise<void> {
    const request = new AbortController();
    const limit = schedule(() => request.abort(), READ_MS);
    own.request = request;
    try {
      const { generation, captions } = await read(getUrl(), request.signal);
      if (round !== own) return;
      if (generation !== own.generation) announce();
      own.generation = generation;
      own.held = Array.isArray(captions) ? captions.slice(-NEWEST_ENTRIES).filter(isCaption) : [];
      own.readAt = now();
    } catch (cause) {
      if (round !== own) return;
      console.warn('No captions of the live sound', cause);
    } finally {
      cancel(limit as never);
    }
    update();
    if (round === own) own.timer = schedule(() => void poll(own), POLL_MS);
  }

  function setActive(isActive: boolean): void {
    if (disposed || isActive === (round !== undefined)) return;
    const last = round;
    round = isActive ? { held: [], readAt: 0 } : undefined;
    if (last?.timer !== undefined) cancel(last.timer as never);
    last?.request?.abort();
    announce();
    if (round) void poll(round);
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
