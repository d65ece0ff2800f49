const GIVE_UP_MS = 20_000;
const CLOSE_ENOUGH_PX = 2;
const GESTURES = ['pointerdown', 'touchstart', 'wheel', 'keydown'];

/**
 * Brings pages back to their scroll offsets. A page whose content is still on its way is tried again with every change
 * of its elements, until it is there, time is up, or the user takes over.
 */
export function restoreScrolls(pages: Record<string, HTMLElement>, offsets: Record<string, unknown>): void {
  const waiting = new Map<HTMLElement, number>();
  for (const [name, page] of Object.entries(pages)) {
    const offset = offsets[name];
    if (typeof offset === 'number' && Number.isFinite(offset)) waiting.set(page, Math.max(0, offset));
  }
  const gestures = new AbortController();
  let frame = 0;

  function apply(): void {
    frame = 0;
    for (const [page, offset] of waiting) {
      page.scrollTop = offset;
      if (Math.abs(page.scrollTop - offset) <= CLOSE_ENOUGH_PX) waiting.delete(page);
    }
    if (!waiting.size) stop();
  }
  function schedule(): void {
    frame ||= requestAnimationFrame(apply);
  }
  function stop(): void {
    observer.disconnect();
    clearTimeout(timer);
    cancelAnimationFrame(frame);
    gestures.abort();
  }

  const observer = new MutationObserver(schedule);
  for (const page of Object.values(pages)) observer.observe(page, { childList: true, subtree: true });
  const timer = setTimeout(stop, GIVE_UP_MS);
  for (const type of GESTURES)
    document.addEventListener(type, stop, { capture: true, passive: true, signal: gestures.signal });
  schedule();
}
