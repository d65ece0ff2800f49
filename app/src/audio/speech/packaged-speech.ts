// Not built yet: sounds and spoken announcements out of the map package. Every address stays as it is.
import type { AppConfig } from '../../runtime/app-config';
import type { MapPackagesPlugin } from '../../runtime/packages/map-packages';

export type PackageAudio = {
  /** A local address of the packaged file, else the argument itself. */
  url(pathOrUrl: string): Promise<string>;
  /** A spoken announcement made on the device, or none: the server is asked then. */
  announcement(requestBody: string, signal?: AbortSignal | null): Promise<Response | undefined>;
};

export async function createPackageAudio(_options: {
  maps: MapPackagesPlugin;
  airport: string;
  config: AppConfig;
  fetcher: typeof fetch;
}): Promise<PackageAudio> {
  return { url: async (pathOrUrl) => pathOrUrl, announcement: async () => undefined };
}
