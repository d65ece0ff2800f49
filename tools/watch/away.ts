import type { Page, Route } from 'playwright-core';
import { OBSERVATION_DISPLAY_DELAY } from '../../app/src/aircraft/motion/track/render-clock';
import { AIRPORT_FACTS } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { simulatedCoachPosition } from '../../host/transit/live/coach-runs';
import { seededRandom } from '../../host/world/random';
import { truePositionOf } from '../../host/world/true-places';
import type { openSession } from '../page-session';
import {
  type ActualPath,
  COMPARED_KINDS,
  distanceBetween,
  findEntityFaults,
  MAX_COACH_ERROR_M,
  SAME_PLACE_M,
} from './entity-faults';
import { createJumpWatch } from './jumps';
import type { SharedTime } from './shared-time';

/** For how long the page is hidden. */
const HIDDEN_S = { min: 0.5, max: 900 };
/** If the page was hidden for less than this, everything must continue without a jump. */
const MAX_SEAMLESS_HIDDEN_S = 5;
const CHECK_INTERVAL_MS = 500;
/** A hidden page keeps running for this long, then the phone suspends it. */
const SUSPENDED_AFTER_S = 60;
const SETTLED_MS = 3000;
const RESPONSE_MS = 1000;
/**
 * Maximum time by which an aircraft at Taichung may lag behind the scene. There, each reported aircraft is shown by a
 * clock of its own, which may be up to a second behind that of the scene for some minutes.
 */
const CLOCK_TOLERANCE_S = 1;
/** Time until a new page has received the second response of each feed. */
const NEW_PAGE_SETTLING_MS = 8000;
/**
 * Time until a new page shows aircraft where they were reported, if responses contain no earlier positions. Then the
 * page has to wait, because it shows each position 30 s after it was reported.
 */
const SLOW_PAGE_SETTLING_MS = OBSERVATION_DISPLAY_DELAY * 1000 + NEW_PAGE_SETTLING_MS;
/** Time until a new page shows all parked aircraft, because it builds one after the other. */
const ALL_PLACED_MS = 30_000;
/** Share of the interruptions that disturb responses. The others hide the page. */
const DISTURBANCE_SHARE = 0.3;
// In this time, the page requests the positions of aircraft, trains and coaches at least once.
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
/** Pages draw coaches up to this distance from the airport's bus stops. */
const COACH_RANGE_M = 1000;
const API_REQUESTS = /\/api\//;
const LIST_SELECTOR = '#flights-content, #metro-trains, #apm-trains, #metro-stations, #operations-bar';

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
type Disturbance = keyof typeof DISTURBANCES;
/**
 * Either the page is hidden for `hiddenS` seconds. Or responses are disturbed while the page stays visible, so
 * `hiddenS` is 0.
 */
type Interruption = { disturbance?: Disturbance; hiddenS: number };

type Session = Awaited<ReturnType<typeof openSession>>;
type OpenedPage = Awaited<ReturnType<Session['openAnotherPage']>>;
/**
 * What a page shows. `entities` have the keys "kind:id", and `openCard` is the key of the entity whose card is open.
 * `rowCounts` has the number of rows in each list, by the id of its element.
 */
type PageState = { entities: Map<string, PlacedEntity>; openCard: string | null; rowCounts: Record<string, number> };

type NewlyParkedOptions = {
  page: Page;
  /** What `page` shows. The function adds the aircraft that appear while it waits. */
  state: PageState;
  /** What the other of the two compared pages shows. */
  otherState: PageState;
  stateBeforeHiding: PageState;
  waitMs: number;
};

type InterruptionOptions = {
  session: Session;
  time: SharedTime;
  icao: AirportCode;
  interruptionCount: number;
  seed: number;
  /**
   * Whether responses contain earlier positions of each aircraft. They are optional, and without them a page must
   * remember more by itself.
   */
  hasEarlierPositions: boolean;
};

/**
 * Hides an airport's page again and again, as people do on a phone, or disturbs its responses. Afterwards compares it
 * with a reference page, which was visible all the time. Returns the faults that it finds.
 */
export async function compareAfterInterruptions({
  session,
  time,
  icao,
  interruptionCount,
  seed,
  hasEarlierPositions,
}: InterruptionOptions) {
  const { page, clock } = session;
  const faults: string[] = [];

  const fetchResponse: FetchResponse = async (route) => {
    const response = await route.fetch();
    if (hasEarlierPositions || new URL(route.request().url()).pathname !== '/api/flights') return { response };
    const body = JSON.stringify(await response.json(), (key, value) => (key === 'samples' ? undefined : value));
    return { response, body };
  };
  const interceptFlightResponses = (target: Page) =>
    target.route('**/api/flights?*', async (route) => route.fulfill(await fetchResponse(route)));
  await interceptFlightResponses(page);

  async function openReferencePage(attempts = 3): Promise<OpenedPage> {
    const opened = await time.advanceUntilDone(
      session.openAnotherPage(icao, async (newPage) => {
        await time.addPage(newPage);
        await newPage.addInitScript(disableDrawing);
        await interceptFlightResponses(newPage);
      }),
    );
    if (!opened.notReadyReason) {
      await time.advanceBy(hasEarlierPositions ? NEW_PAGE_SETTLING_MS : SLOW_PAGE_SETTLING_MS);
      return opened;
    }
    await opened.close();
    if (attempts === 1) throw new Error([opened.notReadyReason, ...opened.faults].join('\n'));
    return openReferencePage(attempts - 1);
  }

  let openedReference: OpenedPage | undefined;
  async function ensureReferencePage(): Promise<Page> {
    openedReference ??= await openReferencePage();
    return openedReference.page;
  }

  async function closeReferencePage(): Promise<void> {
    faults.push(...(openedReference?.faults ?? []));
    await openedReference?.close();
    openedReference = undefined;
  }

  /** Hides the page, and lets time pass. The caller makes it visible again. */
  async function hidePageFor(hiddenS: number): Promise<void> {
    await page.evaluate(setPageVisible, false);
    if (hiddenS < SUSPENDED_AFTER_S) return time.advanceBy(hiddenS * 1000);
    await closeReferencePage(); // otherwise it would have to simulate all that time
    await time.suspendPagesFor(hiddenS * 1000);
  }

  /** Disturbs the next response from each URL path, until `stopDisturbing` is called. */
  async function disturbNextResponses(disturbance: Disturbance) {
    const disturbedPaths = new Set<string>();
    let hasStopped = false;
    const disturbFirstRequestToPath = (route: Route) => {
      const { pathname } = new URL(route.request().url());
      if (hasStopped || disturbedPaths.has(pathname)) return route.fallback();
      disturbedPaths.add(pathname);
      return DISTURBANCES[disturbance](route, time, fetchResponse);
    };
    await page.route(API_REQUESTS, disturbFirstRequestToPath);
    return {
      stopDisturbing(): void {
        hasStopped = true;
      },
      /** Must be called only after the last delayed response has arrived. */
      stopIntercepting: () => page.unroute(API_REQUESTS, disturbFirstRequestToPath),
    };
  }

  /** Disturbs responses while the page is visible, and checks that it keeps its content meanwhile. */
  async function watchDisturbedPage(
    disturbance: Disturbance,
    stateBefore: PageState,
    watchPageFor: (ms: number) => Promise<PageState>,
    addFault: (fault: string) => void,
  ): Promise<void> {
    const referencePage = await ensureReferencePage();
    const { stopDisturbing, stopIntercepting } = await disturbNextResponses(disturbance);
    for (let second = 0; second < DISTURBANCE_S; second++)
      checkForLostContent(stateBefore, await watchPageFor(1000), await readPageState(referencePage), addFault);
    stopDisturbing();
    await watchPageFor(CORRECTION_MS);
    await stopIntercepting();
  }

  /** Returns the ids of all aircraft and flights that the server reports now. */
  const readReportedIds = (): Promise<string[]> =>
    page.evaluate(async (airport) => {
      const { aircraft = [], rows = [] } = await (await fetch(`/api/flights?airport=${airport}`)).json();
      return [...aircraft, ...rows].map(({ id }: { id: string }) => id);
    }, icao);

  /**
   * If a page lacks newly parked aircraft that the other page already shows, gives it `waitMs` to show them, and adds
   * them to `state`. A page builds such aircraft one after the other, and spreads the work over many frames.
   */
  async function addLateParkedAircraft({
    page: laggingPage,
    state,
    otherState,
    stateBeforeHiding,
    waitMs,
  }: NewlyParkedOptions): Promise<void> {
    const newlyParkedKeys = [...otherState.entities]
      .filter(([key, { kind }]) => kind === 'parked' && !stateBeforeHiding.entities.has(key))
      .map(([key]) => key);
    if (newlyParkedKeys.every((key) => state.entities.has(key))) return;
    await time.advanceBy(waitMs);
    const laterState = await readPageState(laggingPage, [...otherState.entities.values()]);
    for (const key of newlyParkedKeys) {
      const parkedAircraft = laterState.entities.get(key);
      if (parkedAircraft) state.entities.set(key, parkedAircraft);
    }
  }

  /**
   * Returns the keys of aircraft that depart on both pages, but later on one of them. This is no fault: an aircraft
   * that no receiver reports leaves its stand when its page learns that boarding has ended. To be sure, waits until the
   * later page shows the aircraft where the other page has shown it.
   */
  async function findLaggingDepartures(
    referencePage: Page,
    state: PageState,
    referenceState: PageState,
  ): Promise<Set<string>> {
    const isInSamePlace = (entity: PlacedEntity | undefined, other: PlacedEntity) =>
      entity !== undefined && distanceBetween(entity, other) < SAME_PLACE_M;
    const laggingKeys = new Set<string>();
    let unexplained = listDifferentlyPlacedDepartures(state, referenceState);
    for (let second = 0; unexplained.length > 0 && second < MAX_DEPARTURE_LAG_S; second++) {
      await time.advanceBy(1000);
      const [laterState, laterReferenceState] = await readSameEntitiesOnBothPages(page, referencePage);
      for (const { key, aircraft, referenceAircraft } of unexplained) {
        const hasPageCaughtUp = isInSamePlace(laterState.entities.get(key), referenceAircraft);
        const hasReferenceCaughtUp = isInSamePlace(laterReferenceState.entities.get(key), aircraft);
        if (hasPageCaughtUp || hasReferenceCaughtUp) laggingKeys.add(key);
      }
      unexplained = unexplained.filter(({ key }) => !laggingKeys.has(key));
    }
    return laggingKeys;
  }

  /** Describes each entity that the page shows at a wrong position. `before` is from before the interruption. */
  async function findWrongPositions(
    before: PageState,
    after: PageState,
    referencePage: Page,
    referenceState: PageState,
  ): Promise<string[]> {
    const now = clock.now() / 1000;
    const reportedIds = await readReportedIds();
    await time.advanceBy(CLOCK_TOLERANCE_S * 1000);
    const laterReferenceState = await readPageState(referencePage, [...referenceState.entities.values()]);
    await addLateParkedAircraft({
      page,
      state: after,
      otherState: referenceState,
      stateBeforeHiding: before,
      waitMs: NEW_PAGE_SETTLING_MS,
    });
    await addLateParkedAircraft({
      page: referencePage,
      state: referenceState,
      otherState: after,
      stateBeforeHiding: before,
      waitMs: ALL_PLACED_MS,
    });
    const laggingKeys = await findLaggingDepartures(referencePage, after, referenceState);

    function mustMatchReferencePage({ kind, id }: FollowTarget): boolean {
      if (laggingKeys.has(keyOf({ kind, id }))) return false;
      // Each page simulates these flights by a clock of its own, which stops while a real aircraft is in the way.
      if (kind === 'taichung-simulation') return false;
      // Aircraft that are no longer reported stay at the last position that a page knows. A page that was hidden knows
      // an older one, so these aircraft are not compared.
      return (kind !== 'flight' && kind !== 'observation') || reportedIds.includes(id);
    }
    // Where the schedule names no stands, a page chooses a stand for each parked aircraft, and keeps it. The reference
    // page may have chosen another stand, or found none.
    const { parksAtGates: hasStandsInSchedule } = AIRPORT_FACTS[icao].traffic;
    function hasStayedAtGuessedStand(entity: FollowTarget): boolean {
      if (entity.kind !== 'parked' || hasStandsInSchedule) return false;
      return !hasMoved(entity, before, after) && !hasMoved(entity, referenceState, laterReferenceState);
    }
    // When boarding ends, a page lets the aircraft taxi to the runway, but only if it has shown the aircraft at its
    // stand before. The reference page may have been opened too late for that, and then rightly lacks the aircraft.
    function isParkedAircraftMissingOnReferencePage(entity: FollowTarget): boolean {
      const wasShownBefore = before.entities.has(keyOf(entity));
      const isOnReferencePage = referenceState.entities.has(keyOf(entity));
      return entity.kind === 'parked' && wasShownBefore && !isOnReferencePage;
    }

    return findEntityFaults(after.entities, referenceState.entities, {
      findActualPath: (entity) => findActualPath(icao, entity, now),
      mayBeMissingOnOnePage: (entity) =>
        isParkedAircraftMissingOnReferencePage(entity) || mayCoachBeOutOfRange(icao, entity, now),
    })
      .filter(({ entity }) => mustMatchReferencePage(entity) && !hasStayedAtGuessedStand(entity))
      .map(({ entity, fault }) => `${keyOf(entity)} ${entity.name} ${fault}`);
  }

  async function requestUpdates(...pages: Page[]): Promise<void> {
    for (const target of pages) await target.evaluate(() => window.dispatchEvent(new Event('online')));
  }

  let entitiesToInclude: PlacedEntity[] = [];

  /**
   * Returns a function that lets time pass while the page is visible, and reports everything that jumps. That function
   * returns what the page shows at the end.
   */
  function createPageWatch(addFault: (fault: string) => void) {
    const findJumps = createJumpWatch();
    return async function watchPageFor(ms: number): Promise<PageState> {
      let pageState: PageState;
      let remainingMs = ms;
      do {
        await time.advanceBy(CHECK_INTERVAL_MS);
        pageState = await readPageState(page, entitiesToInclude);
        for (const jump of findJumps(pageState.entities, time.now() / 1000)) addFault(jump);
        remainingMs -= CHECK_INTERVAL_MS;
      } while (remainingMs > 0);
      return pageState;
    };
  }

  for (let round = 0; round < interruptionCount; round++) {
    const random = createRandomNumbers(seed, round);
    const { disturbance, hiddenS } = chooseInterruption(random);
    const description = disturbance ? `${disturbance} responses` : `hidden for ${hiddenS} s`;
    const roundFaults = new Set<string>();
    const addFault = (fault: string) => roundFaults.add(`${fault} (round ${round + 1}, ${description})`);

    if (hiddenS < SUSPENDED_AFTER_S) await ensureReferencePage();
    await openFlightListAndCard(page, time, random.row);
    const watchPageFor = createPageWatch(addFault);
    // long enough for two checks: they measure the speeds, without which no jump can be recognised
    const before = await watchPageFor(2 * CHECK_INTERVAL_MS);

    if (disturbance) await watchDisturbedPage(disturbance, before, watchPageFor, addFault);
    else await hidePageFor(hiddenS);
    const referencePage = await ensureReferencePage();
    await page.evaluate(setPageVisible, true);
    // a page that has become visible sends its requests by itself
    await requestUpdates(...(disturbance ? [page, referencePage] : [referencePage]));

    const mustContinueWithoutJump = hiddenS < MAX_SEAMLESS_HIDDEN_S;
    const letTimePass = mustContinueWithoutJump ? watchPageFor : time.advanceBy;
    // A page that was hidden for long or has lost responses lacks the latest reports, and needs as long as a new page.
    const hasMissedReports = disturbance || !mustContinueWithoutJump;
    if (!hasEarlierPositions && hasMissedReports) await letTimePass(SLOW_PAGE_SETTLING_MS);
    await letTimePass(SETTLED_MS);
    // Without this, one page may have newer responses, and show aircraft that the other page does not know yet.
    await requestUpdates(page, referencePage);
    await letTimePass(RESPONSE_MS);

    const [after, referenceState] = await readSameEntitiesOnBothPages(page, referencePage);
    entitiesToInclude = [...after.entities.values()];
    checkForLostContent(before, after, referenceState, addFault);
    for (const fault of await findWrongPositions(before, after, referencePage, referenceState)) addFault(fault);
    console.log(
      `  ${description}: ${referenceState.entities.size} entities compared, open card: ${before.openCard ?? 'none'}, ${roundFaults.size} faults`,
    );
    for (const fault of roundFaults) console.log(`    ${fault}`);
    faults.push(...roundFaults);
  }
  await closeReferencePage();
  return faults;
}

type RandomNumbers = ReturnType<typeof createRandomNumbers>;

/** Returns random numbers from 0 to 1 for the choices of a round. The same seed always gives the same ones. */
function createRandomNumbers(seed: number, round: number) {
  const [interruption, disturbance, hiddenTime, row] = [0, 1, 2, 3].map((i) => seededRandom(seed, 10 * round + i));
  return { interruption, disturbance, hiddenTime, row };
}

function chooseInterruption(random: RandomNumbers): Interruption {
  const isPageHidden = random.interruption >= DISTURBANCE_SHARE;
  if (isPageHidden) return { hiddenS: chooseHiddenS(random.hiddenTime) };
  const disturbances = Object.keys(DISTURBANCES) as Disturbance[];
  return { disturbance: disturbances[Math.floor(random.disturbance * disturbances.length)], hiddenS: 0 };
}

/**
 * Chooses for how long the page is hidden, by a random number from 0 to 1. Short times are more frequent. The result is
 * rounded to half seconds.
 */
function chooseHiddenS(random: number): number {
  const { min, max } = HIDDEN_S;
  const seconds = min * (max / min) ** random;
  return Math.round(2 * seconds) / 2;
}

/** Returns the scheduled aircraft that the two pages show in different places. */
function listDifferentlyPlacedDepartures({ entities }: PageState, referenceState: PageState) {
  return [...entities].flatMap(([key, aircraft]) => {
    const referenceAircraft = referenceState.entities.get(key);
    if (aircraft.kind !== 'parked' || !referenceAircraft) return [];
    const isInSamePlace = distanceBetween(aircraft, referenceAircraft) <= SAME_PLACE_M;
    return isInSamePlace ? [] : [{ key, aircraft, referenceAircraft }];
  });
}

const keyOf = ({ kind, id }: FollowTarget): string => `${kind}:${id}`;

function hasMoved(entity: FollowTarget, before: PageState, after: PageState): boolean {
  const from = before.entities.get(keyOf(entity));
  const to = after.entities.get(keyOf(entity));
  return from !== undefined && to !== undefined && distanceBetween(from, to) >= 1;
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
 * Opens the flight list, and the card of the row that a random number from 0 to 1 chooses. The page hides the list when
 * the card opens, but each round checks both, so the list is shown again.
 */
async function openFlightListAndCard(page: Page, time: SharedTime, random: number): Promise<void> {
  const showList = () =>
    page.evaluate(() => {
      const list = document.getElementById('flight-list');
      if (list) list.hidden = false;
    });
  await showList();
  await time.advanceBy(500);
  await page.evaluate((randomNumber) => {
    const rows = document.querySelectorAll<HTMLElement>(
      '#flights-content button, #metro-trains button, .operation-row',
    );
    rows[Math.floor(randomNumber * rows.length)]?.click();
  }, random);
  await showList();
}

/** Returns what a page shows: all entities that a tap can hit, and those of `entitiesToInclude` even if it cannot. */
async function readPageState(page: Page, entitiesToInclude: readonly FollowTarget[] = []): Promise<PageState> {
  const pageState = await page.evaluate(
    ({ kinds, listSelector, entitiesToInclude }) => {
      const card = document.getElementById('detail');
      return {
        entities: globalThis.airportSceneEntities!(kinds, entitiesToInclude),
        openCard: card?.hidden === false ? (card.dataset['entity'] ?? null) : null,
        rowCounts: Object.fromEntries(
          Array.from(document.querySelectorAll(listSelector), (list) => [
            list.id,
            list.querySelectorAll('button').length,
          ]),
        ),
      };
    },
    { kinds: COMPARED_KINDS, listSelector: LIST_SELECTOR, entitiesToInclude },
  );
  return {
    ...pageState,
    entities: new Map(pageState.entities.map((entity) => [keyOf(entity), entity])),
  };
}

/**
 * Reads what both pages show at the same moment. Each page is asked for all entities that either of them shows, because
 * by itself it may leave out those that are far from its camera.
 */
async function readSameEntitiesOnBothPages(page: Page, referencePage: Page): Promise<[PageState, PageState]> {
  const listEntities = async (target: Page) => [...(await readPageState(target)).entities.values()];
  const entitiesOnEitherPage = [...(await listEntities(page)), ...(await listEntities(referencePage))];
  return [await readPageState(page, entitiesOnEitherPage), await readPageState(referencePage, entitiesOnEitherPage)];
}

/** Reports a card that has closed and lists that have become empty, although they should not. */
function checkForLostContent(
  before: PageState,
  after: PageState,
  referenceState: PageState,
  addFault: (fault: string) => void,
): void {
  // When an entity disappears, its card has to close. The missing entity itself is reported elsewhere.
  const isOnBothPages = (key: string) => after.entities.has(key) && referenceState.entities.has(key);
  if (before.openCard && !after.openCard && isOnBothPages(before.openCard))
    addFault(`the card of ${before.openCard} has closed`);
  for (const [id, referenceRowCount] of Object.entries(referenceState.rowCounts)) {
    const hasBecomeEmpty = before.rowCounts[id] > 0 && !after.rowCounts[id];
    if (hasBecomeEmpty && referenceRowCount > 0) addFault(`#${id} is empty`);
  }
}

/**
 * Returns where the host's simulation has an entity when a page's clock shows `now`. Pages show reported aircraft with
 * a delay that is not exactly known, so the result is the part of the path on which the aircraft may be. Returns
 * undefined if the simulation does not know the position.
 */
function findActualPath(icao: AirportCode, { kind, id }: FollowTarget, now: number): ActualPath | undefined {
  if (kind === 'bus') {
    const coach = simulatedCoachPosition(icao, id, now);
    return coach && [coach.point, coach.point];
  }
  if (kind !== 'flight' && kind !== 'observation') return undefined;
  const renderTime = now - OBSERVATION_DISPLAY_DELAY;
  const toleranceS = kind === 'observation' ? CLOCK_TOLERANCE_S : 0;
  const earliest = truePositionOf(icao, id, renderTime - toleranceS);
  const latest = truePositionOf(icao, id, renderTime + toleranceS);
  if (!earliest || !latest) return undefined;
  return [
    [earliest.x, earliest.z],
    [latest.x, latest.z],
  ];
}

/**
 * Whether an entity is a coach that a page may rightly leave out, because it is near or beyond the distance up to which
 * pages draw coaches. Each page has a slightly different position for it.
 */
function mayCoachBeOutOfRange(icao: AirportCode, { kind, id }: FollowTarget, now: number): boolean {
  if (kind !== 'bus') return false;
  const distanceM = simulatedCoachPosition(icao, id, now)?.toAirportStopM ?? Infinity;
  return distanceM >= COACH_RANGE_M - MAX_COACH_ERROR_M;
}
