import { parseArgs } from 'node:util';
import type { Sound, Weather } from './server/clock';
import { startHost } from './server/host';

const DEFAULT_PORT = 5170;

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: String(DEFAULT_PORT) },
    reload: { type: 'boolean', default: false }, // pages from their sources, reloaded when these change
    hour: { type: 'string' },
    date: { type: 'string' },
    weather: { type: 'string' },
    sound: { type: 'string' }, // scene, live or web
    speed: { type: 'string' },
    marked: { type: 'boolean' }, // positions say that they are simulated, so that pages treat them as such
    unheard: { type: 'boolean' }, // Taichung's receivers hear nothing
  },
});
const wanted = Number(values.port);
const number = (text: string | undefined) => (text === undefined ? undefined : Number(text));

const host = await startHost({
  outsideTiles: true,
  pages: values.reload ? 'reload' : 'built',
  port: wanted,
  panel: true,
  clock: {
    hour: number(values.hour),
    date: values.date,
    speed: number(values.speed),
    sound: values.sound as Sound | undefined,
    weather: values.weather as Weather | undefined,
    marked: values.marked,
    unheard: values.unheard,
  },
});
if (host.port !== wanted) console.log(`Port ${wanted} is taken, so this is the next free one.`);
console.log(`\nQuillbay is ready: ${host.url}\n(Ctrl-C ends it)`);

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => {
    host.close().finally(() => process.exit(0));
  });
