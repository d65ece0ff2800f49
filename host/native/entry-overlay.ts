import type { Dialogs } from './dialogs';
import type { Options, PluginEvents } from './plugin';

type EntryOverlayOptions = { document: Document; dialogs: Dialogs; events: PluginEvents };

/**
 * Creates the native loading screen, which covers the page while the 3D view of an airport loads. The returned function
 * shows or hides it. With the option `backOnly`, it only shows a back button over the page. If the user presses that,
 * emits "entryLoadingAction".
 */
export function createEntryOverlay({ document, dialogs, events }: EntryOverlayOptions) {
  /** The loading screen that is shown now. `token` identifies the attempt to open an airport's page that it is for. */
  let current: { dialog: HTMLDialogElement; token: unknown } | undefined;

  function hide(): void {
    current?.dialog.close();
    current?.dialog.remove();
    current = undefined;
  }

  function createLoadingDialog({ title, backOnly: hasOnlyBackButton, dark }: Options): HTMLDialogElement {
    const dialog = dialogs.createElement('dialog');
    dialog.className = 'loading-screen';
    dialog.classList.toggle('full', !hasOnlyBackButton);
    dialog.classList.toggle('dark', Boolean(dark));
    dialog.setAttribute('aria-label', String(title || '正在載入機場地圖'));
    if (!hasOnlyBackButton && title) dialog.append(dialogs.createElement('h2', String(title)));
    return dialog;
  }

  function createBackButton(onBack: () => void): HTMLButtonElement {
    const button = dialogs.createElement('button', '‹ 返回');
    button.type = 'button';
    button.addEventListener('click', onBack);
    return button;
  }

  /**
   * Called when the user presses the back button or Escape. Hides the loading screen, and tells the page that the user
   * has cancelled the loading.
   */
  function cancelMapLoading(): void {
    if (!current) return;
    const { token } = current;
    hide();
    events.emit('entryLoadingAction', { cancelled: true, token });
  }

  function show(options: Options): void {
    hide();
    const dialog = createLoadingDialog(options);
    dialog.append(createBackButton(cancelMapLoading));
    dialog.addEventListener('cancel', cancelMapLoading);
    dialogs.getLayer().append(dialog);
    current = { dialog, token: options.token };

    // While the page shows a modal dialog, nothing outside it can be clicked. So this must be a modal dialog, too.
    const mustBeModal = document.querySelector('dialog[open]') !== null;
    if (mustBeModal) dialog.showModal();
    else dialog.show();
  }

  return (options: Options): void => {
    const { visible, token } = options;
    if (visible) {
      show(options);
      return;
    }
    const isForEarlierAirport = token !== undefined && token !== current?.token;
    if (!isForEarlierAirport) hide();
  };
}
