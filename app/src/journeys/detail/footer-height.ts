import { watchViewportResize } from '../../runtime/page/page-utilities';

/** Tells the page's styles how much of it the actions at its lower edge cover. */
export function observeFlightFooterHeight(page: HTMLElement): { sync(): void; dispose(): void } {
  let footer: Element | null = null;
  let unwatch = () => {};

  function measure(): void {
    const height = Math.ceil(footer?.getBoundingClientRect().height ?? 0);
    if (height > 0) page.style.setProperty('--app-flight-footer-height', `${height}px`);
  }

  return {
    /** Call it after each redraw: the actions may be new ones. */
    sync(): void {
      const current = page.querySelector('.app-flight-page-actions');
      if (current === footer) return;
      unwatch();
      footer = current;
      unwatch = footer ? watchViewportResize(footer, measure) : () => {};
      measure();
    },
    dispose: () => unwatch(),
  };
}
