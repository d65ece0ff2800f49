const measuredSize = { width: 0, height: 0 };

/** The size of the scene in CSS pixels, or of the window if the scene has not been measured yet. */
export const viewportSize = {
  get width(): number {
    return measuredSize.width || innerWidth;
  },
  get height(): number {
    return measuredSize.height || innerHeight;
  },
};

export function measureViewport(element: Element): { width: number; height: number } {
  const { width, height } = element.getBoundingClientRect();
  measuredSize.width = Math.max(1, width);
  measuredSize.height = Math.max(1, height);
  return { ...measuredSize };
}
