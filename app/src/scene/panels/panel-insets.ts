const SMALL_SCREEN = '(max-width: 720px)';

/** For each CSS variable, the panels whose height it can contain. The first of them that exists on the page is used. */
const PANELS_BY_VARIABLE: Readonly<Record<string, readonly string[]>> = {
  '--small-detail-occupied': ['.app-map-detail-shell', '#detail'],
  '--small-announcement-occupied': ['#boarding-announcement'],
};

export type PanelInsetOptions = {
  document?: Document;
  ResizeObserver?: typeof globalThis.ResizeObserver;
  matchMedia?: (query: string) => Pick<MediaQueryList, 'matches' | 'addEventListener' | 'removeEventListener'>;
};

/** Writes the heights of open panels into CSS variables on small screens, so that other controls make room for them. */
export function bindSmallScreenPanelInsets({
  document = globalThis.document,
  ResizeObserver = globalThis.ResizeObserver,
  matchMedia = (query) => window.matchMedia(query),
}: PanelInsetOptions = {}): { dispose(): void } {
  const { style } = document.documentElement;
  const smallScreen = matchMedia(SMALL_SCREEN);
  const panels = Object.entries(PANELS_BY_VARIABLE).map(([heightVariable, selectors]) => {
    const found = selectors.map((selector) => document.querySelector<HTMLElement>(selector));
    return { heightVariable, panel: found.find((element) => element !== null) };
  });

  function updateHeightVariables(): void {
    for (const { heightVariable, panel } of panels) {
      if (!smallScreen.matches) {
        style.removeProperty(heightVariable);
        continue;
      }
      const height = panel && !panel.hidden ? `${Math.ceil(panel.getBoundingClientRect().height)}px` : '0px';
      if (style.getPropertyValue(heightVariable) !== height) style.setProperty(heightVariable, height);
    }
  }

  const resizeObserver = new ResizeObserver(updateHeightVariables);
  for (const { panel } of panels) if (panel) resizeObserver.observe(panel);
  smallScreen.addEventListener('change', updateHeightVariables);
  updateHeightVariables();
  return {
    dispose() {
      resizeObserver.disconnect();
      smallScreen.removeEventListener('change', updateHeightVariables);
      for (const { heightVariable } of panels) style.removeProperty(heightVariable);
    },
  };
}
