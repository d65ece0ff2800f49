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

/** Closes the phone's keyboard, and focuses the results if they are visible. */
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
    const distanceFromPageTop = target.getBoundingClientRect().top - page.getBoundingClientRect().top;
    const coveredHeight = search.getBoundingClientRect().height + GAP_PX; // the search field sticks to the page's top
    page.scrollTop = Math.max(0, page.scrollTop + distanceFromPageTop - coveredHeight);
  }

  /** Scrolls to the target again whenever the layout changes, until the user scrolls or a short time has passed. */
  function keepInViewWhileLayoutSettles(target: HTMLElement): void {
    const keepingInView = new AbortController();
    const { signal } = keepingInView;
    stopKeepingInView = () => keepingInView.abort();
    abortAfterGestureOrTimeout(keepingInView);

    const scrollUnlessStopped = () => {
      if (!signal.aborted) scrollTo(target);
    };
    const layoutObserver = new ResizeObserver(scrollUnlessStopped);
    // Also observes the page's content. Until the board has rows, the page is too short to scroll as far as the
    // heading.
    for (const part of [page, ...page.children]) layoutObserver.observe(part);
    signal.addEventListener('abort', () => layoutObserver.disconnect());

    scrollTo(target);
    // Scrolls again after the next layout, which follows the callbacks of the next frame.
    nextFrame(() => nextFrame(scrollUnlessStopped));
  }

  function abortAfterGestureOrTimeout(controller: AbortController): void {
    const { signal } = controller;
    const abort = () => controller.abort();
    for (const gesture of USER_GESTURES) page.addEventListener(gesture, abort, { passive: true, signal });
    const timer = setTimeout(abort, KEEP_IN_VIEW_MS);
    signal.addEventListener('abort', () => clearTimeout(timer));
  }

  return function openFlightSearch({ query = '', focus = true }: FlightSearchRequest = {}): void {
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
