import type { Page } from 'playwright-core';
import { HOUR, midnightOf } from '../../host/world/taipei';
import { flightsOfTrafficDay } from '../../host/world/world';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  'Taoyuan simulates what no report shows: take-offs, landings, and the way of a landed aircraft to its gate';

/**
 * Labels show this mark ("simulated") before the phase of a simulated aircraft. The models of its movement have
 * different phases.
 */
const SIMULATED_MARK = '模擬 · ';
const PHASES_BY_MODEL = {
  'the model of take-offs and landings': ['起飛滑跑', '離地爬升', '最後進場', '落地減速', '脫離跑道'],
  'the runway model of a landing without further reports': ['落地減速', '脫離跑道'],
  'the model of the way to the gate': ['落地減速推定', '脫離跑道推定', '滑行推定', '進入機位推定'],
};
const MIN_LANDINGS = 4;
const OPENED_BEFORE_LANDING_S = 60;
/**
 * When the last report of the first, second and third landed aircraft was sent, in seconds after touchdown: on final
 * approach, on the way to the gate, and at touchdown. With the fourth aircraft, the list begins again.
 */
const LAST_REPORT_AFTER_TOUCHDOWN_S = [-10, 140, 0];

export async function run({ open, advanceUntilDone, optionalScreenshot }: CheckTools): Promise<void> {
  const page = await open('RCTP', {
    clock: { hour: findOpeningHourBeforeLandings() },
    usesSharedTime: true,
  });
  await loseLandedAircraft(page);
  await page.evaluate(() => {
    const labelTexts = new Set<string>();
    Object.assign(window, { labelTexts });
    setInterval(() => {
      for (const { textContent } of document.querySelectorAll('.map-label.flight')) labelTexts.add(textContent ?? '');
    }, 250);
  });
  for (const [model, phases] of Object.entries(PHASES_BY_MODEL)) {
    const isShown = (endings: string[]) =>
      [...(window as unknown as { labelTexts: Set<string> }).labelTexts].some((text) =>
        endings.some((ending) => text.endsWith(ending)),
      );
    const endings = phases.map((phase) => SIMULATED_MARK + phase);
    await advanceUntilDone(page.waitForFunction(isShown, endings)).catch(() => expectThat(false, `${model} is seen`));
  }
  await optionalScreenshot(page, 'runway-models');
  const labels = await page.evaluate(() => [...(window as unknown as { labelTexts: Set<string> }).labelTexts]);
  expectThat(!labels.some((text) => text.includes('模型推估')), `the mark stands in front of the phase: ${labels}`);
}

/** Returns the hour at which the page must be opened to see `MIN_LANDINGS` landings in the shortest time. */
function findOpeningHourBeforeLandings(): number {
  const landingHours = flightsOfTrafficDay(CHECKED_DATE)
    .filter(({ arrival, goAround }) => arrival?.airport === 'RCTP' && !goAround)
    .map(({ landing }) => (landing - midnightOf(CHECKED_DATE)) / HOUR)
    .filter((hour) => hour > 8 && hour < 22)
    .sort((left, right) => left - right);
  let shortestPeriod = { firstLandingHour: NaN, durationH: Infinity };
  landingHours.forEach((firstLandingHour, index) => {
    const lastLandingHour = landingHours[index + MIN_LANDINGS - 1] ?? Infinity;
    const durationH = lastLandingHour - firstLandingHour;
    if (durationH < shortestPeriod.durationH) shortestPeriod = { firstLandingHour, durationH };
  });
  return shortestPeriod.firstLandingHour - OPENED_BEFORE_LANDING_S / HOUR;
}

type Position = { observed_at: number; on_ground: boolean };
type Report = Position & { id: string; samples?: Position[] };

/** Removes the later reports of every aircraft that lands from the responses, as if receivers had lost it. */
async function loseLandedAircraft(page: Page): Promise<void> {
  const lostAtById = new Map<string, number>();
  function removeLateReports(report: Report): Report[] {
    const { id, samples = [] } = report;
    const positions = [...samples, report];
    const touchdown = positions.find(({ on_ground }, index) => on_ground && positions[index - 1]?.on_ground === false);
    if (touchdown && !lostAtById.has(id)) {
      const lastReportS = LAST_REPORT_AFTER_TOUCHDOWN_S[lostAtById.size % LAST_REPORT_AFTER_TOUCHDOWN_S.length]!;
      lostAtById.set(id, touchdown.observed_at + lastReportS);
    }
    const lostAt = lostAtById.get(id) ?? Infinity;
    const keptPositions = positions.filter(({ observed_at }) => observed_at <= lostAt);
    const lastPosition = keptPositions.at(-1);
    return lastPosition ? [{ ...report, ...lastPosition, samples: keptPositions.slice(0, -1) }] : [];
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
