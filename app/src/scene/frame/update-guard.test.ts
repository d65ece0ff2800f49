/*
 * Moves a fake clock in steps of 100 ms to check how the guard spaces its retries, while a second
 * task keeps running.
 */
import { expect, test } from 'vitest';
import { createUpdateGuard } from './update-guard';

test('a task that throws is retried after 1, 2, 3, 4 and then every 5 s, and reported once; others continue', () => {
  let now = 0;
  let broken = true;
  const reported: string[] = [];
  const calls: number[] = [];
  const guard = createUpdateGuard({ clock: () => now, onError: (name) => reported.push(name) });
  const frame = () => {
    guard.run('buses', () => {
      calls.push(now / 1000);
      if (broken) throw new Error('lost');
    });
    return guard.run('metro', () => undefined);
  };
  for (; now <= 21_000; now += 100) expect(frame()).toBe(true);
  // Pauses of 1, 2, 3, 4 and 5 s add up to 15, and the limit of 5 s then gives 20.
  expect(calls).toEqual([0, 1, 3, 6, 10, 15, 20]);
  expect(reported).toEqual(['buses']);
  expect(guard.failed).toEqual(['buses']);

  broken = false;
  now = 25_000;
  frame();
  expect(guard.failed).toEqual([]);
  broken = true;
  // Success deleted the record, so this counts as a first failure again.
  frame();
  expect(reported).toEqual(['buses', 'buses']);
});
