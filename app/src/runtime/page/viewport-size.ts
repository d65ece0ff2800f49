type Size = { width: number; height: number };

let measuredSize: Size | undefined;

/** The size of the scene in CSS pixels, or of the window if the scene has not been measured yet. */
export const viewportSize = {
  get width(): number {
    return measuredSize?.width ?? innerWidth;
  },
  get height(): number {
    return measuredSize?.height ?? innerHeight;
  },
};

/** Measures the scene's canvas. From then on, `viewportSize` returns that size. */
export function measureViewport(canvas: Element): Size {
  const { width, height } = canvas.getBoundingClientRect();
  const size = { width: Math.max(1, width), height: Math.max(1, height) };
  measuredSize = { ...size }; // A copy, because callers may change the returned size.
  return size;
}
