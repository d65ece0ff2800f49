/**
 * Reads where things are on the page: whenever it is asked to, once the browser has laid out the next picture, and before it
 * paints it. Whoever reads that within a frame has the page laid out at once, and again at the frame's end.
 */
export function createLayoutReader(read: () => void, { documentElement } = document, Observer = ResizeObserver) {
  const observer = new Observer(read); // is told of an element that it has just begun to observe
  return {
    ask(): void {
      observer.disconnect();
      observer.observe(documentElement);
    },
    dispose: () => observer.disconnect(),
  };
}
