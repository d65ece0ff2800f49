import type { Dialogs } from './dialogs';
import type { Options, PluginEvents } from './stand-in';

/**
 * The native layer over a page that is on its way to an airport: a back button, and without `backOnly` a whole
 * screen. Its "entryLoadingAction" event says that the user backed out.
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
  let shown: { dialog: HTMLDialogElement; token: unknown } | undefined;

  function hide(token?: unknown): void {
    if (!shown || (token !== undefined && token !== shown.token)) return; // a late hide of an earlier entry
    const { dialog } = shown;
    shown = undefined;
    dialog.close();
    dialog.remove();
  }

  function show({ token, title, backOnly = false, dark = false }: Options): void {
    hide();
    const dialog = dialogs.element('dialog');
    dialog.className = 'entry';
    dialog.classList.toggle('whole', !backOnly);
    dialog.classList.toggle('dark', Boolean(dark));
    dialog.setAttribute('aria-label', String(title || '正在載入機場地圖'));
    if (!backOnly && title) dialog.append(dialogs.element('h2', String(title)));
    const back = dialogs.element('button', '‹ 返回');
    back.type = 'button';
    const cancel = () => {
      if (shown?.dialog !== dialog) return;
      hide();
      events.emit('entryLoadingAction', { cancelled: true, token });
    };
    back.addEventListener('click', cancel);
    dialog.addEventListener('cancel', cancel);
    dialog.append(back);
    dialogs.layer().append(dialog);
    shown = { dialog, token };
    // under an open dialog of the page nothing else can be pressed: only there does the layer close the page off too
    if (document.querySelector('dialog[open]')) dialog.showModal();
    else dialog.show();
  }

  return (options: Options): void => (options['visible'] ? show(options) : hide(options['token']));
}
