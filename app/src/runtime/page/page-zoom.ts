const DRAG_PX = 8;
const DOUBLE_TAP = { withinMs: 320, withinPx: 24 };
/** Taps on these are presses, however quickly they follow each other. */
const INTERACTIVE =
  'button, a, input, select, textarea, label, [role="button"], [contenteditable]:not([contenteditable="false"])';

type TouchedPoint = { target: EventTarget; x: number; y: number };

export type PageZoomOptions = { document?: Document; now?: () => number };

/** The page itself never zooms. Panning stays free, and so do the scene's own gestures. */
export function bindPageZoom({ document: page = document, now = () => performance.now() }: PageZoomOptions = {}): {
  dispose(): void;
} {
  let touch: (TouchedPoint & { id: number; moved: boolean }) | undefined;
  let lastTap: (TouchedPoint & { at: number }) | undefined;

  function forget(): void {
    touch = undefined;
    lastTap = undefined;
  }

  function onWheel(event: WheelEvent): void {
    if (event.ctrlKey) refuse(event); // a trackpad's pinch arrives like this, too
  }

  function onTouchStart({ touches }: TouchEvent): void {
    const [first] = touches;
    if (!first || touches.length > 1) {
      forget();
      return;
    }
    touch = { id: first.identifier, target: first.target, x: first.clientX, y: first.clientY, moved: false };
  }

  function onTouchMove(event: TouchEvent): void {
    if (event.touches.length > 1) {
      forget();
      refuse(event);
      return;
    }
    const [finger] = event.touches;
    if (!touch || touch.moved || finger?.identifier !== touch.id) return;
    if (distance(touch, finger) <= DRAG_PX) return;
    touch.moved = true;
    lastTap = undefined;
  }

  function onTouchEnd(event: TouchEvent): void {
    const begun = touch;
    touch = undefined;
    if (event.touches.length > 0 || !begun || begun.moved) {
      lastTap = undefined;
      return;
    }
    const ended = [...event.changedTouches].find(({ identifier }) => identifier === begun.id);
    if (!ended) return;
    if (begun.target instanceof Element && begun.target.closest(INTERACTIVE)) {
      lastTap = undefined;
      return;
    }
    const at = now();
    const isSecond =
      lastTap?.target === begun.target &&
      at - lastTap.at < DOUBLE_TAP.withinMs &&
      distance(lastTap, ended) < DOUBLE_TAP.withinPx;
    if (isSecond) refuse(event);
    lastTap = isSecond ? undefined : { target: begun.target, x: ended.clientX, y: ended.clientY, at };
  }

  const handlers = {
    gesturestart: refuse,
    gesturechange: refuse,
    gestureend: refuse,
    dblclick: refuse,
    wheel: onWheel,
    touchstart: onTouchStart,
    touchmove: onTouchMove,
    touchend: onTouchEnd,
    touchcancel: forget,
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
      forget();
    },
  };
}

function refuse(event: Event): void {
  if (event.cancelable) event.preventDefault();
}

const distance = (from: TouchedPoint, { clientX, clientY }: Touch): number =>
  Math.hypot(clientX - from.x, clientY - from.y);
