declare global {
  /** The island map clears this timer when it starts to move in by itself. */
  var homeTransitionFallback: ReturnType<typeof setTimeout> | undefined;
}

const MAP_LIMIT_MS = 2500;

// The home page waits hidden for its map, but never longer than this.
const root = document.documentElement;
root.dataset['homeTransition'] = 'preparing';
globalThis.homeTransitionFallback = setTimeout(() => {
  root.dataset['homeTransition'] = 'ready';
}, MAP_LIMIT_MS);

export {};
