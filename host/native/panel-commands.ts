/** What the panel can press on the device. */
export type PanelCommand = 'back' | 'journey';

type Message = { hostCommand?: PanelCommand };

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
