/**
 * Keeps a map of the pages that have not reached their saved offset yet. Each attempt runs in an
 * animation frame, so many changes to the content in a row cause only one. An empty map, the
 * timeout or a gesture ends everything together.
 */
const TIMEOUT_MS = 20_000;
const TOLERANCE_PX = 2;
const GESTURES = ['pointerdown', 'touchstart', 'wheel', 'keydown'];

/**
 * Restores the scroll offsets of pages. While a page is still too short, tries again whenever its content changes, for
 * 20 s at most, or until the user scrolls.
 */
export function restoreScrollOffsets(pages: Record<string, HTMLElement>, offsets: Record<string, unknown>): void {
  const pendingOffsets = new Map<HTMLElement, number>();
  for (const [name, page] of Object.entries(pages)) {
    const offset = offsets[name];
    if (typeof offset === 'number' && Number.isFinite(offset)) pendingOffsets.set(page, Math.max(0, offset));
  }
  const listeners = new AbortController();
  let frame = 0;

  function restorePendingOffsets(): void {
    frame = 0;
    for (const [page, offset] of pendingOffsets) {
      page.scrollTop = offset;
      // The browser limits `scrollTop` to the length of the content. If 800 was set and 300 is
      // read back, the page is still too short and stays in the map.
      if (Math.abs(page.scrollTop - offset) <= TOLERANCE_PX) pendingOffsets.delete(page);
    }
    if (!pendingOffsets.size) stopRestoringScroll();
  }
  function scheduleRestore(): void {
    if (!frame) frame = requestAnimationFrame(restorePendingOffsets);
  }
  function stopRestoringScroll(): void {
    observer.disconnect();
    clearTimeout(timer);
    cancelAnimationFrame(frame);
    listeners.abort();
  }

  const observer = new MutationObserver(scheduleRestore);
  for (const page of Object.values(pages)) observer.observe(page, { childList: true, subtree: true });
  const timer = setTimeout(stopRestoringScroll, TIMEOUT_MS);
  for (const type of GESTURES)
    document.addEventListener(type, stopRestoringScroll, { capture: true, passive: true, signal: listeners.signal });
  // Also needed without any valid offset: the first frame then finds the map empty and cleans up.
  scheduleRestore();
}
