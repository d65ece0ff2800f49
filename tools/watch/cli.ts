/*
 * Runs one watch from the command line: it opens an airport's page and drives it through page
 * time, then prints faults and takes screenshots. The top-level statements first settle the
 * airport, duration and starting hour, then create the clock that the functions share, open the
 * scene, and choose between two runs with the same signature. One compares scene, map and flights
 * tab with the simulation, the other interrupts the airport's page. Both return their faults and
 * the pages to photograph, to which the end adds the faults recorded by each page itself. One or
 * more faults make the exit code 1.
 */
import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { dateAt } from '../../host/world/taipei';
import { parkingPositionsOf } from '../../host/world/true-places';
import { exitWithError } from '../arguments';
import { openSession, readSessionArguments } from '../page-session';
import { bundleClassicScript } from '../pages/classic-scripts';
import { preparePages } from '../prepare';
import { measureAccuracy } from './accuracy';
import { compareAfterInterruptions } from './away';
import { countExpectedMovements, findBestHourToWatch } from './expected-movements';
import { watchFlightsTab, watchMap } from './home-watch';
import type { MovementCounts } from './movements';
import type { WatchedScene } from './scene-script';
import { createSharedTime } from './shared-time';

const HELP = `npm run -s watch -- [airport] [options]    compares an airport's traffic on several pages with the host's simulation

Opens the scene of an airport (by default RCTP), the island map, and the flights tab with its runway cards. Fails if an
aircraft jumps, overlaps a building or another aircraft, or is drawn too far from its true position, if a flight is in
two places, or if aircraft land, park, are pushed back or take off, but the scene shows none that does.
The time of the pages waits for the machine. A busy machine only takes longer.

--minutes 10     duration of the watch, in the time of the pages
--away           instead, checks that the airport's page continues correctly after interruptions. There is one for each of
                 the --minutes: the page is hidden for half a second to 15 minutes, or gets late, failed or empty
                 responses. Fails if an aircraft, train or coach jumps visibly, is missing, or is farther from its true
                 position than on a page that was always visible, if an open card closes, or if a list becomes empty
--sparse         with --away: removes the earlier positions of aircraft from responses, which are optional there
--seed 7         with --away: repeats the interruptions of an earlier run, which has printed this number
--hour 10.5      time in Taipei at which the watch begins; by default the busiest time of the airport
--date, --size, --weather and --view have the same meaning as for npm run shot`;

// Time between two checks of the island map and the flights tab. The scene is checked in every frame.
const CHECK_INTERVAL_MS = 1000;
/**
 * The product with the minutes is the limit of a counting loop, so a fraction still gets a round
 * of its own: 2.5 minutes give rounds 0, 1 and 2.
 */
const INTERRUPTIONS_PER_MINUTE = 1;
/**
 * Resolved from the folder of this module, so the pictures land in the same place whatever the
 * working directory is.
 */
const SCREENSHOTS_FOLDER = resolve(import.meta.dirname, '../../build/pictures');

/**
 * Numbers arrive as text and are converted where they are used. Without --seed, the last four
 * digits of the current time in milliseconds serve as one, from 0 to 9999.
 */
const toolOptions = {
  timeout: { type: 'string', default: '600' },
  minutes: { type: 'string', default: '10' },
  away: { type: 'boolean', default: false },
  sparse: { type: 'boolean', default: false },
  seed: { type: 'string', default: String(Date.now() % 10_000) },
} as const;
const { name, values } = readSessionArguments(HELP, toolOptions, 'RCTP');
const icao =
  AIRPORT_CODES.find((code) => code === name) ??
  exitWithError(`An airport is one of ${AIRPORT_CODES.join(', ')}, not ${name}`);
const { away: hasInterruptions } = values;
const minutes = Number(values.minutes);
// Fills in the hour only if none was given. This has to happen before the scene is opened, because
// the session receives the same `values` object.
values.hour ??= String(findBestHourToWatch(icao, values.date ?? dateAt(Date.now() / 1000), minutes));

type Session = Awaited<ReturnType<typeof openSession>>;
/** `pages` has the watched pages by the names of their screenshots. */
type WatchResult = { faults: string[]; pages: Record<string, Pick<Session, 'page' | 'faults'>> };

/**
 * The frame-by-frame watch is left out with --away, where the page's state is read from outside
 * instead.
 */
async function prepareScenePage(page: Page): Promise<void> {
  await time.addPage(page);
  if (!hasInterruptions) await addSceneWatch(page);
}

/** Adds a script to the page that watches its aircraft in each frame. */
async function addSceneWatch(page: Page): Promise<void> {
  const script = resolve(import.meta.dirname, 'scene-script.ts');
  // Init scripts run in the page before its own scripts, so the watch is there from the start.
  await page.addInitScript({ content: await bundleClassicScript(script, 'sceneScript') });
  await page.addInitScript({ content: `window.stands = ${JSON.stringify(parkingPositionsOf(icao!))};` });
  await passFlightCodesToSceneWatch(page);
}

/**
 * Gives the scene watch the flight code of each id, taken from the same responses that the page
 * receives. If an id occurs in several lists, the code from `rows` wins, because later entries
 * overwrite earlier ones.
 */
async function passFlightCodesToSceneWatch(page: Page): Promise<void> {
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const { aircraft = [], last_seen = [], rows = [] } = await response.json();
    const codes = Object.fromEntries(
      [...aircraft, ...last_seen, ...rows].map(({ id, flight_code }) => [id, flight_code]),
    );
    // Awaited before the response is passed on, so the watch knows the codes by the time the page
    // learns of the aircraft. Merging keeps the codes of flights that later responses no longer
    // contain.
    await page.evaluate((newCodes) => Object.assign((window as unknown as WatchedScene).flightCodes, newCodes), codes);
    await route.fulfill({ response });
  });
}

/** Opens the airport's page. On a busy machine it may fail to load, so there are several attempts. */
async function openScene(attempts = 3): Promise<Session> {
  const opened = await time.advanceUntilDone(
    openSession({ name: icao!, values, usesBuiltPages: true, prepare: prepareScenePage, now: time.now }),
  );
  // After the last attempt, the session is returned even if it is not ready. The caller must
  // therefore check `notReadyReason`.
  if (!opened.notReadyReason || attempts === 1) return opened;
  console.error([`Opening the page again: ${opened.notReadyReason}`, ...opened.faults].join('\n  '));
  await opened.close();
  return openScene(attempts - 1);
}

async function watchTraffic(session: Session, icao: AirportCode): Promise<WatchResult> {
  const open = (address: string) => time.advanceUntilDone(session.openAnotherPage(address, time.addPage));
  const map = await open('/#map');
  const flights = await open('/#flights');
  const pages = { scene: session, map, flights };
  for (const { notReadyReason, faults } of Object.values(pages))
    if (notReadyReason) throw new Error([notReadyReason, ...faults].join('\n'));
  const mapWatch = watchMap(map.page);
  const flightsTabWatch = watchFlightsTab(flights.page);
  const hasRunwayCards = icao === 'RCTP'; // the flights tab opens with the runway cards of Taoyuan

  const startedAt = time.now();
  const elapsedS = () => (time.now() - startedAt) / 1000;
  // Measured in page time, not real time: 10 minutes end once the shared clock has advanced by 600
  // s, however long the machine takes.
  while (elapsedS() < minutes * 60) {
    const codesInScene = await session.page.evaluate(
      () => (window as unknown as WatchedScene).sceneWatch?.visibleFlightCodes() ?? [],
    );
    await time.advanceUntilDone(mapWatch.check(elapsedS()));
    // The runway cards can only be compared with a scene of the same airport, so for other
    // airports no codes are passed.
    await flightsTabWatch.check(elapsedS(), hasRunwayCards ? codesInScene : undefined);
    await time.advanceBy(CHECK_INTERVAL_MS);
  }

  const scene = await session.page.evaluate(() => {
    const watched = window as unknown as WatchedScene;
    watched.isDrawing = true;
    return { ...watched.sceneWatch!.report(), frames: watched.checkedFrames };
  });
  return { faults: reportTraffic(icao, scene, mapWatch.report(), flightsTabWatch.report()), pages };
}

/** Prints what was seen in the scene, on the map and on the flights tab. Returns all faults. */
function reportTraffic(
  icao: AirportCode,
  scene: ReturnType<NonNullable<WatchedScene['sceneWatch']>['report']> & { frames: number },
  mapReport: ReturnType<ReturnType<typeof watchMap>['report']>,
  flightsTabReport: ReturnType<ReturnType<typeof watchFlightsTab>['report']>,
): string[] {
  console.log(`${icao}:    ${scene.frames} frames, ${scene.moving} aircraft moved`);
  const renderTimes = scene.drawnPositions.map(({ renderTime }) => renderTime);
  // Counts only what the simulation does between the first and the last drawn position, so
  // movements outside the watched span are not expected.
  const expectedCounts = countExpectedMovements(icao, renderTimes[0], renderTimes[renderTimes.length - 1]);
  const kinds = Object.keys(expectedCounts) as (keyof MovementCounts)[];
  console.log(
    `  movements in the scene, of those in the simulation: ${kinds.map((kind) => `${kind} ${scene.counts[kind]} of ${expectedCounts[kind]}`).join(', ')}`,
  );
  const accuracy = measureAccuracy(icao, scene.drawnPositions);
  for (const line of accuracy.lines) console.log(`  ${line}`);
  console.log(`  the page was blocked for ${scene.frozenS.toFixed(1)} s, in which no jump can be recognised`);
  console.log(`  faded out and in at a new position: ${scene.relocations.join(', ') || 'none'}`);
  console.log(
    `Island:  ${mapReport.moving} aircraft moved, by at most ${mapReport.maxStepKm.toFixed(1)} km between two checks`,
  );
  console.log(`Board:   ${flightsTabReport.changes} rows were added or changed`);
  console.log(`Runways: ${flightsTabReport.onRunways.join(', ') || 'no flights'}`);
  const faults = [scene, accuracy, mapReport, flightsTabReport].flatMap((part) => part.faults);
  if (!scene.moving || !mapReport.moving) faults.push('nothing moved in the scene or on the map');
  // Only a kind that is missing entirely is a fault: 1 of 5 landings passes, 0 of 5 does not, and
  // 0 of 0 is ignored.
  for (const kind of kinds)
    if (expectedCounts[kind] && !scene.counts[kind])
      faults.push(`the scene shows no aircraft that counts as "${kind}"`);
  return faults;
}

/**
 * Prints the seed before anything can fail, so that the same interruptions can be repeated.
 */
async function checkPageAfterInterruptions(session: Session, icao: AirportCode): Promise<WatchResult> {
  console.log(`${icao}: --seed ${values.seed}`);
  const faults = await compareAfterInterruptions({
    session,
    time,
    icao,
    interruptionCount: minutes * INTERRUPTIONS_PER_MINUTE,
    seed: Number(values.seed),
    hasEarlierPositions: !values.sparse,
  });
  return { faults, pages: { away: session } };
}

/**
 * The functions above use this constant, so none of them may be called before this line.
 */
const time = createSharedTime();
await preparePages(console.error);
const session = await openScene();
try {
  // Thrown inside the `try`, so that a session that never became ready is closed too.
  if (session.notReadyReason) throw new Error([session.notReadyReason, ...session.faults].join('\n'));
  const runWatch = hasInterruptions ? checkPageAfterInterruptions : watchTraffic;
  const { faults, pages } = await runWatch(session, icao);
  // From here on nothing advances the shared time, so the clocks must run by themselves while the
  // screenshots are taken.
  await time.resumeRealTime();
  mkdirSync(SCREENSHOTS_FOLDER, { recursive: true });
  for (const [name, { page, faults: pageFaults }] of Object.entries(pages)) {
    await page.screenshot({ path: resolve(SCREENSHOTS_FOLDER, `watch-${icao}-${name}.png`), timeout: 120_000 });
    // Read after the screenshot, so faults that the page has recorded up to then are included.
    faults.push(...pageFaults);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  // Sets the code without exiting at once, so the session is still closed below.
  process.exitCode = faults.length ? 1 : 0;
} finally {
  await session.close();
}
