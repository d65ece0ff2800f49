/** Folder of the app's files on the simulated device. */
const ROOT = 'file:///data/quillbay/';
const PACKAGES = `${ROOT}packages/`;

export type DeviceFiles = ReturnType<typeof createDeviceFiles>;

/** Creates native file addresses, and converts them to addresses that a page can load. */
export function createDeviceFiles() {
  const objectUrls = new Map<string, string>();
  return {
    packageUri: (airport: string, version: string, path: string) =>
      PACKAGES + [airport, version, path].map(encodeURIComponent).join('/'),

    /** Stores a file until the page is closed, for example a screenshot. */
    store(name: string, content: Blob): string {
      const uri = ROOT + name;
      if (!objectUrls.has(uri)) objectUrls.set(uri, URL.createObjectURL(content));
      return uri;
    },

    /**
     * Converts a native file address. For unknown files, the result leads to a "not found" response and never to the
     * computer's own disk.
     */
    toPageUrl(uri: string): string {
      if (!/^(file|content):/.test(uri)) return uri;
      const [airport, version, path] = uri.startsWith(PACKAGES) ? uri.slice(PACKAGES.length).split('/') : [];
      if (path) return `/__host/map-package-files/${airport}/${version}?path=${path}`;
      return objectUrls.get(uri) ?? '/__host/no-such-file';
    },
  };
}
