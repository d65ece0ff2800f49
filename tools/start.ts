import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { CLOCK_OPTIONS, readClockSettings } from '../host/server/clock-arguments';
import { accept, readArguments, refuse } from './arguments';
import { buildPages, prepareData } from './prepare';

// npm start: everything that the host serves, then the host. npm run dev: the same with pages from their sources.
const { values } = readArguments({
  options: {
    port: { type: 'string', default: '5170' },
    reload: { type: 'boolean', default: false }, // pages from their sources, reloaded when these change
    ...CLOCK_OPTIONS,
  },
});
const clock = accept(() => readClockSettings(values));
const port = Number(values.port);
if (!Number.isInteger(port) || port < 0 || port > 65_535) refuse(`A port lies between 0 and 65535, not ${port}`);

await prepareData().catch(goOn);
if (!values.reload) {
  await buildPages().catch(goOn);
  if (!existsSync(resolve(import.meta.dirname, '../build/pages/index.html')))
    refuse('Without pages there is nothing to show: mend what is said above, then begin again.');
}

/** What cannot be made costs only itself. */
function goOn({ message }: Error): void {
  console.error(`\nThis could not be made; what was made before stays:\n${message}\n`);
}

const { startHost } = await import('../host/server/host'); // it reads what was prepared
const host = await startHost({
  usesInternetMap: true,
  pages: values.reload ? 'reload' : 'built',
  port,
  panel: true,
  clock,
}).catch((error: NodeJS.ErrnoException) => {
  if (!error.syscall) throw error; // a fault of our own
  const way = error.syscall === 'listen' ? 'Choose another --port' : 'Mend that';
  return refuse(`Quillbay cannot start: ${error.message}. ${way}, then begin again.`);
});
if (port && host.port !== port) console.log(`Port ${port} is taken, so this is the next free one.`);
console.log(`\nQuillbay is ready: ${host.url}\n(Ctrl-C ends it)`);

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => {
    host.close().finally(() => process.exit(0));
  });
