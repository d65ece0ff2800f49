import type { Page, Request } from 'playwright-core';
import { withTimeout } from '../with-timeout';

export type SharedTime = ReturnType<typeof createSharedTime>;

/** Time advances in steps of this length. After each step, all pending requests are awaited. */
const STEP_MS = 250;
const POLL_MS = 20;
/** Time between two frames. Three times as long as usual, but short enough to follow everything that moves. */
const FRAME_MS = 50;
/** Maximum duration of `advanceUntilDone`. The actions that it waits for have shorter limits of their own. */
const MAX_DURATION_MS = 900_000;
/**
 * Playwright's fake clock runs as soon as it is installed, and can be paused only at a time that it has not reached
 * yet. So it is installed with a time that is this much earlier.
 */
const CLOCK_START_MARGIN_MS = 120_000;

/**
 * Creates a clock that a host shares with its pages. It advances only as fast as they can follow, so that even on a
 * busy machine no response is late and no frame is missed.
 */
export function createSharedTime() {
  let now = Date.now();
  const openRequestsByPage = new Map<Page, Set<Request>>();
  const delayedRequests = new Set<Request>();
  let lastPageAdded = Promise.resolve();

  function areOnlyDelayedRequestsOpen(): boolean {
    const openRequests = [...openRequestsByPage.values()].flatMap((requests) => [...requests]);
    return openRequests.every((request) => delayedRequests.has(request));
  }

  async function waitForResponses(): Promise<void> {
    while (!areOnlyDelayedRequestsOpen()) await sleep();
  }

  async function advance(ms: number): Promise<void> {
    await lastPageAdded;
    now += ms;
    await Promise.all([...openRequestsByPage.keys()].map((page) => page.clock.runFor(ms)));
    await waitForResponses();
  }

  async function installClock(page: Page, openRequests: Set<Request>): Promise<void> {
    await page.clock.install({ time: now - CLOCK_START_MARGIN_MS });
    await page.clock.pauseAt(now);
    await page.addInitScript(limitFrameRate, FRAME_MS);
    await page.addInitScript(makeFenceChecksWaitForGraphicsCard);
    openRequestsByPage.set(page, openRequests);
  }

  return {
    now: () => now,
    /** Lets a page use this clock. Must be called before the page opens its URL. */
    async addPage(page: Page): Promise<void> {
      const requests = new Set<Request>();
      page.on('request', (request) => requests.add(request));
      page.on('requestfinished', (request) => requests.delete(request));
      page.on('requestfailed', (request) => requests.delete(request));
      page.on('close', () => openRequestsByPage.delete(page));
      const opened = page.waitForEvent('framenavigated', { timeout: 0 });
      const added = installClock(page, requests);
      // The clock must not advance while the new document loads. Playwright would advance it twice: by a script at the
      // start of the document, and again in the loaded document.
      lastPageAdded = added.then(async () => {
        await opened;
        await page.evaluate('document.readyState');
      });
      await added;
    },
    async advanceBy(ms: number): Promise<void> {
      for (let remainingMs = ms; remainingMs > 0; remainingMs -= STEP_MS) await advance(Math.min(remainingMs, STEP_MS));
    },
    /** Lets time advance until `work` is done. */
    async advanceUntilDone<Result>(work: Promise<Result>): Promise<Result> {
      let isDone = false;
      const stopAdvancing = () => {
        isDone = true;
      };
      work.then(stopAdvancing, stopAdvancing);
      async function advanceAndAwaitWork(): Promise<Result> {
        while (!isDone) {
          await sleep();
          // without a page, time would run ahead while the browser is still starting
          const hasPages = openRequestsByPage.size > 0;
          if (hasPages) await advance(STEP_MS);
        }
        return work;
      }
      // Time advances only after each page has finished the previous step. So without a limit, a page that hangs would
      // stop the check forever.
      return withTimeout(MAX_DURATION_MS, advanceAndAwaitWork()).finally(stopAdvancing);
    },
    /** Waits until this clock has advanced by `ms`, so that the response to `request` arrives late. */
    async delayResponse(request: Request, ms: number): Promise<void> {
      const until = now + ms;
      delayedRequests.add(request);
      while (now < until) await sleep();
      delayedRequests.delete(request);
    },
    /** Advances the time as if the pages had been suspended: each timer that was due meanwhile runs once. */
    async suspendPagesFor(ms: number): Promise<void> {
      now += ms;
      await Promise.all([...openRequestsByPage.keys()].map((page) => page.clock.fastForward(ms)));
      await waitForResponses();
    },
    /** Lets the pages use the real time from now on. */
    async resumeRealTime(): Promise<void> {
      await Promise.all([...openRequestsByPage.keys()].map((page) => page.clock.resume()));
    },
  };
}

function limitFrameRate(everyMs: number): void {
  window.requestAnimationFrame = (draw) => {
    const untilNextFrameMs = everyMs - (performance.now() % everyMs);
    return setTimeout(() => draw(performance.now()), untilNextFrameMs) as unknown as number;
  };
  window.cancelAnimationFrame = clearTimeout;
}

/**
 * Runs in the page. When the page asks whether a frame is drawn, makes it wait until that is so. Otherwise this clock
 * would advance while the graphics card still draws, because after each step it waits only for responses.
 */
function makeFenceChecksWaitForGraphicsCard(): void {
  const context = WebGL2RenderingContext.prototype;
  // getError() returns only when the graphics card has executed all earlier commands.
  const { getSyncParameter, getError: waitForGraphicsCard } = context;
  context.getSyncParameter = function (...queryArguments) {
    waitForGraphicsCard.call(this);
    return getSyncParameter.apply(this, queryArguments);
  };
}

const sleep = () => new Promise((done) => setTimeout(done, POLL_MS));
