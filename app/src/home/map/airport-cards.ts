/*
 * Keeps a horizontal strip of airport cards, the marked airport on the map, the tag, the photo and
 * the tick sound in step. The scroll position of the strip decides everything: dragging, wheel,
 * keys and focus just move it, and an update, at most one per frame, then selects the card nearest
 * to the start. Selecting passes the card on to the photos, the sound and the marker. Photos wait
 * until the visible pictures have had their turn. `dispose` ends all of this, including callbacks
 * that arrive later.
 */
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { loadAfterVisiblePictures } from '../../runtime/page/picture-turn';
import { bindAirportPhotos } from './airport-photos';
import { createCardMarker } from './card-marker';
import { createCardTickSound } from './card-tick-sound';

export { bindAirportPhotos } from './airport-photos';
export { bindCardHaptics } from './card-haptics';

const MIN_DRAG_PX = 6; // shorter mouse movements are clicks
/**
 * The strip snaps to a card once no wheel event has moved it for this long.
 */
const WHEEL_SETTLE_MS = 200;
/**
 * Some mice report lines instead of pixels: 3 lines become 48 px.
 */
const WHEEL_LINE_PX = 16;

/** By how many cards a key moves the focus. The first and the last card are the limits. */
const KEY_MOVES: Readonly<Record<string, number | undefined>> = {
  ArrowRight: 1,
  ArrowLeft: -1,
  Home: Number.NEGATIVE_INFINITY,
  End: Number.POSITIVE_INFINITY,
};

/** Returns the larger one of a wheel event's two movements, in pixels. */
function wheelDistancePx({ deltaX, deltaY, deltaMode }: WheelEvent, pageWidthPx: number): number {
  // The sign is kept, so 3 across and −40 down give −40. A plain vertical wheel thus moves the
  // strip sideways.
  const distance = Math.abs(deltaX) >= Math.abs(deltaY) ? deltaX : deltaY;
  if (deltaMode === WheelEvent.DOM_DELTA_LINE) return distance * WHEEL_LINE_PX;
  if (deltaMode === WheelEvent.DOM_DELTA_PAGE) return distance * Math.max(1, pageWidthPx);
  return distance;
}

/**
 * Replacements for browser features, for example in tests. `raf` and `caf` belong together,
 * because one cancels the frames of the other.
 */
export type AirportCardsOptions = {
  document?: Document;
  matchMedia?: typeof window.matchMedia;
  ResizeObserver?: typeof globalThis.ResizeObserver;
  MutationObserver?: typeof globalThis.MutationObserver;
  raf?: typeof requestAnimationFrame;
  caf?: typeof cancelAnimationFrame;
};

/** Binds the strip of airport cards over the map. The card at its start determines the marked airport and the photo. */
export function bindAirportCards({
  document = globalThis.document,
  matchMedia = (query) => window.matchMedia(query),
  ResizeObserver = globalThis.ResizeObserver,
  MutationObserver = globalThis.MutationObserver,
  raf: requestFrame = (callback) => requestAnimationFrame(callback),
  caf: cancelFrame = (frame) => cancelAnimationFrame(frame),
}: AirportCardsOptions = {}): { dispose(): void } | undefined {
  const strip = document.getElementById('airport-card-track');
  const cards = [...(strip?.querySelectorAll<HTMLElement>('.airport-card') ?? [])];
  const first = cards[0];
  // Without a strip or cards nothing has been bound yet, so there is nothing to dispose of.
  if (!strip || !first) return undefined;

  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)');
  const marker = createCardMarker({ document, prefersReducedMotion: () => reducedMotion.matches });
  const photos = bindAirportPhotos({ document, matchMedia, MutationObserver });
  const {
    arm: resumeAudioOnInput,
    move: playTicksForPassedCards,
    dispose: disposeTickSound,
  } = createCardTickSound({ document });
  const mapAirports = [...document.querySelectorAll<SVGElement>('[data-map-airport], [data-upcoming-airport]')];

  // Stays undefined until the first update has run.
  let current: HTMLElement | undefined;
  let mayLoadPhotos = false;
  // The pending animation frame, or 0 if there is none.
  let frame = 0;
  // Set from a mouse press until its release. `hasMoved` separates a drag from a press that may
  // still be a click.
  let drag: { pointerId: number; startX: number; startScroll: number; hasMoved: boolean } | undefined;
  let suppressClick = false;
  // Defined only while the wheel is turning. `onScrollEnd` relies on this.
  let wheelTimer: ReturnType<typeof setTimeout> | undefined;
  let disposed = false;

  // Measured from the first card, so space before it does not count and its own offset is 0.
  const cardOffset = (card: HTMLElement) => card.offsetLeft - first.offsetLeft;

  function nearestCard(): HTMLElement {
    const offset = strip!.scrollLeft;
    let nearest = first!;
    let minDistance = Number.POSITIVE_INFINITY;
    for (const card of cards) {
      const distance = Math.abs(cardOffset(card) - offset);
      // On a tie the earlier card wins: with cards at 0 and 238, a scroll of 119 px selects the
      // first.
      if (distance >= minDistance) continue;
      nearest = card;
      minDistance = distance;
    }
    return nearest;
  }

  function selectCard(card: HTMLElement): void {
    current = card;
    if (mayLoadPhotos) photos.select(card);
    playTicksForPassedCards(cards.indexOf(card));
    for (const other of cards) {
      other.classList.toggle('is-current', other === card);
      if (other === card) other.setAttribute('aria-current', 'true');
      else other.removeAttribute('aria-current');
    }
    for (const airport of mapAirports) {
      const icao = airport.dataset['mapAirport'] ?? airport.dataset['upcomingAirport'];
      airport.classList.toggle('is-card-current', icao === card.dataset['cardAirport']);
    }
    marker.switchTo(card);
  }

  /** Selects the card nearest to the start of the strip's visible part, and returns it. */
  function selectNearestCard(): HTMLElement {
    // This also runs outside a frame, when snapping. Cancelling avoids a second update, and
    // without the reset to 0 `scheduleUpdate` would never request a frame again.
    cancelFrame(frame);
    frame = 0;
    const card = nearestCard();
    if (card !== current) selectCard(card);
    // Needed even for the same card, because the map may have changed its size or view.
    marker.updatePosition();
    return card;
  }
  function scheduleUpdate(): void {
    if (!disposed && !frame) frame = requestFrame(selectNearestCard);
  }

  function scrollToCard(card: HTMLElement): void {
    strip!.scrollTo({ left: cardOffset(card), behavior: reducedMotion.matches ? 'auto' : 'smooth' });
  }
  function snapToNearestCard(): void {
    scrollToCard(selectNearestCard());
  }

  // ── Mouse drag (touch and pen scroll natively) ──

  function onPointerDown(event: PointerEvent): void {
    // Comes before the filter, so that touch and pen enable the sound too.
    resumeAudioOnInput(event);
    if (event.pointerType !== 'mouse' || event.button !== 0) return;
    drag = { pointerId: event.pointerId, startX: event.clientX, startScroll: strip!.scrollLeft, hasMoved: false };
    // A drag is not always followed by a click. A flag left over from one would swallow the next
    // real click.
    suppressClick = false;
  }
  function onPointerMove(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointerId) return;
    const travel = event.clientX - drag.startX;
    if (!drag.hasMoved) {
      if (Math.abs(travel) < MIN_DRAG_PX) return;
      drag.hasMoved = true;
      strip!.classList.add('is-dragging');
      // Captured only once it is a drag, so a plain press is left to the link in the card.
      strip!.setPointerCapture?.(event.pointerId);
    }
    event.preventDefault();
    // Counts from the start of the drag, not from the last event: from 300 to 100 the travel is
    // −200, which scrolls 200 px forward.
    strip!.scrollLeft = drag.startScroll - travel;
  }
  function endDrag(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointerId) return;
    const { pointerId, hasMoved } = drag;
    // Cleared before the capture is released, because that fires `lostpointercapture`, which calls
    // this method again.
    drag = undefined;
    suppressClick = hasMoved;
    if (strip!.hasPointerCapture?.(pointerId)) strip!.releasePointerCapture(pointerId);
    strip!.classList.remove('is-dragging');
    if (hasMoved) snapToNearestCard();
  }
  /** Ignores the click that ends a drag, because it would open an airport. */
  function ignoreClickAfterDrag(event: MouseEvent): void {
    const isByKeyboard = event.detail === 0;
    if (!suppressClick || isByKeyboard) return;
    suppressClick = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  // ── Wheel and keys ──

  function onWheel(event: WheelEvent): void {
    resumeAudioOnInput(event);
    // With Ctrl the wheel zooms the page.
    if (event.ctrlKey || event.defaultPrevented) return;
    const distance = wheelDistancePx(event, strip!.clientWidth);
    const maxOffset = strip!.scrollWidth - strip!.clientWidth;
    const offset = Math.max(0, Math.min(strip!.scrollLeft + distance, maxOffset));
    // At either end of the strip the event stays untouched, so the page itself can scroll.
    if (!distance || offset === strip!.scrollLeft) return;
    event.preventDefault();
    strip!.classList.add('is-wheeling');
    clearTimeout(wheelTimer);
    wheelTimer = setTimeout(snapAfterWheel, WHEEL_SETTLE_MS);
    strip!.scrollLeft = offset;
    scheduleUpdate();
  }
  function snapAfterWheel(): void {
    wheelTimer = undefined;
    const card = selectNearestCard();
    strip!.classList.remove('is-wheeling');
    scrollToCard(card);
  }

  function onKeyDown(event: KeyboardEvent): void {
    resumeAudioOnInput(event);
    const index = cards.indexOf((event.target as Element).closest<HTMLElement>('.airport-card')!);
    // `hasOwn` keeps names inherited from Object.prototype from counting as keys.
    const move = Object.hasOwn(KEY_MOVES, event.key) ? KEY_MOVES[event.key] : undefined;
    // Combinations such as Alt and an arrow key belong to the browser. The index is −1 if the
    // event came from outside a card.
    if (move === undefined || index < 0 || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    // The infinite moves end up at the limits: from card 2, Home gives 0 and End the last index.
    const card = cards[Math.max(0, Math.min(index + move, cards.length - 1))]!;
    // The browser's own scrolling would compete with the one that follows.
    card.focus({ preventScroll: true });
    scrollToCard(card);
  }
  function onFocus(event: FocusEvent): void {
    const card = (event.target as Element).closest<HTMLElement>('.airport-card');
    // A mouse press focuses the card too. Scrolling then would pull the strip away from under the
    // pointer.
    if (card && !drag) scrollToCard(card);
  }

  function onScrollEnd(): void {
    // While the wheel or a drag is active, their own ending selects the card.
    if (wheelTimer === undefined && !drag) selectNearestCard();
  }
  function updateForVisibility(isVisible: boolean): void {
    marker.setPaused(!isVisible, current);
    if (isVisible) scheduleUpdate();
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  strip.addEventListener('pointerdown', onPointerDown, { signal });
  // On the document, so a drag goes on when the mouse leaves the strip.
  document.addEventListener('pointermove', onPointerMove, { signal });
  for (const type of ['pointerup', 'pointercancel'] as const) document.addEventListener(type, endDrag, { signal });
  strip.addEventListener('lostpointercapture', endDrag, { signal });
  strip.addEventListener('click', ignoreClickAfterDrag, { signal, capture: true });
  // The browser's own dragging of a link or picture would cut off the pointer events.
  strip.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
  // A passive listener could not call `preventDefault`.
  strip.addEventListener('wheel', onWheel, { signal, passive: false });
  strip.addEventListener('keydown', onKeyDown, { signal });
  strip.addEventListener('focusin', onFocus, { signal });
  strip.addEventListener('scroll', scheduleUpdate, { signal, passive: true });
  strip.addEventListener('scrollend', onScrollEnd, { signal });
  onVisibilityChange(updateForVisibility, signal, document);

  const sizeObserver = new ResizeObserver(scheduleUpdate);
  for (const element of [strip, document.getElementById('island-map'), document.getElementById('map-hud')])
    if (element) sizeObserver.observe(element);
  const picture = document.getElementById('island-picture');
  // A new `viewBox` moves the airports on the screen without any change in size.
  const viewBoxObserver = new MutationObserver(scheduleUpdate);
  if (picture) viewBoxObserver.observe(picture, { attributes: true, attributeFilter: ['viewBox'] });
  // Cards can change their width when the fonts arrive.
  void document.fonts?.ready.then(scheduleUpdate);
  scheduleUpdate();
  loadAfterVisiblePictures(() => {
    // This can be called after `dispose`, and must not start a download then.
    mayLoadPhotos = !disposed;
    // The card selected in the meantime was not passed to the photos, so that is made up for here.
    if (mayLoadPhotos && current) photos.select(current);
  }, 'map');

  function dispose(): void {
    // Set first, because the callbacks for fonts and pictures cannot be cancelled and check this
    // instead.
    disposed = true;
    drag = undefined;
    clearTimeout(wheelTimer);
    strip!.classList.remove('is-dragging', 'is-wheeling');
    listeners.abort();
    photos.dispose();
    disposeTickSound();
    marker.dispose();
    sizeObserver.disconnect();
    viewBoxObserver.disconnect();
    cancelFrame(frame);
  }
  return { dispose };
}
