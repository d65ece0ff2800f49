import type { Page, Route } from 'playwright-core';
import { OBSERVATION_DISPLAY_DELAY } from '../../app/src/aircraft/motion/track/render-clock';
import { AIRPORT_FACTS } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { VisibleEntity } from '../../app/src/scene/start/scene-diagnostics';
import { trueCoachPosition } from '../../host/transit/live/coach-runs';
import { pick, seededRandom } from '../../host/world/random';
import { truePositionOf } from '../../host/world/true-places';
import type { openSession } from '../page-session';
import { createJumpWatch } from './jumps';
import {
  COMPARED_KINDS,
  distanceBetween,
  findMisplaced,
  MAX_COACH_ERROR_M,
  SAME_ENTITY_M,
  type TrueLine,
} from './misplaced';
import type { SharedTime } from './shared-time';

const ABSENCE_S = { min: 0.5, max: 900 };
/** After a shorter absence, everything must continue without a jump. */
const MAX_SEAMLESS_ABSENCE_S = 5;
const CHECK_INTERVAL_MS = 500;
/** A hidden page keeps running for this long, then the phone suspends it. */
const SUSPENDED_AFTER_S = 60;
const SETTLED_MS = 3000;
const RESPONSE_MS = 1000;
/**
 * Maximum time by which an aircraft at Taichung may lag behind the scene. There, each reported aircraft has a clock of
 * its own, which takes minutes to catch up the last second.
 */
const CLOCK_TOLERANCE_S = 1;
/** Time until a new page has received the second response of each feed. */
const NEW_PAGE_MS = 8000;
/**
 * Time until a new page shows aircraft where they were reported, if responses contain no earlier positions. Then the
 * page has to wait, because it shows each position 30 s after it was reported.
 */
const NEW_PAGE_WITHOUT_SAMPLES_MS = OBSERVATION_DISPLAY_DELAY * 1000 + NEW_PAGE_MS;
/** Time until a new page has placed all parked aircraft, which it does one after the other. */
const ALL_PLACED_MS = 30_000;
// long enough to disturb each feed of moving objects once, because the page requests them more often than this
const DISTURBANCE_S = 20;
const DELAY_MS = 6000;
/**
 * Maximum time by which a departure may begin earlier on one page than on the other. Each page requests every half
 * minute whether boarding has ended, and then its tug has to drive to the aircraft.
 */
const MAX_DEPARTURE_LAG_S = 45;
/**
 * Maximum time in which the page moves an aircraft from a guessed position to the reported one. It does so smoothly,
 * without a visible jump.
 */
const CORRECTION_MS = 10_000;
const COACH_RANGE_M = 1000;
const LISTS = '#flights-content, #metro-trains, #apm-trains, #metro-stations, #operations-bar';

type FetchResponse = (route: Route) => Promise<Parameters<Route['fulfill']>[0]>;

const DISTURBANCES = {
  late: async (route: Route, time: SharedTime, fetchResponse: FetchResponse) => {
    const response = await fetchResponse(route);
    await time.delayResponse(route.request(), DELAY_MS);
    await route.fulfill(response);
  },
  failed: (route: Route) => route.abort('aborted'), // the only error that is not reported as a fault of the page
  empty: (route: Route) => route.fulfill({ json: {} }),
};

type Session = Awaited<ReturnType<typeof openSession>>;
type OpenedPage = Awaited<ReturnType<Session['openAnotherPage']>>;
type PageState = { entities: Map<string, VisibleEntity>; card: string | null; lists: Record<string, number> };

type AbsenceOptions = {
  session: Session;
  time: SharedTime;
  icao: AirportCode;
  rounds: number;
  seed: number;
  /**
   * Whether responses contain earlier positions of each aircraft. They are optional, and without them a page must
   * remember more by itself.
   */
  hasSamples: boolean;
};

/**
 * Hides an airport's page again and again, as people do on a phone, or disturbs its responses. Afterwards compares it
 * with a second page that was visible all the time. Returns the faults that it finds.
 */
export async function compareAfterAbsences({ session, time, icao, rounds, seed, hasSamples }: AbsenceOptions) {
  const { page, clock } = session;
  const faults: string[] = [];

  const fetchResponse: FetchResponse = async (route) => {
    const response = await route.fetch();
    if (hasSamples || new URL(route.request().url()).pathname !== '/api/flights') return { response };
    const body = JSON.stringify(await response.json(), (key, value) => (key === 'samples' ? undefined : value));
    return { response, body };
  };
  const routeFlights = (target: Page) =>
    target.route('**/api/flights?*', async (route) => route.fulfill(await fetchResponse(route)));
  await routeFlights(page);

  async function openNewPage(attempts = 3): Promise<OpenedPage> {
    const opened = await time.advanceUntilDone(
      session.openAnotherPage(icao, async (newPage) => {
        await time.addPage(newPage);
        await newPage.addInitScript(disableDrawing);
        await routeFlights(newPage);
      }),
    );
    if (!opened.notReadyReason) {
      await time.advanceBy(hasSamples ? NEW_PAGE_MS : NEW_PAGE_WITHOUT_SAMPLES_MS);
      return opened;
    }
    await opened.close();
    if (attempts === 1) throw new Error([opened.notReadyReason, ...opened.faults].join('\n'));
    return openNewPage(attempts - 1);
  }

  let otherPage: OpenedPage | undefined;
  const openOtherPage = async (): Promise<OpenedPage> => (otherPage ??= await openNewPage());

  async function closeOtherPage(): Promise<void> {
    faults.push(...(otherPage?.faults ?? []));
    await otherPage?.close();
    otherPage = undefined;
  }

  async function hidePage(awayS: number): Promise<void> {
    await page.evaluate(setPageVisible, false);
    if (awayS < SUSPENDED_AFTER_S) return time.advanceBy(awayS * 1000);
    await closeOtherPage(); // otherwise the other page would have to simulate all that time
    await time.suspendPagesFor(awayS * 1000);
  }

  /** Delays, aborts or empties one response of each feed while the page is visible. */
  async function disturb(
    disturbance: keyof typeof DISTURBANCES,
    before: PageState,
    watchFor: (ms: number) => Promise<PageState>,
    addFault: (fault: string) => void,
  ): Promise<void> {
    const { page: reference } = await openOtherPage();
    const disturbedPaths = new Set<string>();
    let isOver = false;
    const disturbOnce = (route: Route) => {
      const { pathname } = new URL(route.request().url());
      if (isOver || disturbedPaths.has(pathname)) return route.fallback();
      disturbedPaths.add(pathname);
      return DISTURBANCES[disturbance](route, time, fetchResponse);
    };
    await page.route('**/api/**', disturbOnce);
    for (let second = 0; second < DISTURBANCE_S; second++)
      findLostContent(before, await watchFor(1000), await readPage(reference), addFault);
    isOver = true;
    await watchFor(CORRECTION_MS);
    await page.unroute('**/api/**', disturbOnce); // only after the last delayed response has arrived
  }

  /**
   * Returns a test for things that both pages can know. When an aircraft is out of range, they know only its last
   * position, and a page that was hidden knows an older one.
   */
  async function createInReachTest(): Promise<(entity: FollowTarget) => boolean> {
    const reportedIds = await page.evaluate(async (icao) => {
      const { aircraft = [], rows = [] } = await (await fetch(`/api/flights?airport=${icao}`)).json();
      return [...aircraft, ...rows].map(({ id }: { id: string }) => id);
    }, icao);
    return ({ kind, id }) => (kind !== 'flight' && kind !== 'observation') || reportedIds.includes(id);
  }

  /**
   * Waits for departures that no receiver reports. Such an aircraft leaves its stand when a page learns that boarding
   * has ended, so one page may be ahead of the other. The other one must soon show the aircraft at the same position.
   */
  async function waitForDepartures(reference: Page, state: PageState, referenceState: PageState): Promise<void> {
    const isAt = (position: VisibleEntity, entity: VisibleEntity | undefined) =>
      entity !== undefined && distanceBetween(entity, position) < SAME_ENTITY_M;
    let differences = [...state.entities].flatMap(([key, here]) => {
      const there = here.kind === 'parked' && referenceState.entities.get(key);
      return there && distanceBetween(here, there) > SAME_ENTITY_M ? [{ key, here, there }] : [];
    });
    for (let second = 0; differences.length && second < MAX_DEPARTURE_LAG_S; second++) {
      await time.advanceBy(1000);
      const [later, laterReference] = await readBothPages(page, reference);
      differences = differences.filter(({ key, here, there }) => {
        if (!isAt(there, later.entities.get(key)) && !isAt(here, laterReference.entities.get(key))) return true;
        state.entities.set(key, there);
        return false;
      });
    }
  }

  async function requestUpdates(...pages: Page[]): Promise<void> {
    for (const target of pages) await target.evaluate(() => window.dispatchEvent(new Event('online')));
  }

  let knownEntities: VisibleEntity[] = [];
  for (let round = 0; round < rounds; round++) {
    const randomShare = (n: number) => seededRandom(seed, round * 10 + n);
    const disturbance =
      randomShare(0) < 0.3
        ? pick(Object.keys(DISTURBANCES) as (keyof typeof DISTURBANCES)[], seed, round * 10 + 1)
        : undefined;
    const awayS = Math.round(2 * ABSENCE_S.min * (ABSENCE_S.max / ABSENCE_S.min) ** randomShare(2)) / 2;
    const description = disturbance ? `${disturbance} responses` : `hidden for ${awayS} s`;
    const roundFaults = new Set<string>();
    const addFault = (fault: string) => roundFaults.add(`${fault} (round ${round + 1}, ${description})`);

    if (disturbance || awayS < SUSPENDED_AFTER_S) await openOtherPage();
    await openListAndCard(page, time, randomShare(3));
    const findJumps = createJumpWatch();
    /**
     * Lets time pass while the page is visible, and reports everything that jumps. Returns what the page shows at the
     * end.
     */
    const watchFor = async (ms: number): Promise<PageState> => {
      await time.advanceBy(CHECK_INTERVAL_MS);
      const pageState = await readPage(page, knownEntities);
      findJumps(pageState.entities, time.now() / 1000).forEach(addFault);
      return ms > CHECK_INTERVAL_MS ? watchFor(ms - CHECK_INTERVAL_MS) : pageState;
    };
    // two checks, because a jump is recognised by the speed before it
    const before = await watchFor(2 * CHECK_INTERVAL_MS);
    await (disturbance ? disturb(disturbance, before, watchFor, addFault) : hidePage(awayS));
    const { page: reference } = await openOtherPage();
    await page.evaluate(setPageVisible, true);
    // a page that has become visible sends its requests by itself
    await requestUpdates(...(disturbance ? [page, reference] : [reference]));
    const letTimePass = disturbance || awayS < MAX_SEAMLESS_ABSENCE_S ? watchFor : time.advanceBy;
    // After an absence or a lost response, the page knows as little about the time before as a new page does.
    if (!hasSamples && (disturbance || awayS >= MAX_SEAMLESS_ABSENCE_S)) await letTimePass(NEW_PAGE_WITHOUT_SAMPLES_MS);
    await letTimePass(SETTLED_MS);
    // otherwise one of the pages may have newer responses, and know aircraft that were reported for the first time
    await requestUpdates(page, reference);
    await letTimePass(RESPONSE_MS);
    const [after, referenceState] = await readBothPages(page, reference);
    knownEntities = [...after.entities.values()];
    const now = clock.now() / 1000;
    findLostContent(before, after, referenceState, addFault);
    const isInReach = await createInReachTest();
    // Each page simulates flights by a clock of its own, which stops while a real aircraft is in the way on that page.
    const isComparable = (entity: FollowTarget) => entity.kind !== 'taichung-simulation' && isInReach(entity);
    await time.advanceBy(CLOCK_TOLERANCE_S * 1000);
    const later = await readPage(reference, [...referenceState.entities.values()]);
    const isNew = ({ kind, id }: FollowTarget) => kind === 'parked' && !before.entities.has(`${kind}:${id}`);
    // Pages place newly parked aircraft one after the other, a little in every frame. So each page gets time to place
    // those that the other one already shows.
    const waitForPlacement = async (
      latePage: Page,
      lateState: PageState,
      { entities: expected }: PageState,
      ms: number,
    ) => {
      if (![...expected].some(([key, entity]) => isNew(entity) && !lateState.entities.has(key))) return;
      await time.advanceBy(ms);
      const placed = await readPage(latePage, [...expected.values()]);
      for (const key of expected.keys()) {
        const entity = placed.entities.get(key);
        if (entity && isNew(entity)) lateState.entities.set(key, entity);
      }
    };
    await waitForPlacement(page, after, referenceState, NEW_PAGE_MS);
    await waitForPlacement(reference, referenceState, after, ALL_PLACED_MS);
    await waitForDepartures(reference, after, referenceState);
    const hasMoved = (key: string, one: PageState, next: PageState) => {
      const [from, to] = [one, next].map(({ entities }) => entities.get(key));
      return from !== undefined && to !== undefined && distanceBetween(from, to) >= 1;
    };
    // Where the schedule names no stands, a page chooses a stand for each parked aircraft, and keeps it. The other page
    // may have chosen another stand, or found none.
    const keepsItsStand = ({ kind, id }: FollowTarget) =>
      kind === 'parked' &&
      !AIRPORT_FACTS[icao].traffic.parksAtGates &&
      !hasMoved(`${kind}:${id}`, before, after) &&
      !hasMoved(`${kind}:${id}`, referenceState, later);
    // After boarding has ended, a page simulates the aircraft's way to the runway, but only if it has shown the
    // aircraft at its stand before. So the other page may not show the aircraft.
    const isSimulatedDeparture = ({ kind, id }: FollowTarget) =>
      kind === 'parked' && before.entities.has(`${kind}:${id}`) && !referenceState.entities.has(`${kind}:${id}`);
    const misplaced = findMisplaced(after.entities, referenceState.entities, {
      trueLineOf: (entity) => trueLineOf(icao, entity, now),
      mayBeOnOnePage: (entity) => isSimulatedDeparture(entity) || isCoachAtEdge(icao, entity, now),
    });
    for (const { entity, fault } of misplaced)
      if (isComparable(entity) && !keepsItsStand(entity))
        addFault(`${entity.kind}:${entity.id} ${entity.name} ${fault}`);
    console.log(
      `  ${description}: ${referenceState.entities.size} things compared, open card: ${before.card ?? 'none'}, ${roundFaults.size} faults`,
    );
    for (const fault of roundFaults) console.log(`    ${fault}`);
    faults.push(...roundFaults);
  }
  await closeOtherPage();
  return faults;
}

/**
 * Turns off all drawing in a page. Without a graphics card, drawing takes longer than everything else, and this page is
 * only compared by its data.
 */
function disableDrawing(): void {
  const invisibleStyles = new CSSStyleSheet();
  invisibleStyles.replaceSync('html { opacity: 0 }');
  document.adoptedStyleSheets = [invisibleStyles];
  const context = WebGL2RenderingContext.prototype;
  const { shaderSource } = context;
  context.shaderSource = function (shader) {
    shaderSource.call(this, shader, '#version 300 es\nvoid main() {}');
  };
  for (const method of ['texSubImage2D', 'texSubImage3D', 'generateMipmap', 'bufferData', 'bufferSubData'] as const)
    context[method] = () => {};
}

/**
 * Opens the flight list, and the card of a random entry. The page itself shows only one of them at a time, but each
 * round checks both.
 */
async function openListAndCard(page: Page, time: SharedTime, share: number): Promise<void> {
  const showList = () =>
    page.evaluate(() => {
      const list = document.getElementById('flight-list');
      if (list) list.hidden = false;
    });
  await showList();
  await time.advanceBy(500);
  await page.evaluate((chosen) => {
    const rows = document.querySelectorAll<HTMLElement>(
      '#flights-content button, #metro-trains button, .operation-row',
    );
    rows[Math.floor(chosen * rows.length)]?.click();
  }, share);
  await showList();
}

async function readPage(page: Page, knownEntities: readonly FollowTarget[] = []): Promise<PageState> {
  const pageState = await page.evaluate(
    ({ kinds, lists, knownEntities }) => {
      const card = document.getElementById('detail');
      return {
        entities: globalThis.airportSceneThings!(kinds, knownEntities),
        card: card?.hidden === false ? (card.dataset['thing'] ?? null) : null,
        lists: Object.fromEntries(
          Array.from(document.querySelectorAll(lists), (list) => [list.id, list.querySelectorAll('button').length]),
        ),
      };
    },
    { kinds: COMPARED_KINDS, lists: LISTS, knownEntities },
  );
  return {
    ...pageState,
    entities: new Map(pageState.entities.map((entity) => [`${entity.kind}:${entity.id}`, entity])),
  };
}

/**
 * Reads two pages at the same moment. Each is asked for all entities that either of them shows: without that, a page
 * leaves out those that are too far from its camera.
 */
async function readBothPages(page: Page, reference: Page): Promise<[PageState, PageState]> {
  const knownEntities = [...(await readPage(page)).entities.values(), ...(await readPage(reference)).entities.values()];
  return [await readPage(page, knownEntities), await readPage(reference, knownEntities)];
}

function findLostContent(
  before: PageState,
  after: PageState,
  reference: PageState,
  addFault: (fault: string) => void,
): void {
  // When an entity disappears, its card has to close. The missing entity itself is reported elsewhere.
  const isStillShown = (card: string) => after.entities.has(card) && reference.entities.has(card);
  if (before.card && !after.card && isStillShown(before.card)) addFault(`the card of ${before.card} has closed`);
  for (const [id, rows] of Object.entries(reference.lists))
    if (rows && before.lists[id] && !after.lists[id]) addFault(`#${id} is empty`);
}

/**
 * Returns a line that contains an entity's true position at the moment that a page shows. The host's simulation knows
 * it.
 */
function trueLineOf(icao: AirportCode, { kind, id }: FollowTarget, now: number): TrueLine | undefined {
  if (kind === 'bus') {
    const coach = trueCoachPosition(icao, id, now);
    return coach && [coach.point, coach.point];
  }
  if (kind !== 'flight' && kind !== 'observation') return undefined;
  const unsureS = kind === 'observation' ? CLOCK_TOLERANCE_S : 0;
  const [from, to] = [-unsureS, unsureS].map((s) => truePositionOf(icao, id, now - OBSERVATION_DISPLAY_DELAY + s));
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
  kind === 'bus' && !((trueCoachPosition(icao, id, now)?.toStopM ?? Infinity) < COACH_RANGE_M - MAX_COACH_ERROR_M);
