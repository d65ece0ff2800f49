/*
 * Checks when the simulated device reports its load to the page, with a clock that the test moves
 * itself. The first quality sample starts the check, `run` then delivers frames at a fixed
 * interval, and the reported changes collect in `told`.
 */
import { expect, test } from 'vitest';
import { createDevice } from './device';
import { createDeviceLoad } from './device-load';

const CARDS = { swiftshader: 'ANGLE (Google, SwiftShader driver)', adreno: 'Adreno (TM) 740', hidden: undefined };

/** Opens a page on a computer with this graphics card, which takes `frameMs` for each frame. */
function openScene(card: keyof typeof CARDS, frameMs: number) {
  const records = new Map<string, string>();
  const storage = { getItem: (key: string) => records.get(key) ?? null, setItem: records.set.bind(records) };
  const device = createDevice({ storage: storage as unknown as Storage, events: new EventTarget() });
  const extension = { UNMASKED_RENDERER_WEBGL: 1, loseContext() {} };
  // For the hidden card, both the extension and the name are undefined, so only the frame times
  // can show an overload.
  const context = { getExtension: () => CARDS[card] && extension, getParameter: () => CARDS[card] };
  let next: FrameRequestCallback | undefined;
  const page = {
    document: { createElement: () => ({ getContext: () => context }) },
    requestAnimationFrame: (callback: FrameRequestCallback) => (next = callback),
  } as unknown as Window;
  const { methods, events } = createDeviceLoad({ page, device, measuresLoad: true });
  const told: unknown[] = [];
  events!.add('change', (state) => told.push(state));
  let now = 0;
  return {
    device,
    told,
    draw: () => methods['recordQuality']!({ sample: '{}' }),
    run(seconds: number) {
      for (const end = now + seconds * 1000; now < end; now += frameMs) {
        const frame = next;
        // Cleared before the call, because the callback may request the next frame, which must not
        // be lost.
        next = undefined;
        frame?.(now);
      }
    },
    leave: (seconds: number) => (now += seconds * 1000),
  };
}

test.each([
  { card: 'swiftshader', frameMs: 16, level: 1 },
  { card: 'adreno', frameMs: 60, level: 0 },
  { card: 'adreno', frameMs: 130, level: 1 },
  { card: 'hidden', frameMs: 60, level: 0 },
  { card: 'hidden', frameMs: 130, level: 1 },
] as const)('a $card that takes $frameMs ms a frame reports load $level, once', ({ card, frameMs, level }) => {
  const scene = openScene(card, frameMs);
  scene.draw();
  scene.run(10);
  // If this gap counted, the 60 ms card would seem overloaded: about 167 frames in 310 seconds
  // average over 1800 ms.
  scene.leave(300); // the page is hidden, so there are no frames
  scene.run(60);
  scene.draw();
  expect(scene.told).toEqual(level ? [{ level, lowPower: false }] : []);
});

test('the load level set in the panel applies until the device decides again', () => {
  const scene = openScene('swiftshader', 100);
  scene.device.set({ chosenLoad: 0 });
  scene.draw();
  expect(scene.told).toEqual([]);
  // The slow card had already set the measured level to 1, but the chosen 0 hid it. Null uncovers
  // it, which is the first change to report.
  scene.device.set({ chosenLoad: null });
  expect(scene.told).toEqual([{ level: 1, lowPower: false }]);
});
