import { togglePanel } from '../../../runtime/page/panel-registry';

export type MetroPanelControls = {
  network: { setXray(on: boolean): void; setVisible(on: boolean): void };
  onOpen(): void;
  onRefresh(): void;
  onOverview(): void;
  /** The layer was switched off. */
  onHidden(): void;
};

/** The controls that every metro's panel has. The answer calls `render` if the panel is open. */
export function bindMetroPanelFrame(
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

/** Says in the top bar what the camera looks at. */
export function nameView(name: string): void {
  const line = document.getElementById('view-name');
  if (line) line.textContent = name;
}
