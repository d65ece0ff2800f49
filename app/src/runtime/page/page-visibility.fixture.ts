/** Hides the page or makes it visible, and sends the events of the browser and the app. */
export function setPageVisible(isVisible: boolean): void {
  Object.defineProperty(document, 'hidden', { configurable: true, value: !isVisible });
  for (const type of ['visibilitychange', 'airport-app-visibility']) document.dispatchEvent(new window.Event(type));
}
