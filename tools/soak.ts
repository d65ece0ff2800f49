import { parseArgs } from 'node:util';
import type { SceneDiagnostics } from '../app/src/scene/start/scene-diagnostics';
import { openSession, SESSION_HELP, SESSION_OPTIONS } from './page-session';
import { preparePages } from './prepare';

const HELP = `npm run -s soak -- <page> [options]    lets a page run in fast motion and tells what it has kept

It fails when the page holds much more at the end than it did after twenty minutes.

${SESSION_HELP}
--minutes 75     of the page's time
--speed is 10 and --hour 10 unless named: near dawn and dusk a scene readies itself for the other light, once`;

/** By then most kinds of trains, vehicles and aircraft have come by, whose shapes and programs are rightly kept. */
const FIRST_LOOK_MIN = 20;
/** Traffic differs from hour to hour: so much more, and not everything that came has been kept. */
const MOST_GROWTH = 0.3;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    ...SESSION_OPTIONS,
    minutes: { type: 'string', default: '75' },
    speed: { type: 'string', default: '10' },
    hour: { type: 'string', default: '10' },
    help: { type: 'boolean', short: 'h', default: false },
  },
});
const [name] = positionals;
if (values.help || !name) {
  console.log(HELP);
  process.exit(values.help ? 0 : 1);
}

await preparePages(console.error);
const { page, faults, ready, close } = await openSession({ name, values, built: true });
try {
  if (ready) throw new Error([ready, ...faults].join('\n'));
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');

  async function count(): Promise<Record<string, number>> {
    for (let time = 0; time < 3; time++) await devtools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devtools.send('Performance.getMetrics');
    const metric = (wanted: string) => metrics.find((one) => one.name === wanted)?.value ?? 0;
    const scene = await page.evaluate(() =>
      (window as { airportSceneDiagnostics?: () => SceneDiagnostics }).airportSceneDiagnostics?.(),
    );
    return {
      ...(scene && { geometries: scene.geometries, textures: scene.textures, programs: scene.programs }),
      elements: await page.evaluate(() => document.querySelectorAll('*').length),
      'nodes in memory': metric('Nodes'),
      listeners: metric('JSEventListeners'),
      'script memory, MB': Math.round(metric('JSHeapUsedSize') / 1e5) / 10,
    };
  }

  const wait = (minutes: number) => page.waitForTimeout((minutes * 60_000) / Number(values.speed));
  await wait(FIRST_LOOK_MIN);
  const early = await count();
  await wait(Number(values.minutes) - FIRST_LOOK_MIN);
  const late = await count();

  let grown = 0;
  console.log(`${name}: after ${FIRST_LOOK_MIN} and after ${values.minutes} minutes`);
  for (const [what, before] of Object.entries(early)) {
    const after = late[what] ?? 0;
    const hasGrown = after > before * (1 + MOST_GROWTH);
    if (hasGrown) grown++;
    console.log(`${hasGrown ? '✗' : ' '} ${what.padEnd(18)} ${before} → ${after}`);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  process.exitCode = grown || faults.length ? 1 : 0;
} finally {
  await close();
}
