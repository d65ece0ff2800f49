import type { SceneDiagnostics } from '../app/src/scene/start/scene-diagnostics';
import { openSession, readSession, SESSION_HELP } from './page-session';
import { preparePages } from './prepare';

const HELP = `npm run -s soak -- <page> [options]    lets a page run in fast motion and tells what it has kept

It fails when the page holds much more in the second half than in the first, after half an hour to settle.

${SESSION_HELP}
--minutes 150    of the page's time
--speed is 20 and --hour 10 unless named: near dawn and dusk a scene readies itself for the other light, once`;

/**
 * By then most kinds of trains, vehicles and aircraft have appeared. The page rightly keeps their geometries and shader
 * programs.
 */
const SETTLED_MIN = 30;
/** Number of counts in each half. */
const LOOKS = 11;
/** Allowed growth from one half to the next, because traffic differs from hour to hour. */
const MAX_GROWTH = 0.15;
/** Allowed growth of small counts, because more kinds of trains and vehicles add some geometries. */
const FEW = 30;

const { name, values } = readSession(HELP, {
  minutes: { type: 'string', default: '150' },
  speed: { type: 'string', default: '20' },
  hour: { type: 'string', default: '10' },
});

await preparePages(console.error);
const { page, faults, notReadyReason, close } = await openSession({ name, values, usesBuiltPages: true });
try {
  if (notReadyReason) throw new Error([notReadyReason, ...faults].join('\n'));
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
      'script memory, kB': Math.round(metric('JSHeapUsedSize') / 1000),
    };
  }

  const wait = (minutes: number) => page.waitForTimeout((minutes * 60_000) / Number(values.speed));
  const halfMin = (Number(values.minutes) - SETTLED_MIN) / 2;

  /**
   * Returns the lowest value of each count in one half. New aircraft that wait for a draw pool raise the counts for a
   * moment, but only what the page never lets go raises the lowest ones.
   */
  async function watchHalf(): Promise<Record<string, number>> {
    const looks: Record<string, number>[] = [];
    while (looks.length < LOOKS) {
      await wait(halfMin / LOOKS);
      looks.push(await count());
    }
    const lowest = (what: string) => Math.min(...looks.map((look) => look[what]));
    return Object.fromEntries(Object.keys(looks[0]).map((what) => [what, lowest(what)]));
  }

  await wait(SETTLED_MIN);
  const early = await watchHalf();
  const late = await watchHalf();

  let grown = 0;
  console.log(`${name}: lowest values of ${halfMin} minutes, and of the next ${halfMin}`);
  for (const [what, before] of Object.entries(early)) {
    const after = late[what];
    const hasGrown = after - before > Math.max(before * MAX_GROWTH, FEW);
    if (hasGrown) grown++;
    console.log(`${hasGrown ? '✗' : ' '} ${what.padEnd(18)} ${before} → ${after}`);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  process.exitCode = grown || faults.length ? 1 : 0;
} finally {
  await close();
}
