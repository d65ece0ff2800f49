import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { readSimulationSettings, SIMULATION_OPTIONS } from '../host/server/clock-arguments';
import { exitWithError, readArguments, resultOrExit } from './arguments';
import { buildPages, prepareData } from './prepare';

// `npm start` makes everything that the host serves, and starts the host. `npm run dev` does the same, but serves the
// pages from their sources.
const { values } = readArguments({
  options: {
    port: { type: 'string', default: '5170' },
    reload: { type: 'boolean', default: false }, // serves the pages from their sources, and reloads them after changes
    ...SIMULATION_OPTIONS,
  },
});
const simulation = resultOrExit(() => readSimulationSettings(values));
const port = Number(values.port);
if (!Number.isInteger(port) || port < 0 || port > 65_535)
  exitWithError(`A port is a number from 0 to 65535, not ${port}`);

await prepareData().catch(reportFailedStep);
if (!values.reload) {
  await buildPages().catch(reportFailedStep);
  if (!existsSync(resolve(import.meta.dirname, '../build/pages/index.html')))
    exitWithError('There are no built pages to show. Fix the error above, then run the command again.');
}

/** Reports that making data or pages has failed. The host starts nevertheless, with the results of earlier runs. */
function reportFailedStep({ message }: Error): void {
  console.error(`\nThis step failed, so the results of earlier runs are used, if there are any:\n${message}\n`);
}

// imported only now, because it reads the data that was made above
const { startHost } = await import('../host/server/host');
const host = await startHost({
  usesInternetMap: true,
  pages: values.reload ? 'reload' : 'built',
  port,
  panel: true,
  simulation,
}).catch((error: NodeJS.ErrnoException) => {
  if (!error.syscall) throw error; // a bug, not a problem of the system
  const advice = error.syscall === 'listen' ? 'Choose another --port' : 'Fix that';
  return exitWithError(`Quillbay cannot start: ${error.message}. ${advice}, then run the command again.`);
});
if (port && host.port !== port) console.log(`Port ${port} is in use, so Quillbay uses the next free one.`);
console.log(`\nQuillbay is ready: ${host.url}\n(press Ctrl-C to stop it)`);

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => {
    host.close().finally(() => process.exit(0));
  });
