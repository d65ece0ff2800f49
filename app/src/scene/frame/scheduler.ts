import { isSeen, onSight } from '../../runtime/page/sight';

const LEAST_FPS = 15;
/** Display timestamps may come a hair before their slot. */
const EARLY_MS = 0.1;
/** Whoever does one of these waits for the page to answer, which takes a few display frames. */
const ASKED_BY = ['pointerdown', 'click', 'keydown'];
const FRAMES_TO_ANSWER = 4;

export type FrameSchedulerOptions = {
  render(now: number): void;
  /** Cap on the frame rate; none for the display's own rate. */
  fps?: number | null;
  /**
   * Answers when the last picture is drawn, and none begins before. Pictures that queue at a slow graphics card hold up
   * whatever the page shows next: a panel appeared seconds after it was asked for. For the same reason none begins right
   * after a tap or a key.
   */
  untilDrawn?: (() => Promise<void>) | undefined;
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
  untilDrawn,
  document = globalThis.document,
  events = window,
  request = (callback) => requestAnimationFrame(callback),
  cancel = (id) => cancelAnimationFrame(id),
  onError = (error) => console.error('Scene frame failed', error),
}: FrameSchedulerOptions) {
  let cap = isCap(fps) ? fps : 60;
  let running = false;
  let suspended = false;
  let isDrawing = false;
  let leftToAnswer = 0;
  let pending: number | undefined;
  let dueMs: number | undefined;
  let reported = false;

  const hidden = () => !isSeen(document);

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
    if (isDrawing || leftToAnswer > 0) {
      if (!isDrawing) leftToAnswer--;
    } else if (cap === null || dueMs === undefined || now + EARLY_MS >= dueMs) {
      dueMs = nextDue(now, dueMs, cap);
      try {
        render(now);
        reported = false;
      } catch (error) {
        if (!reported) onError(error);
        reported = true;
      }
      if (untilDrawn) {
        isDrawing = true;
        untilDrawn().then(endDrawing, endDrawing);
      }
    }
    ask(); // in every display frame, so that whoever copies the canvas can come right after
  }

  function endDrawing(): void {
    isDrawing = false;
  }
  function leaveTimeToAnswer(event: Event): void {
    if (!(event as KeyboardEvent).repeat) leftToAnswer = FRAMES_TO_ANSWER; // a held key moves the view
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
  onSight(onVisibility, life.signal, document);
  events.addEventListener('pagehide', onLeave);
  events.addEventListener('pageshow', onReturn);
  for (const type of untilDrawn ? ASKED_BY : [])
    events.addEventListener(type, leaveTimeToAnswer, { capture: true, signal: life.signal });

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
      isDrawing = false;
      leftToAnswer = 0;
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
  fps === null || (Number.isFinite(fps) && (fps as number) >= LEAST_FPS);
