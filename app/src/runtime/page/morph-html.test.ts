// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { morphHTML } from './morph-html';

/**
 * Checks that morphHTML produces the wanted markup while keeping the DOM nodes that already stand
 * for it. The rows carry `data-flight`, which morphHTML uses as their key, so a test can find a
 * row again after a change and compare its identity.
 */
const row = (key: number) => `<button data-flight="F${key}"><b>航班 ${key}</b></button>`;
const rows = (keys: number[]) => keys.map(row).join('');

test('keeps the elements of 300 reordered rows, and skips unchanged markup', () => {
  const list = document.body.appendChild(document.createElement('div'));
  const keys = Array.from({ length: 300 }, (_, index) => index);
  morphHTML(list, rows(keys));
  // Holds the original elements by key, so that `toBe` below compares identity. Equal markup alone
  // would also pass with newly made rows.
  const before = new Map([...list.children].map((child) => [child.getAttribute('data-flight'), child]));

  const focused = list.querySelector<HTMLElement>('[data-flight="F7"]')!;
  focused.focus();
  // Each parse creates one `template` through `document.createElement`, so a count of 1 after two
  // calls shows that the second returned early.
  const parses = vi.spyOn(document, 'createElement');
  const shuffled = rows(keys.toReversed());
  morphHTML(list, shuffled);
  morphHTML(list, shuffled);
  expect(parses).toHaveBeenCalledTimes(1);
  expect(list.innerHTML).toBe(shuffled);
  for (const child of list.children) expect(before.get(child.getAttribute('data-flight'))).toBe(child);
  expect(document.activeElement).toBe(focused);

  // The markup string is still the last one, so only the mutation watch can make the next call
  // patch this row.
  list.firstElementChild!.textContent = 'written by somebody else';
  morphHTML(list, shuffled);
  expect(list.innerHTML).toBe(shuffled);
  parses.mockRestore();
});

test.each([
  ['a row goes, a row comes', rows([1, 2, 3]), rows([2, 4, 3])],
  ['an unkeyed paragraph goes', `<p>載入中</p>${row(1)}`, row(1)],
  ['an unkeyed paragraph comes', row(1), `<p>載入中</p>${row(1)}`],
  [
    'text, comment and attributes change',
    '<p class="old" hidden>a<!--x--></p>',
    '<p class="new" title="t">b<!--y--></p>',
  ],
  ['an element changes its name', '<p>a</p>', '<b>a</b>'],
  ['a key appears twice', rows([1, 2]), rows([1, 1, 2])],
])('changes the content to new markup and keeps rows: %s', (_name, old, wanted) => {
  const list = document.createElement('div');
  morphHTML(list, old);
  // With the duplicate key, the first row reuses this F1 and the second F1 becomes a new element.
  const kept = list.querySelector('[data-flight="F1"], [data-flight="F2"]');
  morphHTML(list, wanted);
  expect(list.innerHTML).toBe(wanted);
  if (kept && wanted.includes(kept.getAttribute('data-flight')!)) expect(list.contains(kept)).toBe(true);
});

test('keeps a prepared tail picture until the markup has another source', () => {
  const badge = document.createElement('div');
  const markup = (source: string, label: string) => `<img class="tail-artwork" src="${source}" alt="${label}">`;
  morphHTML(badge, markup('/a.png', '甲'));
  const picture = badge.querySelector('img')!;
  picture.setAttribute('data-tail-source', '/a.png');
  picture.setAttribute('src', 'blob:prepared');

  morphHTML(badge, markup('/a.png', '乙'));
  expect([picture.getAttribute('src'), picture.alt]).toEqual(['blob:prepared', '乙']);
  // `/b.png` differs from the stored `/a.png`, so `src` is overwritten and only `data-tail-source`
  // stays.
  morphHTML(badge, markup('/b.png', '乙'));
  expect(picture.getAttribute('src')).toBe('/b.png');
});
