import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { OffscreenFrame } from '../render/offscreen-frame';

const MIN_FPS = 15;
/** Display timestamps may come a hair before their slot. */
const EARLY_MS = 0.1;

export type FrameSchedulerOptions = {
  render(now: number): void;
  /** Cap on the frame rate; none for the display's own rate. */
  fps?: number | null;
  /**
   * Where a picture takes long and is drawn beside the canvas. It is shown once it is done, and the next one begins in a
   * later display frame: pictures that queue would hold up whatever else the page shows.
   */
  beside?: OffscreenFrame | undefined;
  document?: Document;
  events?: EventTarget;
  request?: (callback: FrameRequestCallback) => number;
  cancel?: (id: number) => void;
  onError?: (error: unknown) => void;
};
export type FrameScheduler = ReturnType<typeof createFrameScheduler>;

/** Calls `render` from the display's own frames, no faster than the cap, and never while nobody can see the page. */
export function createFrameScheduler({
  render,
  fps = 60,
  beside,
  document = globalThis.document,
  events = window,
  request = (callback) => requestAnimationFrame(callback),
  cancel = (id) => cancelAnimationFrame(id),
  onError = (error) => console.error('Scene frame failed', error),
}: FrameSchedulerOptions) {
  let cap = isCap(fps) ? fps : 60;
  let running = false;
  let suspended = false;
  /** Drawn beside the canvas and not yet shown. */
  let picture: { isDone: boolean } | undefined;
  let isCanvasEmpty = false;
  let pending: number | undefined;
  let dueMs: number | undefined;
  let reported = false;

  const hidden = () => !isPageVisible(document);

  function ask(): void {
    if (running && !suspended && !hidden() && pending === undefined) pending = request(onFrame);
  }
  function drop(): void {
    if (pending !== undefined) cancel(pending);
    pending = undefined;
  }
  function askAfresh(): void {
    dueMs = undefined;
    ask();
  }

  function onFrame(now: number): void {
    pending = undefined;
    if (!running || suspended || hidden()) return;
    if (picture?.isDone) {
      picture = undefined;
      beside?.show();
    } else if (!picture && (cap === null || dueMs === undefined || now + EARLY_MS >= dueMs)) {
      dueMs = nextDue(now, dueMs, cap);
      try {
        render(now);
        reported = false;
      } catch (error) {
        if (!reported) onError(error);
        reported = true;
      }
      if (beside) awaitPicture(beside);
    }
    ask(); // in every display frame, so that whoever copies the canvas can come right after
  }

  function awaitPicture({ show, waitUntilDrawn }: OffscreenFrame): void {
    if (isCanvasEmpty) show(); // however long it takes: the screen would flash
    isCanvasEmpty = false;
    const begun = { isDone: false };
    picture = begun;
    const end = () => void (begun.isDone = true); // of this one alone: `hurry` may have called for the next
    waitUntilDrawn().then(end, end);
  }

  function onVisibility(): void {
    if (hidden()) drop();
    else askAfresh();
  }
  function onLeave(): void {
    suspended = true;
    dueMs = undefined;
    drop();
  }
  function onReturn(): void {
    suspended = false;
    askAfresh();
  }
  function stop(): void {
    running = false;
    drop();
  }

  const life = new AbortController();
  onVisibilityChange(onVisibility, life.signal, document);
  events.addEventListener('pagehide', onLeave);
  events.addEventListener('pageshow', onReturn);

  return {
    start(): void {
      running = true;
      askAfresh();
    },
    stop,
    /** Anything but a rate of at least 15 or null is ignored. */
    setFPS(next: number | null): void {
      if (!isCap(next) || next === cap) return;
      cap = next;
      dueMs = undefined;
    },
    /** The next display frame is drawn whatever the cap: the canvas has been emptied. */
    hurry(): void {
      dueMs = undefined;
      picture = undefined;
      isCanvasEmpty = true;
    },
    get fps() {
      return cap;
    },
    dispose(): void {
      stop();
      life.abort();
      events.removeEventListener('pagehide', onLeave);
      events.removeEventListener('pageshow', onReturn);
    },
  };
}

/** The next slot of the cap's own rhythm; missed slots are skipped, not made up. */
function nextDue(now: number, dueMs: number | undefined, cap: number | null): number | undefined {
  if (cap === null) return undefined;
  const periodMs = 1000 / cap;
  if (dueMs === undefined) return now + periodMs;
  return dueMs + Math.max(1, Math.floor((now - dueMs) / periodMs) + 1) * periodMs;
}

const isCap = (fps: unknown): fps is number | null =>
  fps === null || (Number.isFinite(fps) && (fps as number) >= MIN_FPS);
