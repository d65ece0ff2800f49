import { escapeHtml } from '../../core/text';
import { ctaIcon } from '../page/page-utilities';
import { createSheetDialog } from './sheet-dialog';

export type PanelDialogOptions = { id: string; className: string; placement?: 'bottom' | 'center' };

/**
 * Creates a dialog with an empty `panel`. Callers fill the panel, including the title element `${id}-title`, which
 * labels the dialog. They use the returned `signal` for their listeners: it aborts on disposal.
 */
export function createPanelDialog({ id, className, placement = 'bottom' }: PanelDialogOptions) {
  const dialog = document.createElement('dialog');
  dialog.id = id;
  dialog.className = `app-dropdown-dialog ${className}`;
  dialog.dataset.placement = placement;
  dialog.setAttribute('aria-modal', 'true');
  dialog.setAttribute('aria-labelledby', `${id}-title`);
  const panel = document.createElement('section');
  panel.className = 'app-dropdown-panel';
  dialog.append(panel);
  document.body.append(dialog);
  const sheet = createSheetDialog(dialog, panel, { placement });
  const listeners = new AbortController();

  return {
    dialog,
    panel,
    signal: listeners.signal,
    /** Whether the closing animation runs. Callers ignore input meanwhile. */
    isClosing: () => dialog.dataset.appDropdownState === 'closing',
    close(): void {
      if (dialog.open) dialog.close();
    },
    dispose(): void {
      listeners.abort();
      sheet.dispose();
      dialog.remove();
    },
  };
}

export const sheetHeadingMarkup = (titleId: string, title: string, dismissAttributes: string): string =>
  `<header class="app-dropdown-heading"><h2 id="${titleId}" tabindex="-1">${escapeHtml(title)}</h2><button type="button" class="app-dropdown-dismiss" ${dismissAttributes}>${ctaIcon('close')}</button></header>`;
