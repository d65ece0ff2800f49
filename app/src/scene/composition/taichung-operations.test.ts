/*
 * Checks how Taichung's observed and simulated traffic are merged into one list, how a key from
 * that list leads back to its entity, and which flight board wins.
 */
import { expect, test, vi } from 'vitest';
import type { OfficialDisplaySchedule } from '../../flights/schedule-payload';
import type { SceneLayers } from '../start/scene-context';
import { latestBoard } from './taichung-activity';
import { combineOperationsSnapshots, selectOperationsItem } from './taichung-operations';

const entry = (key: string) => ({ key, code: key, state: '' });
const snapshot = (key: string, message: string) => ({
  departure: [entry(key)],
  arrival: [],
  ground: [entry(key)],
  message,
});

test('observed aircraft are listed before simulated ones, and each is selected as its own kind', () => {
  expect(combineOperationsSnapshots({}).message).toBe('等待班表與航機位置');

  const layers = {
    observations: { operationsSnapshot: () => snapshot('observed:a', '觀測') },
    simulation: { operationsSnapshot: () => snapshot('b', '') },
  };
  const both = layers as unknown as SceneLayers;
  const combined = combineOperationsSnapshots(both);
  expect(combined.departure.map(({ key }) => key)).toEqual(['observed:a', 'b']);
  // The simulated message is empty here, so the observed one shows.
  expect(combined.message).toBe('觀測');

  const choose = vi.fn();
  selectOperationsItem(choose, 'observed:a');
  selectOperationsItem(choose, 'b');
  // The prefix is gone from the first id, while the second key arrives unchanged.
  expect(choose.mock.calls).toEqual([
    ['observation', 'a'],
    ['taichung-simulation', 'b'],
  ]);
});

test('the board that was fetched last is used, unless it has no rows', () => {
  const board = (status: string, fetched_at: string) => ({ status, fetched_at }) as OfficialDisplaySchedule;
  const early = board('live', '2026-10-22T08:00:00+08:00');
  // This is 08:30 in the other board's time zone, half an hour later, although its clock time
  // reads earlier. Comparing the strings would pick the wrong board.
  const late = board('stale', '2026-10-22T00:30:00Z');
  expect(latestBoard([early, late])).toBe(late);
  // The unavailable board has the newest time but is skipped.
  expect(latestBoard([early, board('unavailable', '2026-10-22T12:00:00+08:00'), undefined])).toBe(early);
  expect(latestBoard([undefined])).toBeUndefined();
});
