import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { AIRPORT_CODES } from '../app/src/core/capabilities';
import { benchApron } from './apron-bench';
import { describeGroundTimes, measureGround } from './ground-bench';
import { meterPage } from './page-meter';
import { openSession, readSessionArguments, SESSION_HELP } from './page-session';
import { preparePages } from './prepare';
import { setAircraftCount } from './traffic-density';

const HELP = `npm run -s bench -- <page> [options]    measures how a built page loads and draws

${SESSION_HELP}
--frames 120     number of frames to measure when the page is ready, and again 20 s later
--click CSS      element to click before that; repeat it for several, in order
--aircraft 60    number of reported aircraft, whatever the host simulates at that time
--slow 4         slows scripts down by this factor, as on a phone
--source         measures the page from its sources, without a build (download sizes then mean little)
--out FILE       also writes the results to this JSON file`;

const FRAMES_TIMEOUT_MS = 90_000;
const CLICK_TIMEOUT_MS = 15_000;
const SETTLE_MS = 20_000;
const MAX_LISTED_FILES = 12;

const { name, values } = readSessionArguments(HELP, {
  frames: { type: 'string', default: '120' },
  click: { type: 'string', multiple: true, default: [] },
  aircraft: { type: 'string' },
  slow: { type: 'string', default: '1' },
  source: { type: 'boolean', default: false },
  out: { type: 'string' },
});
if (!values.source) await preparePages(console.error);

let meter: Awaited<ReturnType<typeof meterPage>> | undefined;
const { page, faults, notReadyReason, close } = await openSession({
  name,
  values,
  usesBuiltPages: !values.source,
  async prepare(page) {
    meter = await meterPage(page);
    if (values.aircraft) await setAircraftCount(page, Number(values.aircraft));
    await meter.slowDown(Number(values.slow));
  },
});
try {
  for (const selector of values.click) await page.click(selector, { timeout: CLICK_TIMEOUT_MS });
  const measured = await meter!.measure({
    count: Number(values.frames),
    timeoutMs: FRAMES_TIMEOUT_MS,
    settleMs: SETTLE_MS,
  });
  const downloads = measured.downloads.toSorted((left, right) => right.bytes - left.bytes);
  const airport = AIRPORT_CODES.find((icao) => icao === name);
  await close(); // the page would go on drawing, and slow down the measurements below
  const groundTimes = airport && measureGround(airport);
  const report = {
    page: name,
    ready: notReadyReason ?? true,
    stagesMs: Object.fromEntries(measured.stages.map((stage) => [stage.name, Math.round(stage.ms)])),
    buildMs: measured.build ? Math.round(measured.build.ms) : null,
    maxBuildTaskMs: measured.build ? Math.round(measured.build.maxTaskMs) : null,
    scriptMsPerFrame: { first: summarizeTimes(measured.firstFrames), settled: summarizeTimes(measured.frames) },
    scene: measured.scene ?? null,
    ...(groundTimes && { groundMs: groundTimes }),
    heapMB: toMegabytes(measured.heapBytes),
    downloadedMB: toMegabytes(downloads.reduce((sum, file) => sum + file.bytes, 0)),
    largest: downloads
      .slice(0, MAX_LISTED_FILES)
      .map(({ url, bytes }) => ({ path: shortenUrl(url), kB: Math.round(bytes / 1000) })),
    faults,
  };
  const { first, settled } = report.scriptMsPerFrame;
  const { scene } = report;
  const rows: [string, unknown][] = [
    ...Object.entries(report.stagesMs).map(([stage, ms]): [string, string] => [stage, `${ms} ms`]),
    ['building the airport', report.buildMs === null ? '-' : `${report.buildMs} ms`],
    ['  longest task', report.maxBuildTaskMs ? `${report.maxBuildTaskMs} ms` : 'below 50 ms'],
    ['script per frame, at first', describeTimes(first)],
    ['script per frame, later', describeTimes(settled)],
    ['draw calls', scene?.calls ?? '-'],
    ['  saved by distant batches', scene?.savedCalls.batches ?? '-'],
    ['  saved by distant blocks', scene?.savedCalls.blocks ?? '-'],
    ['triangles', scene?.triangles ?? '-'],
    ['shader programs', scene?.programs ?? '-'],
    ...(groundTimes ? describeGroundTimes(groundTimes) : []),
    ...(airport === 'RCTP' ? benchApron() : []),
    ['script heap', `${report.heapMB} MB`],
    ['downloaded', `${report.downloadedMB} MB in ${downloads.length} files`],
    ...report.largest.map(({ path, kB }): [string, string] => [`  ${path}`, `${kB} kB`]),
  ];
  const width = Math.max(...rows.map(([title]) => title.length));
  for (const [title, value] of rows) console.log(`${title.padEnd(width)}  ${value}`);
  if (notReadyReason) console.log(`! ${notReadyReason}`);
  for (const fault of faults) console.log(`! ${fault}`);
  console.log(JSON.stringify(report));
  if (values.out) {
    mkdirSync(dirname(resolve(values.out)), { recursive: true });
    writeFileSync(values.out, JSON.stringify(report, undefined, 2));
  }
} finally {
  await close();
}

type FrameTimes = { frames: number; mean: number; median: number; p95: number };

function summarizeTimes(frames: readonly number[]): FrameTimes {
  const sorted = frames.toSorted((left, right) => left - right);
  const mean = sorted.reduce((sum, ms) => sum + ms, 0) / Math.max(1, sorted.length);
  return {
    frames: sorted.length,
    mean: roundToHundredths(mean),
    median: percentile(sorted, 0.5),
    p95: percentile(sorted, 0.95),
  };
}

function describeTimes({ frames, mean, median, p95 }: FrameTimes): string {
  return frames ? `${mean} ms mean, ${median} ms median, ${p95} ms p95 (${frames} frames)` : 'no frames';
}

function percentile(sorted: readonly number[], share: number): number {
  return roundToHundredths(sorted[Math.floor((sorted.length - 1) * share)] ?? 0);
}

function roundToHundredths(value: number): number {
  return Math.round(value * 100) / 100;
}

function toMegabytes(bytes: number): number {
  return Math.round(bytes / 1e4) / 100;
}

function shortenUrl(url: string): string {
  return url.startsWith('http') ? new URL(url).pathname : url.slice(0, 40);
}
