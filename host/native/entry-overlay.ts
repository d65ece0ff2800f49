import type { Dialogs } from './dialogs';
import type { Options, PluginEvents } from './plugin';

/**
 * Creates the native screen that covers the page while an airport opens. With `backOnly`, it is only a back button. If
 * the user cancels, it emits "entryLoadingAction".
 */
export function createEntryOverlay({
  document,
  dialogs,
  events,
}: {
  document: Document;
  dialogs: Dialogs;
  events: PluginEvents;
}) {
  let current: { dialog: HTMLDialogElement; token: unknown } | undefined;

  function hide(token?: unknown): void {
    // ignore late calls for an airport that was opened earlier
    if (!current || (token !== undefined && token !== current.token)) return;
    const { dialog } = current;
    current = undefined;
    dialog.close();
    dialog.remove();
  }

  function show({ token, title, backOnly = false, dark = false }: Options): void {
    hide();
    const dialog = dialogs.createElement('dialog');
    dialog.className = 'entry';
    dialog.classList.toggle('whole', !backOnly);
    dialog.classList.toggle('dark', Boolean(dark));
    dialog.setAttribute('aria-label', String(title || '正在載入機場地圖'));
    if (!backOnly && title) dialog.append(dialogs.createElement('h2', String(title)));
    const back = dialogs.createElement('button', '‹ 返回');
    back.type = 'button';
    const cancel = () => {
      if (current?.dialog !== dialog) return;
      hide();
      events.emit('entryLoadingAction', { cancelled: true, token });
    };
    back.addEventListener('click', cancel);
    dialog.addEventListener('cancel', cancel);
    dialog.append(back);
    dialogs.getLayer().append(dialog);
    current = { dialog, token };
    // While the page has a modal dialog open, nothing outside that dialog can be pressed. The back button must then be
    // in a modal dialog, too.
    if (document.querySelector('dialog[open]')) dialog.showModal();
    else dialog.show();
  }

  return (options: Options): void => (options['visible'] ? show(options) : hide(options['token']));
}
