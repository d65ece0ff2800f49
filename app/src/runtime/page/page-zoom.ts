const DRAG_PX = 8;
const DOUBLE_TAP = { maxMs: 320, maxPx: 24 };
/** Quick taps on these elements are separate presses and not a double tap. */
const INTERACTIVE =
  'button, a, input, select, textarea, label, [role="button"], [contenteditable]:not([contenteditable="false"])';

type TouchedPoint = { target: EventTarget; x: number; y: number };

export type PageZoomOptions = { document?: Document; now?: () => number };

/** Prevents zooming of the page by pinch, double tap or wheel. Panning and the scene's own gestures still work. */
export function bindPageZoom({ document: page = document, now = () => performance.now() }: PageZoomOptions = {}): {
  dispose(): void;
} {
  let touch: (TouchedPoint & { id: number; moved: boolean }) | undefined;
  let lastTap: (TouchedPoint & { at: number }) | undefined;

  function resetTaps(): void {
    touch = undefined;
    lastTap = undefined;
  }

  function onWheel(event: WheelEvent): void {
    if (event.ctrlKey) preventDefault(event); // Browsers report pinches on a trackpad as wheel events with Ctrl.
  }

  function onTouchStart({ touches }: TouchEvent): void {
    const [first] = touches;
    if (!first || touches.length > 1) {
      resetTaps();
      return;
    }
    touch = { id: first.identifier, target: first.target, x: first.clientX, y: first.clientY, moved: false };
  }

  function onTouchMove(event: TouchEvent): void {
    if (event.touches.length > 1) {
      resetTaps();
      preventDefault(event);
      return;
    }
    const [finger] = event.touches;
    if (!touch || touch.moved || finger?.identifier !== touch.id) return;
    if (distance(touch, finger) <= DRAG_PX) return;
    touch.moved = true;
    lastTap = undefined;
  }

  function onTouchEnd(event: TouchEvent): void {
    const startedTouch = touch;
    touch = undefined;
    if (event.touches.length > 0 || !startedTouch || startedTouch.moved) {
      lastTap = undefined;
      return;
    }
    const endedTouch = [...event.changedTouches].find(({ identifier }) => identifier === startedTouch.id);
    if (!endedTouch) return;
    if (startedTouch.target instanceof Element && startedTouch.target.closest(INTERACTIVE)) {
      lastTap = undefined;
      return;
    }
    const at = now();
    const isDoubleTap =
      lastTap?.target === startedTouch.target &&
      at - lastTap.at < DOUBLE_TAP.maxMs &&
      distance(lastTap, endedTouch) < DOUBLE_TAP.maxPx;
    if (isDoubleTap) preventDefault(event);
    lastTap = isDoubleTap
      ? undefined
      : { target: startedTouch.target, x: endedTouch.clientX, y: endedTouch.clientY, at };
  }

  const handlers = {
    gesturestart: preventDefault,
    gesturechange: preventDefault,
    gestureend: preventDefault,
    dblclick: preventDefault,
    wheel: onWheel,
    touchstart: onTouchStart,
    touchmove: onTouchMove,
    touchend: onTouchEnd,
    touchcancel: resetTaps,
  };
  const listeners = new AbortController();
  for (const [type, handler] of Object.entries(handlers)) {
    page.addEventListener(type, handler as EventListener, {
      capture: true,
      passive: false,
      signal: listeners.signal,
    });
  }

  return {
    dispose() {
      listeners.abort();
      resetTaps();
    },
  };
}

function preventDefault(event: Event): void {
  if (event.cancelable) event.preventDefault();
}

const distance = (from: TouchedPoint, { clientX, clientY }: Touch): number =>
  Math.hypot(clientX - from.x, clientY - from.y);
