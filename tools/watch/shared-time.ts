import type { Page, Request } from 'playwright-core';
import { within } from '../within';

export type SharedTime = ReturnType<typeof createSharedTime>;

/** Time goes on in such steps, and after each waits for all answers. */
const STEP_MS = 250;
const LOOK_AGAIN_MS = 20;
/** Enough for whatever moves, and a third of the work of a smooth page. */
const FRAME_MS = 50;
/** Whatever is done meanwhile has a shorter limit of its own. */
const MAX_DURATION_MS = 900_000;
/** A clock runs from its installation until it is told to pause, which it can do only ahead. */
const INSTALLED_WITHIN_MS = 120_000;

/**
 * The time of a host and its pages. It goes on only as fast as they do: on a busy machine, too, no answer is late and no
 * frame is missed.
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
    /** Before the page opens its address. */
    async join(page: Page): Promise<void> {
      const requests = new Set<Request>();
      page.on('request', (request) => requests.add(request));
      page.on('requestfinished', (request) => requests.delete(request));
      page.on('requestfailed', (request) => requests.delete(request));
      page.on('close', () => asked.delete(page));
      const opened = page.waitForEvent('framenavigated', { timeout: 0 });
      const added = add(page, requests);
      // A step that met the new document halfway would count twice.
      joining = added.then(async () => {
        await opened;
        await page.evaluate('document.readyState');
      });
      await added;
    },
    async run(ms: number): Promise<void> {
      for (let left = ms; left > 0; left -= STEP_MS) await step(Math.min(left, STEP_MS));
    },
    /** Lets time go on until something is done that needs it. */
    async during<Result>(work: Promise<Result>): Promise<Result> {
      let isDone = false;
      const done = () => void (isDone = true);
      work.then(done, done);
      async function goOn(): Promise<Result> {
        while (!isDone) {
          await pause();
          if (asked.size) await step(STEP_MS); // without a page, time would race on while the browser opens one
        }
        return work;
      }
      return within(MAX_DURATION_MS, goOn()).finally(done); // a page that hangs lets no step end
    },
    /** Answers a request only so much later. */
    async hold(request: Request, ms: number): Promise<void> {
      const until = now + ms;
      held.add(request);
      while (now < until) await pause();
      held.delete(request);
    },
    /** The pages sleep for so long: what was due meanwhile is done once, when they wake. */
    async leap(ms: number): Promise<void> {
      now += ms;
      await Promise.all([...asked.keys()].map((page) => page.clock.fastForward(ms)));
      await answered();
    },
    /** From now on the pages live by the real time. */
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

/** No request tells of the graphics card's work: a page that asks whether it is done gets its answer when it is. */
function awaitCard(): void {
  const context = WebGL2RenderingContext.prototype;
  const { getSyncParameter } = context;
  context.getSyncParameter = function (...asked) {
    this.getError(); // answers only after all that was asked for before
    return getSyncParameter.apply(this, asked);
  };
}

const pause = () => new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
