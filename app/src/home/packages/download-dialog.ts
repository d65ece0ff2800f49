import type { PackageStore } from './store';

export type DownloadDialogOptions = { document: Document; store: Pick<PackageStore, 'entryLoading'> };

/** What a download begins with. */
export type DownloadHeading = { title: string; description: string; cancel: string };

/** The window in which downloads tell how far they are and ask what they must know. */
export function createDownloadDialog({ document, store }: DownloadDialogOptions) {
  function part<Part extends HTMLElement>(id: string): Part {
    const found = document.getElementById(id);
    if (!found) throw new Error(`The home page lacks #${id}`);
    return found as Part;
  }
  const dialog = part<HTMLDialogElement>('app-map-download');
  const title = part('app-download-title');
  const description = part('download-description');
  const notice = part('notice');
  const progress = part<HTMLProgressElement>('download-progress');
  const cancel = part<HTMLButtonElement>('cancel');
  const retry = part<HTMLButtonElement>('retry-download');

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
    begin(heading: DownloadHeading): void {
      title.textContent = heading.title;
      description.textContent = heading.description;
      cancel.textContent = heading.cancel;
      cancel.disabled = false;
    },
    explain(text: string): void {
      description.textContent = text;
    },
    say(text: string): void {
      notice.textContent = text;
    },
    /** In percent; none hides the bar. */
    showProgress(percent?: number): void {
      progress.hidden = percent === undefined;
      if (percent !== undefined) progress.value = percent;
    },
    offerCancel(offered: boolean, enabled = true): void {
      cancel.hidden = !offered;
      cancel.disabled = !enabled;
    },
    offerRetry(offered: boolean): void {
      retry.hidden = !offered;
    },
  };
}
