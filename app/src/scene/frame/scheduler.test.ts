/*
 * Drives the scheduler without a browser: a plain event target stands in for the document, another
 * for the window, and a map holds the requested callbacks. `display` plays the part of the screen,
 * passing times to whatever callbacks are waiting, so `rendered` tells which display frames led to
 * a drawing. Options given to `setUp` replace these defaults, which is how the tests insert
 * failing or slow drawing.
 */
import { expect, test, vi } from 'vitest';
import { createFrameScheduler, type FrameSchedulerOptions } from './scheduler';

function setUp(options: Partial<FrameSchedulerOptions> = {}) {
  const document = Object.assign(new EventTarget(), { hidden: false });
  const events = new EventTarget();
  const rendered: number[] = [];
  const requests = new Map<number, FrameRequestCallback>();
  let lastId = 0;
  const scheduler = createFrameScheduler({
    render: (now) => rendered.push(now),
    document: document as never,
    events,
    request(callback) {
      requests.set((lastId += 1), callback);
      return lastId;
    },
    cancel: (id) => requests.delete(id),
    ...options,
  });
  const display = (...times: number[]) => {
    for (const time of times) {
      // Copied and cleared before the calls, because a running callback requests the next frame.
      // Clearing afterwards would delete that request and end the loop.
      const callbacks = [...requests.values()];
      requests.clear();
      for (const callback of callbacks) callback(time);
    }
  };
  const setHidden = (hidden: boolean) => {
    document.hidden = hidden;
    document.dispatchEvent(new Event('visibilitychange'));
  };
  return { scheduler, rendered, requests, events, display, setHidden };
}

test('a limit of 30 draws every second frame of a 60 Hz display, and a late frame does not shift the others', () => {
  const { scheduler, rendered, display } = setUp({ fps: 30 });
  scheduler.start();
  // The period is 33.3 ms. The late frame at 80 was due at 66.7, and the next stays due at 100
  // rather than 113.3, so 96.7 is skipped.
  display(0, 16.7, 33.3, 50, 80, 96.7, 100, 116.7, 133.3);
  expect(rendered).toEqual([0, 33.3, 80, 100, 133.3]);
});

test('limits below 15 are ignored; without a limit every display frame is drawn', () => {
  const { scheduler, rendered, display } = setUp({ fps: 5 });
  // An invalid option falls back to 60, while an invalid `setFPS` call keeps the current limit.
  expect(scheduler.fps).toBe(60);
  scheduler.setFPS(10);
  expect(scheduler.fps).toBe(60);
  scheduler.setFPS(null);
  scheduler.start();
  display(0, 4, 8);
  expect(rendered).toEqual([0, 4, 8]);
});

test('no display frames are requested while the page is hidden', () => {
  const { scheduler, rendered, requests, events, display, setHidden } = setUp({ fps: 15 });
  scheduler.start();
  display(0);
  setHidden(true);
  expect(requests.size).toBe(0);
  setHidden(false);
  display(1);
  events.dispatchEvent(new Event('pagehide'));
  // Being visible is not enough after `pagehide`: frames stay suspended until `pageshow`.
  setHidden(false);
  expect(requests.size).toBe(0);
  events.dispatchEvent(new Event('pageshow'));
  display(2);
  expect(rendered).toEqual([0, 1, 2]); // a frame is drawn at once when the page becomes visible
  scheduler.dispose();
  setHidden(false);
  expect(requests.size).toBe(0);
});

test('frames continue after an error, which is reported once until a frame succeeds', () => {
  const onError = vi.fn();
  let broken = true;
  const render = vi.fn(() => {
    if (broken) throw new Error('lost');
  });
  const { scheduler, display } = setUp({ fps: null, render, onError });
  scheduler.start();
  // Both frames are attempted, but the second failure is silent because no success came between
  // them.
  display(0, 16);
  expect(onError).toHaveBeenCalledTimes(1);
  broken = false;
  display(32);
  broken = true;
  display(48);
  expect(onError).toHaveBeenCalledTimes(2);
  expect(render).toHaveBeenCalledTimes(4);
});

test('where drawing takes long, each frame is shown when it is complete, and the next one is drawn after that', async () => {
  const drawn: (() => void)[] = [];
  const done: (string | number)[] = [];
  const { scheduler, display } = setUp({
    fps: null,
    render: (now) => done.push(now),
    offscreenFrame: {
      waitUntilDrawn: () => new Promise<void>((resolve) => drawn.push(resolve)),
      show: () => done.push('shown'),
    },
  });
  scheduler.start();
  // The frame drawn at 0 is still pending at 16 and 33, so nothing is rendered then.
  display(0, 16, 33);
  drawn[0]!();
  // Lets the promise callback run that marks the frame as drawn.
  await undefined;
  // 300 is spent on showing the finished frame, 316 draws the next, and 333 waits for it.
  display(300, 316, 333);
  expect(done).toEqual([0, 'shown', 316]);
  scheduler.forceNextFrame(); // the canvas has been cleared
  // With an empty canvas, the frame of 350 is shown at once, without waiting for its promise, and
  // yet it stays pending.
  display(350, 366);
  expect(done.slice(3)).toEqual([350, 'shown']);
  // Belongs to the frame of 316, so it must not mark the one of 350 as drawn.
  drawn[1]!(); // the frame from before the canvas was cleared
  await undefined;
  display(383);
  expect(done.slice(5)).toEqual([]);
  drawn[2]!();
  await undefined;
  display(400, 416);
  expect(done.slice(5)).toEqual(['shown', 416]);
});
