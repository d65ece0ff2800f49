/*
 * Checks that damaged rows in the API's answers cost the pages only those rows. A seeded spoiler
 * swaps some values for wrong ones; the traffic scene, the board and the island map then read the
 * result. Each test compares what survives with the intact answer and asks for a minimum share, as
 * some loss is expected.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isRecord } from '../../app/src/core/readers';
import { acceptSchedulePayload } from '../../app/src/flights/boards';
import { flightRowMarkup, summarizeBoard } from '../../app/src/home/flights/rows';
import { readIslandFlights } from '../../app/src/home/map/island-tracks';
import { seededRandom } from './random';
import { handleApiRequest } from './responses/responses';
import { openTraffic } from './scene-traffic.fixture';

const START = Date.parse('2026-12-23T10:00:00+08:00') / 1000;
const ENDLESS = '很長'.repeat(3000);
/**
 * Covers wrong types, nested empties, a huge number and a text of 6000 characters.
 */
const WRONG = [null, 7, { a: null }, [null], 'x', 1e308, ENDLESS];

/**
 * Returns a function that replaces 5 % of the values in a response's rows, or whole rows, by wrong ones. All other
 * fields stay.
 */
function createSpoiler(seed: number) {
  // The count runs on across all answers given to the same spoiler, so repeated polls are not
  // damaged in the same places.
  let draws = 0;
  function spoil(value: unknown, isInRow: boolean): unknown {
    // The test comes before the descent, so a whole row can be replaced as well as a field. The
    // counter has already moved on: a hit on draw 9 picks entry 10 % 7 = 3, which is [null].
    if (isInRow && seededRandom(seed, draws++) < 0.05) return WRONG[draws % WRONG.length];
    // Everything inside an array counts as part of a row, at any depth; fields outside arrays are
    // left intact.
    if (Array.isArray(value)) return value.map((item) => spoil(item, true));
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, spoil(field, isInRow)]));
  }
  return (answer: unknown) => spoil(answer, false);
}

async function ask(path: string, airport: string): Promise<unknown> {
  const query = new URLSearchParams({ airport });
  const request = { method: 'GET', path, query, body: undefined, headers: {}, weather: 'day' as const };
  return (await handleApiRequest({ ...request, now: START * 1000 })).json;
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each(['RCTP', 'RCSS'])('%s: broken rows stop neither polls nor frames', async (icao) => {
  // The spy only listens; a single warning in the 90 seconds fails the test.
  const warn = vi.spyOn(console, 'warn');
  const { layer, play } = openTraffic(icao, { start: START, spoil: createSpoiler(1) });
  await play(90, 1, () => {});
  const { aircraft } = (await ask('/api/flights', icao)) as { aircraft: unknown[] };
  expect(warn).not.toHaveBeenCalled();
  // With 50 aircraft in the intact answer, at least 40 must be drawn.
  expect(layer.flights.size).toBeGreaterThanOrEqual(aircraft.length * 0.8);
});

test.each(['RCTP', 'RCSS', 'RCKH', 'RCMQ'])(
  '%s: the board shows valid rows even if others are broken',
  async (icao) => {
    const now = START * 1000;
    // Intact and damaged answers take this same path, so their row counts can be compared.
    const listed = (answer: unknown) => {
      const board = summarizeBoard(acceptSchedulePayload(undefined, answer, icao, now), {
        now,
        source: { label: '', url: '' },
      });
      return board.todaysRows.map((row) => flightRowMarkup(row, { icao, board, now, withCodeshares: true }));
    };
    const answer = await ask('/api/schedule', icao);
    const rows = listed(createSpoiler(2)(answer));
    expect(rows.length).toBeGreaterThan(listed(answer).length * 0.7);
    // Catches wrong values that were turned into text, and the endless text if 300 repeats or more
    // reach the markup uncut.
    expect(rows.join()).not.toMatch(/\[object|undefined|NaN|(很長){300}/);
  },
);

test('the map of the island keeps aircraft with valid data', async () => {
  const answer = await ask('/api/island-flights', 'RCTP');
  const { aircraft } = readIslandFlights(createSpoiler(3)(answer));
  expect(aircraft.length).toBeGreaterThan(readIslandFlights(answer).aircraft.length * 0.5);
  expect(JSON.stringify(aircraft).includes(ENDLESS)).toBe(false);
});
