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

/** Asks the panel to show one of the device's settings. Returns false if the page has no panel. */
export function showSettingInPanel(page: Window, setting: PanelSetting): boolean {
  if (page.parent === page) return false;
  page.parent.postMessage({ hostPanel: setting } satisfies Message, page.location.origin);
  return true;
}

/** Listens to requests from the page. Ignores messages from other windows than the panel's frame. */
export function onShowSettingRequest(
  panel: Window,
  frame: HTMLIFrameElement,
  showSetting: Record<PanelSetting, () => void>,
): void {
  panel.addEventListener('message', ({ data, origin, source }) => {
    const { hostPanel } = (data ?? {}) as Message;
    if (source !== frame.contentWindow || origin !== panel.location.origin) return;
    if (hostPanel && Object.hasOwn(showSetting, hostPanel)) showSetting[hostPanel]();
  });
}
