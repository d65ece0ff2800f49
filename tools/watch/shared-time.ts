import type { Page, Request } from 'playwright-core';

export type SharedTime = ReturnType<typeof createSharedTime>;

/** Time goes on in such steps, and after each waits for all answers. */
const STEP_MS = 250;
const LOOK_AGAIN_MS = 20;

/**
 * The time of a host and its pages. It goes on only as fast as they do: on a busy machine, too, no answer is late and no
 * frame is missed.
 */
export function createSharedTime() {
  let now = Date.now();
  const asked = new Map<Page, Set<Request>>();
  const held = new Set<Request>();

  const isAnswered = () => [...asked.values()].every((requests) => [...requests].every((request) => held.has(request)));

  async function answered(): Promise<void> {
    while (!isAnswered()) await pause();
  }

  async function step(ms: number): Promise<void> {
    now += ms;
    await Promise.all([...asked.keys()].map((page) => page.clock.runFor(ms)));
    await answered();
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
      await page.clock.install({ time: now });
      await page.clock.pauseAt(now);
      asked.set(page, requests);
    },
    async run(ms: number): Promise<void> {
      for (let left = ms; left > 0; left -= STEP_MS) await step(Math.min(left, STEP_MS));
    },
    /** Lets time go on until something is done that needs it. */
    async during<Result>(work: Promise<Result>): Promise<Result> {
      let isDone = false;
      const done = () => void (isDone = true);
      work.then(done, done);
      while (!isDone) {
        await pause();
        await step(STEP_MS);
      }
      return work;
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

const pause = () => new Promise((done) => setTimeout(done, LOOK_AGAIN_MS));
