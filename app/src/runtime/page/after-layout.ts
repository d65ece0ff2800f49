/**
 * Reads positions without forcing an additional layout. Calls `readLayout` after each resize of the page, and in the
 * next frame after each `scheduleRead()`: once the browser has laid out that frame, and before it paints.
 */
export function createLayoutReader(readLayout: () => void, { documentElement } = document, Observer = ResizeObserver) {
  const observer = new Observer(readLayout);
  return {
    scheduleRead() {
      observer.disconnect();
      observer.observe(documentElement); // always calls back once, after the next layout
    },
    dispose: () => observer.disconnect(),
  };
}
