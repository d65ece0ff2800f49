import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { HostRouter } from './router';

const FOLDER = resolve(import.meta.dirname, '../native-services');

/** What the native stand-ins in the page cannot do there: each module of host/native-services/ mounts its own paths. */
export async function mountNativeServices(router: HostRouter): Promise<void> {
  for (const file of readdirSync(FOLDER, { withFileTypes: true })) {
    if (!file.isFile() || !file.name.endsWith('.ts') || file.name.endsWith('.test.ts')) continue;
    const service: { mount?: (router: HostRouter) => unknown } = await import(
      pathToFileURL(resolve(FOLDER, file.name)).href
    );
    await service.mount?.(router); // a table or helper beside the services mounts nothing
  }
}
