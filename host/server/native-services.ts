import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { HostRouter } from './router';

const FOLDER = resolve(import.meta.dirname, '../native-services');

/**
 * Adds the services of host/native-services/. The simulated native plugins call them for what a page cannot do, such as
 * storing files.
 */
export async function mountNativeServices(router: HostRouter): Promise<void> {
  for (const file of readdirSync(FOLDER, { withFileTypes: true })) {
    if (!file.isFile() || !file.name.endsWith('.ts') || file.name.endsWith('.test.ts')) continue;
    const service: { mount?: (router: HostRouter) => unknown } = await import(
      pathToFileURL(resolve(FOLDER, file.name)).href
    );
    await service.mount?.(router); // other modules in the folder have no `mount` function
  }
}
