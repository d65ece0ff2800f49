/**
 * Calls `callback` once the browser has laid out the next frame, and before it paints it. Reading positions earlier in a
 * frame would force an additional layout.
 */
export function createAfterLayoutCallback(
  callback: () => void,
  { documentElement } = document,
  Observer = ResizeObserver,
) {
  // A ResizeObserver also calls back for each element that it has just begun to observe.
  const observer = new Observer(callback);
  return {
    callAfterNextLayout(): void {
      observer.disconnect();
      observer.observe(documentElement);
    },
    dispose: () => observer.disconnect(),
  };
}
