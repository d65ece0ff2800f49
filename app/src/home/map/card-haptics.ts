import { isNativePlatform, nativePlatform, registerPlugin } from '../../runtime/native/native-bridge';

import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

/** After a scroll gesture, movements of the strip count as the user's for this long. */
const USER_SCROLL_MS = 2000;
const MIN_HAPTIC_INTERVAL_MS = 70;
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
  const cardStrip = document.getElementById('airport-card-track');
  if (platform !== 'android' || !cardStrip) return;
  const currentAirport = () => cardStrip.querySelector<HTMLElement>('[aria-current="true"]')?.dataset['cardAirport'];
  let lastSeenAirport = currentAirport();
  let userScrollUntil = 0;
  let draggingPointerId: number | undefined;
  let lastHapticAt = Number.NEGATIVE_INFINITY;

  const isMapInFront = () =>
    isPageVisible() &&
    document.documentElement.dataset['homePage'] === 'map' &&
    !document.querySelector('dialog[open]');
  const noteUserScroll = () => {
    userScrollUntil = now() + USER_SCROLL_MS;
  };

  function onScrollGesture(event: Event): void {
    const target = event.target as Element | null;
    if (!event.isTrusted || !isMapInFront() || !target?.closest?.(SCROLL_TARGETS)) return;
    const isUnrelatedKey = event.type === 'keydown' && !SCROLL_KEYS.includes((event as KeyboardEvent).key);
    const isSecondaryButton = event.type === 'pointerdown' && (event as PointerEvent).button !== 0;
    if (isUnrelatedKey || isSecondaryButton) return;
    if (event.type === 'pointerdown' && cardStrip!.contains(target))
      draggingPointerId = (event as PointerEvent).pointerId;
    noteUserScroll();
  }
  /** Dragging the strip counts as scrolling by the user until the pointer is released. */
  function onPointerMoveOrRelease(event: Event): void {
    if ((event as PointerEvent).pointerId !== draggingPointerId) return;
    if (event.isTrusted && isMapInFront()) noteUserScroll();
    if (event.type !== 'pointermove') draggingPointerId = undefined;
  }
  /** Momentum scrolling continues after the finger is lifted, and still counts as the user's. */
  function onScroll(): void {
    if (now() < userScrollUntil && isMapInFront()) noteUserScroll();
  }
  function onCurrentAirportChange(): void {
    const airport = currentAirport();
    if (!airport || airport === lastSeenAirport) return;
    const hadAirport = lastSeenAirport !== undefined;
    lastSeenAirport = airport;
    const isByUser = now() < userScrollUntil;
    const isTooSoon = now() - lastHapticAt < MIN_HAPTIC_INTERVAL_MS;
    if (!hadAirport || !isMapInFront() || !isByUser || isTooSoon) return;
    lastHapticAt = now();
    haptics.selectionChanged().catch(() => undefined); // the device has no haptics
  }
  /** Called when the page changes or is hidden: later movements of the strip are not the user's. */
  function endUserScroll(): void {
    userScrollUntil = 0;
    draggingPointerId = undefined;
    lastSeenAirport = currentAirport();
  }

  const listeners = new AbortController();
  const options = { capture: true, passive: true, signal: listeners.signal };
  for (const type of ['pointerdown', 'click', 'wheel', 'keydown'])
    document.addEventListener(type, onScrollGesture, options);
  for (const type of ['pointermove', 'pointerup', 'pointercancel'])
    document.addEventListener(type, onPointerMoveOrRelease, options);
  cardStrip.addEventListener('scroll', onScroll, options);
  document.addEventListener('airport-home-page-change', endUserScroll, options);
  onVisibilityChange(endUserScroll, listeners.signal);
  const observer = new MutationObserver(onCurrentAirportChange);
  observer.observe(cardStrip, { subtree: true, attributes: true, attributeFilter: ['aria-current'] });
  window.addEventListener(
    'pagehide',
    () => {
      listeners.abort();
      observer.disconnect();
    },
    { once: true },
  );
}
