import { watchViewportResize } from '../../runtime/page/page-utilities';

export type StickyBarOptions = {
  scroller: HTMLElement;
  /** Returns the group of buttons that sticks to the top. A function, because the page may replace the element. */
  bar: () => HTMLElement | null;
  /** Returns an element without height, directly before the bar. It shows where the bar would be without sticking. */
  anchor: () => HTMLElement | null;
  isShown?: () => boolean;
  /** Called after each check, for other updates that depend on the scroll offset. */
  afterCheck?: () => void;
};

/** Adds the class `is-stuck` to a group of buttons while it sticks to the top of its scroller. */
export function watchStickyBar({ scroller, anchor, bar, isShown = () => true, afterCheck }: StickyBarOptions) {
  const listeners = new AbortController();
  let frame = 0;

  function updateStuckClass(): void {
    frame = 0;
    const anchorElement = anchor();
    const isStuck =
      anchorElement !== null &&
      !scroller.inert &&
      isShown() &&
      scroller.scrollTop > 0 &&
      anchorElement.getBoundingClientRect().top < scroller.getBoundingClientRect().top + scroller.clientTop - 0.5;
    bar()?.classList.toggle('is-stuck', isStuck);
    afterCheck?.();
  }
  function scheduleCheck(): void {
    if (!listeners.signal.aborted && !frame) frame = requestAnimationFrame(updateStuckClass);
  }

  const stopWatchingSize = watchViewportResize(scroller, scheduleCheck);
  scroller.addEventListener('scroll', scheduleCheck, { signal: listeners.signal, passive: true });
  void document.fonts?.ready.then(scheduleCheck);

  return {
    scheduleCheck,
    dispose() {
      listeners.abort();
      stopWatchingSize();
      cancelAnimationFrame(frame);
    },
  };
}
