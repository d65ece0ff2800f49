/**
 * Where names are in the window. To ask the browser takes some 20 µs for each, so it is asked only about those that were
 * moved or have changed their size.
 */
export function createLabelRects(Observer: typeof ResizeObserver) {
  type Known = { rect: DOMRect; style: string | null; isStale: boolean };
  const known = new WeakMap<Element, Known>();
  const sizes = new Observer((changes) => {
    for (const { target } of changes) known.get(target)!.isStale = true;
  });

  return {
    rectOf(label: Element): DOMRect {
      const style = label.getAttribute('style'); // has its place
      const last = known.get(label);
      if (last?.style === style && !last.isStale) return last.rect;
      if (!last) sizes.observe(label, { box: 'border-box' });
      const rect = label.getBoundingClientRect();
      known.set(label, { rect, style, isStale: false });
      return rect;
    },
    dispose: () => sizes.disconnect(),
  };
}
