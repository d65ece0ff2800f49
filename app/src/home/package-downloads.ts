// Not built yet: downloads and updates of map packages. No package ever becomes ready.
import type { AppConfig } from '../runtime/app-config';
import type { MapPackageCatalogEntry, PackageManager } from './package-manager';

export type PackageDownloadOptions = {
  config: AppConfig;
  manager: PackageManager;
  /** A repeated download that was made for entering an airport succeeded. */
  enterAirport: (icao: string) => void;
};

export type PackageDownloads = {
  /** True only when the package is ready for its scene and `current` still holds. */
  ensureAirportPackage(
    icao: string,
    entry: MapPackageCatalogEntry | undefined,
    update?: boolean,
    entering?: boolean,
    options?: { current?: () => boolean },
  ): Promise<boolean>;
  updateAllMapPackages(): Promise<void>;
  retryDownload(): Promise<void>;
  cancelMapDownload(): Promise<void>;
  showPackageProgress(progress: unknown): void;
  closeDownloadDialog(): void;
};

export function createPackageDownloads(_options: PackageDownloadOptions): PackageDownloads {
  return {
    ensureAirportPackage: async () => false,
    async updateAllMapPackages() {},
    async retryDownload() {},
    async cancelMapDownload() {},
    showPackageProgress() {},
    closeDownloadDialog() {},
  };
}
