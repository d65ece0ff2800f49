import { ctaIcon, setText } from '../../runtime/page/page-utilities';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import type { RefreshOutcome } from '../flights/board';

const READY_PX = 64;
const MAX_LENGTH_PX = 100;
const RESISTANCE = 0.48;
const RECOGNISED_PX = 10;
const UPWARD_PX = 8;
const TOP_PX = 1; // a page that is scrolled further is not at its top
const SHOWN_MS = 1400;

const FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="slider"]';
const CONTROLS = 'button, a, summary, label, [role="button"]';
const FLIGHTS = '.home-flight, .app-national-flight, .app-runway-card';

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

/** Pulling the flights page down from its top, or one button, brings its flights up to date and says how that went. */
export function bindFlightPullRefresh({ refreshBoard, refreshSearch }: PullRefreshOptions): void {
  const { dataset } = document.documentElement;
  const page = document.getElementById('app-flights-page')!;
  const field = document.getElementById('national-flight-search') as HTMLInputElement;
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
  const [glyph, text] = strip.children as unknown as [HTMLElement, HTMLElement];
  const button = page.querySelector<HTMLButtonElement>('.app-flight-refresh-action')!;

  let start: { x: number; y: number; id: number } | undefined;
  let distance = 0;
  let dragging = false;
  let updating = false;
  let disposed = false;
  let resetTimer: ReturnType<typeof setTimeout> | undefined;
  let savedAnchoring: string | undefined;

  const isEnabled = () =>
    dataset['homePage'] === 'flights' &&
    dataset['flightDetail'] !== 'true' &&
    !dataset['contextPage'] &&
    isPageVisible() &&
    !document.querySelector('dialog[open]');

  function show(icon: string, words: string): void {
    if (glyph.dataset['icon'] !== icon) glyph.innerHTML = ctaIcon(icon);
    glyph.dataset['icon'] = icon;
    setText(text, words);
  }
  function setHeight(height: number): void {
    strip.style.height = `${height}px`;
  }

  function reset(): void {
    clearTimeout(resetTimer);
    start = undefined;
    distance = 0;
    dragging = false;
    strip.classList.remove('is-dragging', 'is-ready', 'is-updating');
    setHeight(0);
    if (savedAnchoring !== undefined) page.style.setProperty('overflow-anchor', savedAnchoring);
    savedAnchoring = undefined;
  }

  function canStartAt(target: EventTarget | null): boolean {
    if (!(target instanceof Element) || target.closest(FIELDS)) return false;
    return !target.closest(CONTROLS) || target.closest(FLIGHTS) !== null;
  }

  function onTouchStart({ touches, target }: TouchEvent): void {
    if (updating || !isEnabled() || touches.length !== 1 || page.scrollTop > TOP_PX || !canStartAt(target)) return;
    reset();
    savedAnchoring = page.style.getPropertyValue('overflow-anchor');
    page.style.setProperty('overflow-anchor', 'none'); // else the growing strip scrolls the page away
    show('down', '下拉以更新航班');
    const [{ clientX: x, clientY: y, identifier: id }] = touches as unknown as [Touch];
    start = { x, y, id };
  }

  /** What a move of the finger means: a pull, nothing yet, or another gesture. */
  function readMove(dx: number, dy: number): 'pull' | 'wait' | 'other' {
    if (dragging) return 'pull';
    if ((dx > RECOGNISED_PX && dx > Math.abs(dy)) || dy < -UPWARD_PX) return 'other';
    return dy > 0 && dy >= dx ? 'pull' : 'wait';
  }

  function onTouchMove(event: TouchEvent): void {
    if (!start || updating) return;
    const { touches, cancelable } = event;
    const touch = touches[0]!;
    const isSame = touches.length === 1 && touch.identifier === start.id && isEnabled() && page.scrollTop <= TOP_PX;
    const dy = touch.clientY - start.y;
    const meaning = isSame ? readMove(Math.abs(touch.clientX - start.x), dy) : 'other';
    if (meaning === 'wait') return;
    if (meaning === 'other' || !cancelable) {
      reset();
      return;
    }
    event.preventDefault();
    if (dragging || dy >= RECOGNISED_PX) drag(dy);
  }

  function drag(dy: number): void {
    dragging = true;
    distance = Math.min(Math.max(dy * RESISTANCE, 0), MAX_LENGTH_PX);
    const ready = distance >= READY_PX;
    strip.classList.add('is-dragging');
    strip.classList.toggle('is-ready', ready);
    setHeight(distance);
    setText(text, ready ? '放開以更新航班' : '下拉以更新航班');
  }

  function onTouchEnd(): void {
    if (updating) return;
    if (dragging && distance >= READY_PX) void refresh();
    else reset();
  }

  async function refresh(): Promise<void> {
    if (disposed || updating || !isEnabled()) return;
    reset();
    updating = true;
    button.disabled = true;
    strip.classList.add('is-updating');
    setHeight(READY_PX);
    show('refresh', '正在更新航班…');
    const searching = dataset['flightsView'] !== 'all' && field.value.trim() !== '';
    try {
      const { status } = await (searching ? refreshSearch() : refreshBoard());
      if (!disposed) show(OUTCOMES[status].icon, OUTCOMES[status].text);
    } catch (cause) {
      console.error('The flights could not be refreshed', cause);
      if (!disposed) show('warning', '更新失敗，請稍後再試');
    }
    updating = false;
    button.disabled = false;
    strip.classList.remove('is-updating');
    if (!disposed) resetTimer = setTimeout(reset, SHOWN_MS);
  }

  const leaving = new AbortController();
  const { signal } = leaving;
  const resetWhenGone = () => {
    if (!isEnabled() && !updating) reset();
  };
  page.addEventListener('touchstart', onTouchStart, { passive: true, signal });
  page.addEventListener('touchmove', onTouchMove, { passive: false, signal });
  page.addEventListener('touchend', onTouchEnd, { signal });
  page.addEventListener('touchcancel', () => updating || reset(), { signal });
  button.addEventListener('click', () => void refresh(), { signal });
  document.addEventListener('airport-home-page-change', resetWhenGone, { signal });
  onVisibilityChange(resetWhenGone, signal);
  window.addEventListener(
    'pagehide',
    () => {
      disposed = true;
      leaving.abort();
      reset();
    },
    { once: true },
  );
}
