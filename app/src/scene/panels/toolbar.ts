/*
 * Connects page elements, found by their ids, to the scene context. `bindSceneToolbar` binds the
 * controls once; afterwards their listeners change the panels, the visibility of layer groups and
 * the selection directly. Most lookups tolerate a missing element, so a page without one of the
 * controls still works. `addPerimeterWallSwitch` is separate and creates its own elements.
 */
import { taipeiClockFormat } from '../../core/taipei-time';
import { createForegroundInterval } from '../../runtime/page/page-visibility';
import { togglePanel } from '../../runtime/page/panel-registry';
import { currentRuntime } from '../../runtime/runtime-object';
import type { SceneModel } from '../contracts/scene-model';
import type { SceneContext } from '../start/scene-context';
import { bindScenarioButtons } from './scenario-switch';
import { showToast } from './toast';

const onClick = (id: string, action: () => void) => document.getElementById(id)?.addEventListener('click', action);

/** Binds the tool bar's buttons, the layer and scenario switches, the model download and the clock. */
export function bindSceneToolbar(context: SceneContext): void {
  const { layers, selection, capabilities } = context;
  onClick('layers-button', () => {
    // The open detail is closed only if `togglePanel` returns true, so the other outcome of the
    // toggle leaves the selection alone.
    if (togglePanel('layer-panel')) selection.closeDetail();
  });
  onClick('flights-button', () => {
    if (!togglePanel('flight-list')) return;
    selection.closeDetail();
    layers.flightBoard?.open();
  });
  onClick('close-layers', () => hidePanel('layer-panel'));
  onClick('close-flights', () => hidePanel('flight-list'));
  bindLayerSwitches(context);
  bindScenarioButtons(context);
  bindFullScreen();
  bindModelExport(capabilities.model_export);
  bindClock(context);
  // Comes last, because a simulated click reaches only listeners that are already attached. With
  // `?metro=1` the page starts as if the button had been pressed.
  if (new URLSearchParams(location.search).get('metro') === '1') document.getElementById('metro-button')?.click();
}

function hidePanel(id: string): void {
  const panel = document.getElementById(id);
  if (panel) panel.hidden = true;
}

function bindLayerSwitches({ model, selection, requestLabelUpdate }: SceneContext): void {
  for (const checkbox of document.querySelectorAll<HTMLInputElement>('input[data-layer]')) {
    checkbox.addEventListener('change', () => {
      const group = model.groups[checkbox.dataset['layer'] as keyof SceneModel['groups']];
      // A `data-layer` name without a group in the model changes no visibility, but the highlight
      // and the labels are still refreshed.
      if (group) group.visible = checkbox.checked;
      selection.refreshSelectionHighlight();
      requestLabelUpdate();
    });
  }
}

/** Makes the full-screen button work. Removes it in the native app, which always fills the screen. */
function bindFullScreen(): void {
  const button = document.getElementById('fullscreen');
  if (currentRuntime()?.native) {
    button?.remove();
    return;
  }
  button?.addEventListener('click', async () => {
    try {
      // Awaited inside the `try`, so that a rejected request and a browser without these methods
      // both end in the toast.
      await (document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen());
    } catch (cause) {
      console.warn('Could not open or close full screen', cause);
      showToast('目前瀏覽器不支援全螢幕');
    }
  });
}

function bindModelExport(file: string | null): void {
  const button = document.getElementById('export-glb');
  if (!button) return;
  // Without a file the button stays hidden and gets no listener.
  button.hidden = !file;
  if (!file) return;
  button.addEventListener('click', () => {
    const link = document.createElement('a');
    // Encoding keeps the name a single path segment: `a b.glb` becomes `a%20b.glb`, and a slash
    // would become `%2F`.
    link.href = `/models/${encodeURIComponent(file)}`;
    link.download = file;
    link.click();
    showToast('下載公尺比例 GLB 外觀模型');
  });
}

function bindClock({ layers }: SceneContext): void {
  const clock = document.getElementById('clock');
  const { environment } = layers;
  if (!clock || !environment) return;
  const showTime = () => {
    clock.textContent = taipeiClockFormat.format(environment.now());
  };
  // Shows the time at once. Otherwise the clock would keep its initial text until the first
  // interval of 1000 ms has passed.
  showTime();
  createForegroundInterval(showTime, 1000); // stops when the page is left
}

/**
 * Adds a switch for the airport's perimeter wall to the weather panel, and a note about the wall to the list of
 * sources.
 */
export function addPerimeterWallSwitch({ model }: SceneContext): void {
  const wall = model.perimeterWall;
  // A model without a wall gets neither the switch nor the note.
  if (!wall) return;
  const row = document.createElement('label');
  row.className = 'check-row wenhu-animation-toggle';
  row.innerHTML = '<span>邊界圍牆（規劃示意）</span><input type="checkbox" class="switch" checked />';
  const checkbox = row.querySelector('input')!;
  checkbox.addEventListener('change', () => {
    wall.root.visible = checkbox.checked;
  });
  document.getElementById('environment-panel')?.append(row);

  const note = document.createElement('p');
  note.className = 'model-note note';
  note.textContent = '機場邊界圍牆為規劃示意，非現場圍牆或法定界址；道路與跑道延伸帶保留開口。';
  document.getElementById('source-links')?.before(note);
}
