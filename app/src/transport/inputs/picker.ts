import { createPanelDialog } from '../../runtime/sheets/panel-dialog';
import './pickers.css';

/** `sync` shows a value that was set without an event; `cancel` closes the sheet and chooses nothing. */
export type Picker = { sync(): void; cancel(): void; dispose(): void };

export type PickerOptions = {
  kind: 'calendar' | 'time';
  drawTrigger(trigger: HTMLButtonElement): void;
  /** Fills the sheet before it shows. */
  prepare(): void;
  onShown(): void;
};

let pickersMade = 0;

/**
 * Puts a button and its sheet in the place of an input, which keeps the value. The device's back button needs no
 * listener here: the home page's navigation closes whichever dialog is open.
 */
export function createPicker(input: HTMLInputElement, { kind, drawTrigger, prepare, onShown }: PickerOptions) {
  const sheet = createPanelDialog({ id: `app-${kind}-${++pickersMade}`, className: 'app-calendar-dialog' });
  const { dialog, signal } = sheet;
  const trigger = document.createElement('button');
  trigger.type = 'button';
  trigger.className = 'app-date-trigger';
  trigger.setAttribute('aria-haspopup', 'dialog');
  trigger.setAttribute('aria-expanded', 'false');
  trigger.setAttribute('aria-controls', dialog.id);
  input.type = 'hidden';
  input.after(trigger);
  const sync = () => drawTrigger(trigger);

  function open(): void {
    if (dialog.open) return;
    prepare();
    trigger.setAttribute('aria-expanded', 'true');
    dialog.showModal();
    onShown();
  }

  function onClose(): void {
    trigger.setAttribute('aria-expanded', 'false');
    if (trigger.isConnected && !trigger.closest('[hidden], [inert]')) trigger.focus({ preventScroll: true });
  }

  function choose(value: string): void {
    if (!dialog.open || sheet.isClosing()) return;
    const isNew = input.value !== value;
    input.value = value;
    sync();
    sheet.close();
    if (isNew) input.dispatchEvent(new Event('change', { bubbles: true }));
  }

  trigger.addEventListener('click', open, { signal });
  dialog.addEventListener('close', onClose, { signal });
  input.addEventListener('change', sync, { signal });
  sync();

  const picker: Picker = {
    sync,
    cancel: sheet.close,
    dispose() {
      sheet.dispose();
      trigger.remove();
    },
  };
  return { ...sheet, choose, picker };
}
