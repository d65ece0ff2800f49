import { isNativePlatform, nativePlatform, registerPlugin } from '../../runtime/native/native-bridge';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';

const WINDOW_MS = 2000;
const MIN_PAUSE_MS = 70;
const TARGETS = '#airport-card-track, [data-map-airport], [data-upcoming-airport]';
const KEYS = ['ArrowLeft', 'ArrowRight', 'Home', 'End', 'Enter', ' '];

export type CardHapticsOptions = {
  platform?: string;
  haptics?: { selectionChanged(): Promise<unknown> };
  now?: () => number;
};

/** A light tick in the hand for each airport card that comes to the front, only while the user moves the cards. */
export function bindCardHaptics({
  platform = isNativePlatform() ? nativePlatform() : 'web',
  haptics = registerPlugin('AppHaptics'),
  now = () => performance.now(),
}: CardHapticsOptions = {}): void {
  const strip = document.getElementById('airport-card-track');
  if (platform !== 'android' || !strip) return;
  const currentAirport = () => strip.querySelector<HTMLElement>('[aria-current="true"]')?.dataset['cardAirport'];
  let last = currentAirport();
  let deadline = 0;
  let pointer: number | undefined;
  let lastTick = Number.NEGATIVE_INFINITY;

  const isEligible = () =>
    isPageVisible() &&
    document.documentElement.dataset['homePage'] === 'map' &&
    !document.querySelector('dialog[open]');
  const renew = () => {
    deadline = now() + WINDOW_MS;
  };

  function onInput(event: Event): void {
    const target = event.target as Element | null;
    if (!event.isTrusted || !isEligible() || !target?.closest?.(TARGETS)) return;
    if (event.type === 'keydown' && !KEYS.includes((event as KeyboardEvent).key)) return;
    if (event.type === 'pointerdown') {
      const { button, pointerId } = event as PointerEvent;
      if (button !== 0) return;
      if (strip!.contains(target)) pointer = pointerId;
    }
    renew();
  }
  function onPointer(event: Event): void {
    if ((event as PointerEvent).pointerId !== pointer) return;
    if (event.isTrusted && isEligible()) renew();
    if (event.type !== 'pointermove') pointer = undefined;
  }
  /** The strip may glide on after the finger has left. */
  function onScroll(): void {
    if (now() < deadline && isEligible()) renew();
  }
  function onCurrentChange(): void {
    const airport = currentAirport();
    if (!airport || airport === last) return;
    const hadOne = last !== undefined;
    last = airport;
    if (!hadOne || !isEligible() || now() >= deadline || now() - lastTick < MIN_PAUSE_MS) return;
    lastTick = now();
    haptics.selectionChanged().catch(() => undefined); // a device without it
  }
  /** What moves the cards now is the page, not the user. */
  function forget(): void {
    deadline = 0;
    pointer = undefined;
    last = currentAirport();
  }

  const leaving = new AbortController();
  const options = { capture: true, passive: true, signal: leaving.signal };
  for (const type of ['pointerdown', 'click', 'wheel', 'keydown']) document.addEventListener(type, onInput, options);
  for (const type of ['pointermove', 'pointerup', 'pointercancel']) document.addEventListener(type, onPointer, options);
  strip.addEventListener('scroll', onScroll, options);
  document.addEventListener('airport-home-page-change', forget, options);
  onVisibilityChange(forget, leaving.signal);
  const observer = new MutationObserver(onCurrentChange);
  observer.observe(strip, { subtree: true, attributes: true, attributeFilter: ['aria-current'] });
  window.addEventListener(
    'pagehide',
    () => {
      leaving.abort();
      observer.disconnect();
    },
    { once: true },
  );
}
