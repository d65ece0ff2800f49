/*
 * Touch handlers measure how far a finger pulls the flights page down and give a strip below the
 * inline search a height to match. A pull released far enough, or a press of the button, ends in
 * the same `refresh()`, which asks either the search or the board for new flights and shows the
 * outcome in that strip. The handlers share a few variables about the current gesture, and
 * `reset()` returns these and the strip to rest, also before a new pull or refresh begins. While
 * `isUpdating` is set, touches are ignored and a second refresh does not start.
 */
import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { RefreshOutcome } from '../flights/board';

/**
 * Compared with the height of the strip, not with the way of the finger. With a resistance of
 * 0.48, a finger that moves 133 px gives 63.8, which is too little, and 134 px gives 64.3, which
 * is enough.
 */
const REFRESH_DISTANCE_PX = 64;
const MAX_DISTANCE_PX = 100;
const RESISTANCE = 0.48;
const MIN_GESTURE_PX = 10;
const MAX_UPWARD_PX = 8;
const MAX_TOP_SCROLL_PX = 1; // Up to this offset, the page counts as being at its top: browsers may report fractions.
const RESULT_SHOWN_MS = 1400;

const FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="slider"]';
const CONTROLS = 'button, a, summary, label, [role="button"]';
const FLIGHTS = '.home-flight, .app-national-flight, .app-runway-card';

/**
 * `satisfies` makes the compiler reject this table if a status of `RefreshOutcome` has no entry,
 * so the lookup in `refresh()` finds one for each declared status.
 */
const OUTCOMES = {
  updated: { icon: 'check', text: '航班已更新' },
  stale: { icon: 'warning', text: '來源更新延遲，顯示最近成功班表' },
  partial: { icon: 'warning', text: '已更新，部分機場暫時無法連線' },
  unavailable: { icon: 'warning', text: '來源暫無可用班表，稍後自動重試' },
  failed: { icon: 'warning', text: '更新失敗，請確認連線後重試' },
  cancelled: { icon: 'check', text: '已取消更新' },
} satisfies Record<RefreshOutcome['status'], { icon: string; text: string }>;

export type PullRefreshOptions = {
  refreshBoard: () => Promise<RefreshOutcome>;
  refreshSearch: () => Promise<RefreshOutcome>;
};

/**
 * Refreshes the flights when the user pulls the page down from its top, or presses the button that is added there.
 * Briefly shows whether that succeeded.
 */
export function bindFlightPullRefresh({ refreshBoard, refreshSearch }: PullRefreshOptions): void {
  const { dataset } = document.documentElement;
  const page = document.getElementById('app-flights-page')!;
  const field = document.getElementById('national-flight-search') as HTMLInputElement;
  // The button added below takes over from these two, which stay in the document but can no longer
  // be seen or reached with the Tab key.
  for (const id of ['refresh-board', 'refresh-national-search']) {
    const replaced = document.getElementById(id)!;
    replaced.hidden = true;
    replaced.tabIndex = -1;
  }
  page
    .querySelector('.app-inline-flight-search')!
    .insertAdjacentHTML(
      'afterend',
      `<div class="app-flight-refresh" role="status" aria-live="polite" aria-atomic="true"><span class="app-flight-refresh-glyph" aria-hidden="true"></span><span></span></div><button type="button" class="app-flight-refresh-action text-button" aria-label="更新航班，也可在頁面頂端下拉更新">更新航班</button>`,
    );
  const strip = page.querySelector<HTMLElement>('.app-flight-refresh')!;
  // Relies on the order of the two spans in the markup above: first the icon, then the text.
  const [iconElement, textElement] = strip.children as unknown as [HTMLElement, HTMLElement];
  const button = page.querySelector<HTMLButtonElement>('.app-flight-refresh-action')!;

  let touchStart: { x: number; y: number; id: number } | undefined;
  let distance = 0;
  let isDragging = false;
  let isUpdating = false;
  let disposed = false;
  let resetTimer: ReturnType<typeof setTimeout> | undefined;
  // The inline `overflow-anchor` from before the pull. Undefined means that there is nothing to
  // restore, so `reset()` leaves the style alone.
  let previousAnchoring: string | undefined;

  const isFlightsPageInFront = () =>
    dataset['homePage'] === 'flights' &&
    dataset['flightDetail'] !== 'true' &&
    !dataset['contextPage'] &&
    isPageVisible() &&
    !document.querySelector('dialog[open]');

  function showHint(icon: string, message: string): void {
    if (iconElement.dataset['icon'] !== icon) iconElement.innerHTML = ctaIcon(icon);
    iconElement.dataset['icon'] = icon;
    setText(textElement, message);
  }
  function setHeight(height: number): void {
    strip.style.height = `${height}px`;
  }

  function reset(): void {
    clearTimeout(resetTimer);
    touchStart = undefined;
    distance = 0;
    isDragging = false;
    strip.classList.remove('is-dragging', 'is-ready', 'is-updating');
    setHeight(0);
    if (previousAnchoring !== undefined) page.style.setProperty('overflow-anchor', previousAnchoring);
    previousAnchoring = undefined;
  }

  // Fields are ruled out first, even inside a flight card, because dragging there selects text or
  // moves a slider. Other controls block a pull too, unless they are in or around a flight card:
  // such cards fill much of the list, and a pull must be able to start on them.
  function canStartAt(target: EventTarget | null): boolean {
    if (!(target instanceof Element) || target.closest(FIELDS)) return false;
    return !target.closest(CONTROLS) || target.closest(FLIGHTS) !== null;
  }

  function onTouchStart({ touches, target }: TouchEvent): void {
    const isAtTop = page.scrollTop <= MAX_TOP_SCROLL_PX;
    if (isUpdating || !isFlightsPageInFront() || touches.length !== 1 || !isAtTop || !canStartAt(target)) return;
    // Must come before the style is read: it stops the timer of an earlier result, which would
    // otherwise end this pull, and puts back a saved `overflow-anchor`, so that 'none' is not
    // saved as the page's own value.
    reset();
    previousAnchoring = page.style.getPropertyValue('overflow-anchor');
    page.style.setProperty('overflow-anchor', 'none'); // otherwise the browser scrolls the page when the strip grows
    showHint('down', '下拉以更新航班');
    const [{ clientX: x, clientY: y, identifier: id }] = touches as unknown as [Touch];
    touchStart = { x, y, id };
  }

  /** `horizontalPx` is a distance without direction, `verticalPx` is positive downwards. */
  function classifyMove(horizontalPx: number, verticalPx: number): 'pull' | 'undecided' | 'other gesture' {
    // Once the strip follows the finger, moving sideways or back up no longer ends the pull. It
    // only changes the height.
    if (isDragging) return 'pull';
    // For example, 12 px sideways and 5 px down is another gesture, 6 px sideways and 4 px down is
    // still undecided, and 3 px sideways and 5 px down is a pull.
    if ((horizontalPx > MIN_GESTURE_PX && horizontalPx > Math.abs(verticalPx)) || verticalPx < -MAX_UPWARD_PX)
      return 'other gesture';
    return verticalPx > 0 && verticalPx >= horizontalPx ? 'pull' : 'undecided';
  }

  function onTouchMove(event: TouchEvent): void {
    if (!touchStart || isUpdating) return;
    const { touches, cancelable } = event;
    const touch = touches[0]!;
    const isSameTouch = touches.length === 1 && touch.identifier === touchStart.id;
    const canPull = isSameTouch && isFlightsPageInFront() && page.scrollTop <= MAX_TOP_SCROLL_PX;
    const dy = touch.clientY - touchStart.y;
    const gesture = canPull ? classifyMove(Math.abs(touch.clientX - touchStart.x), dy) : 'other gesture';
    if (gesture === 'undecided') return;
    // An event that cannot be cancelled means that the browser is already scrolling, so the pull
    // is given up.
    if (gesture === 'other gesture' || !cancelable) {
      reset();
      return;
    }
    // Called from the first move that counts as a pull, although the strip appears only after 10
    // px. Otherwise the browser could start to scroll in the meantime.
    event.preventDefault();
    if (isDragging || dy >= MIN_GESTURE_PX) updatePull(dy);
  }

  function updatePull(dy: number): void {
    isDragging = true;
    // A finger above its starting point gives 0, and from about 209 px downwards the strip stays
    // at 100 px.
    distance = Math.min(Math.max(dy * RESISTANCE, 0), MAX_DISTANCE_PX);
    const isReady = distance >= REFRESH_DISTANCE_PX;
    strip.classList.add('is-dragging');
    strip.classList.toggle('is-ready', isReady);
    setHeight(distance);
    setText(textElement, isReady ? '放開以更新航班' : '下拉以更新航班');
  }

  function onTouchEnd(): void {
    if (isUpdating) return;
    if (isDragging && distance >= REFRESH_DISTANCE_PX) void refresh();
    else reset();
  }

  function onTouchCancel(): void {
    if (!isUpdating) reset();
  }

  async function refresh(): Promise<void> {
    if (disposed || isUpdating || !isFlightsPageInFront()) return;
    // Stops the timer of the previous result, which could otherwise close the strip during this
    // update.
    reset();
    isUpdating = true;
    button.disabled = true;
    strip.classList.add('is-updating');
    setHeight(REFRESH_DISTANCE_PX);
    showHint('refresh', '正在更新航班…');
    const isSearching = dataset['flightsView'] !== 'all' && field.value.trim() !== '';
    try {
      const { status } = await (isSearching ? refreshSearch() : refreshBoard());
      // After `pagehide` the strip has been reset for good, so a late answer must not fill it
      // again.
      if (!disposed) showHint(OUTCOMES[status].icon, OUTCOMES[status].text);
    } catch (cause) {
      console.error('The flights could not be refreshed', cause);
      if (!disposed) showHint('warning', '更新失敗，請稍後再試');
    }
    isUpdating = false;
    button.disabled = false;
    strip.classList.remove('is-updating');
    if (!disposed) resetTimer = setTimeout(reset, RESULT_SHOWN_MS);
  }

  const listeners = new AbortController();
  const { signal } = listeners;
  // A running update keeps its strip, because `refresh()` closes it itself after showing the
  // result.
  const resetWhenHidden = () => {
    if (!isFlightsPageInFront() && !isUpdating) reset();
  };
  page.addEventListener('touchstart', onTouchStart, { passive: true, signal });
  // `preventDefault()` in `onTouchMove` works only in a listener that is not passive.
  page.addEventListener('touchmove', onTouchMove, { passive: false, signal });
  page.addEventListener('touchend', onTouchEnd, { signal });
  page.addEventListener('touchcancel', onTouchCancel, { signal });
  button.addEventListener('click', () => void refresh(), { signal });
  document.addEventListener('airport-home-page-change', resetWhenHidden, { signal });
  onVisibilityChange(resetWhenHidden, signal);
  window.addEventListener(
    'pagehide',
    () => {
      disposed = true;
      listeners.abort();
      reset();
    },
    { once: true },
  );
}
