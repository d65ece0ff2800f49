import { createPanelDialog } from '../../runtime/sheets/panel-dialog';
import './pickers.css';

/**
 * Call `sync` after changing the input's value in code. The button then shows the new value. `cancel` closes the dialog
 * without a choice.
 */
export type Picker = { sync(): void; cancel(): void; dispose(): void };

export type PickerOptions = {
  kind: 'calendar' | 'time';
  drawTrigger(trigger: HTMLButtonElement): void;
  /** Called before the dialog opens, to fill it. */
  prepare(): void;
  onShown(): void;
};

let pickerCount = 0;

/** Replaces an input with a button that opens a dialog. The hidden input still contains the value. */
export function createPicker(input: HTMLInputElement, { kind, drawTrigger, prepare, onShown }: PickerOptions) {
  const sheet = createPanelDialog({ id: `app-${kind}-${++pickerCount}`, className: 'app-calendar-dialog' });
  const { dialog, signal } = sheet;
  const trigger = document.createElement('button');
  trigger.type = 'button';
  trigger.className = 'app-date-trigger';
  trigger.setAttribute('aria-haspopup', 'dialog');
  trigger.setAttribute('aria-expanded', 'false');
  trigger.setAttribute('aria-controls', dialog.id);
  input.type = 'hidden';
  input.after(trigger);
  const redrawTrigger = () => drawTrigger(trigger);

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
    redrawTrigger();
    sheet.close();
    if (isNew) input.dispatchEvent(new Event('change', { bubbles: true }));
  }

  trigger.addEventListener('click', open, { signal });
  dialog.addEventListener('close', onClose, { signal });
  input.addEventListener('change', redrawTrigger, { signal });
  redrawTrigger();

  const picker: Picker = {
    sync: redrawTrigger,
    cancel: sheet.close,
    dispose() {
      sheet.dispose();
      trigger.remove();
    },
  };
  return { ...sheet, choose, picker };
}
