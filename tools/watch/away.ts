import type { Page, Route } from 'playwright-core';
import { OBSERVATION_DISPLAY_DELAY } from '../../app/src/aircraft/motion/track/render-clock';
import { AIRPORT_FACTS } from '../../app/src/airports/facts';
import type { AirportCode } from '../../app/src/core/capabilities';
import { setPageVisible } from '../../app/src/runtime/page/page-visibility.fixture';
import type { FollowTarget } from '../../app/src/scene/contracts/entity';
import type { PlacedEntity } from '../../app/src/scene/start/scene-diagnostics';
import { simulatedCoachPosition } from '../../host/transit/live/coach-runs';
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
  type TruePositionRange,
} from './misplaced';
import type { SharedTime } from './shared-time';

const ABSENCE_S = { min: 0.5, max: 900 };
/** After a shorter absence, everything must continue without a jump. */
const MAX_SEAMLESS_ABSENCE_S = 5;
const CHECK_INTERVAL_MS = 500;
const RANDOM_NUMBERS_PER_ROUND = 10;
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
const NEW_PAGE_MS = 8000;
/**
 * Time until a new page shows aircraft where they were reported, if responses contain no earlier positions. Then the
 * page has to wait, because it shows each position 30 s after it was reported.
 */
const NEW_PAGE_WITHOUT_SAMPLES_MS = OBSERVATION_DISPLAY_DELAY * 1000 + NEW_PAGE_MS;
/** Time until a new page has placed all parked aircraft, which it does one after the other. */
const ALL_PLACED_MS = 30_000;
/** Share of the interruptions that disturb responses. The others hide the page. */
const DISTURBANCE_SHARE = 0.3;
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
/** Pages draw coaches up to this distance from the airport's bus stops. */
const COACH_RANGE_M = 1000;
const API_REQUESTS = /\/api\//;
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
type Disturbance = keyof typeof DISTURBANCES;
/** The page is hidden for `hiddenS`. Or that is 0, and responses are disturbed while the page stays visible. */
type Interruption = { disturbance?: Disturbance; hiddenS: number };

type Session = Awaited<ReturnType<typeof openSession>>;
type OpenedPage = Awaited<ReturnType<Session['openAnotherPage']>>;
/**
 * What a page shows. `entities` have the keys "kind:id", `card` is the key of the entity whose card is open, and
 * `lists` contains the number of buttons in each list.
 */
type PageState = { entities: Map<string, PlacedEntity>; card: string | null; lists: Record<string, number> };

type NewlyParkedOptions = {
  page: Page;
  /** What `page` shows. Late aircraft are added to it. */
  state: PageState;
  /** What the page shows with which `page` is compared. */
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
  hasSamples: boolean;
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
  hasSamples,
}: InterruptionOptions) {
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

  async function openReferencePage(attempts = 3): Promise<OpenedPage> {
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

  async function hidePage(hiddenS: number): Promise<void> {
    await page.evaluate(setPageVisible, false);
    if (hiddenS < SUSPENDED_AFTER_S) return time.advanceBy(hiddenS * 1000);
    await closeReferencePage(); // otherwise it would have to simulate all that time
    await time.suspendPagesFor(hiddenS * 1000);
  }

  /** Delays, aborts or empties the next response of each feed, until `stop` is called. */
  async function disturbNextResponses(disturbance: Disturbance) {
    const disturbedPaths = new Set<string>();
    let hasStopped = false;
    const disturbOnce = (route: Route) => {
      const { pathname } = new URL(route.request().url());
      if (hasStopped || disturbedPaths.has(pathname)) return route.fallback();
      disturbedPaths.add(pathname);
      return DISTURBANCES[disturbance](route, time, fetchResponse);
    };
    await page.route(API_REQUESTS, disturbOnce);
    return {
      stop(): void {
        hasStopped = true;
      },
      /** Must be called only after the last delayed response has arrived. */
      removeRoute: () => page.unroute(API_REQUESTS, disturbOnce),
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
    const { stop, removeRoute } = await disturbNextResponses(disturbance);
    for (let second = 0; second < DISTURBANCE_S; second++)
      findLostContent(stateBefore, await watchPageFor(1000), await readPage(referencePage), addFault);
    stop();
    await watchPageFor(CORRECTION_MS);
    await removeRoute();
  }

  /** Returns the ids of the aircraft that receivers report now. */
  const readReportedIds = (): Promise<string[]> =>
    page.evaluate(async (airport) => {
      const { aircraft = [], rows = [] } = await (await fetch(`/api/flights?airport=${airport}`)).json();
      return [...aircraft, ...rows].map(({ id }: { id: string }) => id);
    }, icao);

  /**
   * If a page lacks newly parked aircraft that the other page already shows, gives it `waitMs` to place them, and adds
   * them to `state`. A page places such aircraft one after the other, a little in every frame.
   */
  async function waitForNewlyParkedAircraft({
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
    const laterState = await readPage(laggingPage, [...otherState.entities.values()]);
    for (const key of newlyParkedKeys) {
      const parkedAircraft = laterState.entities.get(key);
      if (parkedAircraft) state.entities.set(key, parkedAircraft);
    }
  }

  /**
   * Finds aircraft that depart on both pages, but later on one of them. That happens if no receiver reports an
   * aircraft: it then leaves its stand when the page learns that boarding has ended. Waits until the late page shows
   * the aircraft where the other page has shown it. Returns the keys of these aircraft.
   */
  async function findDeparturesOutOfStep(
    referencePage: Page,
    state: PageState,
    referenceState: PageState,
  ): Promise<Set<string>> {
    const isAtSamePlace = (entity: PlacedEntity | undefined, other: PlacedEntity) =>
      entity !== undefined && distanceBetween(entity, other) < SAME_ENTITY_M;
    const outOfStepKeys = new Set<string>();
    let differentlyPlaced = [...state.entities].flatMap(([key, aircraft]) => {
      const referenceAircraft = aircraft.kind === 'parked' && referenceState.entities.get(key);
      if (!referenceAircraft || distanceBetween(aircraft, referenceAircraft) <= SAME_ENTITY_M) return [];
      return [{ key, aircraft, referenceAircraft }];
    });
    for (let second = 0; differentlyPlaced.length && second < MAX_DEPARTURE_LAG_S; second++) {
      await time.advanceBy(1000);
      const [laterState, laterReferenceState] = await readBothPages(page, referencePage);
      for (const { key, aircraft, referenceAircraft } of differentlyPlaced) {
        const hasPageCaughtUp = isAtSamePlace(laterState.entities.get(key), referenceAircraft);
        const hasReferenceCaughtUp = isAtSamePlace(laterReferenceState.entities.get(key), aircraft);
        if (hasPageCaughtUp || hasReferenceCaughtUp) outOfStepKeys.add(key);
      }
      differentlyPlaced = differentlyPlaced.filter(({ key }) => !outOfStepKeys.has(key));
    }
    return outOfStepKeys;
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
    const laterReferenceState = await readPage(referencePage, [...referenceState.entities.values()]);
    await waitForNewlyParkedAircraft({
      page,
      state: after,
      otherState: referenceState,
      stateBeforeHiding: before,
      waitMs: NEW_PAGE_MS,
    });
    await waitForNewlyParkedAircraft({
      page: referencePage,
      state: referenceState,
      otherState: after,
      stateBeforeHiding: before,
      waitMs: ALL_PLACED_MS,
    });
    const outOfStepKeys = await findDeparturesOutOfStep(referencePage, after, referenceState);

    function isComparable({ kind, id }: FollowTarget): boolean {
      if (outOfStepKeys.has(keyOf({ kind, id }))) return false;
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
    // After boarding has ended, a page simulates the aircraft's way to the runway, but only if it has shown the
    // aircraft at its stand before. So it is no fault if the reference page lacks the aircraft.
    function isDepartureUnknownToReferencePage(entity: FollowTarget): boolean {
      const wasShownBefore = before.entities.has(keyOf(entity));
      const isOnReferencePage = referenceState.entities.has(keyOf(entity));
      return entity.kind === 'parked' && wasShownBefore && !isOnReferencePage;
    }

    return findMisplaced(after.entities, referenceState.entities, {
      truePositionRangeOf: (entity) => findTruePositionRange(icao, entity, now),
      mayBeMissingOnOnePage: (entity) =>
        isDepartureUnknownToReferencePage(entity) || isCoachNearRangeLimit(icao, entity, now),
    })
      .filter(({ entity }) => isComparable(entity) && !hasStayedAtGuessedStand(entity))
      .map(({ entity, fault }) => `${keyOf(entity)} ${entity.name} ${fault}`);
  }

  async function requestUpdates(...pages: Page[]): Promise<void> {
    for (const target of pages) await target.evaluate(() => window.dispatchEvent(new Event('online')));
  }

  let knownEntities: PlacedEntity[] = [];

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
        pageState = await readPage(page, knownEntities);
        for (const jump of findJumps(pageState.entities, time.now() / 1000)) addFault(jump);
        remainingMs -= CHECK_INTERVAL_MS;
      } while (remainingMs > 0);
      return pageState;
    };
  }

  for (let round = 0; round < interruptionCount; round++) {
    const randomIndex = round * RANDOM_NUMBERS_PER_ROUND;
    const { disturbance, hiddenS } = chooseInterruption(seed, randomIndex);
    const description = disturbance ? `${disturbance} responses` : `hidden for ${hiddenS} s`;
    const roundFaults = new Set<string>();
    const addFault = (fault: string) => roundFaults.add(`${fault} (round ${round + 1}, ${description})`);

    if (hiddenS < SUSPENDED_AFTER_S) await ensureReferencePage();
    await openListAndCard(page, time, seededRandom(seed, randomIndex + 3));
    const watchPageFor = createPageWatch(addFault);
    // two checks, because a jump is recognised by the speed before it
    const before = await watchPageFor(2 * CHECK_INTERVAL_MS);

    if (disturbance) await watchDisturbedPage(disturbance, before, watchPageFor, addFault);
    else await hidePage(hiddenS);
    const referencePage = await ensureReferencePage();
    await page.evaluate(setPageVisible, true);
    // a page that has become visible sends its requests by itself
    await requestUpdates(...(disturbance ? [page, referencePage] : [referencePage]));

    const mustContinueWithoutJump = hiddenS < MAX_SEAMLESS_ABSENCE_S;
    const letTimePass = mustContinueWithoutJump ? watchPageFor : time.advanceBy;
    // After an absence or a lost response, the page knows as little about the time before as a new page does.
    const hasMissedReports = disturbance || !mustContinueWithoutJump;
    if (!hasSamples && hasMissedReports) await letTimePass(NEW_PAGE_WITHOUT_SAMPLES_MS);
    await letTimePass(SETTLED_MS);
    // Without this, one page may have newer responses, and show aircraft that the other page does not know yet.
    await requestUpdates(page, referencePage);
    await letTimePass(RESPONSE_MS);

    const [after, referenceState] = await readBothPages(page, referencePage);
    knownEntities = [...after.entities.values()];
    findLostContent(before, after, referenceState, addFault);
    for (const fault of await findWrongPositions(before, after, referencePage, referenceState)) addFault(fault);
    console.log(
      `  ${description}: ${referenceState.entities.size} entities compared, open card: ${before.card ?? 'none'}, ${roundFaults.size} faults`,
    );
    for (const fault of roundFaults) console.log(`    ${fault}`);
    faults.push(...roundFaults);
  }
  await closeReferencePage();
  return faults;
}

/** Uses the random numbers of the seed from `randomIndex` on, so that the same seed repeats the interruptions. */
function chooseInterruption(seed: number, randomIndex: number): Interruption {
  const isDisturbance = seededRandom(seed, randomIndex) < DISTURBANCE_SHARE;
  if (!isDisturbance) return { hiddenS: chooseAbsenceS(seededRandom(seed, randomIndex + 2)) };
  return { disturbance: pick(Object.keys(DISTURBANCES) as Disturbance[], seed, randomIndex + 1), hiddenS: 0 };
}

/** Turns a random number from 0 to 1 into an absence, rounded to half seconds. Short ones are more frequent. */
function chooseAbsenceS(randomShare: number): number {
  const { min, max } = ABSENCE_S;
  const seconds = min * (max / min) ** randomShare;
  return Math.round(2 * seconds) / 2;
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
 * Opens the flight list, and the card of a random entry. The page itself shows only one of them at a time, but each
 * round checks both.
 */
async function openListAndCard(page: Page, time: SharedTime, randomShare: number): Promise<void> {
  const showList = () =>
    page.evaluate(() => {
      const list = document.getElementById('flight-list');
      if (list) list.hidden = false;
    });
  await showList();
  await time.advanceBy(500);
  await page.evaluate((chosenShare) => {
    const rows = document.querySelectorAll<HTMLElement>(
      '#flights-content button, #metro-trains button, .operation-row',
    );
    rows[Math.floor(chosenShare * rows.length)]?.click();
  }, randomShare);
  await showList();
}

async function readPage(page: Page, knownEntities: readonly FollowTarget[] = []): Promise<PageState> {
  const pageState = await page.evaluate(
    ({ kinds, lists, knownEntities }) => {
      const card = document.getElementById('detail');
      return {
        entities: globalThis.airportSceneThings!(kinds, knownEntities),
        card: card?.hidden === false ? (card.dataset['entity'] ?? null) : null,
        lists: Object.fromEntries(
          Array.from(document.querySelectorAll(lists), (list) => [list.id, list.querySelectorAll('button').length]),
        ),
      };
    },
    { kinds: COMPARED_KINDS, lists: LISTS, knownEntities },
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
async function readBothPages(page: Page, referencePage: Page): Promise<[PageState, PageState]> {
  const listEntities = async (target: Page) => [...(await readPage(target)).entities.values()];
  const entitiesOnEitherPage = [...(await listEntities(page)), ...(await listEntities(referencePage))];
  return [await readPage(page, entitiesOnEitherPage), await readPage(referencePage, entitiesOnEitherPage)];
}

/** Finds cards that have closed and lists that have become empty, although they should not. */
function findLostContent(
  before: PageState,
  after: PageState,
  referenceState: PageState,
  addFault: (fault: string) => void,
): void {
  // When an entity disappears, its card has to close. The missing entity itself is reported elsewhere.
  const isEntityShown = (key: string) => after.entities.has(key) && referenceState.entities.has(key);
  if (before.card && !after.card && isEntityShown(before.card)) addFault(`the card of ${before.card} has closed`);
  for (const [id, referenceRowCount] of Object.entries(referenceState.lists)) {
    const hasBecomeEmpty = before.lists[id] > 0 && !after.lists[id];
    if (hasBecomeEmpty && referenceRowCount > 0) addFault(`#${id} is empty`);
  }
}

/**
 * Returns the two ends of the line on which the host's simulation has the entity at the moment that a page shows.
 * Returns undefined if the simulation does not know the position.
 */
function findTruePositionRange(
  icao: AirportCode,
  { kind, id }: FollowTarget,
  now: number,
): TruePositionRange | undefined {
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
 * Whether an entity is a coach so far from the airport that only one page may draw it, because each page places it a
 * little differently.
 */
function isCoachNearRangeLimit(icao: AirportCode, { kind, id }: FollowTarget, now: number): boolean {
  if (kind !== 'bus') return false;
  const distanceM = simulatedCoachPosition(icao, id, now)?.toAirportStopM ?? Infinity;
  return distanceM >= COACH_RANGE_M - MAX_COACH_ERROR_M;
}
