import { expect, test } from 'vitest';
import { createDoubleTapCheck } from './double-tap';

const click = (timeStamp: number, clientX = 0, detail = 1) =>
  ({ timeStamp, clientX, clientY: 0, detail }) as MouseEvent;

test('recognises only the second of two quick taps at the same place', () => {
  const isSecondTap = createDoubleTapCheck();
  const clicks = [click(0), click(250), click(900), click(1000, 100), click(1100, 100, 0), click(1800, 100)];
  expect(clicks.map(isSecondTap)).toEqual([false, true, false, false, false, false]);
});
