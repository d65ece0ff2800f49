import { panelHeading } from '../../runtime/page/markup';
import { hidePanels, type SCENE_PANEL_IDS, togglePanel } from '../../runtime/page/panel-registry';

type SceneToolOptions = {
  panelId: (typeof SCENE_PANEL_IDS)[number];
  buttonId: string;
  /** The new button is placed after the first of these buttons that exists. */
  after: readonly string[];
  /** Label of the button. The panel's title is `heading`. */
  name: string;
  heading: string;
  panelName: string;
  icon: string;
  content: string;
  onOpen(): void;
};

type SceneTool = {
  panel: HTMLElement;
  button: HTMLButtonElement;
  readonly isOpen: boolean;
  close(): void;
  dispose(): void;
};

/** Adds a button to the toolbar, and the panel that it opens. Returns undefined if the page has no suitable toolbar. */
export function addSceneTool(options: SceneToolOptions): SceneTool | undefined {
  const { panelId, buttonId, after, name, heading, panelName, icon, content, onOpen } = options;
  const neighbour = after.map((id) => document.getElementById(id)).find((found) => found !== null);
  if (!neighbour) return undefined;

  const button = document.createElement('button');
  Object.assign(button, { type: 'button', id: buttonId, title: heading, innerHTML: icon });
  button.setAttribute('aria-label', name);
  button.setAttribute('aria-controls', panelId);
  button.setAttribute('aria-expanded', 'false'); // updated by the module that opens and closes the tool panels
  neighbour.after(button);

  const panel = document.createElement('section');
  Object.assign(panel, { id: panelId, className: `tool-panel ${panelId} glass`, hidden: true });
  panel.setAttribute('aria-label', panelName);
  panel.innerHTML = `${panelHeading(heading, `close-${panelId}`)}${content}`;
  const otherPanel = document.getElementById('flight-list');
  if (otherPanel) otherPanel.after(panel);
  else document.body.append(panel);

  function close(): void {
    if (panel.hidden) return;
    hidePanels();
    button.focus();
  }
  button.onclick = () => {
    if (togglePanel(panelId)) onOpen();
  };
  panel.querySelector<HTMLElement>(`#close-${panelId}`)!.onclick = close;
  panel.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.stopPropagation();
    close();
  });

  return {
    panel,
    button,
    get isOpen() {
      return !panel.hidden;
    },
    close,
    dispose() {
      button.remove();
      panel.remove();
    },
  };
}
