// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { parsed } from '../../journeys/transit/transit.fixture';
import { createBottomSheet, type SheetSnap } from './bottom-sheet';

function sheetAt(initial: SheetSnap) {
  const page = parsed('<section><button></button><div><p></p><a></a><input></div></section>');
  const [sheet, handle, scroll] = ['section', 'button', 'div'].map(
    (name) => page.querySelector<HTMLElement>(name)!,
  ) as [HTMLElement, HTMLElement, HTMLElement];
  // Set by hand, because the test environment computes no layout. A height of 800 gives the
  // offsets 0, 384 (48% of 800) and 712 (800 minus 88).
  Object.defineProperty(sheet, 'clientHeight', { value: 800 });
  // Defines the facts on a plain event, because properties such as timeStamp can't simply be
  // assigned.
  const send = (target: Element, name: string, facts: object = {}) => {
    const event = new Event(name, { bubbles: true, cancelable: true });
    for (const [key, value] of Object.entries(facts)) Object.defineProperty(event, key, { value });
    target.dispatchEvent(event);
  };
  handle.setPointerCapture = () => undefined;

  /** Drags down by `dy` pixels in `ms`, then pauses before the release. */
  function drag(from: string, dy: number, ms: number, restMs = 0): void {
    // The handle listens to pointer events, and the content to touch events.
    const names =
      from === 'button' ? ['pointerdown', 'pointermove', 'pointerup'] : ['touchstart', 'touchmove', 'touchend'];
    for (const [index, name] of names.entries()) {
      const point = { clientX: 0, clientY: index ? dy : 0 };
      send(sheet.querySelector(from)!, name, {
        ...point,
        touches: [point],
        isPrimary: true,
        button: 0,
        pointerId: 1,
        timeStamp: [0, ms, ms + restMs][index],
      });
    }
  }
  return { sheet, handle, scroll, send, drag, control: createBottomSheet({ sheet, handle, scroll, initial }) };
}

// In the first case, 60 px in 20 ms is 3 px/ms, limited to 2, which projects 360 px further: 384 +
// 60 + 360 = 804 is nearest to 712, so the sheet peeks. In the second, a rest of 200 ms exceeds
// 120 ms and cancels the fling, and 444 is nearest to 384. From "peek", a drag by -20 px stays
// nearest to "peek", but a drag up can't end there, so it settles on "half".
test.each([
  ['half', 'button', 60, 20, 0, 'peek', 712],
  ['half', 'button', 60, 20, 200, 'half', 384],
  ['half', 'button', -250, 900, 200, 'expanded', 0],
  ['peek', 'button', -20, 900, 200, 'half', 384],
  ['expanded', 'p', 20, 900, 200, 'half', 384],
  ['expanded', 'p', -300, 50, 0, 'expanded', 0],
  ['half', 'a', 300, 50, 0, 'half', 384],
] as const)(
  'from %s, dragged at %s by %d px in %d ms and resting %d ms, it settles on %s',
  (initial, from, dy, ms, restMs, snap, offset) => {
    const { sheet, scroll, drag, control } = sheetAt(initial);
    drag(from, dy, ms, restMs);
    expect([control.snap, sheet.style.getPropertyValue('--transport-sheet-y'), scroll.inert]).toEqual([
      snap,
      `${offset}px`,
      snap === 'peek',
    ]);
    control.dispose();
  },
);

test('moves by clicks, keys and focus, but not while content scrolls, after a drag, or when a menu closes', () => {
  const { handle, scroll, send, drag, control } = sheetAt('half');
  const after = (step: () => void) => {
    step();
    return control.snap;
  };
  // Moves more than 5 px, so it is no tap, and the sheet ignores the first click below. Only the
  // second one expands it.
  drag('button', 10, 900, 200);
  const steps = [
    () => handle.click(),
    () => handle.click(),
    () => send(handle, 'keydown', { key: 'End' }),
    () => send(handle, 'keydown', { key: 'ArrowUp' }),
    () => send(scroll.querySelector('input')!, 'focusin', { relatedTarget: parsed('<dialog></dialog>').firstChild }),
    () => send(scroll.querySelector('input')!, 'focusin'),
    () => {
      // Content that isn't at its top keeps the touch for scrolling, so even 400 px leave the
      // sheet expanded.
      scroll.scrollTop = 5;
      drag('p', 400, 50);
    },
  ];
  expect(steps.map(after)).toEqual(['half', 'expanded', 'peek', 'half', 'half', 'expanded', 'expanded']);
  control.dispose();
});
