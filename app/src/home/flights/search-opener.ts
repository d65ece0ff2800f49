const MAX_QUERY_LENGTH = 100;
const GAP_PX = 12;
const FOLLOW_MS = 600;
const USER_GESTURES = ['pointerdown', 'touchstart', 'wheel', 'keydown'] as const;

export type FlightSearchRequest = { query?: string; focus?: boolean };

export type FlightSearchOpenerOptions = {
  showFlights: () => void;
  /** The main view of the flights page shows, with nothing over it. */
  isShown: () => boolean;
  page: HTMLElement;
  search: HTMLElement;
  field: HTMLInputElement;
  heading: HTMLElement;
  results: HTMLElement;
  nextFrame?: (callback: () => void) => unknown;
};

/** Whoever has asked goes on at the answer; an empty search has none, and its field is only left. */
export function leaveSearchField(field: HTMLElement, results: HTMLElement): void {
  field.blur();
  results.focus({ preventScroll: true });
}

/** Opens the flights page on a search, and keeps what was asked for in sight while the page settles. */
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
  let stopFollowing = () => {};

  function follow(target: HTMLElement): void {
    const place = () => {
      if (!isShown() || target.hidden || target.closest('[hidden]')) return;
      const top = target.getBoundingClientRect().top - page.getBoundingClientRect().top;
      page.scrollTop = Math.max(0, page.scrollTop + top - search.getBoundingClientRect().height - GAP_PX);
    };
    let following = true;
    const observer = new ResizeObserver(place);
    const stop = () => {
      following = false;
      observer.disconnect();
      clearTimeout(timer);
      for (const gesture of USER_GESTURES) page.removeEventListener(gesture, stop);
    };
    const timer = setTimeout(stop, FOLLOW_MS);
    for (const gesture of USER_GESTURES) page.addEventListener(gesture, stop, { passive: true });
    // What is in the page, too: a board that is still empty leaves no way to scroll to its heading.
    for (const part of [page, ...page.children]) observer.observe(part);
    stopFollowing = stop;
    place();
    nextFrame(() => nextFrame(() => following && place()));
  }

  return ({ query = '', focus = true }: FlightSearchRequest = {}): void => {
    stopFollowing();
    showFlights();
    if (!isShown()) return;
    const text = query.trim().slice(0, MAX_QUERY_LENGTH);
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    if (focus) field.focus({ preventScroll: true });
    else leaveSearchField(field, results);
    follow(text ? results : heading);
  };
}
