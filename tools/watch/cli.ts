import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import { dateAt } from '../../host/world/taipei';
import { standPlacesOf } from '../../host/world/true-places';
import { exitWithError } from '../arguments';
import { openSession, readSession } from '../page-session';
import { bundleClassicScript } from '../pages/classic-scripts';
import { preparePages } from '../prepare';
import { measureAccuracy } from './accuracy';
import { compareAfterAbsences } from './away';
import { watchFlights, watchIsland } from './home-watch';
import type { MovementCounts } from './movements';
import type { WatchedScene } from './scene-script';
import { createSharedTime } from './shared-time';
import { countTrueMovements, findBusiestHour } from './true-movements';

const HELP = `npm run -s watch -- [airport] [options]    watches an airport (RCTP unless named), the island map, the board and the runway cards side by side

It fails when an aircraft jumps, stands in a building or in another one, a flight is in two places, the drawn
places are too far from the true ones, or nobody is seen to land, park, be pushed back or take off while somebody does.
The pages' time waits for the machine, so a busy one only takes longer.

--minutes 10     how long
--away           uses the airport's page as one does on a phone instead: once for each of the minutes it is left for half
                 a second to 15 minutes, or gets a late, a failed or an empty answer. It fails when an aircraft, train or
                 coach leaps in sight, is missing, or is farther from its true place than on a page that was never left,
                 when an open card has closed, or when a list has lost all its rows
--sparse         with --away: answers leave out the earlier fixes of each aircraft, which are optional
--seed 7         of what happens then; a run prints its own
--hour 10.5      Taipei time at which it begins, by default when most happens there; --date, --size, --weather and
                 --view as for pictures`;

const CHECK_INTERVAL_MS = 1000; // between two checks of the home pages; the scene is checked in every frame
const SCREENSHOTS_FOLDER = resolve(import.meta.dirname, '../../build/pictures');

const toolOptions = {
  timeout: { type: 'string', default: '600' },
  minutes: { type: 'string', default: '10' },
  away: { type: 'boolean', default: false },
  sparse: { type: 'boolean', default: false },
  seed: { type: 'string', default: String(Date.now() % 10_000) },
} as const;
const { name, values } = readSession(HELP, toolOptions, 'RCTP');
const icao =
  AIRPORT_CODES.find((code) => code === name) ??
  exitWithError(`An airport is ${AIRPORT_CODES.join(', ')}, not ${name}`);
const minutes = Number(values.minutes);
values.hour ??= String(findBusiestHour(icao, values.date ?? dateAt(Date.now() / 1000), minutes));

type Session = Awaited<ReturnType<typeof openSession>>;
type WatchResult = { faults: string[]; pages: Record<string, Pick<Session, 'page' | 'faults'>> };

async function prepare(page: Page): Promise<void> {
  await time.addPage(page);
  if (values.away) return;
  const script = resolve(import.meta.dirname, 'scene-script.ts');
  await page.addInitScript({ content: await bundleClassicScript(script, 'sceneScript') });
  await page.addInitScript({ content: `window.stands = ${JSON.stringify(standPlacesOf(icao!))};` });
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const { aircraft = [], last_seen = [], rows = [] } = await response.json();
    const codes = Object.fromEntries(
      [...aircraft, ...last_seen, ...rows].map(({ id, flight_code }) => [id, flight_code]),
    );
    await page.evaluate((newCodes) => Object.assign((window as unknown as WatchedScene).flightCodes, newCodes), codes);
    await route.fulfill({ response });
  });
}

/** Opens the airport's page. On a busy machine it may fail to load, so there are several attempts. */
async function openScene(attempts = 3): Promise<Session> {
  const opened = await time.advanceUntilDone(openSession({ name: icao!, values, built: true, prepare, now: time.now }));
  if (!opened.ready || attempts === 1) return opened;
  console.error([`Opened again: ${opened.ready}`, ...opened.faults].join('\n  '));
  await opened.close();
  return openScene(attempts - 1);
}

async function watchTraffic(session: Session, icao: AirportCode): Promise<WatchResult> {
  const open = (address: string) => time.advanceUntilDone(session.openAnotherPage(address, time.addPage));
  const [map, flights] = [await open('/#map'), await open('/#flights')];
  const pages = { scene: session, map, flights };
  for (const { ready, faults } of Object.values(pages)) if (ready) throw new Error([ready, ...faults].join('\n'));
  const [islandWatch, boardWatch] = [watchIsland(map.page), watchFlights(flights.page)];

  const startedAt = time.now();
  const elapsedS = () => (time.now() - startedAt) / 1000;
  while (elapsedS() < minutes * 60) {
    const codesInScene = await session.page.evaluate(
      () => (window as unknown as WatchedScene).sceneWatch?.codes() ?? [],
    );
    await time.advanceUntilDone(islandWatch.check(elapsedS()));
    await boardWatch.check(elapsedS(), icao === 'RCTP' ? codesInScene : null);
    await time.advanceBy(CHECK_INTERVAL_MS);
  }

  const scene = await session.page.evaluate(() => {
    const watched = window as unknown as WatchedScene;
    watched.isDrawing = true;
    return { ...watched.sceneWatch!.report(), frames: watched.checkedFrames };
  });
  const [islandReport, boardReport] = [islandWatch.report(), boardWatch.report()];
  console.log(`${icao}:    ${scene.frames} frames, ${scene.moving} aircraft moved`);
  const shownTimes = scene.drawnPositions.map(({ shownTime }) => shownTime);
  const trueCounts = countTrueMovements(icao, shownTimes[0], shownTimes[shownTimes.length - 1]);
  const kinds = Object.keys(trueCounts) as (keyof MovementCounts)[];
  console.log(
    `  seen and true: ${kinds.map((kind) => `${kind} ${scene.counts[kind]} of ${trueCounts[kind]}`).join(', ')}`,
  );
  const accuracy = measureAccuracy(icao, scene.drawnPositions);
  for (const line of accuracy.lines) console.log(`  ${line}`);
  console.log(`  the page stood still for ${scene.frozenS.toFixed(1)} s, in which no jump can be told`);
  console.log(`  faded over to a new report: ${scene.relocations.join(', ') || 'none'}`);
  console.log(
    `Island:  ${islandReport.moving} aircraft moved, by at most ${islandReport.maxStepKm.toFixed(1)} km from look to look`,
  );
  console.log(`Board:   ${boardReport.changes} rows came or changed`);
  console.log(`Runways: ${boardReport.onRunways.join(', ') || 'nobody'}`);
  const faults = [scene, accuracy, islandReport, boardReport].flatMap((part) => part.faults);
  if (!scene.moving || !islandReport.moving) faults.push('nothing moved in the scene or on the map');
  for (const kind of kinds) if (trueCounts[kind] && !scene.counts[kind]) faults.push(`nobody was counted as "${kind}"`);
  return { faults, pages };
}

async function watchAbsences(session: Session, icao: AirportCode): Promise<WatchResult> {
  console.log(`${icao}: --seed ${values.seed}`);
  const [seed, hasSamples] = [Number(values.seed), !values.sparse];
  const faults = await compareAfterAbsences({ session, time, icao, rounds: minutes, seed, hasSamples });
  return { faults, pages: { away: session } };
}

const time = createSharedTime();
await preparePages(console.error);
const session = await openScene();
try {
  if (session.ready) throw new Error([session.ready, ...session.faults].join('\n'));
  const { faults, pages } = await (values.away ? watchAbsences : watchTraffic)(session, icao);
  await time.resumeRealTime();
  mkdirSync(SCREENSHOTS_FOLDER, { recursive: true });
  for (const [name, { page, faults: pageFaults }] of Object.entries(pages)) {
    await page.screenshot({ path: resolve(SCREENSHOTS_FOLDER, `watch-${icao}-${name}.png`), timeout: 120_000 });
    faults.push(...pageFaults);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  process.exitCode = faults.length ? 1 : 0;
} finally {
  await session.close();
}
