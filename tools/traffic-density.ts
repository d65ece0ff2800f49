import type { Page } from 'playwright-core';

type Report = { id: string; position: [number, number, number]; samples?: Report[] };

const APART_M = 90; // distance between an aircraft and its copy

/**
 * Changes the responses of the host so that the page gets reports of exactly `count` aircraft: the host's own ones, and
 * copies beside them.
 */
export async function setAircraftCount(page: Page, count: number): Promise<void> {
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const answer = await response.json();
    const heard: Report[] = answer.aircraft;
    const aircraft = heard.length ? Array.from({ length: count }, (_, index) => copyOf(heard, index)) : [];
    await route.fulfill({ response, json: { ...answer, aircraft, last_seen: [] } });
  });
}

function copyOf(heard: readonly Report[], index: number): Report {
  const original = heard[index % heard.length]!;
  const round = Math.floor(index / heard.length);
  if (round === 0) return original;
  const beside = (report: Report): Report => ({
    ...report,
    position: [report.position[0], report.position[1], report.position[2] + round * APART_M],
  });
  return { ...beside(original), id: `f${round}${original.id.slice(2)}`, samples: original.samples?.map(beside) };
}
