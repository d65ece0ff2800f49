import type { Page } from 'playwright-core';

type Report = { id: string; position: [number, number, number]; samples?: Report[] };

const COPY_DISTANCE_M = 90; // distance between an aircraft and its copy

/**
 * Changes the responses of the host so that the page gets reports of exactly `count` aircraft: the host's own ones, and
 * copies beside them.
 */
export async function setAircraftCount(page: Page, count: number): Promise<void> {
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const body = await response.json();
    const originals: Report[] = body.aircraft;
    const aircraft = originals.length ? Array.from({ length: count }, (_, index) => copyReport(originals, index)) : [];
    await route.fulfill({ response, json: { ...body, aircraft, last_seen: [] } });
  });
}

function copyReport(originals: readonly Report[], index: number): Report {
  const original = originals[index % originals.length]!;
  const copyNumber = Math.floor(index / originals.length);
  if (copyNumber === 0) return original;
  const shiftReport = (report: Report): Report => ({
    ...report,
    position: [report.position[0], report.position[1], report.position[2] + copyNumber * COPY_DISTANCE_M],
  });
  const uniqueId = `f${copyNumber}${original.id.slice(2)}`; // like a transponder's address, six hexadecimal digits
  return {
    ...shiftReport(original),
    id: uniqueId,
    samples: original.samples?.map(shiftReport),
  };
}
