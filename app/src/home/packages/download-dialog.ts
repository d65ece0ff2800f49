import type { PackageStore } from './store';

export type DownloadDialogOptions = { document: Document; store: Pick<PackageStore, 'entryLoading'> };

/** Texts of the dialog at the start of a download. `cancel` is the label of the cancel button. */
export type DownloadHeading = { title: string; description: string; cancel: string };

/** Returns functions that open the download dialog and update its parts. */
export function createDownloadDialog({ document, store }: DownloadDialogOptions) {
  function requireElement<Part extends HTMLElement>(id: string): Part {
    const found = document.getElementById(id);
    if (!found) throw new Error(`The home page lacks #${id}`);
    return found as Part;
  }
  const dialog = requireElement<HTMLDialogElement>('app-map-download');
  const title = requireElement('app-download-title');
  const description = requireElement('download-description');
  const notice = requireElement('notice');
  const progress = requireElement<HTMLProgressElement>('download-progress');
  const cancel = requireElement<HTMLButtonElement>('cancel');
  const retry = requireElement<HTMLButtonElement>('retry-download');

  return {
    /** Also closes what would cover the dialog: the native loading screen and the settings. */
    openDownloadDialog(): void {
      store.entryLoading({ visible: false }).catch(() => undefined); // browsers have no native loading screen
      const settings = document.getElementById('display-settings');
      if (settings instanceof HTMLDialogElement && settings.open) settings.close();
      if (!dialog.open) dialog.showModal();
    },
    close(): void {
      if (dialog.open) dialog.close();
    },
    setHeading(heading: DownloadHeading): void {
      title.textContent = heading.title;
      description.textContent = heading.description;
      cancel.textContent = heading.cancel;
      cancel.disabled = false;
    },
    setDescription(text: string): void {
      description.textContent = text;
    },
    setNotice(text: string): void {
      notice.textContent = text;
    },
    /** Without a percentage, the progress bar is hidden. */
    setProgress(percent: number | undefined): void {
      progress.hidden = percent === undefined;
      if (percent !== undefined) progress.value = percent;
    },
    setCancelButton({ visible, enabled = true }: { visible: boolean; enabled?: boolean }): void {
      cancel.hidden = !visible;
      cancel.disabled = !enabled;
    },
    setRetryButton({ visible }: { visible: boolean }): void {
      retry.hidden = !visible;
    },
  };
}
