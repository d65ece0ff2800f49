import { createLayoutReader } from '../../runtime/page/after-layout';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { sceneToolPanelIds } from '../../runtime/page/panel-registry';

/** Elements that leave more or less space for tool panels when they change their size or disappear. */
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
const PANELS_AND_OBSTACLES = `${PANELS}, ${OBSTACLES}`;
/** Tool panels end above the highest of these elements. */
const ELEMENTS_BELOW = '#locate-me, #compass, #operations-bar, .scene-hud';

const GAP_PX = 12;
const EDGE_PX = { right: 14, bottom: 16 };
const MAX_SIZE_PX = { width: 330, height: 480 };

/**
 * Moves everything in a panel except its heading into an element that scrolls. Does the same with content that is added
 * later.
 */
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

/**
 * Places open tool panels next to the tool bar, where they cover no other controls, and keeps them there when the
 * window or its content changes.
 */
export function layoutToolPanels(): void {
  const tools = document.querySelector<HTMLElement>('.scene-tools');
  if (!tools) return;
  const { documentElement: root, body } = document;
  const status = document.querySelector<HTMLElement>('.scene-status');
  const panels = new Map<HTMLElement, { dispose(): void }>();
  const obstacles = new Set<Element>();
  const abortController = new AbortController();

  const { scheduleRead: scheduleLayout, dispose: stopReading } = createLayoutReader(updateLayout);
  // Measures without delay, because the browser calls it when the layout has just been computed.
  const sizeObserver = new ResizeObserver(updateLayout);
  const changeObserver = new MutationObserver((records) => {
    for (const { target } of records)
      if (panels.has(target as HTMLElement)) returnFocusToButton(tools, target as HTMLElement);
    scheduleLayout();
  });
  const additionObserver = new MutationObserver((records) => {
    const changedNodes = records.flatMap(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes]);
    if (!changedNodes.some(isOrContainsPanelOrObstacle)) return;
    observeNewElements();
    scheduleLayout();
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
    const statusSpace = statusHeight > 0 ? statusHeight + 2 * GAP_PX : 0;
    const left = bar.right + GAP_PX;
    let bottom = visible.top + visible.height - EDGE_PX.bottom;
    for (const control of document.querySelectorAll(ELEMENTS_BELOW)) {
      const { width, height, top } = control.getBoundingClientRect();
      if (width > 0 && height > 0) bottom = Math.min(bottom, top - GAP_PX);
    }
    const availableWidth = visible.left + visible.width - EDGE_PX.right - left;
    const availableHeight = bottom - bar.top - statusSpace;

    root.toggleAttribute('data-app-tool-panel-open', openPanels.length > 0);
    setRootCssLength('--app-tool-panel-top', bar.top);
    setRootCssLength('--app-tool-panel-left', left);
    setRootCssLength('--app-tool-panel-width', clampSize(availableWidth, MAX_SIZE_PX.width));
    setRootCssLength('--app-tool-panel-max-height', clampSize(availableHeight, MAX_SIZE_PX.height));
    if (openPanels.length > 0) {
      const panelsBottom = Math.max(...openPanels.map((panel) => panel.getBoundingClientRect().bottom));
      setRootCssLength('--app-tool-status-top', panelsBottom + GAP_PX);
    }
    updateExpandedState(tools!, panels.keys());
    changeObserver.takeRecords(); // the changes that this function has made itself need no new layout
  }

  const fullscreen = document.getElementById('fullscreen') as HTMLButtonElement | null;
  // Hides the toolbar's full-screen button, because the app always fills the screen.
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
  window.addEventListener('resize', scheduleLayout, { signal });
  window.visualViewport?.addEventListener('resize', scheduleLayout, { signal });
  window.visualViewport?.addEventListener('scroll', scheduleLayout, { signal });
  onVisibilityChange(scheduleLayout, signal);
  document.fonts?.ready.then(() => {
    if (!signal.aborted) scheduleLayout();
  });
  scheduleLayout();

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

const isOrContainsPanelOrObstacle = (node: Node): boolean =>
  node instanceof Element && (node.matches(PANELS_AND_OBSTACLES) || node.querySelector(PANELS_AND_OBSTACLES) !== null);

const findButton = (tools: HTMLElement, panel: HTMLElement) =>
  tools.querySelector<HTMLElement>(`[aria-controls="${panel.id}"]`);

/**
 * Moves the focus into a panel that was opened by keyboard. Otherwise, the Tab key would reach the panel only after all
 * other controls.
 */
function focusOpenedPanel({ target, detail: pointerClicks }: MouseEvent): void {
  const button = (target as Element).closest('[aria-controls]');
  // A script's `click()` has no pointer clicks either, but does not focus the button.
  const isKeyboardClick = pointerClicks === 0 && button === document.activeElement;
  if (!button || !isKeyboardClick) return;
  const panel = document.getElementById(button.getAttribute('aria-controls')!);
  if (panel?.matches(PANELS) && !panel.hidden) panel.querySelector<HTMLElement>('button, input')?.focus();
}

/** Moves the focus from a closed panel to the button that opens it. Otherwise, it would be lost. */
function returnFocusToButton(tools: HTMLElement, panel: HTMLElement): void {
  if (panel.hidden && panel.contains(document.activeElement)) findButton(tools, panel)?.focus({ preventScroll: true });
}

/** Tells screen readers which buttons belong to open panels. */
function updateExpandedState(tools: HTMLElement, panels: Iterable<HTMLElement>): void {
  for (const panel of panels) {
    const button = findButton(tools, panel);
    const expanded = String(panel.isConnected && !panel.hidden);
    if (button && button.getAttribute('aria-expanded') !== expanded) button.setAttribute('aria-expanded', expanded);
  }
}

/** Sets a CSS variable if its value has changed. */
function setRootCssLength(name: string, pixels: number): void {
  const { style } = document.documentElement;
  const value = `${pixels}px`;
  if (style.getPropertyValue(name) !== value) style.setProperty(name, value);
}
