import type { Page } from 'playwright-core';
import { HOUR, midnightOf } from '../../host/world/taipei';
import { flightsOfTrafficDay } from '../../host/world/world';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  'Taoyuan simulates what no report shows: take-offs, landings, and the way of a landed aircraft to its gate';

/** Labels show this mark ("simulated") before the phase of a simulated aircraft. */
const SIMULATED_MARK = '模擬 · ';
/** Cards show this text ("estimated by a model") behind the phase. Labels have the mark in front of it instead. */
const CARD_MARK = '模型推估';
/** The page has three simulations of an aircraft's movement, each with phases of its own. */
const PHASES_BY_SIMULATION = {
  'the simulation of take-offs and landings': ['起飛滑跑', '離地爬升', '最後進場', '落地減速', '脫離跑道'],
  'the simulation of a landing without further reports': ['落地減速', '脫離跑道'],
  'the simulation of the way to the gate': ['落地減速推定', '脫離跑道推定', '滑行推定', '進入機位推定'],
};
const MIN_LANDINGS = 4;
const OPENED_BEFORE_LANDING_S = 60;
/**
 * When the last report of the first, second and third landed aircraft was sent, in seconds after touchdown: on final
 * approach, on the way to the gate, and at touchdown. With the fourth aircraft, the list begins again.
 */
const LAST_REPORT_AFTER_TOUCHDOWN_S = [-10, 140, 0];

export async function run({ open, advanceUntilDone, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { simulation: { hour: chooseStartHour() }, usesSharedTime: true });
  await dropReportsAfterLandings(page);
  await page.evaluate(collectLabelTexts);
  for (const [simulation, phases] of Object.entries(PHASES_BY_SIMULATION)) {
    const endings = phases.map((phase) => SIMULATED_MARK + phase);
    await advanceUntilDone(page.waitForFunction(hasLabelWithEnding, endings)).catch(() =>
      expectThat(false, `${simulation} is seen`),
    );
  }
  await optionalScreenshot(page, 'runway-models');
  const labelTexts = await page.evaluate(() => [...(window as unknown as WatchedWindow).labelTexts]);
  expectThat(
    !labelTexts.some((text) => text.includes(CARD_MARK)),
    `the mark stands in front of the phase: ${labelTexts}`,
  );
}

type WatchedWindow = { labelTexts: Set<string> };

/** Runs in the page. Collects all texts that the labels of aircraft show from now on. */
function collectLabelTexts(): void {
  const labelTexts = new Set<string>();
  Object.assign(window, { labelTexts });
  setInterval(() => {
    for (const { textContent } of document.querySelectorAll('.map-label.flight')) labelTexts.add(textContent ?? '');
  }, 250);
}

/** Runs in the page. */
function hasLabelWithEnding(endings: string[]): boolean {
  const { labelTexts } = window as unknown as WatchedWindow;
  return [...labelTexts].some((text) => endings.some((ending) => text.endsWith(ending)));
}

/** Returns an hour shortly before the shortest period with `MIN_LANDINGS` landings. */
function chooseStartHour(): number {
  const landingHours = flightsOfTrafficDay(CHECKED_DATE)
    .filter(({ arrival, goAround }) => arrival?.airport === 'RCTP' && !goAround)
    .map(({ landing }) => (landing - midnightOf(CHECKED_DATE)) / HOUR)
    .filter((hour) => hour > 8 && hour < 22)
    .sort((left, right) => left - right);
  const periods = landingHours.slice(MIN_LANDINGS - 1).map((lastLandingHour, index) => {
    const firstLandingHour = landingHours[index]!;
    return { firstLandingHour, durationH: lastLandingHour - firstLandingHour };
  });
  const shortestPeriod = periods.reduce((shortest, period) =>
    period.durationH < shortest.durationH ? period : shortest,
  );
  return shortestPeriod.firstLandingHour - OPENED_BEFORE_LANDING_S / HOUR;
}

type Position = { observed_at: number; on_ground: boolean };
/** The latest position of an aircraft. `samples` are its earlier ones. */
type Report = Position & { id: string; samples?: Position[] };

/** Removes from the responses what an aircraft reports after its landing, as if receivers had lost it. */
async function dropReportsAfterLandings(page: Page): Promise<void> {
  const lastReportAtById = new Map<string, number>();
  function removeLateReports(report: Report): Report[] {
    const { id, samples: earlierPositions = [] } = report;
    const positions = [...earlierPositions, report];
    const touchdown = positions.find(({ on_ground }, index) => on_ground && positions[index - 1]?.on_ground === false);
    if (touchdown && !lastReportAtById.has(id)) {
      const landedCount = lastReportAtById.size;
      const afterTouchdownS = LAST_REPORT_AFTER_TOUCHDOWN_S[landedCount % LAST_REPORT_AFTER_TOUCHDOWN_S.length]!;
      lastReportAtById.set(id, touchdown.observed_at + afterTouchdownS);
    }
    const lastReportAt = lastReportAtById.get(id) ?? Infinity;
    const keptPositions = positions.filter(({ observed_at }) => observed_at <= lastReportAt);
    const latestPosition = keptPositions.pop();
    return latestPosition ? [{ ...report, ...latestPosition, samples: keptPositions }] : [];
  }
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const snapshot = (await response.json()) as { aircraft: Report[] };
    await route.fulfill({
      response,
      json: { ...snapshot, aircraft: snapshot.aircraft.flatMap(removeLateReports), last_seen: [] },
    });
  });
}
