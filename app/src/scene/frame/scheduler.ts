import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

import type { OffscreenFrame } from '../render/offscreen-frame';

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
  offscreenFrame?: OffscreenFrame | undefined;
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
  offscreenFrame,
  document = globalThis.document,
  events = window,
  request = (callback) => requestAnimationFrame(callback),
  cancel = (id) => cancelAnimationFrame(id),
  onError = (error) => console.error('Scene frame failed', error),
}: FrameSchedulerOptions) {
  let maxFps = isValidMaxFps(fps) ? fps : 60;
  let running = false;
  let suspended = false;
  /** The frame that is being drawn outside the canvas, or has been drawn there and is shown next. */
  let pendingFrame: { isDrawn: boolean } | undefined;
  let isCanvasEmpty = false;
  let requestId: number | undefined;
  let nextFrameAt: number | undefined;
  let isErrorReported = false;

  const isHidden = () => !isPageVisible(document);

  function requestNextFrame(): void {
    if (running && !suspended && !isHidden() && requestId === undefined) requestId = request(onFrame);
  }
  function cancelNextFrame(): void {
    if (requestId !== undefined) cancel(requestId);
    requestId = undefined;
  }
  function restartFrames(): void {
    nextFrameAt = undefined;
    requestNextFrame();
  }

  function onFrame(now: number): void {
    requestId = undefined;
    if (!running || suspended || isHidden()) return;
    if (pendingFrame) {
      if (pendingFrame.isDrawn) showPendingFrame();
    } else if (isFrameDue(now)) {
      drawFrame(now);
    }
    // Requested for every display frame, even if none is due. So this callback always runs directly before that of
    // `captureScene`, which can copy the canvas only in the frame in which it was drawn.
    requestNextFrame();
  }

  const isFrameDue = (now: number): boolean =>
    maxFps === null || nextFrameAt === undefined || now + EARLY_MS >= nextFrameAt;

  function drawFrame(now: number): void {
    nextFrameAt = findNextFrameTime(now, nextFrameAt, maxFps);
    try {
      render(now);
      isErrorReported = false;
    } catch (error) {
      if (!isErrorReported) onError(error);
      isErrorReported = true;
    }
    if (offscreenFrame) startPendingFrame(offscreenFrame);
  }

  /** Waits in the background until the frame is drawn. After that, `onFrame` shows it on the canvas. */
  function startPendingFrame({ show, waitUntilDrawn }: OffscreenFrame): void {
    if (isCanvasEmpty) {
      show(); // blocks the page until the frame is drawn, but otherwise the canvas would be empty until then
      isCanvasEmpty = false;
    }
    const frame = { isDrawn: false };
    pendingFrame = frame;
    // Marks this frame, not `pendingFrame`, which can be a later one by then (see `forceNextFrame`).
    const markDrawn = () => {
      frame.isDrawn = true;
    };
    waitUntilDrawn().then(markDrawn, markDrawn); // after an error too, or no further frame would be drawn
  }

  function showPendingFrame(): void {
    pendingFrame = undefined;
    offscreenFrame?.show();
  }

  function onVisibilityChanged(): void {
    if (isHidden()) cancelNextFrame();
    else restartFrames();
  }
  function onPageHide(): void {
    suspended = true;
    nextFrameAt = undefined;
    cancelNextFrame();
  }
  function onPageShow(): void {
    suspended = false;
    restartFrames();
  }
  function stop(): void {
    running = false;
    cancelNextFrame();
  }

  const lifetime = new AbortController();
  onVisibilityChange(onVisibilityChanged, lifetime.signal, document);
  events.addEventListener('pagehide', onPageHide);
  events.addEventListener('pageshow', onPageShow);

  return {
    start(): void {
      running = true;
      restartFrames();
    },
    stop,
    /** Ignores rates below 15 and anything that is neither a number nor null. */
    setFPS(next: number | null): void {
      if (!isValidMaxFps(next) || next === maxFps) return;
      maxFps = next;
      nextFrameAt = undefined;
    },
    /** Draws the next display frame regardless of the maximum rate, because the canvas has been cleared. */
    forceNextFrame(): void {
      nextFrameAt = undefined;
      pendingFrame = undefined;
      isCanvasEmpty = true;
    },
    get fps() {
      return maxFps;
    },
    dispose(): void {
      stop();
      lifetime.abort();
      events.removeEventListener('pagehide', onPageHide);
      events.removeEventListener('pageshow', onPageShow);
    },
  };
}

/** Returns when the next frame is due. Frames that were missed are skipped. */
function findNextFrameTime(now: number, nextFrameAt: number | undefined, maxFps: number | null): number | undefined {
  if (maxFps === null) return undefined;
  const periodMs = 1000 / maxFps;
  if (nextFrameAt === undefined) return now + periodMs;
  const missedFrames = Math.max(0, Math.floor((now - nextFrameAt) / periodMs));
  return nextFrameAt + (missedFrames + 1) * periodMs;
}

const isValidMaxFps = (fps: unknown): fps is number | null =>
  fps === null || (Number.isFinite(fps) && (fps as number) >= MIN_FPS);
