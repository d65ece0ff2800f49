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

/** Closes the phone's keyboard and focuses the results. (While they are hidden, focus() has no effect.) */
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

  function scrollTo(target: HTMLElement): void {
    if (!isShown() || target.closest('[hidden]')) return;
    const top = target.getBoundingClientRect().top - page.getBoundingClientRect().top;
    page.scrollTop = Math.max(0, page.scrollTop + top - search.getBoundingClientRect().height - GAP_PX);
  }

  /** Scrolls to the target again whenever the layout changes, until the user scrolls or a short time has passed. */
  function keepInViewWhileLayoutSettles(target: HTMLElement): void {
    const lifetime = new AbortController();
    const stop = () => lifetime.abort();
    const scrollUntilStopped = () => {
      if (!lifetime.signal.aborted) scrollTo(target);
    };
    const observer = new ResizeObserver(scrollUntilStopped);
    const timer = setTimeout(stop, KEEP_IN_VIEW_MS);
    lifetime.signal.addEventListener('abort', () => {
      observer.disconnect();
      clearTimeout(timer);
    });
    for (const gesture of USER_GESTURES)
      page.addEventListener(gesture, stop, { passive: true, signal: lifetime.signal });
    // Also observes the page's content. Until the board has rows, the page is too short to scroll as far as the heading.
    for (const part of [page, ...page.children]) observer.observe(part);
    stopKeepingInView = stop;
    scrollTo(target);
    nextFrame(() => nextFrame(scrollUntilStopped)); // after the next layout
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
    keepInViewWhileLayoutSettles(text ? results : heading);
  };
}
