import type { Page, Request } from 'playwright-core';
import { withTimeout } from '../with-timeout';

export type SharedTime = ReturnType<typeof createSharedTime>;

/** Time advances in steps of this length. After each step, all pending requests are awaited. */
const STEP_MS = 250;
const LOOK_AGAIN_MS = 20;
/**
 * Time between frames. It is short enough for everything that moves, and makes a third of the work of a smooth page.
 */
const FRAME_MS = 50;
/** Maximum duration of `during`. What it waits for has shorter limits of its own. */
const MAX_DURATION_MS = 900_000;
/**
 * Playwright's fake clock runs from its installation until it is paused, and can be paused only at a later time. So it
 * is installed with an earlier one.
 */
const INSTALLED_WITHIN_MS = 120_000;

/**
 * Creates a clock that a host shares with its pages. It advances only as fast as they can follow, so that even on a
 * busy machine no response is late and no frame is missed.
 */
export function createSharedTime() {
  let now = Date.now();
  const asked = new Map<Page, Set<Request>>();
  const held = new Set<Request>();
  let joining = Promise.resolve();

  const isAnswered = () => [...asked.values()].every((requests) => [...requests].every((request) => held.has(request)));

  async function answered(): Promise<void> {
    while (!isAnswered()) await pause();
  }

  async function step(ms: number): Promise<void> {
    await joining;
    now += ms;
    await Promise.all([...asked.keys()].map((page) => page.clock.runFor(ms)));
    await answered();
  }

  async function add(page: Page, requests: Set<Request>): Promise<void> {
    await page.clock.install({ time: now - INSTALLED_WITHIN_MS });
    await page.clock.pauseAt(now);
    await page.addInitScript(drawSeldom, FRAME_MS);
    await page.addInitScript(awaitCard);
    asked.set(page, requests);
  }

  return {
    now: () => now,
    /** Adds a page. Must be called before the page opens its URL. */
    async join(page: Page): Promise<void> {
      const requests = new Set<Request>();
      page.on('request', (request) => requests.add(request));
      page.on('requestfinished', (request) => requests.delete(request));
      page.on('requestfailed', (request) => requests.delete(request));
      page.on('close', () => asked.delete(page));
      const opened = page.waitForEvent('framenavigated', { timeout: 0 });
      const added = add(page, requests);
      // If a step ran while the new document loads, the page's time would advance twice.
      joining = added.then(async () => {
        await opened;
        await page.evaluate('document.readyState');
      });
      await added;
    },
    async run(ms: number): Promise<void> {
      for (let left = ms; left > 0; left -= STEP_MS) await step(Math.min(left, STEP_MS));
    },
    /** Lets time advance until `work` is done. */
    async during<Result>(work: Promise<Result>): Promise<Result> {
      let isDone = false;
      const done = () => void (isDone = true);
      work.then(done, done);
      async function goOn(): Promise<Result> {
        while (!isDone) {
          await pause();
          if (asked.size) await step(STEP_MS); // otherwise time would run ahead while the browser still opens the page
        }
        return work;
      }
      return withTimeout(MAX_DURATION_MS, goOn()).finally(done); // a page that hangs never finishes a step
    },
    /** Delays the response to a request by `ms`. */
    async hold(request: Request, ms: number): Promise<void> {
      const until = now + ms;
      held.add(request);
      while (now < until) await pause();
      held.delete(request);
    },
    /** Advances the time as if the pages had been suspended: each timer that was due meanwhile runs once. */
    async leap(ms: number): Promise<void> {
      now += ms;
      await Promise.all([...asked.keys()].map((page) => page.clock.fastForward(ms)));
      await answered();
    },
    /** Lets the pages use the real time from now on. */
    async end(): Promise<void> {
      await Promise.all([...asked.keys()].map((page) => page.clock.resume()));
    },
  };
}

function drawSeldom(everyMs: number): void {
  window.requestAnimationFrame = (draw) =>
    setTimeout(() => draw(performance.now()), everyMs - (performance.now() % everyMs)) as unknown as number;
  window.cancelAnimationFrame = clearTimeout;
}

/**
 * Lets a page that asks whether the graphics card has finished wait until it has. Steps wait for requests, but not for
 * the card.
 */
function awaitCard(): void {
  const context = WebGL2RenderingContext.prototype;
  const { getSyncParameter } = context;
  context.getSyncParameter = function (...asked) {
    this.getError(); // returns only after all earlier commands are done
    return getSyncParameter.apply(this, asked);
  };
}

const pause = () => new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
