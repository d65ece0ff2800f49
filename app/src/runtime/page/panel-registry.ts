/** The panels of an airport page's toolbar. At most one of them is open. */
export const SCENE_PANEL_IDS = [
  'layer-panel',
  'camera-panel',
  'flight-list',
  'metro-panel',
  'apm-panel',
  'bus-panel',
  'environment-panel',
  'flight-carousel-panel',
  'aircraft-view-panel',
] as const;

/**
 * All panels that the toolbar opens. The music panel is not in `SCENE_PANEL_IDS`, because it closes itself when another
 * tool is pressed.
 */
export const sceneToolPanelIds = [...SCENE_PANEL_IDS, 'airport-music-panel'] as const;

/** Media query for windows that are too small to show the operations bar beside a panel or the detail card. */
export const SMALL_WINDOW = '(max-height: 520px), (max-width: 720px) and (max-height: 700px)';

function collapseOperationsBar(): void {
  const toggle = document.querySelector<HTMLElement>('#operations-toggle[aria-expanded="true"]');
  if (toggle && matchMedia(SMALL_WINDOW).matches) toggle.click();
}

/** Closes all panels, except the one with the given id. */
export function hidePanels(except = ''): void {
  for (const id of SCENE_PANEL_IDS) {
    const panel = document.getElementById(id);
    if (panel && id !== except) panel.hidden = true;
  }
}

/** Shows the detail card of what the user has selected, and closes all panels. */
export function showDetail(): void {
  hidePanels();
  setDetailCardHidden(false);
  collapseOperationsBar();
}

/** Closes all panels and the detail card. */
export function hideAll(): void {
  for (const id of sceneToolPanelIds) document.getElementById(id)?.toggleAttribute('hidden', true);
  setDetailCardHidden(true);
}

/** Opens or closes a panel. Returns whether it is open now. */
export function togglePanel(id: (typeof SCENE_PANEL_IDS)[number] | 'airport-music-panel'): boolean {
  const panel = document.getElementById(id)!;
  const willOpen = panel.hidden !== false;
  const panelToKeep = willOpen ? id : '';
  hidePanels(panelToKeep);
  panel.hidden = !willOpen;
  if (willOpen) {
    setDetailCardHidden(true);
    collapseOperationsBar();
  }
  return willOpen;
}

function setDetailCardHidden(hidden: boolean): void {
  const detail = document.getElementById('detail');
  if (detail) detail.hidden = hidden;
}
