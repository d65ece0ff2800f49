/** Puts the page away, or takes it out again, as browser and app tell of it. */
export function setPageVisible(isVisible: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: !isVisible });
  for (const type of ['visibilitychange', 'airport-app-visibility']) document.dispatchEvent(new window.Event(type));
}
