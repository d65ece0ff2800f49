const SMALL_SCREEN = '(max-width: 720px)';

/** Style variable to the panels whose height it tells; the first one on the page counts. */
const INSETS: Readonly<Record<string, readonly string[]>> = {
  '--small-detail-occupied': ['.app-map-detail-shell', '#detail'],
  '--small-announcement-occupied': ['#boarding-announcement'],
};

export type PanelInsetOptions = {
  document?: Document;
  ResizeObserver?: typeof globalThis.ResizeObserver;
  matchMedia?: (query: string) => Pick<MediaQueryList, 'matches' | 'addEventListener' | 'removeEventListener'>;
};

/** Tells the styles of small screens how much open panels cover at the bottom, so that the other controls make room. */
export function bindSmallScreenPanelInsets({
  document = globalThis.document,
  ResizeObserver = globalThis.ResizeObserver,
  matchMedia = (query) => window.matchMedia(query),
}: PanelInsetOptions = {}): { dispose(): void } {
  const { style } = document.documentElement;
  const small = matchMedia(SMALL_SCREEN);
  const panels = Object.entries(INSETS).map(([name, selectors]) => {
    const found = selectors.map((selector) => document.querySelector<HTMLElement>(selector));
    return { name, panel: found.find((element) => element !== null) };
  });

  function update(): void {
    for (const { name, panel } of panels) {
      if (!small.matches) {
        style.removeProperty(name);
        continue;
      }
      const height = panel && !panel.hidden ? Math.ceil(panel.getBoundingClientRect().height) : 0;
      if (style.getPropertyValue(name) !== `${height}px`) style.setProperty(name, `${height}px`);
    }
  }

  const sizes = new ResizeObserver(update);
  for (const { panel } of panels) if (panel) sizes.observe(panel);
  small.addEventListener('change', update);
  update();
  return {
    dispose() {
      sizes.disconnect();
      small.removeEventListener('change', update);
      for (const { name } of panels) style.removeProperty(name);
    },
  };
}
