/** Names of the panel's buttons that control the page. */
type PanelCommand = 'back' | 'journey';

/** Names of the settings that a page can ask the panel to show. */
type PanelSetting = 'notifications';

type Message = { hostCommand?: PanelCommand; hostPanel?: PanelSetting };

export function sendPanelCommand(frame: Window, command: PanelCommand): void {
  frame.postMessage({ hostCommand: command } satisfies Message, frame.location.origin);
}

/**
 * Runs the matching function when a button in the panel is pressed. Ignores messages from other windows than the host's
 * page, which has this page in a frame.
 */
export function onPanelCommand(page: Window, commands: Record<PanelCommand, () => void>): void {
  page.addEventListener('message', ({ data, origin, source }) => {
    const { hostCommand } = (data ?? {}) as Message;
    if (source !== page.parent || source === page || origin !== page.location.origin) return;
    if (hostCommand && Object.hasOwn(commands, hostCommand)) commands[hostCommand]();
  });
}

/** Asks the panel to show one of its settings to the user. Returns false if there is no panel around the page. */
export function showSettingInPanel(page: Window, setting: PanelSetting): boolean {
  if (page.parent === page) return false;
  page.parent.postMessage({ hostPanel: setting } satisfies Message, page.location.origin);
  return true;
}

/**
 * Calls a function when the page in the panel's frame asks to show a setting. Ignores messages from all other windows.
 */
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
