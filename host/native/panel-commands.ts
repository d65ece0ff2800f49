/** Names of the panel's buttons that control the page. */
type PanelCommand = 'back' | 'journey';

/** Names of the settings that a page can ask the panel to show. */
type PanelSetting = 'notifications';

type Message = { panelCommand?: PanelCommand; settingToShow?: PanelSetting };

export function sendPanelCommand(frame: Window, command: PanelCommand): void {
  frame.postMessage({ panelCommand: command } satisfies Message, frame.location.origin);
}

/**
 * Runs the matching function when a button in the panel is pressed. Ignores messages from other windows than the host's
 * page, which has this page in a frame.
 */
export function listenForPanelCommands(page: Window, commands: Record<PanelCommand, () => void>): void {
  page.addEventListener('message', ({ data, origin, source }) => {
    const isInFrame = page.parent !== page;
    const isFromPanel = isInFrame && source === page.parent && origin === page.location.origin;
    if (!isFromPanel) return;
    const { panelCommand: command } = (data ?? {}) as Message;
    if (command && Object.hasOwn(commands, command)) commands[command]();
  });
}

/** Asks the panel to show one of its settings to the user. Returns false if there is no panel around the page. */
export function showSettingInPanel(page: Window, setting: PanelSetting): boolean {
  if (page.parent === page) return false;
  page.parent.postMessage({ settingToShow: setting } satisfies Message, page.location.origin);
  return true;
}

/**
 * Calls the function for a setting when the page in the frame asks the panel to show that setting. Ignores messages
 * from all other windows.
 */
export function listenForSettingRequests(
  panel: Window,
  frame: HTMLIFrameElement,
  showSetting: Record<PanelSetting, () => void>,
): void {
  panel.addEventListener('message', ({ data, origin, source }) => {
    const isFromFrame = source === frame.contentWindow && origin === panel.location.origin;
    if (!isFromFrame) return;
    const { settingToShow: setting } = (data ?? {}) as Message;
    if (setting && Object.hasOwn(showSetting, setting)) showSetting[setting]();
  });
}
