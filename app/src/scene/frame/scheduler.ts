import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { BesideCanvas } from '../render/beside-canvas';

const MIN_FPS = 15;
/** Tolerance for timestamps that are slightly before a frame is due. */
const EARLY_MS = 0.1;

export type FrameSchedulerOptions = {
  render(now: number): void;
  /** Maximum frame rate, or null for the display's own. */
  fps?: number | null;
  /**
   * For devices without a graphics card, where drawing takes long and happens outside the canvas. A frame is shown when
   * it is complete, and the next one is drawn only after that, because waiting frames would block the page.
   */
  beside?: BesideCanvas | undefined;
  document?: Document;
  events?: EventTarget;
  request?: (callback: FrameRequestCallback) => number;
  cancel?: (id: number) => void;
  onError?: (error: unknown) => void;
};
export type FrameScheduler = ReturnType<typeof createFrameScheduler>;

/** Calls `render` for the display's frames, at most at the maximum rate, and never while the page is hidden. */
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
  /** The frame that was drawn outside the canvas and is not shown yet. */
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
    ask(); // requested for every display frame, so that code that copies the canvas can run directly after it
  }

  function awaitPicture({ show, untilDrawn }: BesideCanvas): void {
    if (isCanvasEmpty) show(); // even if it takes long, because otherwise the screen would flash
    isCanvasEmpty = false;
    const begun = { isDone: false };
    picture = begun;
    // refers to this frame only: meanwhile `hurry` can have started another one
    const end = () => void (begun.isDone = true);
    untilDrawn().then(end, end);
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
    /** Ignores rates below 15 and anything that is neither a number nor null. */
    setFPS(next: number | null): void {
      if (!isCap(next) || next === cap) return;
      cap = next;
      dueMs = undefined;
    },
    /** Draws the next display frame regardless of the maximum rate, because the canvas has been cleared. */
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

/** Returns when the next frame is due. Frames that were missed are skipped. */
function nextDue(now: number, dueMs: number | undefined, cap: number | null): number | undefined {
  if (cap === null) return undefined;
  const periodMs = 1000 / cap;
  if (dueMs === undefined) return now + periodMs;
  return dueMs + Math.max(1, Math.floor((now - dueMs) / periodMs) + 1) * periodMs;
}

const isCap = (fps: unknown): fps is number | null =>
  fps === null || (Number.isFinite(fps) && (fps as number) >= MIN_FPS);
