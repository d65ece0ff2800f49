import { isNativePlatform, nativePlatform, registerPlugin } from '../../runtime/native/native-bridge';

import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

/** After a scroll gesture, movements of the strip count as the user's for this long. */
const USER_SCROLL_MS = 2000;
const MIN_TICK_INTERVAL_MS = 70;
/** The user scrolls the strip of cards with these elements. */
const SCROLL_TARGETS = '#airport-card-track, [data-map-airport], [data-upcoming-airport]';
const SCROLL_KEYS = ['ArrowLeft', 'ArrowRight', 'Home', 'End', 'Enter', ' '];

export type CardHapticsOptions = {
  platform?: string;
  haptics?: { selectionChanged(): Promise<unknown> };
  now?: () => number;
};

/** Vibrates briefly when another airport card becomes the current one, but only if the user has moved the cards. */
export function bindCardHaptics({
  platform = isNativePlatform() ? nativePlatform() : 'web',
  haptics = registerPlugin('AppHaptics'),
  now = () => performance.now(),
}: CardHapticsOptions = {}): void {
  const strip = document.getElementById('airport-card-track');
  if (platform !== 'android' || !strip) return;
  const currentAirport = () => strip.querySelector<HTMLElement>('[aria-current="true"]')?.dataset['cardAirport'];
  let lastAirport = currentAirport();
  let userScrollUntil = 0;
  let draggingPointer: number | undefined;
  let lastTickAt = Number.NEGATIVE_INFINITY;

  const isMapInFront = () =>
    isPageVisible() &&
    document.documentElement.dataset['homePage'] === 'map' &&
    !document.querySelector('dialog[open]');
  const extendUserScroll = () => {
    userScrollUntil = now() + USER_SCROLL_MS;
  };

  function onScrollGesture(event: Event): void {
    const target = event.target as Element | null;
    if (!event.isTrusted || !isMapInFront() || !target?.closest?.(SCROLL_TARGETS)) return;
    const isUnrelatedKey = event.type === 'keydown' && !SCROLL_KEYS.includes((event as KeyboardEvent).key);
    const isSecondaryButton = event.type === 'pointerdown' && (event as PointerEvent).button !== 0;
    if (isUnrelatedKey || isSecondaryButton) return;
    if (event.type === 'pointerdown' && strip!.contains(target)) draggingPointer = (event as PointerEvent).pointerId;
    extendUserScroll();
  }
  /** Dragging the strip counts as scrolling by the user until the pointer is released. */
  function onPointerMoveOrRelease(event: Event): void {
    if ((event as PointerEvent).pointerId !== draggingPointer) return;
    if (event.isTrusted && isMapInFront()) extendUserScroll();
    if (event.type !== 'pointermove') draggingPointer = undefined;
  }
  /** Momentum scrolling continues after the finger is lifted, and still counts as the user's. */
  function onScroll(): void {
    if (now() < userScrollUntil && isMapInFront()) extendUserScroll();
  }
  function onCurrentChange(): void {
    const airport = currentAirport();
    if (!airport || airport === lastAirport) return;
    const hadAirport = lastAirport !== undefined;
    lastAirport = airport;
    const isByUser = now() < userScrollUntil;
    const isTooSoon = now() - lastTickAt < MIN_TICK_INTERVAL_MS;
    if (!hadAirport || !isMapInFront() || !isByUser || isTooSoon) return;
    lastTickAt = now();
    haptics.selectionChanged().catch(() => undefined); // the device has no haptics
  }
  /** Called when the page changes or is hidden: later movements of the strip are not the user's. */
  function endUserScroll(): void {
    userScrollUntil = 0;
    draggingPointer = undefined;
    lastAirport = currentAirport();
  }

  const listeners = new AbortController();
  const options = { capture: true, passive: true, signal: listeners.signal };
  for (const type of ['pointerdown', 'click', 'wheel', 'keydown'])
    document.addEventListener(type, onScrollGesture, options);
  for (const type of ['pointermove', 'pointerup', 'pointercancel'])
    document.addEventListener(type, onPointerMoveOrRelease, options);
  strip.addEventListener('scroll', onScroll, options);
  document.addEventListener('airport-home-page-change', endUserScroll, options);
  onVisibilityChange(endUserScroll, listeners.signal);
  const observer = new MutationObserver(onCurrentChange);
  observer.observe(strip, { subtree: true, attributes: true, attributeFilter: ['aria-current'] });
  window.addEventListener(
    'pagehide',
    () => {
      listeners.abort();
      observer.disconnect();
    },
    { once: true },
  );
}
