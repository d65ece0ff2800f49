/** Puts the page away, or takes it out again, as browser and app tell of it. */
export function look(seen: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: !seen });
  for (const type of ['visibilitychange', 'airport-app-visibility']) document.dispatchEvent(new window.Event(type));
}
