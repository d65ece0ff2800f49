import { watchViewportResize } from '../../runtime/page/page-utilities';

export type StickyChoiceOptions = {
  scroller: HTMLElement;
  /** An element without height, and after it the one that sticks to the top. Both may come and go. */
  anchor: () => HTMLElement | null;
  choice: () => HTMLElement | null;
  isShown?: () => boolean;
  /** For whatever else depends on how far the page is scrolled. */
  onLook?: () => void;
};

/** Marks a choice that has stuck to the top of its scroller, so that it can stand out from what passes below. */
export function watchStickyChoice({ scroller, anchor, choice, isShown = () => true, onLook }: StickyChoiceOptions) {
  const leaving = new AbortController();
  let frame = 0;

  function test(): void {
    frame = 0;
    const start = anchor();
    const stuck =
      start !== null &&
      !scroller.inert &&
      isShown() &&
      scroller.scrollTop > 0 &&
      start.getBoundingClientRect().top < scroller.getBoundingClientRect().top + scroller.clientTop - 0.5;
    choice()?.classList.toggle('is-stuck', stuck);
    onLook?.();
  }
  function schedule(): void {
    if (!leaving.signal.aborted) frame ||= requestAnimationFrame(test);
  }

  const unwatch = watchViewportResize(scroller, schedule);
  scroller.addEventListener('scroll', schedule, { signal: leaving.signal, passive: true });
  void document.fonts?.ready.then(schedule);

  return {
    schedule,
    dispose() {
      leaving.abort();
      unwatch();
      cancelAnimationFrame(frame);
    },
  };
}
