/** Buttons of the panel that act on the page. */
type PanelCommand = 'back' | 'journey';

/** Settings of the device that the panel can show. */
type PanelSetting = 'notifications';

type Message = { hostCommand?: PanelCommand; hostPanel?: PanelSetting };

export function sendPanelCommand(frame: Window, command: PanelCommand): void {
  frame.postMessage({ hostCommand: command } satisfies Message, frame.location.origin);
}

/** Listens to commands from the panel. Ignores messages that do not come from the host's own page around this one. */
export function onPanelCommand(page: Window, commands: Record<PanelCommand, () => void>): void {
  page.addEventListener('message', ({ data, origin, source }) => {
    const { hostCommand } = (data ?? {}) as Message;
    if (source !== page.parent || source === page || origin !== page.location.origin) return;
    if (hostCommand && Object.hasOwn(commands, hostCommand)) commands[hostCommand]();
  });
}

/** Requests that the panel shows one of its settings. Returns false if there is no panel. */
export function askPanel(page: Window, place: PanelSetting): boolean {
  if (page.parent === page) return false;
  page.parent.postMessage({ hostPanel: place } satisfies Message, page.location.origin);
  return true;
}

/** Listens to requests from the page. Ignores messages from other windows than the panel's frame. */
export function onPanelRequest(
  panel: Window,
  frame: HTMLIFrameElement,
  places: Record<PanelSetting, () => void>,
): void {
  panel.addEventListener('message', ({ data, origin, source }) => {
    const { hostPanel } = (data ?? {}) as Message;
    if (source !== frame.contentWindow || origin !== panel.location.origin) return;
    if (hostPanel && Object.hasOwn(places, hostPanel)) places[hostPanel]();
  });
}
