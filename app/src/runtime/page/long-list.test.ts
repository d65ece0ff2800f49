// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { createLongList } from './long-list';

test('a long list grows as it is scrolled, keeps its rows, and starts short again with another subject', () => {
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
