// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createLaunchSignals } from './launch';

function setUp() {
  const launch = {
    state: vi.fn(async () => ({ generation: 7 })),
    ready: vi.fn(async () => ({ accepted: true })),
    context: vi.fn(async () => undefined),
  };
  const events = new EventTarget();
  const finished = vi.fn();
  events.addEventListener('airport-app-launch-finished', finished);
  // Frames resolve at once, so the tests do not depend on real animation frames.
  return { finished, launch, signals: createLaunchSignals({ launch, events, nextFrame: async () => undefined }) };
}

test('reports the end of the launch once, after the opening transition', async () => {
  const root = document.documentElement;
  // Set before the signal, because the wait is skipped unless the transition is already
  // 'entering'.
  root.dataset['homeTransition'] = 'entering';
  const { finished, launch, signals } = setUp();
  void signals.signalLaunchFinished();
  void signals.signalLaunchFinished();
  // A timer runs after the promises that are already queued, so the signal has reached its wait
  // for the transition. Without this pause, the next check would pass merely because nothing had
  // run yet.
  await new Promise((done) => setTimeout(done, 0));
  expect(launch.ready).not.toHaveBeenCalled();
  root.dataset['homeTransition'] = 'ready';
  await vi.waitFor(() => expect(finished).toHaveBeenCalledTimes(1));
  expect(launch.ready.mock.calls).toEqual([[{ generation: 7 }]]);
  expect(launch.state).toHaveBeenCalledTimes(1);
});

test('reports with increasing sequence numbers when a dialog opens or closes, but not without a change', async () => {
  document.body.innerHTML = '<dialog></dialog>';
  const dialog = document.querySelector('dialog')!;
  const { launch, signals } = setUp();
  const stop = signals.watchWhetherPageIsCovered();
  // Starting the watch has already reported the uncovered page as sequence 1. This call finds the
  // same state, so it sends nothing and uses up no number, and `showModal` gets sequence 2.
  signals.reportLaunchContext();
  dialog.showModal();
  // The observer reports asynchronously. Closing the dialog before this report would leave it
  // uncovered again by the time the observer runs, and no change would be seen.
  await vi.waitFor(() => expect(launch.context).toHaveBeenCalledTimes(2));
  dialog.close();
  await vi.waitFor(() => expect(launch.context).toHaveBeenCalledTimes(3));
  expect(launch.context.mock.calls.flat()).toEqual([
    { blocked: false, sequence: 1, generation: 7 },
    { blocked: true, sequence: 2, generation: 7 },
    { blocked: false, sequence: 3, generation: 7 },
  ]);
  stop();
});
