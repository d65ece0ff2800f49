import type { Locator, Page } from 'playwright-core';
import type { ClockSettings } from '../../host/server/clock';

/** Every day has other flights and trains, so all checks see this one: a Wednesday, and no holiday. */
export const CHECKED_DATE = '2026-12-30';

/** Only against hanging: every wait of a check ends after this, and none has a limit of its own. */
export const LIMIT_MS = 300_000;

/** A module tests/browser/NAME.check.ts exports `name` (a sentence) and `run`; the runner finds it by itself. */
export type BrowserCheck = {
  name: string;
  /** Throws when the page does not do what `name` says. */
  run(tools: CheckTools): Promise<void>;
};

/** Or it exports several checks that share a page, as opening an airport takes longest. They run in this order. */
export type SharedPageChecks = {
  openPage(tools: CheckTools): Promise<Page>;
  /** By name. */
  checks: Readonly<Record<string, (page: Page, tools: CheckTools) => Promise<void>>>;
};

export type CheckTools = {
  pages: 'built' | 'source';
  /**
   * Opens "home", an airport's code or a path, and waits until the page says that it is ready. Errors in the
   * console and failed requests fail the check, also those that come later.
   */
  open(page: string, options?: OpenOptions): Promise<Page>;
  /** Lets the time of pages that were opened `paced` go on until something is done that needs it. */
  during<Result>(work: Promise<Result>): Promise<Result>;
  /** Saves build/pictures/checks/NAME.png with `--pictures`: nothing compares it, and an airport's takes seconds. */
  picture(page: Page, name: string): Promise<void>;
  /** Saves it always. Only a picture draws an airport, so each has one by day and one by night. */
  draw(page: Page, name: string): Promise<void>;
};

export type OpenOptions = {
  clock?: ClockSettings;
  size?: { width: number; height: number };
  /** "load" is enough for a page that has no sign of its own that it is ready. */
  until?: 'ready' | 'load';
  /** Runs in the page before anything else. */
  before?: (() => void) | readonly (() => void)[];
  /** An airport's page is opened as its preview page. */
  preview?: boolean;
  /** It draws as without a graphics card; otherwise, as on a phone. */
  isInSoftware?: boolean;
  /** The time of the host and the page waits for the machine, so that a busy one misses nothing. */
  paced?: boolean;
  /** Faults that the check provokes on purpose. */
  expected?: RegExp;
};

export function expectThat(truth: unknown, what: string): asserts truth {
  if (!truth) throw new Error(`not so: ${what}`);
}

/** Asks until it is so. `ask` tells what is still wrong, and the last answer is the failure. */
export async function untilRight(ask: () => Promise<string | undefined>): Promise<void> {
  const end = performance.now() + LIMIT_MS;
  for (let wrong = await ask(); wrong; wrong = await ask()) {
    expectThat(performance.now() < end, wrong);
    await new Promise((done) => setTimeout(done, 100));
  }
}

/** Lets the page draw a few times: by then it has answered what was done to it. */
export const framesPass = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
  });

/** Waits until a label keeps its place in the window: the camera has arrived. */
export const keepsPlace = (label: Locator) =>
  label.evaluate(async (element) => {
    const [stillMs, stillFrames, freePx] = [300, 5, 2];
    let [x, y, since, frames] = [NaN, NaN, 0, 0];
    while (frames < stillFrames || performance.now() - since < stillMs) {
      await new Promise(requestAnimationFrame);
      const { left, top, width } = element.getBoundingClientRect();
      frames += 1;
      if (width > 0 && Math.hypot(left - x, top - y) < freePx) continue;
      [x, y, since, frames] = [left, top, performance.now(), 0];
    }
  });
