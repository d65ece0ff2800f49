/** The panels of an airport page's tool bar; at most one of them is open. */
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

/** Everything that opens beside the tool bar. Music closes its own panel when another tool is pressed. */
export const sceneToolPanelIds = [...SCENE_PANEL_IDS, 'airport-music-panel'] as const;

/** In such a window the operations bar has no room to be open beside a panel or the card. */
export const CROWDED_WINDOW = '(max-height: 520px), (max-width: 720px) and (max-height: 700px)';

function foldOperations(): void {
  const toggle = document.querySelector<HTMLElement>('#operations-toggle[aria-expanded="true"]');
  if (toggle && matchMedia(CROWDED_WINDOW).matches) toggle.click();
}

export function hidePanels(except = ''): void {
  for (const id of SCENE_PANEL_IDS) {
    const panel = id === except ? null : document.getElementById(id);
    if (panel) panel.hidden = true;
  }
}

export function showDetail(): void {
  hidePanels();
  setDetailHidden(false);
  foldOperations();
}

/** Leaves neither a panel nor the card. */
export function hideAll(): void {
  for (const id of sceneToolPanelIds) document.getElementById(id)?.toggleAttribute('hidden', true);
  setDetailHidden(true);
}

/** True when the call opened the panel. */
export function togglePanel(id: (typeof SCENE_PANEL_IDS)[number] | 'airport-music-panel'): boolean {
  const panel = document.getElementById(id)!;
  const opens = panel.hidden !== false;
  hidePanels(opens ? id : '');
  panel.hidden = !opens;
  if (opens) {
    setDetailHidden(true);
    foldOperations();
  }
  return opens;
}

function setDetailHidden(hidden: boolean): void {
  const detail = document.getElementById('detail');
  if (detail) detail.hidden = hidden;
}
