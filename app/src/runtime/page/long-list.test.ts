// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLongList } from './long-list';

test('adds rows while scrolling, keeps existing ones, and starts again for another subject', () => {
  document.body.innerHTML = '<main><div></div></main>';
  const scroller = document.querySelector('main')!;
  const draw = createLongList<number>(scroller.querySelector('div')!, scroller);
  const rows = Array.from({ length: 100 }, (_, index) => index);
  const markup = (row: number) => `<p data-schedule="${row}">${row}</p>`;
  const drawn = () => scroller.querySelectorAll('p').length;
  const scroll = () => scroller.dispatchEvent(new Event('scroll'));

  draw({ subject: 'a', rows, markup });
  expect(drawn()).toBe(30);
  for (let times = 0; times < 6; times += 1) scroll();
  expect(drawn()).toBe(100);

  const last = scroller.querySelector('[data-schedule="99"]');
  draw({ subject: 'a', rows: rows.slice(1), markup });
  expect([drawn(), scroller.querySelector('[data-schedule="99"]')]).toEqual([99, last]);
  draw({ subject: 'b', rows, markup, note: '<i>more</i>' });
  expect([drawn(), scroller.textContent.endsWith('29more')]).toEqual([30, true]);
  draw({ subject: 'b', rows: [], markup, note: 'none' });
  expect(scroller.textContent).toBe('none');
});

test('fills a tall window by itself, but not while the list is hidden', () => {
  document.body.innerHTML = '<main><div></div></main>';
  const scroller = document.querySelector('main')!;
  const list = scroller.querySelector('div')!;
  let resized = () => {};
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe = () => {};
      constructor(callback: () => void) {
        resized = callback;
      }
    },
  );
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => draw());
  const draw = createLongList<number>(list, scroller);
  const drawn = () => list.querySelectorAll('p').length;
  let rowPx = 0;
  const height = () => drawn() * rowPx;
  Object.defineProperty(list, 'offsetHeight', { get: height });
  list.getBoundingClientRect = () => new DOMRect(0, 0, 400, height());
  scroller.getBoundingClientRect = () => new DOMRect(0, 0, 400, 3000);
  Object.defineProperty(scroller, 'clientHeight', { value: 3000 });

  draw({ subject: 'a', rows: Array.from({ length: 300 }, (_, index) => index), markup: (row) => `<p>${row}</p>` });
  resized();
  expect(drawn()).toBe(30);
  rowPx = 80;
  for (let times = 0; times < 9; times += 1) resized();
  expect(drawn()).toBe(120); // 90 rows end at 7200 px, and 7500 are needed.
});
