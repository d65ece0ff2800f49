export type StickyChoiceOptions = {
  scroller: HTMLElement;
  /** An element without height, and after it the one that sticks to the top. Both may come and go. */
  anchor: () => HTMLElement | null;
  choice: () => HTMLElement | null;
  isShown: () => boolean;
};

/** Marks a choice that has stuck to the top of its scroller, so that it can stand out from what passes below. */
export function watchStickyChoice({ scroller, anchor, choice, isShown }: StickyChoiceOptions) {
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
  }
  function schedule(): void {
    if (!leaving.signal.aborted) frame ||= requestAnimationFrame(test);
  }

  const observer = new ResizeObserver(schedule);
  observer.observe(scroller);
  scroller.addEventListener('scroll', schedule, { signal: leaving.signal, passive: true });
  window.addEventListener('resize', schedule, { signal: leaving.signal });
  void document.fonts?.ready.then(schedule);

  return {
    schedule,
    dispose() {
      leaving.abort();
      observer.disconnect();
      cancelAnimationFrame(frame);
    },
  };
}
