import { createAfterLayoutCallback } from '../../runtime/page/after-layout';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { sceneToolPanelIds } from '../../runtime/page/panel-registry';

/** Elements that leave more or less room for tool panels when they grow, shrink or disappear. */
const toolPanelObstacles = [
  '#operations-bar',
  '.scene-hud',
  '.app-map-detail-shell',
  '#detail',
  '#boarding-announcement',
  '.map-footer',
];
const PANELS = sceneToolPanelIds.map((id) => `#${id}`).join();
const OBSTACLES = toolPanelObstacles.join();
const WATCHED = `${PANELS}, ${OBSTACLES}`;
/** Tool panels end above the highest of these elements. */
const ELEMENTS_BELOW = '#locate-me, #compass, #operations-bar, .scene-hud';

const GAP_PX = 12;
const EDGE_PX = { right: 14, bottom: 16 };
const MAX_SIZE_PX = { width: 330, height: 480 };

/** Moves everything in a panel except its heading into a scrolling element, including content that is added later. */
export function wrapToolPanelBody(
  panel: HTMLElement,
  {
    document = globalThis.document,
    Observer = MutationObserver,
  }: { document?: Document; Observer?: typeof MutationObserver } = {},
): { dispose(): void } {
  const body = document.createElement('div');
  body.className = 'app-scene-tool-body';

  function wrapContent(): void {
    const heading = panel.querySelector(':scope > .panel-heading');
    if (!heading) return;
    if (body.parentNode !== panel) {
      body.replaceChildren(); // the panel was rendered again, so its previous content must not return
      panel.append(body);
    }
    for (const child of [...panel.childNodes]) if (child !== heading && child !== body) body.append(child);
    panel.classList.add('app-fixed-tool-panel');
  }

  wrapContent();
  const contentObserver = new Observer(wrapContent);
  contentObserver.observe(panel, { childList: true });
  return {
    dispose() {
      contentObserver.disconnect();
      body.replaceWith(...body.childNodes);
      panel.classList.remove('app-fixed-tool-panel');
    },
  };
}

/** Places the tool bar's panels next to it and clear of all other controls, in windows of any size. */
export function layoutToolPanels(): void {
  const tools = document.querySelector<HTMLElement>('.scene-tools');
  if (!tools) return;
  const { documentElement: root, body } = document;
  const status = document.querySelector<HTMLElement>('.scene-status');
  const panels = new Map<HTMLElement, { dispose(): void }>();
  const obstacles = new Set<Element>();
  const abortController = new AbortController();

  const { callAfterNextLayout: schedule, dispose: stopReading } = createAfterLayoutCallback(updateLayout);
  const sizeObserver = new ResizeObserver(updateLayout); // can measure immediately, because the page has just been laid out
  const changeObserver = new MutationObserver((records) => {
    for (const { target } of records) if (panels.has(target as HTMLElement)) returnFocus(tools, target as HTMLElement);
    schedule();
  });
  const additionObserver = new MutationObserver((records) => {
    if (
      records.some(
        ({ addedNodes, removedNodes }) => containsWatchedElement(addedNodes) || containsWatchedElement(removedNodes),
      )
    ) {
      observeNewElements();
      schedule();
    }
  });

  function observeNewElements(): void {
    for (const panel of document.querySelectorAll<HTMLElement>(PANELS)) {
      if (panels.has(panel)) continue;
      panel.classList.add('app-scene-tool-panel');
      panels.set(panel, wrapToolPanelBody(panel));
      sizeObserver.observe(panel);
      changeObserver.observe(panel, { attributeFilter: ['hidden'] });
    }
    for (const obstacle of document.querySelectorAll(OBSTACLES)) {
      if (obstacles.has(obstacle)) continue;
      obstacles.add(obstacle);
      sizeObserver.observe(obstacle);
      changeObserver.observe(obstacle, { attributeFilter: ['hidden', 'class', 'style'] });
    }
  }

  function updateLayout(): void {
    const bar = tools!.getBoundingClientRect();
    if (bar.width === 0) return;
    const visible = visibleArea();
    const openPanels = [...panels.keys()].filter((panel) => panel.isConnected && !panel.hidden);
    const statusHeight = (openPanels.length > 0 && status?.getBoundingClientRect().height) || 0;
    const left = bar.right + GAP_PX;
    let bottom = visible.top + visible.height - EDGE_PX.bottom;
    for (const control of document.querySelectorAll(ELEMENTS_BELOW)) {
      const { width, height, top } = control.getBoundingClientRect();
      if (width > 0 && height > 0) bottom = Math.min(bottom, top - GAP_PX);
    }
    const availableHeight = bottom - bar.top - (statusHeight && statusHeight + 2 * GAP_PX);

    root.toggleAttribute('data-app-tool-panel-open', openPanels.length > 0);
    setCssLength('--app-tool-panel-top', bar.top);
    setCssLength('--app-tool-panel-left', left);
    setCssLength(
      '--app-tool-panel-width',
      clampSize(visible.left + visible.width - EDGE_PX.right - left, MAX_SIZE_PX.width),
    );
    setCssLength('--app-tool-panel-max-height', clampSize(availableHeight, MAX_SIZE_PX.height));
    if (openPanels.length > 0) {
      setCssLength(
        '--app-tool-status-top',
        Math.max(...openPanels.map((panel) => panel.getBoundingClientRect().bottom)) + GAP_PX,
      );
    }
    updateButtons(tools!, panels.keys());
    changeObserver.takeRecords(); // changes that were made here need no new measurement
  }

  const fullscreen = document.getElementById('fullscreen') as HTMLButtonElement | null;
  // The app always fills the screen and needs no such button.
  if (fullscreen) Object.assign(fullscreen, { hidden: true, disabled: true, tabIndex: -1 });

  observeNewElements();
  for (const element of [tools, status, ...document.querySelectorAll('#locate-me, #compass, .topbar')]) {
    if (element) sizeObserver.observe(element);
  }
  for (const element of [root, body]) changeObserver.observe(element, { attributeFilter: ['class', 'style'] });
  if (status) changeObserver.observe(status, { attributeFilter: ['hidden'], subtree: true });
  additionObserver.observe(body, { childList: true, subtree: true });
  const { signal } = abortController;
  tools.addEventListener('click', focusOpenedPanel, { signal });
  window.addEventListener('resize', schedule, { signal });
  window.visualViewport?.addEventListener('resize', schedule, { signal });
  window.visualViewport?.addEventListener('scroll', schedule, { signal });
  onVisibilityChange(schedule, signal);
  document.fonts?.ready.then(() => !signal.aborted && schedule());
  schedule();

  window.addEventListener(
    'pagehide',
    () => {
      abortController.abort();
      stopReading();
      for (const observer of [sizeObserver, changeObserver, additionObserver]) observer.disconnect();
      for (const wrapper of panels.values()) wrapper.dispose();
    },
    { once: true },
  );
}

const clampSize = (pixels: number, maxSize: number) => Math.max(0, Math.min(maxSize, pixels));

/** Returns the visible part of the window, without the part that a keyboard covers. */
function visibleArea(): { left: number; top: number; width: number; height: number } {
  const view = window.visualViewport;
  return view
    ? { left: view.offsetLeft, top: view.offsetTop, width: view.width, height: view.height }
    : { left: 0, top: 0, width: innerWidth, height: innerHeight };
}

function containsWatchedElement(nodes: NodeList): boolean {
  for (const node of nodes) {
    if (!(node instanceof Element)) continue;
    if (node.matches(WATCHED) || node.querySelector(WATCHED)) return true;
  }
  return false;
}

const findButton = (tools: HTMLElement, panel: HTMLElement) =>
  tools.querySelector<HTMLElement>(`[aria-controls="${panel.id}"]`);

/** Moves the focus into a panel that was opened by keyboard, because the Tab key reaches it only after all other controls. */
function focusOpenedPanel({ target, detail }: MouseEvent): void {
  const button = (target as Element).closest('[aria-controls]');
  if (detail > 0 || !button || button !== document.activeElement) return; // clicked with a pointer or by a script
  const panel = document.getElementById(button.getAttribute('aria-controls')!);
  if (panel?.matches(PANELS) && !panel.hidden) panel.querySelector<HTMLElement>('button, input')?.focus();
}

/** Returns the focus to the button of a panel that was closed while it held the focus, which would be lost otherwise. */
function returnFocus(tools: HTMLElement, panel: HTMLElement): void {
  if (panel.hidden && panel.contains(document.activeElement)) findButton(tools, panel)?.focus({ preventScroll: true });
}

/** Marks the buttons of open panels as expanded. */
function updateButtons(tools: HTMLElement, panels: Iterable<HTMLElement>): void {
  for (const panel of panels) {
    const button = findButton(tools, panel);
    const expanded = String(panel.isConnected && !panel.hidden);
    if (button && button.getAttribute('aria-expanded') !== expanded) button.setAttribute('aria-expanded', expanded);
  }
}

/** Sets a CSS variable if its value has changed. */
function setCssLength(name: string, pixels: number): void {
  const { style } = document.documentElement;
  const value = `${pixels}px`;
  if (style.getPropertyValue(name) !== value) style.setProperty(name, value);
}
