import { escapeHtml } from '../../../core/text';
import { morphHTML } from '../../../runtime/page/morph-html';
import { togglePanel } from '../../../runtime/page/panel-registry';

export type MetroPanelControls = {
  network: { setXray(on: boolean): void; setVisible(on: boolean): void };
  onOpen(): void;
  onRefresh(): void;
  onOverview(): void;
  /** Called when the user hides the metro. */
  onHidden(): void;
};

/** Connects the controls that all metro panels share. Returns a function that calls `render` if the panel is open. */
export function bindMetroPanelControls(
  { network, onOpen, onRefresh, onOverview, onHidden }: MetroPanelControls,
  render: () => void,
): () => void {
  const panel = document.getElementById('metro-panel');
  const onClick = (id: string, press: () => void) =>
    document.getElementById(id)?.addEventListener('click', () => press());
  function onSwitch(id: string, change: (on: boolean) => void): void {
    const box = document.getElementById(id) as HTMLInputElement | null;
    box?.addEventListener('change', () => change(box.checked));
  }

  onClick('metro-button', () => {
    if (!togglePanel('metro-panel')) return;
    onOpen();
    render();
  });
  onClick('close-metro', () => panel?.toggleAttribute('hidden', true));
  onClick('metro-refresh', onRefresh);
  onClick('metro-overview', onOverview);
  onSwitch('metro-xray', network.setXray);
  onSwitch('metro-visible', (on) => {
    network.setVisible(on);
    if (!on) onHidden();
  });
  return () => {
    if (panel?.hidden === false) render();
  };
}

/** Shows in the top bar what the camera looks at. */
export function showViewName(name: string): void {
  const line = document.getElementById('view-name');
  if (line) line.textContent = name;
}

type TrainRow = { attribute: string; id: string; title: string; note: string; disabled?: boolean };

export const trainRowMarkup = ({ attribute, id, title, note, disabled }: TrainRow): string =>
  `<button type="button" class="metro-train-row" ${attribute}="${escapeHtml(id)}"${disabled ? ' disabled' : ''}><span>${escapeHtml(title)}<small>${escapeHtml(note)}</small></span></button>`;

export const switchRowMarkup = (id: string, text: string, on: boolean): string =>
  `<label class="check-row wenhu-animation-toggle"><span>${text}</span><input type="checkbox" class="switch" id="${id}"${on ? ' checked' : ''} /></label>`;

/**
 * Updates a list and its switches. Sets their `checked` property, too, because browsers ignore the attribute once the
 * user has clicked a switch.
 */
export function renderTrainList(list: Element | null, markup: string): void {
  if (!list) return;
  morphHTML(list, markup);
  for (const box of list.querySelectorAll('input')) box.checked = box.hasAttribute('checked');
}

/**
 * Calls `switches[id]` when the switch with that id is changed. Listens on the list itself, so that it also works for
 * switches that are rendered later.
 */
export function onSwitchChange(list: Element | null, switches: Readonly<Record<string, (on: boolean) => void>>): void {
  list?.addEventListener('change', ({ target }) => {
    const { id, checked } = target as HTMLInputElement;
    switches[id]?.(checked);
  });
}
