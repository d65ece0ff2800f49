/**
 * Listens to touch, wheel, gesture and double click events on the document and cancels those that
 * would zoom the page. A single finger is followed from touchstart to touchend, and if it hardly
 * moves, its end counts as a tap. Each tap is compared with the one before it, and a close match
 * is cancelled as a double tap. A second finger, a cancelled touch or disposal clears both the
 * current touch and the remembered tap.
 */
const DRAG_PX = 8;
const DOUBLE_TAP = { maxMs: 320, maxPx: 24 };
/** Quick taps on these elements are separate presses and not a double tap. */
const INTERACTIVE =
  'button, a, input, select, textarea, label, [role="button"], [contenteditable]:not([contenteditable="false"])';

type TouchedPoint = { target: EventTarget; x: number; y: number };
type Tap = TouchedPoint & { at: number };

export type PageZoomOptions = { document?: Document; now?: () => number };

/** Prevents zooming of the page by pinch, double tap or wheel. Panning and the scene's own gestures still work. */
export function bindPageZoom({ document: page = document, now = () => performance.now() }: PageZoomOptions = {}): {
  dispose(): void;
} {
  let touch: (TouchedPoint & { id: number; moved: boolean }) | undefined;
  let lastTap: Tap | undefined;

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
    // Measured from where the finger went down, so slow drags add up. Exactly 8 px is still a tap,
    // and once past that, the touch stays a drag even if the finger returns.
    if (distance(touch, finger) <= DRAG_PX) return;
    touch.moved = true;
    lastTap = undefined;
  }

  function onTouchEnd(event: TouchEvent): void {
    const previousTap = lastTap;
    // Must run before the touch is cleared, because it takes the finger's id, target and drag
    // state from there.
    const tap = readTap(event);
    touch = undefined;
    const isDoubleTap =
      tap !== undefined &&
      tap.target === previousTap?.target &&
      tap.at - previousTap.at < DOUBLE_TAP.maxMs &&
      Math.hypot(tap.x - previousTap.x, tap.y - previousTap.y) < DOUBLE_TAP.maxPx;
    if (isDoubleTap) preventDefault(event);
    // A completed double tap is forgotten, so a third quick tap counts as a first one. An end that
    // was no tap also breaks the pair.
    lastTap = isDoubleTap ? undefined : tap;
  }

  /** Returns the tap that has just ended. Undefined after a drag, with several fingers, and on buttons and the like. */
  function readTap({ touches, changedTouches }: TouchEvent): Tap | undefined {
    if (!touch || touch.moved || touches.length > 0) return undefined;
    const { id, target } = touch;
    if (target instanceof Element && target.closest(INTERACTIVE)) return undefined;
    const endedTouch = [...changedTouches].find(({ identifier }) => identifier === id);
    return endedTouch && { target, x: endedTouch.clientX, y: endedTouch.clientY, at: now() };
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
    // Browsers may treat touch and wheel listeners on the document as passive and ignore
    // preventDefault, hence the explicit false. Capturing runs these handlers before those of the
    // elements inside.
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
  // A touchmove can no longer be cancelled once the browser has started scrolling.
  if (event.cancelable) event.preventDefault();
}

const distance = (from: TouchedPoint, { clientX, clientY }: Touch): number =>
  Math.hypot(clientX - from.x, clientY - from.y);
