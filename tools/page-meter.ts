import { resolve } from 'node:path';
import type { Page } from 'playwright-core';
import type { SceneDiagnostics } from '../app/src/scene/start/scene-diagnostics';
import type { Meter } from './page-meter-script';
import { bundleClassicScript } from './pages/classic-scripts';

/** Maximum wait for the first frame. Pages without a frame loop never draw one. */
const FIRST_FRAME_TIMEOUT_MS = 20_000;

type MeteredWindow = Window & { __meter: Meter; airportSceneDiagnostics?: () => SceneDiagnostics };

/**
 * Prepares a page for measurements. Must be called before the page opens its URL, so that the first request is counted.
 */
export async function meterPage(page: Page) {
  const script = resolve(import.meta.dirname, 'page-meter-script.ts');
  await page.addInitScript({ content: await bundleClassicScript(script, 'pageMeter') });
  const session = await page.context().newCDPSession(page);
  await session.send('Network.enable');
  const urls = new Map<string, string>();
  const downloads: { url: string; bytes: number }[] = [];
  session.on('Network.requestWillBeSent', ({ requestId, request }) => urls.set(requestId, request.url));
  session.on('Network.loadingFinished', ({ requestId, encodedDataLength }) =>
    downloads.push({ url: urls.get(requestId) ?? '', bytes: encodedDataLength }),
  );

  async function waitForFrames(count: number, timeoutMs: number): Promise<boolean> {
    const hasFrames = (minCount: number) => (window as unknown as MeteredWindow).__meter.frames.length >= minCount;
    const recorded = page.waitForFunction(hasFrames, count, { timeout: timeoutMs, polling: 200 });
    return recorded.then(
      () => true,
      () => false, // after a timeout, the frames that were recorded until then are used
    );
  }

  return {
    /** Makes the page's scripts as slow as on a device that is `times` slower than this computer. */
    slowDown: (times: number) => session.send('Emulation.setCPUThrottlingRate', { rate: times }),

    /**
     * Measures a page that is ready. Returns the script times of its first `count` frames, in which distant aircraft
     * are still being simplified, and of as many frames after `settleMs`. Either list is shorter if `timeoutMs` ends
     * first.
     */
    async measure({ count, timeoutMs, settleMs }: { count: number; timeoutMs: number; settleMs: number }) {
      await page.evaluate(() => {
        (window as unknown as MeteredWindow).__meter.isMeasuring = true;
      });
      let firstFrames: number[] = [];
      if (await waitForFrames(1, FIRST_FRAME_TIMEOUT_MS)) {
        await waitForFrames(count, timeoutMs);
        await page.waitForTimeout(settleMs);
        firstFrames = await page.evaluate(
          (minCount) => (window as unknown as MeteredWindow).__meter.frames.splice(0).slice(0, minCount),
          count,
        );
        await waitForFrames(count, timeoutMs);
      }
      const recorded = await page.evaluate(() => {
        const { __meter, airportSceneDiagnostics } = window as unknown as MeteredWindow;
        const buildMeasure = performance.getEntriesByName('build the airport')[0];
        const build = buildMeasure && {
          ms: buildMeasure.duration,
          maxTaskMs: __meter.longTasks
            .filter(
              ({ startTime }) =>
                startTime >= buildMeasure.startTime && startTime < buildMeasure.startTime + buildMeasure.duration,
            )
            .reduce((longest, { duration }) => Math.max(longest, duration), 0),
        };
        return { stages: __meter.stages, frames: __meter.frames, build, scene: airportSceneDiagnostics?.() };
      });
      await session.send('HeapProfiler.collectGarbage');
      const { usedSize } = await session.send('Runtime.getHeapUsage');
      return { ...recorded, firstFrames, heapBytes: usedSize, downloads };
    },
  };
}
