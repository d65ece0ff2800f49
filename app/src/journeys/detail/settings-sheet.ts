import { createSheetDialog } from '../../runtime/sheets/sheet-dialog';
import type { JourneySetting } from '../journey-state';

/** The dialog for a trip's purpose or reminder. The detail page fills it. */
export function createSettingsSheet() {
  const dialog = document.createElement('dialog');
  dialog.id = 'app-flight-settings-dialog';
  dialog.className = 'app-dropdown-dialog app-flight-settings-dialog';
  dialog.setAttribute('aria-labelledby', 'journey-detail-title');
  dialog.setAttribute('aria-modal', 'true');
  const panel = document.createElement('section');
  panel.className = 'app-dropdown-panel';
  dialog.append(panel);
  const sheetDialog = createSheetDialog(dialog, panel);
  document.body.append(dialog);

  let setting: JourneySetting | null = null;

  dialog.addEventListener('close', () => {
    const row = setting === 'role' ? 'edit-role' : 'edit-lead';
    setting = null;
    document
      .querySelector<HTMLElement>(`#app-flight-detail-page [data-j-action="${row}"]`)
      ?.focus({ preventScroll: true });
  });

  return {
    panel,
    /** Whether a choice is being saved. Meanwhile no other one can be made. */
    saving: false,
    get setting() {
      return setting;
    },
    get isOpen() {
      return dialog.open;
    },
    /** Opens the dialog, unless `fill` calls `close` because there is nothing to set. */
    open(newSetting: JourneySetting, fill: () => void): void {
      setting = newSetting;
      fill();
      if (setting) dialog.showModal();
    },
    close(): void {
      if (dialog.open) dialog.close();
      else setting = null;
    },
    dispose: () => sheetDialog.dispose(),
  };
}

export type SettingsSheet = ReturnType<typeof createSettingsSheet>;
