import type { Page, Request, Route } from 'playwright-core';
import type { AirportCode } from '../../app/src/core/capabilities';
import { look } from '../../app/src/runtime/page/sight.fixture';
import type { ThingKey, ThingKind } from '../../app/src/scene/contracts/thing';
import type { PlacedThing } from '../../app/src/scene/start/scene-diagnostics';
import type { HostClock } from '../../host/server/clock';
import { chance, pick } from '../../host/world/random';
import { dateAt, HOUR, midnightOf } from '../../host/world/taipei';
import type { openSession } from '../page-session';

/** So many metres from where a page that was never left draws it, a thing is in a wrong place. */
const MOST_APART_M: Partial<Record<ThingKind, number>> = {
  flight: 30,
  parked: 30,
  'scheduled-apron': 30,
  'context-aircraft': 30,
  observation: 30,
  'taichung-simulation': 30,
  bus: 30,
  metro: 20,
  apm: 20,
  nationalTrain: 20,
};
const AWAY_S = { shortest: 5, longest: 900 };
/** Shorter absences are waited for; the clock leaps over longer ones, while the other page loads. */
const LEAPS_FROM_S = 60;
const MINUTE_MS = 60_000;
const SETTLED_MS = 3000;
/** A new page has its second answers by then. */
const FRESH_MS = 8000;
const SPOILT_S = 20; // the feeds of what moves ask at least so often
const LATE_MS = 6000;
const ROWS = '#flights-content, #metro-trains, #apm-trains, #metro-stations, #operations-bar';

const SPOILS = {
  late: async (route: Route) => {
    const response = await route.fetch();
    await new Promise((done) => setTimeout(done, LATE_MS));
    await route.fulfill({ response });
  },
  failed: (route: Route) => route.abort('aborted'), // the one failure that is not reported as the page's own fault
  empty: (route: Route) => route.fulfill({ json: {} }),
};

type Session = Awaited<ReturnType<typeof openSession>>;
type Opened = Awaited<ReturnType<Session['openBeside']>>;
type Sight = { things: Map<string, PlacedThing>; card: string | null; lists: Record<string, number> };

/** Uses an airport's page as one does on a phone, and compares it with one that is opened anew each time. */
export async function watchAway(
  session: Session,
  icao: AirportCode,
  { minutes, seed }: { minutes: number; seed: number },
) {
  const { page, clock } = session;
  const faults: string[] = [];
  const asked = new Set<Request>();
  page.on('request', (request) => request.url().includes('/api/') && asked.add(request));
  for (const event of ['requestfinished', 'requestfailed'] as const)
    page.on(event as 'requestfinished', (request) => void asked.delete(request));

  /**
   * Coaches drive on from their last report, and a newer one corrects them bit by bit. So that they can be compared,
   * both pages get the same reports.
   */
  let vehicles: unknown;
  const shareCoaches = (on: Page) =>
    on.route('**/api/bus?*', async (route) => {
      const response = await route.fetch();
      const answer = await response.json();
      vehicles ??= answer.realtime?.vehicles;
      await route.fulfill({ response, json: { ...answer, realtime: { ...answer.realtime, vehicles } } });
    });
  await shareCoaches(page);

  async function openFresh(attempts = 3): Promise<Opened> {
    vehicles = undefined;
    const opened = await session.openBeside(icao, shareCoaches);
    if (!opened.ready) {
      await opened.page.waitForTimeout(FRESH_MS);
      return opened;
    }
    await opened.close();
    if (attempts === 1) throw new Error([opened.ready, ...opened.faults].join('\n'));
    return openFresh(attempts - 1);
  }

  /** A busy machine takes its time for what the page asks on its return. */
  async function answered(): Promise<void> {
    for (let wait = 0; wait < LATE_MS && (wait < 500 || asked.size); wait += 100) await page.waitForTimeout(100);
  }

  async function leave(awayS: number): Promise<Opened> {
    if (awayS < LEAPS_FROM_S) {
      const fresh = await openFresh();
      await page.evaluate(look, false);
      await page.waitForTimeout(awayS * 1000);
      return fresh;
    }
    await page.evaluate(look, false);
    leap(clock, awayS);
    await page.evaluate((start) => Object.assign((window as never)['__hostClock'], start), clock.start);
    return openFresh();
  }

  /** Spoils one answer of each feed, while the page is in use. */
  async function disturb(spoil: keyof typeof SPOILS, before: Sight, note: (fault: string) => void): Promise<Opened> {
    const fresh = await openFresh();
    const spoilt = new Set<string>();
    const answer = (route: Route) => {
      const { pathname } = new URL(route.request().url());
      if (spoilt.has(pathname)) return route.fallback();
      spoilt.add(pathname);
      return SPOILS[spoil](route);
    };
    await page.route('**/api/**', answer);
    for (let second = 0; second < SPOILT_S; second++) {
      await page.waitForTimeout(1000);
      compareKept(before, await see(page), await see(fresh.page), note);
    }
    await page.unroute('**/api/**', answer);
    return fresh;
  }

  /** Of aircraft out of reach only the last place is known, and who was away knows an earlier one. */
  async function comparable(hasStayed: boolean): Promise<(thing: ThingKey) => boolean> {
    const heard = await page.evaluate(async (icao) => {
      const { aircraft = [] } = await (await fetch(`/api/flights?airport=${icao}`)).json();
      return aircraft.map(({ id }: { id: string }) => id);
    }, icao);
    return ({ kind, id }) => (kind === 'flight' ? heard.includes(id) : kind !== 'bus' || !hasStayed);
  }

  for (let turn = 0, end = performance.now() + minutes * MINUTE_MS; performance.now() < end; turn++) {
    const draw = (n: number) => chance(seed, turn * 10 + n);
    const spoil = draw(0) < 0.3 ? pick(Object.keys(SPOILS) as (keyof typeof SPOILS)[], seed, turn * 10 + 1) : undefined;
    const awayS = Math.round(AWAY_S.shortest * (AWAY_S.longest / AWAY_S.shortest) ** draw(2));
    const what = spoil ? `${spoil} answers` : `${awayS} s away`;
    const noted = new Set<string>();
    const note = (fault: string) => noted.add(`${fault} (turn ${turn + 1}, ${what})`);

    await openCard(page, draw(3));
    const before = await see(page);
    const fresh = spoil ? await disturb(spoil, before, note) : await leave(awayS);
    try {
      await page.evaluate(look, true);
      await answered();
      await page.waitForTimeout(SETTLED_MS);
      const known = [...(await see(page)).things.values(), ...(await see(fresh.page)).things.values()];
      const steady = await see(fresh.page, known);
      const after = await see(page, known);
      compareKept(before, after, steady, note);
      const later = await see(fresh.page, known);
      comparePlaces(after, [steady, later], note, await comparable(spoil !== undefined));
      console.log(
        `  ${what}: ${steady.things.size} things compared, card ${before.card ?? 'none'}, ${noted.size} faults`,
      );
    } finally {
      await fresh.close();
    }
    faults.push(...noted, ...fresh.faults);
  }
  return faults;
}

function leap(clock: HostClock, seconds: number): void {
  const now = clock.now() / 1000 + seconds;
  const date = dateAt(now);
  clock.set({ ...clock.settings, date, hour: (now - midnightOf(date)) / HOUR });
}

/** Card and list are open at once, which the page itself never does, so that each turn looks at both. */
async function openCard(page: Page, share: number): Promise<void> {
  await page.evaluate(async (chosen) => {
    const list = document.getElementById('flight-list');
    if (list) list.hidden = false;
    await new Promise((done) => setTimeout(done, 500));
    const rows = document.querySelectorAll<HTMLElement>('#flights-content button, #metro-trains button');
    rows[Math.floor(chosen * rows.length)]?.click();
    if (list) list.hidden = false;
  }, share);
}

async function see(page: Page, known: readonly ThingKey[] = []): Promise<Sight> {
  const seen = await page.evaluate(
    async ({ kinds, rows, known }) => {
      await new Promise(requestAnimationFrame);
      const card = document.getElementById('detail');
      return {
        things: globalThis.airportSceneThings!(kinds, known),
        card: card?.hidden === false ? (card.dataset['thing'] ?? null) : null,
        lists: Object.fromEntries(
          Array.from(document.querySelectorAll(rows), (list) => [list.id, list.querySelectorAll('button').length]),
        ),
      };
    },
    { kinds: Object.keys(MOST_APART_M) as ThingKind[], rows: ROWS, known },
  );
  return { ...seen, things: new Map(seen.things.map((thing) => [`${thing.kind}:${thing.id}`, thing])) };
}

function compareKept(before: Sight, after: Sight, steady: Sight, note: (fault: string) => void): void {
  if (before.card && !after.card && steady.things.has(before.card)) note(`the card of ${before.card} has closed`);
  for (const [id, rows] of Object.entries(steady.lists))
    if (rows && before.lists[id] && !after.lists[id]) note(`#${id} is empty`);
}

/** `steady` is the other page just before and just after: things move on while both are asked. */
function comparePlaces(
  after: Sight,
  [earlier, later]: [Sight, Sight],
  note: (fault: string) => void,
  isComparable: (thing: ThingKey) => boolean,
): void {
  for (const [key, thing] of earlier.things) {
    const { kind, name, place } = thing;
    const next = later.things.get(key);
    if (!next || !isComparable(thing)) continue;
    const found = after.things.get(key);
    if (!found) note(`${key} ${name} is missing`);
    else {
      const apart = distanceToPath(found.place, place, next.place);
      if (apart > MOST_APART_M[kind]!) note(`${key} ${name} is ${Math.round(apart)} m from its place`);
    }
  }
  for (const [key, thing] of after.things)
    if (!earlier.things.has(key) && !later.things.has(key) && isComparable(thing))
      note(`${key} ${thing.name} is only here`);
}

type Place = PlacedThing['place'];

function distanceToPath(place: Place, from: Place, to: Place): number {
  const way = to.map((end, axis) => end - from[axis]);
  const offset = place.map((value, axis) => value - from[axis]);
  const square = way.reduce((sum, part) => sum + part * part, 0);
  const along =
    square && Math.min(1, Math.max(0, way.reduce((sum, part, axis) => sum + part * offset[axis], 0) / square));
  return Math.hypot(...offset.map((value, axis) => value - along * way[axis]));
}
