/**
 * Calls `readLayout` between the browser's layout and paint, when reading the positions of elements does not force
 * another layout. Does so after each resize of the page, and in the next frame after `scheduleRead()`.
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
