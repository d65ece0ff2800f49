import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { loadInTurn } from '../../runtime/page/picture-turn';
import { bindAirportPhotos } from './airport-photos';
import { createCardMarker } from './card-marker';
import { createCardTickSound } from './card-tick-sound';

export { bindAirportPhotos } from './airport-photos';
export { bindCardHaptics } from './card-haptics';

const DRAG_PX = 6; // less is a click
const WHEEL_REST_MS = 200;
const WHEEL_LINE_PX = 16;

/** Where a key leads from a card, as an index that is then held within the strip. */
const KEY_STEPS: Record<string, (index: number) => number> = {
  ArrowRight: (index) => index + 1,
  ArrowLeft: (index) => index - 1,
  Home: () => 0,
  End: () => Number.POSITIVE_INFINITY,
};

export type AirportCardsOptions = {
  document?: Document;
  matchMedia?: typeof window.matchMedia;
  ResizeObserver?: typeof globalThis.ResizeObserver;
  MutationObserver?: typeof globalThis.MutationObserver;
  raf?: typeof requestAnimationFrame;
  caf?: typeof cancelAnimationFrame;
};

/** The strip of airport cards over the map. The card that rests at its start leads marker, picture and tick. */
export function bindAirportCards({
  document = globalThis.document,
  matchMedia = (query) => window.matchMedia(query),
  ResizeObserver = globalThis.ResizeObserver,
  MutationObserver = globalThis.MutationObserver,
  raf = (callback) => requestAnimationFrame(callback),
  caf = (frame) => cancelAnimationFrame(frame),
}: AirportCardsOptions = {}): { dispose(): void } | undefined {
  const strip = document.getElementById('airport-card-track');
  const cards = [...(strip?.querySelectorAll<HTMLElement>('.airport-card') ?? [])];
  const first = cards[0];
  if (!strip || !first) return undefined;

  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  const marker = createCardMarker({ document, isCalm: () => calm.matches });
  const photos = bindAirportPhotos({ document, matchMedia, MutationObserver });
  const ticks = createCardTickSound({ document });
  const mapAirports = [...document.querySelectorAll<SVGElement>('[data-map-airport], [data-upcoming-airport]')];

  let current: HTMLElement | undefined;
  let hasPhotos = false;
  let frame = 0;
  let drag: { pointer: number; x: number; scroll: number; moved: boolean } | undefined;
  let suppressClick = false;
  let wheelTimer: ReturnType<typeof setTimeout> | undefined;
  let disposed = false;

  const offsetOf = (card: HTMLElement) => card.offsetLeft - first.offsetLeft;

  function nearestCard(): HTMLElement {
    const offset = strip!.scrollLeft;
    let nearest = first!;
    let min = Number.POSITIVE_INFINITY;
    for (const card of cards) {
      const distance = Math.abs(offsetOf(card) - offset);
      if (distance >= min) continue;
      nearest = card;
      min = distance;
    }
    return nearest;
  }

  function select(card: HTMLElement): void {
    current = card;
    if (hasPhotos) photos.select(card);
    ticks.move(cards.indexOf(card));
    for (const one of cards) {
      one.classList.toggle('is-current', one === card);
      if (one === card) one.setAttribute('aria-current', 'true');
      else one.removeAttribute('aria-current');
    }
    for (const airport of mapAirports) {
      const { mapAirport = airport.dataset['upcomingAirport'] } = airport.dataset;
      airport.classList.toggle('is-card-current', mapAirport === card.dataset['cardAirport']);
    }
    marker.swap(card);
  }

  function update(): void {
    caf(frame);
    frame = 0;
    const card = nearestCard();
    if (card !== current) select(card);
    marker.place();
  }
  function schedule(): void {
    if (!disposed) frame ||= raf(update);
  }

  function scrollToCard(card: HTMLElement): void {
    strip!.scrollTo({ left: offsetOf(card), behavior: calm.matches ? 'auto' : 'smooth' });
  }
  function snap(): void {
    update();
    scrollToCard(current!);
  }

  // ── Mouse: touch and pen scroll by themselves ──

  function onPointerDown(event: PointerEvent): void {
    ticks.arm(event);
    if (event.pointerType !== 'mouse' || event.button !== 0) return;
    drag = { pointer: event.pointerId, x: event.clientX, scroll: strip!.scrollLeft, moved: false };
    suppressClick = false;
  }
  function onPointerMove(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointer) return;
    const travel = event.clientX - drag.x;
    if (!drag.moved) {
      if (Math.abs(travel) < DRAG_PX) return;
      drag.moved = true;
      strip!.classList.add('is-dragging');
      strip!.setPointerCapture?.(event.pointerId);
    }
    event.preventDefault();
    strip!.scrollLeft = drag.scroll - travel;
  }
  function endDrag(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointer) return;
    const { pointer, moved } = drag;
    drag = undefined;
    suppressClick = moved;
    if (strip!.hasPointerCapture?.(pointer)) strip!.releasePointerCapture(pointer);
    strip!.classList.remove('is-dragging');
    if (moved) snap();
  }
  /** The click that ends a drag must not open an airport. One from the keyboard has no clicks to count. */
  function onClick(event: MouseEvent): void {
    if (!suppressClick || event.detail === 0) return;
    suppressClick = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  // ── Wheel and keys ──

  function onWheel(event: WheelEvent): void {
    ticks.arm(event);
    if (event.ctrlKey || event.defaultPrevented) return;
    const { deltaX, deltaY, deltaMode } = event;
    const unit =
      deltaMode === 1 /* lines */ ? WHEEL_LINE_PX : deltaMode === 2 /* pages */ ? Math.max(1, strip!.clientWidth) : 1;
    const delta = (Math.abs(deltaX) >= Math.abs(deltaY) ? deltaX : deltaY) * unit;
    const range = strip!.scrollWidth - strip!.clientWidth;
    const offset = Math.max(0, Math.min(strip!.scrollLeft + delta, range));
    if (!delta || offset === strip!.scrollLeft) return;
    event.preventDefault();
    strip!.classList.add('is-wheeling');
    clearTimeout(wheelTimer);
    wheelTimer = setTimeout(settleWheel, WHEEL_REST_MS);
    strip!.scrollLeft = offset;
    schedule();
  }
  function settleWheel(): void {
    wheelTimer = undefined;
    update();
    strip!.classList.remove('is-wheeling');
    scrollToCard(current!);
  }

  function onKeyDown(event: KeyboardEvent): void {
    ticks.arm(event);
    const index = cards.indexOf((event.target as Element).closest<HTMLElement>('.airport-card')!);
    const step = Object.hasOwn(KEY_STEPS, event.key) ? KEY_STEPS[event.key] : undefined;
    if (!step || index < 0 || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    const card = cards[Math.max(0, Math.min(step(index), cards.length - 1))]!;
    card.focus({ preventScroll: true });
    scrollToCard(card);
  }
  function onFocus(event: FocusEvent): void {
    const card = (event.target as Element).closest<HTMLElement>('.airport-card');
    if (card && !drag) scrollToCard(card);
  }

  function onScrollEnd(): void {
    if (wheelTimer === undefined && !drag) update();
  }
  function followSight(seen: boolean): void {
    marker.setPaused(!seen, current);
    if (seen) schedule();
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  strip.addEventListener('pointerdown', onPointerDown, { signal });
  document.addEventListener('pointermove', onPointerMove, { signal });
  for (const type of ['pointerup', 'pointercancel'] as const) document.addEventListener(type, endDrag, { signal });
  strip.addEventListener('lostpointercapture', endDrag, { signal });
  strip.addEventListener('click', onClick, { signal, capture: true });
  strip.addEventListener('dragstart', (event) => event.preventDefault(), { signal });
  strip.addEventListener('wheel', onWheel, { signal, passive: false });
  strip.addEventListener('keydown', onKeyDown, { signal });
  strip.addEventListener('focusin', onFocus, { signal });
  strip.addEventListener('scroll', schedule, { signal, passive: true });
  strip.addEventListener('scrollend', onScrollEnd, { signal });
  onVisibilityChange(followSight, signal, document);

  const sizes = new ResizeObserver(schedule);
  for (const element of [strip, document.getElementById('island-map'), document.getElementById('map-hud')])
    if (element) sizes.observe(element);
  const picture = document.getElementById('island-picture');
  const mapMotion = new MutationObserver(schedule);
  if (picture) mapMotion.observe(picture, { attributes: true, attributeFilter: ['viewBox'] });
  void document.fonts?.ready.then(schedule);
  schedule();
  loadInTurn(() => {
    hasPhotos = !disposed;
    if (hasPhotos && current) photos.select(current);
  }, 'map');

  function dispose(): void {
    disposed = true;
    drag = undefined;
    clearTimeout(wheelTimer);
    strip!.classList.remove('is-dragging', 'is-wheeling');
    leaving.abort();
    photos.dispose();
    ticks.dispose();
    marker.dispose();
    sizes.disconnect();
    mapMotion.disconnect();
    caf(frame);
  }
  return { dispose };
}
