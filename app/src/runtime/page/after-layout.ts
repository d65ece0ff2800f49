/**
 * Calls `callback` once the browser has laid out the next frame, and before it paints it. Reading positions earlier in
 * a frame would force an additional layout.
 */
export function createLayoutReader(callback: () => void, { documentElement } = document, Observer = ResizeObserver) {
  const observer = new Observer(callback);
  const restartObserver = () => {
    observer.disconnect();
    observer.observe(documentElement);
  };
  return {
    // A ResizeObserver calls back once after it has begun to observe an element, even if the size stays the same.
    scheduleRead: restartObserver,
    dispose: () => observer.disconnect(),
  };
}
