import type { SceneDiagnostics } from '../app/src/scene/start/scene-diagnostics';
import { openSession, readSessionArguments, SESSION_HELP } from './page-session';
import { preparePages } from './prepare';

const HELP = `npm run -s soak -- <page> [options]    runs a page in fast motion, and finds what it never releases

After half an hour of the page's time, counts its objects and memory until the end. Fails if there is much more of
anything in the second half of that time than in the first.

${SESSION_HELP}
--minutes 150    duration in the page's time
--speed is 20 by default, and --hour 10: near dawn and dusk, a scene also loads what it needs for the other light`;

/**
 * Counting starts after this time. Until then the counts grow without a leak, because new kinds of trains, vehicles and
 * aircraft appear, whose geometries and shader programs the page keeps.
 */
const WARM_UP_MIN = 30;
const COUNTS_PER_HALF = 11;
/**
 * Maximum share by which the number of objects of a kind may grow from the first half of the time to the second.
 * Traffic differs from hour to hour, and can cause growth up to this share.
 */
const MAX_GROWTH_SHARE = 0.15;
/** Growth up to this number of objects is always allowed: a few more kinds of trains and vehicles may still appear. */
const ALLOWED_GROWTH = 30;

const { name, values } = readSessionArguments(HELP, {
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

  async function countObjects(): Promise<Record<string, number>> {
    for (let run = 0; run < 3; run++) await devtools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devtools.send('Performance.getMetrics');
    const readMetric = (metricName: string) => metrics.find((metric) => metric.name === metricName)?.value ?? 0;
    const scene = await page.evaluate(() =>
      (window as { airportSceneDiagnostics?: () => SceneDiagnostics }).airportSceneDiagnostics?.(),
    );
    return {
      ...(scene && { geometries: scene.geometries, textures: scene.textures, programs: scene.programs }),
      elements: await page.evaluate(() => document.querySelectorAll('*').length),
      'nodes in memory': readMetric('Nodes'),
      listeners: readMetric('JSEventListeners'),
      'script memory, kB': Math.round(readMetric('JSHeapUsedSize') / 1000),
    };
  }

  const waitForPageMinutes = (minutes: number) => page.waitForTimeout((minutes * 60_000) / Number(values.speed));
  const minutesPerHalf = (Number(values.minutes) - WARM_UP_MIN) / 2;

  /**
   * Counts repeatedly for `minutesPerHalf`, and returns the lowest count of each kind of object. Other counts may be
   * higher for a moment, for example while new aircraft wait to be drawn together. The lowest one grows only by objects
   * that the page never releases.
   */
  async function findLowestObjectCounts(): Promise<Record<string, number>> {
    const counts: Record<string, number>[] = [];
    while (counts.length < COUNTS_PER_HALF) {
      await waitForPageMinutes(minutesPerHalf / COUNTS_PER_HALF);
      counts.push(await countObjects());
    }
    const kinds = Object.keys(counts[0]);
    return Object.fromEntries(kinds.map((kind) => [kind, Math.min(...counts.map((count) => count[kind]))]));
  }

  await waitForPageMinutes(WARM_UP_MIN);
  const firstHalf = await findLowestObjectCounts();
  const secondHalf = await findLowestObjectCounts();
  console.log(`${name}: lowest counts of ${minutesPerHalf} minutes, and of the next ${minutesPerHalf}`);
  let hasAnyGrown = false;
  for (const [kind, before] of Object.entries(firstHalf)) {
    const after = secondHalf[kind];
    const hasGrown = after - before > Math.max(before * MAX_GROWTH_SHARE, ALLOWED_GROWTH);
    hasAnyGrown ||= hasGrown;
    console.log(`${hasGrown ? '✗' : ' '} ${kind.padEnd(18)} ${before} → ${after}`);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  process.exitCode = hasAnyGrown || faults.length ? 1 : 0;
} finally {
  await close();
}
