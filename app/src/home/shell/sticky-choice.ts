import { watchViewportResize } from '../../runtime/page/page-utilities';

export type StickyChoiceOptions = {
  scroller: HTMLElement;
  /** An element without height, and after it the one that sticks to the top. Both may come and go. */
  anchor: () => HTMLElement | null;
  choice: () => HTMLElement | null;
  isShown?: () => boolean;
  /** For whatever else depends on how far the page is scrolled. */
  onCheck?: () => void;
};

/** Marks a choice that has stuck to the top of its scroller, so that it can stand out from what passes below. */
export function watchStickyChoice({ scroller, anchor, choice, isShown = () => true, onCheck }: StickyChoiceOptions) {
  const listeners = new AbortController();
  let frame = 0;

  function updateStuck(): void {
    frame = 0;
    const anchorElement = anchor();
    const isStuck =
      anchorElement !== null &&
      !scroller.inert &&
      isShown() &&
      scroller.scrollTop > 0 &&
      anchorElement.getBoundingClientRect().top < scroller.getBoundingClientRect().top + scroller.clientTop - 0.5;
    choice()?.classList.toggle('is-stuck', isStuck);
    onCheck?.();
  }
  function scheduleCheck(): void {
    if (!listeners.signal.aborted) frame ||= requestAnimationFrame(updateStuck);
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
