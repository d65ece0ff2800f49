import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { renderDownloadDialog, renderPackageSettings } from '../page/package-markup';
import type { PackageDownloads } from './downloads';
import type { PackageManager } from './manager';

const CATALOG_MAX_AGE_MS = { online: 10_000, visible: 30_000 };
const UNREADABLE_TEXT = '本機地圖暫時無法讀取，請重新開啟 App。';

/** Adds the download dialog to the page, and two sections to the settings dialog: map packages and connection. */
export function insertPackageMarkup(): void {
  const settings = document.querySelector('#display-settings .settings-scroll');
  if (!settings) throw new Error('The home page lacks the settings dialog');
  document.body.insertAdjacentHTML('beforeend', renderDownloadDialog());
  settings.insertAdjacentHTML('beforeend', renderPackageSettings());
}

export type PackageControlOptions = {
  packages: PackageManager;
  downloads: PackageDownloads;
  document?: Document;
  events?: EventTarget;
  now?: () => number;
};

/**
 * Binds the buttons of the download dialog. Returns functions that bind the other controls, which are called later
 * during the start of the page.
 */
export function bindPackageControls({
  packages,
  downloads,
  document = globalThis.document,
  events = window,
  now = Date.now,
}: PackageControlOptions) {
  const onClick = (id: string, action: () => unknown) =>
    document.getElementById(id)?.addEventListener('click', () => void action());
  const isCatalogOlderThan = (ageMs: number) => now() - packages.lastCatalogAt() > ageMs;

  onClick('close-download', () => downloads.closeDownloadDialog());
  document.getElementById('app-map-download')?.addEventListener('cancel', (event) => {
    if (packages.isBusy()) event.preventDefault();
  });
  onClick('retry-download', () => downloads.retryDownload());
  onClick('update-all-maps', () => downloads.updateAllMapPackages());
  document.addEventListener('airport-home-page-change', () => {
    const feedback = document.getElementById('map-detail-feedback');
    if (feedback) feedback.textContent = '';
    packages.renderMapPackages();
  });

  return {
    bindCancel: () => onClick('cancel', () => downloads.cancelMapDownload()),
    bindCatalogButton: () => onClick('refresh-catalog', () => packages.refreshMapCatalog(true)),

    /**
     * Refreshes the catalogue of maps when the device is online again. When the page becomes visible, refreshes the
     * list of installed maps too.
     */
    bindRefreshTriggers(): void {
      events.addEventListener('online', () => {
        if (isCatalogOlderThan(CATALOG_MAX_AGE_MS.online)) void packages.refreshMapCatalog();
      });
      onVisibilityChange(
        (isVisible) => {
          if (!isVisible || packages.isBusy()) return;
          packages.refreshMapPackageList().catch(() => undefined); // the previous list stays
          if (isCatalogOlderThan(CATALOG_MAX_AGE_MS.visible)) void packages.refreshMapCatalog();
        },
        undefined,
        document,
      );
    },
  };
}

/** Loads the lists of installed and available packages at the start, and shows an error if that fails. */
export async function refreshPackages(packages: PackageManager): Promise<void> {
  try {
    await packages.refreshMapPackageList();
    await packages.refreshMapCatalog();
  } catch (cause) {
    console.error('The map packages could not be read', cause);
    const feedback = document.getElementById('catalog-feedback');
    if (feedback) feedback.textContent = (cause as Error | undefined)?.message || UNREADABLE_TEXT;
  }
}
