import type { Page } from 'playwright-core';
import type { ClockSettings } from '../../host/server/clock';

/** Every day has other flights and trains, so all checks see this one: a Wednesday, and no holiday. */
export const CHECKED_DATE = '2026-12-30';

/** A module tests/browser/NAME.check.ts exports `name` (a sentence) and `run`; the runner finds it by itself. */
export type BrowserCheck = {
  name: string;
  /** Throws when the page does not do what `name` says. */
  run(tools: CheckTools): Promise<void>;
};

export type CheckTools = {
  pages: 'built' | 'source';
  /**
   * Opens "home", an airport's code or a path, and waits until the page says that it is ready. Errors in the
   * console and failed requests fail the check, also those that come later.
   */
  open(page: string, options?: OpenOptions): Promise<Page>;
  /** Saves build/pictures/checks/NAME.png. */
  picture(page: Page, name: string): Promise<void>;
};

export type OpenOptions = {
  clock?: ClockSettings;
  size?: { width: number; height: number };
  /** "load" is enough for a page that has no sign of its own that it is ready. */
  until?: 'ready' | 'load';
  /** Runs in the page before anything else. */
  before?: () => void;
  /** An airport's page is opened as its preview page. */
  preview?: boolean;
  /** Faults that the check provokes on purpose. */
  expected?: RegExp;
};

export function expectThat(truth: unknown, what: string): asserts truth {
  if (!truth) throw new Error(`not so: ${what}`);
}
