declare global {
  /** Shows the home page if its map takes too long. The map clears this timer when it starts its own transition. */
  var homeTransitionFallback: ReturnType<typeof setTimeout> | undefined;
}

const MAX_MAP_WAIT_MS = 2500;

// Hides the home page until its map is ready, but for no longer than `MAX_MAP_WAIT_MS`.
const root = document.documentElement;
root.dataset['homeTransition'] = 'preparing';
globalThis.homeTransitionFallback = setTimeout(() => {
  root.dataset['homeTransition'] = 'ready';
}, MAX_MAP_WAIT_MS);

export {};
