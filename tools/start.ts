import { CLOCK_OPTIONS, readClock } from '../host/server/clock-arguments';
import { accept, readArguments } from './arguments';
import { prepareData, preparePages } from './prepare';

// npm start: everything that the host serves, then the host. npm run dev: the same with pages from their sources.
const { values } = readArguments({
  options: {
    port: { type: 'string', default: '5170' },
    reload: { type: 'boolean', default: false }, // pages from their sources, reloaded when these change
    ...CLOCK_OPTIONS,
  },
});
const clock = accept(() => readClock(values));
const port = Number(values.port);

try {
  await prepareData();
  if (!values.reload) await preparePages();
} catch (error) {
  console.error(error);
  console.error('\nNot everything could be prepared; what was made before is used.');
}

const { startHost } = await import('../host/server/host'); // it reads what was prepared
const host = await startHost({
  outsideTiles: true,
  pages: values.reload ? 'reload' : 'built',
  port,
  panel: true,
  clock,
});
if (host.port !== port) console.log(`Port ${port} is taken, so this is the next free one.`);
console.log(`\nQuillbay is ready: ${host.url}\n(Ctrl-C ends it)`);

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => {
    host.close().finally(() => process.exit(0));
  });
