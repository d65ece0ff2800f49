import type { Page } from 'playwright-core';

type Report = { position: [number, number, number] };
/** An aircraft in a response, with its latest report. `samples` are the earlier ones. */
type ReportedAircraft = Report & { id: string; samples?: Report[] };

const COPY_DISTANCE_M = 90; // distance between an aircraft and its copy

/**
 * Changes the responses of the host so that the page gets reports of exactly `count` aircraft: the host's own ones, and
 * copies beside them.
 */
export async function setAircraftCount(page: Page, count: number): Promise<void> {
  await page.route('**/api/flights?*', async (route) => {
    const response = await route.fetch();
    const body = await response.json();
    const originals: ReportedAircraft[] = body.aircraft;
    const aircraft = originals.slice(0, count);
    for (let i = originals.length; originals.length > 0 && i < count; i++)
      aircraft.push(copyAircraft(originals[i % originals.length]!, Math.floor(i / originals.length)));
    await route.fulfill({ response, json: { ...body, aircraft, last_seen: [] } });
  });
}

/** `copyNumber` is 1 for the first copy of this aircraft. Each copy is farther away from the original. */
function copyAircraft(original: ReportedAircraft, copyNumber: number): ReportedAircraft {
  const moveToSide = <Moved extends Report>(report: Moved): Moved => ({
    ...report,
    position: [report.position[0], report.position[1], report.position[2] + copyNumber * COPY_DISTANCE_M],
  });
  const lastFourDigits = original.id.slice(2); // an id is a transponder's address, six hexadecimal digits
  return {
    ...moveToSide(original),
    id: `f${copyNumber}${lastFourDigits}`,
    samples: original.samples?.map(moveToSide),
  };
}
