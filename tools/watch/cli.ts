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
import { watchAway } from './away';
import { watchFlights, watchIsland } from './home-watch';
import type { MovementCounts } from './movements';
import type { WatchedScene } from './scene-script';
import { createSharedTime } from './shared-time';
import { busiestHour, trueMovements } from './true-movements';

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

const LOOK_MS = 1000; // between two checks of the home pages; the scene is checked in every frame
const PICTURES = resolve(import.meta.dirname, '../../build/pictures');

const own = {
  timeout: { type: 'string', default: '600' },
  minutes: { type: 'string', default: '10' },
  away: { type: 'boolean', default: false },
  sparse: { type: 'boolean', default: false },
  seed: { type: 'string', default: String(Date.now() % 10_000) },
} as const;
const { name, values } = readSession(HELP, own, 'RCTP');
const icao =
  AIRPORT_CODES.find((code) => code === name) ??
  exitWithError(`An airport is ${AIRPORT_CODES.join(', ')}, not ${name}`);
const minutes = Number(values.minutes);
values.hour ??= String(busiestHour(icao, values.date ?? dateAt(Date.now() / 1000), minutes));

type Session = Awaited<ReturnType<typeof openSession>>;
type Watched = { faults: string[]; pages: Record<string, Pick<Session, 'page' | 'faults'>> };

async function prepare(page: Page): Promise<void> {
  await time.join(page);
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
    await page.evaluate((told) => Object.assign((window as unknown as WatchedScene).flightCodes, told), codes);
    await route.fulfill({ response });
  });
}

/** Opens the airport's page. On a busy machine it may fail to load, so there are several attempts. */
async function openScene(attempts = 3): Promise<Session> {
  const opened = await time.during(openSession({ name: icao!, values, built: true, prepare, now: time.now }));
  if (!opened.ready || attempts === 1) return opened;
  console.error([`Opened again: ${opened.ready}`, ...opened.faults].join('\n  '));
  await opened.close();
  return openScene(attempts - 1);
}

async function watchTraffic(session: Session, icao: AirportCode): Promise<Watched> {
  const open = (address: string) => time.during(session.openAnotherPage(address, time.join));
  const [map, flights] = [await open('/#map'), await open('/#flights')];
  const pages = { scene: session, map, flights };
  for (const { ready, faults } of Object.values(pages)) if (ready) throw new Error([ready, ...faults].join('\n'));
  const [island, board] = [watchIsland(map.page), watchFlights(flights.page)];

  const started = time.now();
  const seconds = () => (time.now() - started) / 1000;
  while (seconds() < minutes * 60) {
    const inScene = await session.page.evaluate(() => (window as unknown as WatchedScene).sceneWatch?.codes() ?? []);
    await time.during(island.look(seconds()));
    await board.look(seconds(), icao === 'RCTP' ? inScene : null);
    await time.run(LOOK_MS);
  }

  const scene = await session.page.evaluate(() => {
    const watched = window as unknown as WatchedScene;
    watched.isPictured = true;
    return { ...watched.sceneWatch!.report(), frames: watched.watchedFrames };
  });
  const [over, listed] = [island.report(), board.report()];
  console.log(`${icao}:    ${scene.frames} frames, ${scene.moving} aircraft moved`);
  const shown = scene.drawn.map(({ shownTime }) => shownTime);
  const happened = trueMovements(icao, shown[0], shown[shown.length - 1]);
  const kinds = Object.keys(happened) as (keyof MovementCounts)[];
  console.log(
    `  seen and true: ${kinds.map((kind) => `${kind} ${scene.counts[kind]} of ${happened[kind]}`).join(', ')}`,
  );
  const accuracy = measureAccuracy(icao, scene.drawn);
  for (const line of accuracy.lines) console.log(`  ${line}`);
  console.log(`  the page stood still for ${scene.frozenS.toFixed(1)} s, in which no jump can be told`);
  console.log(`  faded over to a new report: ${scene.relocations.join(', ') || 'none'}`);
  console.log(`Island:  ${over.moving} aircraft moved, by at most ${over.longestKm.toFixed(1)} km from look to look`);
  console.log(`Board:   ${listed.changes} rows came or changed`);
  console.log(`Runways: ${listed.onRunways.join(', ') || 'nobody'}`);
  const faults = [scene, accuracy, over, listed].flatMap((part) => part.faults);
  if (!scene.moving || !over.moving) faults.push('nothing moved in the scene or on the map');
  for (const kind of kinds) if (happened[kind] && !scene.counts[kind]) faults.push(`nobody was counted as "${kind}"`);
  return { faults, pages };
}

async function watchReturns(session: Session, icao: AirportCode): Promise<Watched> {
  console.log(`${icao}: --seed ${values.seed}`);
  const [seed, hasSamples] = [Number(values.seed), !values.sparse];
  const faults = await watchAway({ session, time, icao, turns: minutes, seed, hasSamples });
  return { faults, pages: { away: session } };
}

const time = createSharedTime();
await preparePages(console.error);
const session = await openScene();
try {
  if (session.ready) throw new Error([session.ready, ...session.faults].join('\n'));
  const { faults, pages } = await (values.away ? watchReturns : watchTraffic)(session, icao);
  await time.end();
  mkdirSync(PICTURES, { recursive: true });
  for (const [name, { page, faults: own }] of Object.entries(pages)) {
    await page.screenshot({ path: resolve(PICTURES, `watch-${icao}-${name}.png`), timeout: 120_000 });
    faults.push(...own);
  }
  for (const fault of faults) console.log(`! ${fault}`);
  process.exitCode = faults.length ? 1 : 0;
} finally {
  await session.close();
}
