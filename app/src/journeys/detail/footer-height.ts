import { watchViewportResize } from '../../runtime/page/page-utilities';

/** Keeps the height of the page's footer in a CSS variable, so that the styles can leave space for it. */
export function observeFlightFooterHeight(page: HTMLElement): { sync(): void; dispose(): void } {
  let footer: Element | null = null;
  let stopWatching = () => {};

  function measure(): void {
    const height = Math.ceil(footer?.getBoundingClientRect().height ?? 0);
    if (height > 0) page.style.setProperty('--app-flight-footer-height', `${height}px`);
  }

  return {
    /** Must be called after each redraw, which may replace the footer. */
    sync(): void {
      const currentFooter = page.querySelector('.app-flight-page-actions');
      if (currentFooter === footer) return;
      stopWatching();
      footer = currentFooter;
      stopWatching = footer ? watchViewportResize(footer, measure) : () => {};
      measure();
    },
    dispose: () => stopWatching(),
  };
}
