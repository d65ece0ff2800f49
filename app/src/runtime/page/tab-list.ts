const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };

/**
 * Makes tabs react to clicks, arrow keys, Home and End. Each tab names its panel in `aria-controls`. Returns a function
 * that shows a tab without calling `onChoose`.
 */
export function bindTabList<Tab extends HTMLElement>(
  tabs: readonly Tab[],
  onChoose: (tab: Tab) => void,
): (shown: Tab) => void {
  function show(shown: Tab): void {
    for (const tab of tabs) {
      const isShown = tab === shown;
      tab.setAttribute('aria-selected', String(isShown));
      tab.tabIndex = isShown ? 0 : -1;
      const panel = tab.ownerDocument.getElementById(tab.getAttribute('aria-controls') ?? '');
      if (panel) panel.hidden = !isShown;
    }
  }

  function choose(tab: Tab): void {
    show(tab);
    onChoose(tab);
  }

  function keyTarget(key: string, index: number): Tab | undefined {
    if (key === 'Home') return tabs[0];
    if (key === 'End') return tabs.at(-1);
    const step = STEPS[key];
    return step === undefined ? undefined : tabs[(index + step + tabs.length) % tabs.length];
  }

  tabs.forEach((tab, index) => {
    tab.addEventListener('click', () => choose(tab));
    tab.addEventListener('keydown', (event) => {
      const next = keyTarget(event.key, index);
      if (!next) return;
      event.preventDefault();
      choose(next);
      next.focus();
    });
  });
  return show;
}
