export const MAX_QUERY_LENGTH = 100;
const GAP_PX = 12;
const KEEP_IN_VIEW_MS = 600;
const USER_GESTURES = ['pointerdown', 'touchstart', 'wheel', 'keydown'] as const;

export type FlightSearchRequest = { query?: string; focus?: boolean };

export type FlightSearchOpenerOptions = {
  showFlights: () => void;
  /** Whether the main view of the flights page is visible, with no page over it. */
  isShown: () => boolean;
  page: HTMLElement;
  search: HTMLElement;
  field: HTMLInputElement;
  heading: HTMLElement;
  results: HTMLElement;
  nextFrame?: (callback: () => void) => unknown;
};

/** Ends the input and focuses the search results. If there are none, the field only loses the focus. */
export function moveFocusToResults(field: HTMLElement, results: HTMLElement): void {
  field.blur();
  results.focus({ preventScroll: true });
}

/**
 * Returns a function that opens the flights page with a search, and keeps the results in view while the page changes
 * its layout.
 */
export function createFlightSearchOpener({
  showFlights,
  isShown,
  page,
  search,
  field,
  heading,
  results,
  nextFrame = requestAnimationFrame,
}: FlightSearchOpenerOptions) {
  let stopKeepingInView = () => {};

  function keepInView(target: HTMLElement): void {
    const scrollToTarget = () => {
      if (!isShown() || target.hidden || target.closest('[hidden]')) return;
      const top = target.getBoundingClientRect().top - page.getBoundingClientRect().top;
      page.scrollTop = Math.max(0, page.scrollTop + top - search.getBoundingClientRect().height - GAP_PX);
    };
    let isActive = true;
    const observer = new ResizeObserver(scrollToTarget);
    const stop = () => {
      isActive = false;
      observer.disconnect();
      clearTimeout(timer);
      for (const gesture of USER_GESTURES) page.removeEventListener(gesture, stop);
    };
    const timer = setTimeout(stop, KEEP_IN_VIEW_MS);
    for (const gesture of USER_GESTURES) page.addEventListener(gesture, stop, { passive: true });
    // Also observes the page's content, because it is too short to scroll to the heading before the board has rows.
    for (const part of [page, ...page.children]) observer.observe(part);
    stopKeepingInView = stop;
    scrollToTarget();
    nextFrame(() => nextFrame(() => isActive && scrollToTarget()));
  }

  return ({ query = '', focus = true }: FlightSearchRequest = {}): void => {
    stopKeepingInView();
    showFlights();
    if (!isShown()) return;
    const text = query.trim().slice(0, MAX_QUERY_LENGTH);
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    if (focus) field.focus({ preventScroll: true });
    else moveFocusToResults(field, results);
    keepInView(text ? results : heading);
  };
}
