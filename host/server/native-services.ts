import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { HostRouter } from './router';

const FOLDER = resolve(import.meta.dirname, '../native-services');

/**
 * Mounts what the simulated native plugins cannot do within the page. Each module of host/native-services/ adds its own
 * paths.
 */
export async function mountNativeServices(router: HostRouter): Promise<void> {
  for (const file of readdirSync(FOLDER, { withFileTypes: true })) {
    if (!file.isFile() || !file.name.endsWith('.ts') || file.name.endsWith('.test.ts')) continue;
    const service: { mount?: (router: HostRouter) => unknown } = await import(
      pathToFileURL(resolve(FOLDER, file.name)).href
    );
    await service.mount?.(router); // tables and helper modules have nothing to mount
  }
}
