// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { createSheetDialog } from './sheet-dialog';

/**
 * The part of an animation that the tests look at. `onfinish` is filled in by the code under test.
 */
type Motion = { keyframes: PropertyIndexedKeyframes; onfinish?: () => void; cancel: () => void };

let motions: Motion[];
let dialog: HTMLDialogElement;
let panel: HTMLElement;

beforeEach(() => {
  document.body.innerHTML = '<dialog><section></section></dialog>';
  dialog = document.querySelector('dialog')!;
  panel = document.querySelector('section')!;
  motions = [];
  // A fractional height shows the rounding: 299.4 is rounded up to 300, and 2 extra pixels give
  // the 302 expected below.
  panel.getBoundingClientRect = () => ({ height: 299.4 }) as DOMRect;
  // Records each animation without running it, so a sheet stays in motion until a test calls
  // `onfinish`.
  panel.animate = (keyframes) => {
    const motion: Motion = { keyframes: keyframes as PropertyIndexedKeyframes, cancel: vi.fn() };
    motions.push(motion);
    return motion as unknown as Animation;
  };
});
const state = () => dialog.dataset['appDropdownState'];

test('slides in and out, and returns from its current position if it opens again while closing', () => {
  createSheetDialog(dialog, panel);
  dialog.showModal();
  expect([dialog.open, state()]).toEqual([true, 'open']);
  expect(motions[0]?.keyframes).toEqual({ transform: ['translateY(302px)', 'translateY(0)'] });

  dialog.close('a');
  // Ignored, because the sheet is already closing: it adds no third animation.
  dialog.close('b');
  expect([dialog.open, state(), motions.length]).toEqual([true, 'closing', 2]);
  // Stands for a position halfway through closing, from which the next opening has to start.
  panel.style.transform = 'matrix(1, 0, 0, 1, 0, 120)';
  dialog.showModal();
  expect(motions[2]?.keyframes).toEqual({ transform: ['matrix(1, 0, 0, 1, 0, 120)', 'translateY(0)'] });
  motions[1]?.onfinish?.(); // has no effect, because the sheet has opened again
  expect([dialog.open, state()]).toEqual([true, 'open']);

  dialog.close('c');
  motions[3]?.onfinish?.();
  // The state is removed, not set to a closed value, and the return value is that of the last
  // `close`.
  expect([dialog.open, state(), dialog.returnValue]).toEqual([false, undefined, 'c']);
});

test('closes with an animation, except on a hidden page, with reduced motion and when disposed', () => {
  const sheet = createSheetDialog(dialog, panel, { placement: 'center' });
  dialog.showModal();
  // Must be cancelable, or `defaultPrevented` would stay false even after `preventDefault`.
  const cancel = new Event('cancel', { cancelable: true });
  dialog.dispatchEvent(cancel);
  expect([cancel.defaultPrevented, dialog.open, state()]).toEqual([true, true, 'closing']);
  expect(motions[1]?.keyframes).toEqual({ opacity: [1, 0] });

  dialog.showModal();
  // The click bubbles up to the dialog, but its target is the panel, so it does not count as a
  // click on the backdrop.
  panel.click();
  expect(state()).toBe('open');
  dialog.click();
  expect(state()).toBe('closing');

  dialog.showModal();
  // Hiding the page has to finish the running animation at once, without any `onfinish`.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(dialog.open).toBe(false);
  vi.restoreAllMocks();

  const before = motions.length;
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  dialog.showModal();
  dialog.close();
  // An equal count shows that neither opening nor closing created an animation.
  expect([dialog.open, motions.length]).toEqual([false, before]);
  vi.unstubAllGlobals();

  dialog.showModal();
  sheet.dispose();
  // After disposal the replaced `showModal` stays on the dialog but does nothing.
  dialog.showModal();
  expect(dialog.open).toBe(false);
});
