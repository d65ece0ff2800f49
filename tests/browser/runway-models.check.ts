import type { Page } from 'playwright-core';
import { HOUR, midnightOf } from '../../host/world/taipei';
import { flightsOfTrafficDay } from '../../host/world/world';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  'Taoyuan simulates what no report shows: take-offs, landings, and the way of a landed aircraft to its gate';

/** Text ("simulated") that the label of a simulated aircraft shows before the aircraft's phase. */
const PREFIX_ON_LABELS = '模擬 · ';
/** Text ("estimated by a model") that the card of a simulated aircraft shows after the phase. */
const SUFFIX_ON_CARDS = '模型推估';
/** The page has three simulations of an aircraft's movement, each with phases of its own. */
const PHASES_BY_SIMULATION = {
  'the simulation of take-offs and landings': ['起飛滑跑', '離地爬升', '最後進場', '落地減速', '脫離跑道'],
  'the simulation of a landing without further reports': ['落地減速', '脫離跑道'],
  'the simulation of the way to the gate': ['落地減速推定', '脫離跑道推定', '滑行推定', '進入機位推定'],
};
const MIN_LANDINGS = 4;
const OPENED_BEFORE_LANDING_S = 60;
/**
 * The check drops an aircraft's reports from this time on, in seconds after touchdown. The first aircraft is lost on
 * final approach, the second on the way to its gate, the third at touchdown, the fourth on final approach again.
 */
const LAST_REPORT_AFTER_TOUCHDOWN_S = [-10, 140, 0];

export async function run({ open, advanceUntilDone, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', { simulation: { hour: chooseStartHour() }, usesSharedTime: true });
  await simulateSignalLoss(page);
  await page.evaluate(collectLabelTexts);
  for (const [simulation, phases] of Object.entries(PHASES_BY_SIMULATION)) {
    const endings = phases.map((phase) => PREFIX_ON_LABELS + phase);
    await advanceUntilDone(page.waitForFunction(hasLabelWithEnding, endings)).catch(() =>
      expectThat(false, `${simulation} is seen`),
    );
  }
  await optionalScreenshot(page, 'runway-models');
  const labelTexts = await page.evaluate(() => [...(window as unknown as WatchedWindow).labelTexts]);
  expectThat(
    !labelTexts.some((text) => text.includes(SUFFIX_ON_CARDS)),
    `labels do not end with the text of the cards: ${labelTexts}`,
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
/** An aircraft in a response, with its latest position. `samples` are the earlier ones. */
type ReportedAircraft = Position & { id: string; samples?: Position[] };

/** Changes the responses as if the signal of each landing aircraft were lost, see `LAST_REPORT_AFTER_TOUCHDOWN_S`. */
async function simulateSignalLoss(page: Page): Promise<void> {
  const lastReportAtById = new Map<string, number>();
  /** Returns the aircraft without the positions after the loss of its signal, or undefined if none is left. */
  function removePositionsAfterSignalLoss(aircraft: ReportedAircraft): ReportedAircraft | undefined {
    const { id, samples: earlierPositions = [] } = aircraft;
    const positions = [...earlierPositions, aircraft];
    const touchdown = positions.find(({ on_ground }, index) => on_ground && positions[index - 1]?.on_ground === false);
    if (touchdown && !lastReportAtById.has(id)) {
      const landedCount = lastReportAtById.size;
      const afterTouchdownS = LAST_REPORT_AFTER_TOUCHDOWN_S[landedCount % LAST_REPORT_AFTER_TOUCHDOWN_S.length]!;
      lastReportAtById.set(id, touchdown.observed_at + afterTouchdownS);
    }
    const lastReportAt = lastReportAtById.get(id) ?? Infinity;
    const keptPositions = positions.filter(({ observed_at }) => observed_at <= lastReportAt);
    const latestPosition = keptPositions.pop();
    return latestPosition && { ...aircraft, ...latestPosition, samples: keptPositions };
  }
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const snapshot = (await response.json()) as { aircraft: ReportedAircraft[] };
    const aircraft = snapshot.aircraft.map(removePositionsAfterSignalLoss).filter((reported) => reported !== undefined);
    await route.fulfill({ response, json: { ...snapshot, aircraft, last_seen: [] } });
  });
}
