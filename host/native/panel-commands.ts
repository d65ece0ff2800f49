/** What the panel can press on the device. */
type PanelCommand = 'back' | 'journey';

/** What the device's own settings, which the panel plays, can show. */
type PanelPlace = 'notifications';

type Message = { hostCommand?: PanelCommand; hostPanel?: PanelPlace };

export function sendPanelCommand(frame: Window, command: PanelCommand): void {
  frame.postMessage({ hostCommand: command } satisfies Message, frame.location.origin);
}

/** Only the host's own frame around the page is heard. */
export function onPanelCommand(page: Window, commands: Record<PanelCommand, () => void>): void {
  page.addEventListener('message', ({ data, origin, source }) => {
    const { hostCommand } = (data ?? {}) as Message;
    if (source !== page.parent || source === page || origin !== page.location.origin) return;
    if (hostCommand && Object.hasOwn(commands, hostCommand)) commands[hostCommand]();
  });
}

/** Asks the panel to show one of its settings. Answers false when the page stands without a panel. */
export function askPanel(page: Window, place: PanelPlace): boolean {
  if (page.parent === page) return false;
  page.parent.postMessage({ hostPanel: place } satisfies Message, page.location.origin);
  return true;
}

/** Only the page in the panel's own frame is heard. */
export function onPanelRequest(panel: Window, frame: HTMLIFrameElement, places: Record<PanelPlace, () => void>): void {
  panel.addEventListener('message', ({ data, origin, source }) => {
    const { hostPanel } = (data ?? {}) as Message;
    if (source !== frame.contentWindow || origin !== panel.location.origin) return;
    if (hostPanel && Object.hasOwn(places, hostPanel)) places[hostPanel]();
  });
}
