/** Folder of the app's files on the simulated device. */
const ROOT = 'file:///data/quillbay/';
const PACKAGES = `${ROOT}packages/`;

export type DeviceFiles = ReturnType<typeof createDeviceFiles>;

/**
 * Simulates the app's files on the device. Gives them native addresses, and converts these to addresses that a page can
 * load.
 */
export function createDeviceFiles() {
  const objectUrls = new Map<string, string>();
  return {
    packageUri: (airport: string, version: string, path: string) =>
      PACKAGES + [airport, version, path].map(encodeURIComponent).join('/'),

    /** Stores a file, such as a screenshot, until the page is closed. Returns its native address. */
    store(name: string, content: Blob): string {
      const uri = ROOT + name;
      if (!objectUrls.has(uri)) objectUrls.set(uri, URL.createObjectURL(content));
      return uri;
    },

    /**
     * Converts a native file address to one that a page can load. Addresses of unknown files lead to a "not found"
     * response, never to a file on the real computer.
     */
    toPageUrl(uri: string): string {
      if (!/^(file|content):/.test(uri)) return uri;
      const [airport, version, path] = uri.startsWith(PACKAGES) ? uri.slice(PACKAGES.length).split('/') : [];
      if (path) return `/__host/map-package-files/${airport}/${version}?path=${path}`;
      return objectUrls.get(uri) ?? '/__host/no-such-file';
    },
  };
}
