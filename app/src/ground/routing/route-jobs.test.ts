import { expect, test, vi } from 'vitest';
import { createRouteJobScheduler } from './route-jobs';

function* plan(steps: number, log: string[], name: string): Generator<undefined, string> {
  try {
    for (let step = 1; step < steps; step++) {
      log.push(name);
      yield undefined;
    }
    log.push(name);
    return `route ${name}`;
  } finally {
    log.push(`${name} cleaned`);
  }
}

test('pending jobs take turns, also from one frame to the next', () => {
  const log: string[] = [];
  const jobs = createRouteJobScheduler<string>({ clock: () => 0, maxSteps: 3 });
  expect(jobs.advance()).toEqual({ steps: 0, pending: 0, elapsed: 0 });
  const a = jobs.request('a', plan(4, log, 'a'));
  jobs.request('b', plan(9, log, 'b'));
  expect(jobs.request('a', plan(1, log, 'never'))).toBe(a);
  jobs.advance();
  jobs.advance();
  expect(log).toEqual(['a', 'b', 'a', 'b', 'a', 'b']);
  jobs.advance();
  expect(a).toEqual({ status: 'ready', value: 'route a', steps: null });

  log.length = 0;
  jobs.cancel('b');
  jobs.cancel('b');
  expect([log, jobs.size, jobs.advance().steps]).toEqual([['b cleaned'], 1, 0]);
  expect(jobs.request('b', plan(1, log, 'b'))).toMatchObject({ status: 'pending', value: null });
});

test('a frame uses no more than its steps and its time', () => {
  const endless = function* (): Generator<undefined, string> {
    for (;;) yield undefined;
  };
  let time = 0;
  const slow = createRouteJobScheduler<string>({ clock: () => (time += 0.5) });
  const fast = createRouteJobScheduler<string>({ clock: () => 0 });
  for (let key = 0; key < 200; key++) {
    slow.request(key, endless());
    fast.request(key, endless());
  }
  expect(slow.advance().steps).toBe(3);
  expect(fast.advance()).toEqual({ steps: 128, pending: 200, elapsed: 0 });
});

test('ten frames a second plan as much as thirty', () => {
  const endless = function* (): Generator<undefined, string> {
    for (;;) yield undefined;
  };
  const planned = [30, 10].map((calls) => {
    let time = 0;
    const jobs = createRouteJobScheduler<string>({ clock: () => time });
    jobs.request('a', endless());
    jobs.advance();
    let steps = 0;
    for (; time < 999; steps += jobs.advance().steps) time += 1000 / calls;
    return steps;
  });
  expect(planned).toEqual([3840, 3840]);
});

test('a failed job stays failed until it is cancelled, and the others continue', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const jobs = createRouteJobScheduler<string>({ clock: () => 0 });
  const fail = function* (): Generator<undefined, string> {
    yield undefined;
    throw new Error('no ground');
  };
  const failed = jobs.request('a', fail());
  const other = jobs.request('b', plan(3, [], 'b'));
  jobs.advance();
  expect(log).toHaveBeenCalledWith('Taxi route preparation failed', expect.any(Error));
  expect([failed.status, other.status]).toEqual(['failed', 'ready']);
  expect(jobs.request('a', plan(1, [], 'a'))).toBe(failed);
  jobs.cancel('a');
  expect(jobs.request('a', plan(1, [], 'a')).status).toBe('pending');
});
