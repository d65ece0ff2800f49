import type { Page } from 'playwright-core';
import { HOUR, midnightOf } from '../../host/world/taipei';
import { flightsOf } from '../../host/world/world';
import { CHECKED_DATE, type CheckTools, expectThat } from './check';

export const name =
  'Taoyuan carries on what no report shows: a take-off or landing, and the way of a landed aircraft to its gate';

/** Labels show this mark ("simulated") before the phase of a simulated aircraft. Each model has phases of its own. */
const MARK = '模擬 · ';
const MODELS = {
  'the model of take-offs and landings': ['起飛滑跑', '離地爬升', '最後進場', '落地減速', '脫離跑道'],
  'the runway model of a landing without further reports': ['落地減速', '脫離跑道'],
  'the model of the way to the gate': ['落地減速推定', '脫離跑道推定', '滑行推定', '進入機位推定'],
};
const LANDINGS = 4;
const BEFORE_S = 60;
/**
 * Seconds after touchdown at which the reports of an aircraft end, in turn: on final approach, on the way to the gate,
 * and at the touchdown.
 */
const HEARD_AFTER_TOUCHDOWN_S = [-10, 140, 0];

export async function run({ open, during, picture }: CheckTools): Promise<void> {
  const page = await open('RCTP', {
    clock: { hour: busiestHour() },
    paced: true,
  });
  await loseLanded(page);
  await page.evaluate(() => {
    const texts = new Set<string>();
    Object.assign(window, { texts });
    setInterval(() => {
      for (const { textContent } of document.querySelectorAll('.map-label.flight')) texts.add(textContent ?? '');
    }, 250);
  });
  for (const [model, phases] of Object.entries(MODELS)) {
    const isShown = (endings: string[]) =>
      [...(window as unknown as { texts: Set<string> }).texts].some((text) =>
        endings.some((end) => text.endsWith(end)),
      );
    const endings = phases.map((phase) => MARK + phase);
    await during(page.waitForFunction(isShown, endings)).catch(() => expectThat(false, `${model} is seen`));
  }
  await picture(page, 'runway-models');
  const labels = await page.evaluate(() => [...(window as unknown as { texts: Set<string> }).texts]);
  expectThat(!labels.some((text) => text.includes('模型推估')), `the mark stands in front of the phase: ${labels}`);
}

/** Returns the hour shortly before several aircraft land within minutes. */
function busiestHour(): number {
  const landings = flightsOf(CHECKED_DATE)
    .filter(({ arrival, goAround }) => arrival?.airport === 'RCTP' && !goAround)
    .map(({ landing }) => (landing - midnightOf(CHECKED_DATE)) / HOUR)
    .filter((hour) => hour > 8 && hour < 22)
    .sort((left, right) => left - right);
  const spans = landings.map((hour, index) => (landings[index + LANDINGS - 1] ?? Infinity) - hour);
  return landings[spans.indexOf(Math.min(...spans))]! - BEFORE_S / HOUR;
}

type Fix = { observed_at: number; on_ground: boolean };
type Report = Fix & { id: string; samples?: Fix[] };

/** Removes the later reports of every aircraft that lands from the responses, as if receivers had lost it. */
async function loseLanded(page: Page): Promise<void> {
  const landed = new Map<string, { lostAt: number }>();
  function cut(report: Report): Report[] {
    const { id, samples = [] } = report;
    const fixes = [...samples, report];
    const touch = fixes.findIndex(({ on_ground }, index) => on_ground && fixes[index - 1]?.on_ground === false);
    if (touch > 0 && !landed.has(id)) {
      const heard = HEARD_AFTER_TOUCHDOWN_S[landed.size % HEARD_AFTER_TOUCHDOWN_S.length]!;
      landed.set(id, { lostAt: fixes[touch]!.observed_at + heard });
    }
    const lostAt = landed.get(id)?.lostAt ?? Infinity;
    const heard = fixes.filter(({ observed_at }) => observed_at <= lostAt);
    return heard.length ? [{ ...report, ...heard.at(-1), samples: heard.slice(0, -1) }] : [];
  }
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const snapshot = (await response.json()) as { aircraft: Report[] };
    await route.fulfill({ response, json: { ...snapshot, aircraft: snapshot.aircraft.flatMap(cut), last_seen: [] } });
  });
}
