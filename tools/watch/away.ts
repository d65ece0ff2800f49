import type { Page, Route } from 'playwright-core';
import { OBSERVATION_DISPLAY_DELAY } from '../../app/src/aircraft/motion/track/render-clock';
import { AIRPORT_FACTS } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { trueCoachOf } from '../../host/transit/live/coach-runs';
import { chance, pick } from '../../host/world/random';
import { truePlaceOf } from '../../host/world/true-places';
import type { openSession } from '../page-session';
import { createLeapWatch } from './leaps';
import { COACH_OFF_M, COMPARED_KINDS, findMisplaced, metresApart, SAME_PLACE_M, type TrueWay } from './misplaced';
import type { SharedTime } from './shared-time';

const AWAY_S = { shortest: 0.5, longest: 900 };
/** After a shorter absence, everything has to continue from where it was. */
const MOMENT_S = 5;
const LOOK_MS = 500;
/** A hidden page keeps running for this long, then the phone suspends it. */
const AWAKE_S = 60;
const SETTLED_MS = 3000;
const ANSWERED_MS = 1000;
/**
 * Each aircraft that receivers report at Taichung has a clock of its own, which takes minutes to catch up its last
 * second.
 */
const UNSURE_S = 1;
/** By then a new page has received its second responses. */
const FRESH_MS = 8000;
/**
 * By then a new page knows all positions that it shows, even if responses contain no earlier ones. It shows them half a
 * minute late.
 */
const UNTOLD_MS = OBSERVATION_DISPLAY_DELAY * 1000 + FRESH_MS;
/** By then a new page has also placed all parked aircraft, which it does one after the other. */
const ALL_PLANNED_MS = 30_000;
const SPOILT_S = 20; // the page requests all data about moving things at least this often
const LATE_MS = 6000;
/**
 * Each page requests every half minute whether boarding has ended, and then the tug has to come. So one page may be
 * this much ahead of the other.
 */
const SETS_OUT_S = 45;
/**
 * Maximum time in which the page moves an aircraft from a guessed position to the reported one. It does so smoothly,
 * without a visible jump.
 */
const LED_BACK_MS = 10_000;
const COACHES_WITHIN_M = 1000;
const ROWS = '#flights-content, #metro-trains, #apm-trains, #metro-stations, #operations-bar';

type FetchAnswer = (route: Route) => Promise<Parameters<Route['fulfill']>[0]>;

const SPOILS = {
  late: async (route: Route, time: SharedTime, fetchAnswer: FetchAnswer) => {
    const answer = await fetchAnswer(route);
    await time.hold(route.request(), LATE_MS);
    await route.fulfill(answer);
  },
  failed: (route: Route) => route.abort('aborted'), // the only error that is not reported as a fault of the page
  empty: (route: Route) => route.fulfill({ json: {} }),
};

type Session = Awaited<ReturnType<typeof openSession>>;
type Opened = Awaited<ReturnType<Session['openAnotherPage']>>;
type Sight = { entities: Map<string, PlacedEntity>; card: string | null; lists: Record<string, number> };

type AwayOptions = {
  session: Session;
  time: SharedTime;
  icao: AirportCode;
  turns: number;
  seed: number;
  /**
   * Whether responses contain earlier positions of each aircraft. These are optional, and without them a page has to
   * remember more.
   */
  hasSamples: boolean;
};

/**
 * Uses an airport's page as people do on a phone, and compares it with a second page that stays visible all the time.
 * Returns the faults that it finds.
 */
export async function watchAway({ session, time, icao, turns, seed, hasSamples }: AwayOptions) {
  const { page, clock } = session;
  const faults: string[] = [];

  const fetchAnswer: FetchAnswer = async (route) => {
    const response = await route.fetch();
    if (hasSamples || new URL(route.request().url()).pathname !== '/api/flights') return { response };
    const body = JSON.stringify(await response.json(), (key, value) => (key === 'samples' ? undefined : value));
    return { response, body };
  };
  const shareAnswers = (on: Page) =>
    on.route('**/api/flights?*', async (route) => route.fulfill(await fetchAnswer(route)));
  await shareAnswers(page);

  async function openFresh(attempts = 3): Promise<Opened> {
    const opened = await time.during(
      session.openAnotherPage(icao, async (fresh) => {
        await time.join(fresh);
        await fresh.addInitScript(drawNothing);
        await shareAnswers(fresh);
      }),
    );
    if (!opened.ready) {
      await time.run(hasSamples ? FRESH_MS : UNTOLD_MS);
      return opened;
    }
    await opened.close();
    if (attempts === 1) throw new Error([opened.ready, ...opened.faults].join('\n'));
    return openFresh(attempts - 1);
  }

  let beside: Opened | undefined;
  const openBeside = async (): Promise<Opened> => (beside ??= await openFresh());

  async function closeBeside(): Promise<void> {
    faults.push(...(beside?.faults ?? []));
    await beside?.close();
    beside = undefined;
  }

  async function leave(awayS: number): Promise<void> {
    await page.evaluate(setPageVisible, false);
    if (awayS < AWAKE_S) return time.run(awayS * 1000);
    await closeBeside(); // it would have to simulate all that time
    await time.leap(awayS * 1000);
  }

  /** Delays, aborts or empties one response of each feed while the page is visible. */
  async function disturb(
    spoil: keyof typeof SPOILS,
    before: Sight,
    lookOn: (ms: number) => Promise<Sight>,
    note: (fault: string) => void,
  ): Promise<void> {
    const steady = await openBeside();
    const spoilt = new Set<string>();
    let isOver = false;
    const answer = (route: Route) => {
      const { pathname } = new URL(route.request().url());
      if (isOver || spoilt.has(pathname)) return route.fallback();
      spoilt.add(pathname);
      return SPOILS[spoil](route, time, fetchAnswer);
    };
    await page.route('**/api/**', answer);
    for (let second = 0; second < SPOILT_S; second++)
      compareKept(before, await lookOn(1000), await see(steady.page), note);
    isOver = true;
    await lookOn(LED_BACK_MS);
    await page.unroute('**/api/**', answer); // only after the last delayed response has arrived
  }

  /**
   * Returns a test for things that both pages can know. When an aircraft is out of range, they know only its last
   * position, and a page that was hidden knows an older one.
   */
  async function inReach(): Promise<(thing: FollowTarget) => boolean> {
    const heard = await page.evaluate(async (icao) => {
      const { aircraft = [], rows = [] } = await (await fetch(`/api/flights?airport=${icao}`)).json();
      return [...aircraft, ...rows].map(({ id }: { id: string }) => id);
    }, icao);
    return ({ kind, id }) => (kind !== 'flight' && kind !== 'observation') || heard.includes(id);
  }

  /**
   * Waits for departures that no receiver reports. Such an aircraft leaves its stand when a page learns that boarding
   * has ended, so one page may be ahead of the other. The other one must soon show the aircraft at the same position.
   */
  async function letCatchUp(other: Page, here: Sight, beside: Sight): Promise<void> {
    let apart = [...here.entities].flatMap(([key, thing]) => {
      const there = thing.kind === 'parked' && beside.entities.get(key);
      return there && metresApart(thing, there) > SAME_PLACE_M ? [{ key, thing, there }] : [];
    });
    for (let second = 0; apart.length && second < SETS_OUT_S; second++) {
      await time.run(1000);
      const [laterHere, laterBeside] = await seeBoth(page, other);
      const comesTo = (place: PlacedEntity, one: PlacedEntity | undefined) =>
        one !== undefined && metresApart(one, place) < SAME_PLACE_M;
      apart = apart.filter(({ key, thing, there }) => {
        if (!comesTo(there, laterHere.entities.get(key)) && !comesTo(thing, laterBeside.entities.get(key))) return true;
        here.entities.set(key, there);
        return false;
      });
    }
  }

  async function askAnew(...pages: Page[]): Promise<void> {
    for (const one of pages) await one.evaluate(() => window.dispatchEvent(new Event('online')));
  }

  let known: PlacedEntity[] = [];
  for (let turn = 0; turn < turns; turn++) {
    const draw = (n: number) => chance(seed, turn * 10 + n);
    const spoil = draw(0) < 0.3 ? pick(Object.keys(SPOILS) as (keyof typeof SPOILS)[], seed, turn * 10 + 1) : undefined;
    const awayS = Math.round(2 * AWAY_S.shortest * (AWAY_S.longest / AWAY_S.shortest) ** draw(2)) / 2;
    const what = spoil ? `${spoil} answers` : `${awayS} s away`;
    const noted = new Set<string>();
    const note = (fault: string) => noted.add(`${fault} (turn ${turn + 1}, ${what})`);

    if (spoil || awayS < AWAKE_S) await openBeside();
    await openCard(page, time, draw(3));
    const findLeaps = createLeapWatch();
    /** Lets time pass while the page is visible, when nothing may jump. */
    const lookOn = async (ms: number): Promise<Sight> => {
      await time.run(LOOK_MS);
      const seen = await see(page, known);
      findLeaps(seen.entities, time.now() / 1000).forEach(note);
      return ms > LOOK_MS ? lookOn(ms - LOOK_MS) : seen;
    };
    const before = await lookOn(2 * LOOK_MS); // two checks, to know the speed of everything
    await (spoil ? disturb(spoil, before, lookOn, note) : leave(awayS));
    const { page: other } = await openBeside();
    await page.evaluate(setPageVisible, true);
    await askAnew(...(spoil ? [page, other] : [other])); // a page that becomes visible sends its requests by itself
    const goOn = spoil || awayS < MOMENT_S ? lookOn : time.run;
    // After an absence or a lost response, the page knows as little about the time until then as a new page.
    if (!hasSamples && (spoil || awayS >= MOMENT_S)) await goOn(UNTOLD_MS);
    await goOn(SETTLED_MS);
    // otherwise one of the pages may have newer responses, and know aircraft that were reported for the first time
    await askAnew(page, other);
    await goOn(ANSWERED_MS);
    const [after, steady] = await seeBoth(page, other);
    known = [...after.entities.values()];
    const now = clock.now() / 1000;
    compareKept(before, after, steady, note);
    const isInReach = await inReach();
    // Each page simulates flights by a clock of its own, which stops while a real aircraft is in the way on that page.
    const isComparable = (thing: FollowTarget) => thing.kind !== 'taichung-simulation' && isInReach(thing);
    await time.run(UNSURE_S * 1000);
    const later = await see(other, [...steady.entities.values()]);
    const isNew = ({ kind, id }: FollowTarget) => kind === 'parked' && !before.entities.has(`${kind}:${id}`);
    // Pages place newly parked aircraft step by step, a little in every frame. So each gets time to show those that the
    // other one shows.
    const letPlan = async (late: Page, sight: Sight, { entities }: Sight, ms: number) => {
      if (![...entities].some(([key, thing]) => isNew(thing) && !sight.entities.has(key))) return;
      await time.run(ms);
      const planned = await see(late, [...entities.values()]);
      for (const key of entities.keys()) {
        const thing = planned.entities.get(key);
        if (thing && isNew(thing)) sight.entities.set(key, thing);
      }
    };
    await letPlan(page, after, steady, FRESH_MS);
    await letPlan(other, steady, after, ALL_PLANNED_MS);
    await letCatchUp(other, after, steady);
    const moves = (key: string, one: Sight, next: Sight) => {
      const [from, to] = [one, next].map(({ entities }) => entities.get(key));
      return from !== undefined && to !== undefined && metresApart(from, to) >= 1;
    };
    // Where the schedule names no stand, an aircraft keeps the first one that it gets. A new page may find another one
    // for it, or none.
    const keepsStand = ({ kind, id }: FollowTarget) =>
      kind === 'parked' &&
      !AIRPORT_FACTS[icao].traffic.parksAtGates &&
      !moves(`${kind}:${id}`, before, after) &&
      !moves(`${kind}:${id}`, steady, later);
    // After boarding has ended, a page simulates an aircraft's way to the runway, but only if it has shown the aircraft
    // at its stand.
    const isCarriedOn = ({ kind, id }: FollowTarget) =>
      kind === 'parked' && before.entities.has(`${kind}:${id}`) && !steady.entities.has(`${kind}:${id}`);
    const misplaced = findMisplaced(after.entities, steady.entities, {
      truthOf: (thing) => trueWayOf(icao, thing, now),
      mayBeAlone: (thing) => isCarriedOn(thing) || isCoachAtEdge(icao, thing, now),
    });
    for (const { thing, fault } of misplaced)
      if (isComparable(thing) && !keepsStand(thing)) note(`${thing.kind}:${thing.id} ${thing.name} ${fault}`);
    console.log(
      `  ${what}: ${steady.entities.size} things compared, card ${before.card ?? 'none'}, ${noted.size} faults`,
    );
    for (const fault of noted) console.log(`    ${fault}`);
    faults.push(...noted);
  }
  await closeBeside();
  return faults;
}

/**
 * Turns off all drawing in a page. Without a graphics card it takes longer than everything else, and nobody sees this
 * page.
 */
function drawNothing(): void {
  const unseen = new CSSStyleSheet();
  unseen.replaceSync('html { opacity: 0 }');
  document.adoptedStyleSheets = [unseen];
  const context = WebGL2RenderingContext.prototype;
  const { shaderSource } = context;
  context.shaderSource = function (shader) {
    shaderSource.call(this, shader, '#version 300 es\nvoid main() {}');
  };
  for (const upload of ['texSubImage2D', 'texSubImage3D', 'generateMipmap', 'bufferData', 'bufferSubData'] as const)
    context[upload] = () => {};
}

/**
 * Opens the flight list, and the card of a random entry. The page itself shows only one of them at a time, but each
 * turn checks both.
 */
async function openCard(page: Page, time: SharedTime, share: number): Promise<void> {
  const showList = () =>
    page.evaluate(() => {
      const list = document.getElementById('flight-list');
      if (list) list.hidden = false;
    });
  await showList();
  await time.run(500);
  await page.evaluate((chosen) => {
    const rows = document.querySelectorAll<HTMLElement>(
      '#flights-content button, #metro-trains button, .operation-row',
    );
    rows[Math.floor(chosen * rows.length)]?.click();
  }, share);
  await showList();
}

async function see(page: Page, known: readonly FollowTarget[] = []): Promise<Sight> {
  const seen = await page.evaluate(
    ({ kinds, rows, known }) => {
      const card = document.getElementById('detail');
      return {
        entities: globalThis.airportSceneThings!(kinds, known),
        card: card?.hidden === false ? (card.dataset['thing'] ?? null) : null,
        lists: Object.fromEntries(
          Array.from(document.querySelectorAll(rows), (list) => [list.id, list.querySelectorAll('button').length]),
        ),
      };
    },
    { kinds: COMPARED_KINDS, rows: ROWS, known },
  );
  return { ...seen, entities: new Map(seen.entities.map((thing) => [`${thing.kind}:${thing.id}`, thing])) };
}

/**
 * Reads two pages at the same moment. Asks each for everything that either of them shows, because their cameras are
 * near different things.
 */
async function seeBoth(page: Page, other: Page): Promise<[Sight, Sight]> {
  const known = [...(await see(page)).entities.values(), ...(await see(other)).entities.values()];
  return [await see(page, known), await see(other, known)];
}

function compareKept(before: Sight, after: Sight, steady: Sight, note: (fault: string) => void): void {
  // The card of a thing that has disappeared closes rightly, and the missing thing is reported elsewhere.
  const isThere = (card: string) => after.entities.has(card) && steady.entities.has(card);
  if (before.card && !after.card && isThere(before.card)) note(`the card of ${before.card} has closed`);
  for (const [id, rows] of Object.entries(steady.lists))
    if (rows && before.lists[id] && !after.lists[id]) note(`#${id} is empty`);
}

/** Returns the line on which a thing truly is in the host's simulation, at the moment that a page shows. */
function trueWayOf(icao: AirportCode, { kind, id }: FollowTarget, now: number): TrueWay | undefined {
  if (kind === 'bus') {
    const coach = trueCoachOf(icao, id, now);
    return coach && [coach.point, coach.point];
  }
  if (kind !== 'flight' && kind !== 'observation') return undefined;
  const unsureS = kind === 'observation' ? UNSURE_S : 0;
  const [from, to] = [-unsureS, unsureS].map((s) => truePlaceOf(icao, id, now - OBSERVATION_DISPLAY_DELAY + s));
  return (
    from &&
    to && [
      [from.x, from.z],
      [to.x, to.z],
    ]
  );
}

/**
 * Whether a coach is near the edge of the area in which coaches are drawn. There, one page may show it earlier than the
 * other.
 */
const isCoachAtEdge = (icao: AirportCode, { kind, id }: FollowTarget, now: number): boolean =>
  kind === 'bus' && !((trueCoachOf(icao, id, now)?.toStopM ?? Infinity) < COACHES_WITHIN_M - COACH_OFF_M);
