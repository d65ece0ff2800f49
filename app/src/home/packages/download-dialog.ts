import type { PackageStore } from './store';

export type DownloadDialogOptions = { document: Document; store: Pick<PackageStore, 'entryLoading'> };

/** What a download begins with. */
export type DownloadHeading = { title: string; description: string; cancel: string };

/** The window in which downloads tell how far they are and ask what they must know. */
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
    /** Lies over everything that the way into an airport has put on the page. */
    openDownloadDialog(): void {
      store.entryLoading({ visible: false }).catch(() => undefined); // a browser has no native screen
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
    /** In percent; none hides the bar. */
    showProgress(percent?: number): void {
      progress.hidden = percent === undefined;
      if (percent !== undefined) progress.value = percent;
    },
    showCancelButton(offered: boolean, enabled = true): void {
      cancel.hidden = !offered;
      cancel.disabled = !enabled;
    },
    showRetryButton(offered: boolean): void {
      retry.hidden = !offered;
    },
  };
}
