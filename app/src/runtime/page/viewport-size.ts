const measured = { width: 0, height: 0 };

/** The scene's size on the page in CSS pixels, the window's own while nothing was measured. */
export const viewportSize = {
  get width(): number {
    return measured.width || innerWidth;
  },
  get height(): number {
    return measured.height || innerHeight;
  },
};

export function measureViewport(element: Element): { width: number; height: number } {
  const { width, height } = element.getBoundingClientRect();
  measured.width = Math.max(1, width);
  measured.height = Math.max(1, height);
  return { ...measured };
}
