// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { renderSearchDialog } from '../page/dialogs';
import { openSearchDialog, type SearchItem } from './search-dialog';

/**
 * The dialog receives `() => items`, so a test may change or replace this list and the next search
 * sees it.
 */
let items: SearchItem[];
const select = vi.fn();
const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
/**
 * The first child is the title's text node, which leaves out the code in `<small>`.
 */
const titles = () => [...document.querySelectorAll('[data-result]')].map((button) => button.firstChild?.textContent);
/**
 * Returns false if a listener prevented the default action. The event must bubble, because "/" is
 * handled on the document.
 */
const press = (target: EventTarget, key: string) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
/**
 * Setting `value` from a script fires no event, so `input` is dispatched by hand.
 */
function type(text: string): void {
  element<HTMLInputElement>('search').value = text;
  element('search').dispatchEvent(new Event('input'));
}

beforeEach(() => {
  document.body.innerHTML = `<button id="open-search"></button>${renderSearchDialog({ icao: 'RCTP' })}`;
  select.mockClear();
  // One flight and 150 gates exceed both limits, 100 results and 16 suggestions. The `<b>` in the
  // titles shows whether markup is escaped, and only gate 7 has keywords.
  items = [
    { id: 'CI100', type: 'flight', title: '華航 CI100', code: 'CI100' },
    ...Array.from({ length: 150 }, (_, index) => ({
      id: `GATE-${index}`,
      type: 'feature' as const,
      title: `${index} 號登機門 <b>`,
      code: `G${index}`,
      keywords: index === 7 ? '臺北車站 Taipei 台灣' : '',
    })),
  ];
});

test('opens the search with "/", except in text fields, and shows the first features', () => {
  openSearchDialog(() => items, select);
  press(element('search'), '/');
  expect(element<HTMLDialogElement>('search-dialog').open).toBe(false);
  press(document.body, '/');
  expect(element<HTMLDialogElement>('search-dialog').open).toBe(true);
  expect(document.activeElement).toBe(element('search'));
  // The flight comes first in `items` but is missing here, because an empty query suggests
  // features only.
  expect(titles()).toEqual(Array.from({ length: 16 }, (_, index) => `${index} 號登機門 <b>`));
  expect(element('search-count').textContent).toBe('搜尋航班、航廈、捷運站或客運路線');
});

// The cases cover the cut at 100 results, surrounding spaces, 號 left out after a number, 台 and 臺
// as equals, and full-width letters. A query of spaces counts as empty and brings back the 16
// suggestions.
test.each([
  { query: '登機門', count: '150 項結果 · 顯示前 100 項，請輸入更完整名稱', shown: 100 },
  { query: ' ci100 ', count: '1 項結果', shown: 1 },
  { query: '149登機門', count: '1 項結果', shown: 1 },
  { query: '台北', count: '1 項結果', shown: 1 },
  { query: '臺灣', count: '1 項結果', shown: 1 },
  { query: 'ＴＡＩＰＥＩ', count: '1 項結果', shown: 1 },
  { query: '   ', count: '搜尋航班、航廈、捷運站或客運路線', shown: 16 },
  { query: 'xyz', count: '0 項結果', shown: 0 },
])('"$query": $count', ({ query, count, shown }) => {
  openSearchDialog(() => items, select).open();
  type(query);
  expect(element('search-count').textContent).toBe(count);
  expect(titles()).toHaveLength(shown);
  expect(element('search-results').textContent.includes('沒有符合的設施或航班')).toBe(shown === 0);
});

test('selects the first result with Enter, and starts the next search with an empty field', () => {
  const search = openSearchDialog(() => items, select);
  search.open();
  type('ci1');
  press(element('search'), 'Enter');
  expect(select).toHaveBeenCalledExactlyOnceWith(items[0]);
  expect(element<HTMLDialogElement>('search-dialog').open).toBe(false);
  search.open();
  // If 'ci1' were still in the field, there would be 1 result instead of 16.
  expect(titles()).toHaveLength(16);
  // Stands for the browser's own request to close. The dialog cancels it and closes itself, so
  // that the focus returns to the opener.
  element('search-dialog').dispatchEvent(new Event('cancel', { cancelable: true }));
  expect(element<HTMLDialogElement>('search-dialog').open).toBe(false);
  expect(document.activeElement).toBe(element('open-search'));

  search.open();
  type('ci1');
  expect(press(element('search'), 'Escape')).toBe(false); // otherwise the browser would only clear the field
  expect(element<HTMLDialogElement>('search-dialog').open).toBe(false);
});

test('keeps the focus on its result while layers change, and moves it to the input when the result is gone', () => {
  const search = openSearchDialog(() => items, select);
  search.open();
  type('登機門');
  document.querySelector<HTMLElement>('[data-result-id="GATE-3"]')!.focus();
  // Removing two gates before it moves GATE-3 from result 3 to result 1. Rendering replaces the
  // buttons, so the focus has to be restored by id and not by position.
  items.splice(1, 2); // GATE-0 and GATE-1
  search.refresh();
  expect((document.activeElement as HTMLElement).dataset).toMatchObject({ resultId: 'GATE-3', result: '1' });
  // The focused result no longer exists, so the focus falls back to the input field.
  items = items.filter(({ id }) => id !== 'GATE-3');
  search.refresh();
  expect(document.activeElement).toBe(element('search'));
});
