/** Where the app's own files lie on the device that the host plays. */
const ROOT = 'file:///data/quillbay/';
const PACKAGES = `${ROOT}packages/`;

export type DeviceFiles = ReturnType<typeof createDeviceFiles>;

/** Native file addresses, and what a page fetches or shows in their place. */
export function createDeviceFiles() {
  const kept = new Map<string, string>();
  return {
    packageUri: (airport: string, version: string, path: string) =>
      PACKAGES + [airport, version, path].map(encodeURIComponent).join('/'),

    /** A file that lives as long as the page, such as a screenshot. */
    keep(name: string, content: Blob): string {
      const uri = ROOT + name;
      if (!kept.has(uri)) kept.set(uri, URL.createObjectURL(content));
      return uri;
    },

    /** An address that is no file of this device leads to a plain "not found", not to the desktop's own disk. */
    toPageUrl(uri: string): string {
      if (!/^(file|content):/.test(uri)) return uri;
      const [airport, version, path] = uri.startsWith(PACKAGES) ? uri.slice(PACKAGES.length).split('/') : [];
      if (path) return `/__host/map-package-files/${airport}/${version}?path=${path}`;
      return kept.get(uri) ?? '/__host/no-such-file';
    },
  };
}
