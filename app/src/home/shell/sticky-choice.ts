import { watchViewportResize } from '../../runtime/page/page-utilities';

export type StickyChoiceOptions = {
  scroller: HTMLElement;
  /** An element without height, directly before the sticky one. Both elements may be replaced. */
  anchor: () => HTMLElement | null;
  /** The group of buttons that sticks to the top. */
  choice: () => HTMLElement | null;
  isShown?: () => boolean;
  /** Called after each check, for other updates that depend on the scroll offset. */
  onCheck?: () => void;
};

/** Adds the class `is-stuck` to a group of buttons while it sticks to the top of its scroller. */
export function watchStickyChoice({ scroller, anchor, choice, isShown = () => true, onCheck }: StickyChoiceOptions) {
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
    choice()?.classList.toggle('is-stuck', isStuck);
    onCheck?.();
  }
  function scheduleCheck(): void {
    if (!listeners.signal.aborted) frame ||= requestAnimationFrame(updateStuckClass);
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
