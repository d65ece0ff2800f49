import type { Locator, Page } from 'playwright-core';
import type { DeviceState } from '../../host/native/device';
import type { SimulationSettings } from '../../host/server/clock';

/** The date of all checks, because flights and trains differ from day to day: a Wednesday, and no holiday. */
export const CHECKED_DATE = '2026-12-30';

/**
 * Requests that fail on this date, because the host has no bus data for it. Airport pages then show the bus stops of
 * their map package.
 */
export const MISSING_BUSES = /\/api\/bus/;

/** Limit of every wait in a check. It only keeps a check from hanging, so no wait has a shorter limit of its own. */
export const MAX_WAIT_MS = 300_000;

/**
 * What a module tests/browser/NAME.check.ts exports. `name` is a sentence that says how the page behaves. The runner
 * finds the modules by itself.
 */
export type BrowserCheck = {
  name: string;
  /** Throws if the page does not behave as `name` says. */
  run(tools: CheckTools): Promise<void>;
};

/**
 * What a check module exports if its checks share one page. That saves time, because opening an airport takes longest.
 * The checks run in the order of `checks`.
 */
export type SharedPageChecks = {
  openPage(tools: CheckTools): Promise<Page>;
  /** Each key is a sentence that says how the page should behave. */
  checks: Readonly<Record<string, (page: Page, tools: CheckTools) => Promise<void>>>;
};

export type CheckTools = {
  pages: 'built' | 'source';
  /**
   * Opens "home", an airport's code or a path, and waits until the page reports that it is ready. Errors in the console
   * and failed requests fail the check, even if they occur later.
   */
  open(page: string, options?: OpenOptions): Promise<Page>;
  /** Lets the time of pages with `usesSharedTime` advance until `work` is done. */
  advanceUntilDone<Result>(work: Promise<Result>): Promise<Result>;
  /**
   * Saves a screenshot as build/pictures/checks/NAME.png, but only with `--pictures`. No check needs it, and a
   * screenshot of an airport takes seconds.
   */
  optionalScreenshot(page: Page, name: string): Promise<void>;
  /**
   * Saves a screenshot in every run. An airport's page draws only for screenshots, so the checks take one by day and
   * one by night, to make sure that drawing works.
   */
  screenshot(page: Page, name: string): Promise<void>;
};

export type OpenOptions = {
  /** Time of day, weather and other settings of the host's simulation. */
  simulation?: SimulationSettings;
  size?: { width: number; height: number };
  /** "load" is for pages that do not report when they are ready. */
  until?: 'ready' | 'load';
  /** Runs in the page before its own scripts. */
  beforeLoad?: (() => void) | readonly (() => void)[];
  /** Opens an airport's preview page. It simulates movements of aircraft, and has no ground services. */
  preview?: boolean;
  /**
   * Lets an airport's page notice that this computer has no graphics card. By default this is hidden from the page, so
   * that it draws as on a phone.
   */
  revealsMissingGraphicsCard?: boolean;
  /**
   * Lets the clock of the page and of its server advance only as fast as this computer can follow. Otherwise a busy
   * computer would skip frames, and moments that the check waits for.
   */
  usesSharedTime?: boolean;
  /** Errors that the check causes on purpose. */
  expectedErrors?: RegExp;
};

export function expectThat(condition: unknown, expectation: string): asserts condition {
  if (!condition) throw new Error(`expected: ${expectation}`);
}

/**
 * Calls `findUnmetExpectation` until it returns undefined. After `MAX_WAIT_MS`, throws the last expectation that it has
 * returned.
 */
export async function waitForExpectation(findUnmetExpectation: () => Promise<string | undefined>): Promise<void> {
  const end = performance.now() + MAX_WAIT_MS;
  for (;;) {
    const unmetExpectation = await findUnmetExpectation();
    if (!unmetExpectation) return;
    expectThat(performance.now() < end, unmetExpectation);
    await new Promise((done) => setTimeout(done, 100));
  }
}

/** Waits for four frames, so that the page has responded to the last click or key. */
export const waitForFrames = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
  });

/** Waits until the camera has arrived. Until then, the label moves in the window. */
export const waitUntilStill = (label: Locator) =>
  label.evaluate(async (element) => {
    const minStillMs = 300;
    const minStillFrames = 5;
    const tolerancePx = 2;
    let lastPosition = { left: NaN, top: NaN };
    let stillSince = performance.now();
    let stillFrames = 0;
    while (stillFrames < minStillFrames || performance.now() - stillSince < minStillMs) {
      await new Promise(requestAnimationFrame);
      const { left, top, width } = element.getBoundingClientRect();
      const isVisible = width > 0;
      stillFrames += 1;
      if (isVisible && Math.hypot(left - lastPosition.left, top - lastPosition.top) < tolerancePx) continue;
      lastPosition = { left, top };
      stillSince = performance.now();
      stillFrames = 0;
    }
  });

/** Clicks without the mouse. A real click would wait for seconds while a scene is drawn in software. */
export const dispatchClick = (page: Page, selector: string) => page.locator(selector).first().dispatchEvent('click');

/** Changes settings of the simulated phone, like the settings panel that the server (`host/`) adds to each page. */
export const changeDeviceSettings = (page: Page, settings: Partial<DeviceState>) =>
  page.evaluate((newSettings) => {
    const key = 'host:device';
    const device = JSON.parse(localStorage.getItem(key) ?? '{}');
    localStorage.setItem(key, JSON.stringify({ ...device, ...newSettings }));
    dispatchEvent(new StorageEvent('storage', { key }));
  }, settings);

/** Hides the page as if the browser showed another tab, or makes it visible again. */
export const setPageHidden = (page: Page, isHidden: boolean) =>
  page.evaluate((value) => {
    Object.defineProperty(document, 'hidden', { configurable: true, value });
    document.dispatchEvent(new Event('visibilitychange'));
  }, isHidden);
