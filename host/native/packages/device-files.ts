/** Folder of the app's files on the simulated device. */
const ROOT = 'file:///data/quillbay/';
const PACKAGES = `${ROOT}packages/`;

/** Returns the parts of a package file's URL, still encoded. Returns undefined for other URLs. */
function parsePackageUri(uri: string): { airport: string; version: string; path: string } | undefined {
  if (!uri.startsWith(PACKAGES)) return undefined;
  const [airport, version, path] = uri.slice(PACKAGES.length).split('/');
  return airport && version && path ? { airport, version, path } : undefined;
}

export type DeviceFiles = ReturnType<typeof createDeviceFiles>;

/**
 * Simulates the app's files on the device. The native app names them by `file:` URLs, which a page cannot load. So
 * these are converted to URLs of the host.
 */
export function createDeviceFiles() {
  /** URLs at which the page can load the stored files, by their `file:` URL. */
  const objectUrls = new Map<string, string>();
  return {
    /** Returns the `file:` URL of a file in an installed map package. */
    packageUri: (airport: string, version: string, path: string) =>
      PACKAGES + [airport, version, path].map(encodeURIComponent).join('/'),

    /**
     * Stores a file, such as a screenshot, until the page is closed. Returns its `file:` URL. A name always stands
     * for the same content, so a file that is already there is kept.
     */
    store(name: string, content: Blob): string {
      const uri = ROOT + name;
      if (!objectUrls.has(uri)) objectUrls.set(uri, URL.createObjectURL(content));
      return uri;
    },

    /**
     * Converts a `file:` URL to one that a page can load. URLs of unknown files lead to a "not found" response, never
     * to a file on the real computer.
     */
    toPageUrl(uri: string): string {
      if (!/^(file|content):/.test(uri)) return uri;
      const packageFile = parsePackageUri(uri);
      if (packageFile) {
        const { airport, version, path } = packageFile;
        return `/__host/map-package-files/${airport}/${version}?path=${path}`;
      }
      return objectUrls.get(uri) ?? '/__host/no-such-file';
    },
  };
}
