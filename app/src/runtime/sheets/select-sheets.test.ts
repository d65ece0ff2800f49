// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bindSelectSheets } from './select-sheets';

/**
 * The indexes are 全部 0, Bay 1, Bar 2, 舊館 3 and Bab 4. 舊館 gets no row because its group is hidden,
 * so row and option positions differ from there on.
 */
const TERMINALS = `<form><label>航廈 <select id="hall"><option value="">全部</option>
  <optgroup label="桃園"><option value="1">Bay</option><option value="2">Bar</option></optgroup>
  <optgroup label="關閉" hidden><option value="9">舊館</option></optgroup>
  <option value="3" disabled>Bab</option></select></label></form>`;
const STATIONS = `<select aria-label="車站" data-station-search data-station-curated><option value="">任一站</option>
  <option data-station-suggested="true" value="A12">機場第一航廈</option><option value="A18">高鐵桃園站</option>
  <option value="A1" data-search-text="a1 臺北 台北車站">臺北車站</option><option value="R10">台大醫院</option></select>`;

const removeListener = vi.fn(async () => undefined);
/**
 * Holds the listener of the latest addListener() call, so that a test can play the back button.
 */
let pressBack: (() => void) | undefined;
const app = {
  addListener: vi.fn(async (_name: string, listener: () => void) => {
    pressBack = listener;
    return { remove: removeListener };
  }) as never,
};
let sheets: { dispose(): void };

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true })); // reduced motion, so sheets close immediately
});
afterEach(() => {
  sheets.dispose();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  // The mock is shared by all tests, and the last one counts its calls from zero.
  removeListener.mockClear();
});

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const start = (markup: string) => {
  document.body.innerHTML = markup;
  sheets = bindSelectSheets({ app });
  return document.querySelector('select')!;
};
const trigger = () => document.querySelector<HTMLButtonElement>('.app-select-trigger')!;
const openDialog = () => document.querySelector<HTMLDialogElement>('dialog[open]');
const rows = () => all('dialog[open] .app-dropdown-option').map((row) => row.textContent);
const press = (key: string) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
/**
 * Lets pending promise callbacks and mutation records be handled before the test goes on.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test('sends input and change events for a new choice, and none for the same one', () => {
  const select = start(TERMINALS);
  const events: string[] = [];
  for (const type of ['input', 'change']) {
    // Listening on the body shows that the events bubble, and reading the value there shows that
    // it is set before they are sent.
    document.body.addEventListener(type, () => events.push(`${type} ${select.value}`));
  }
  expect(trigger().getAttribute('aria-label')).toBe('航廈：全部');
  trigger().click();
  expect(trigger().getAttribute('aria-expanded')).toBe('true');
  expect(openDialog()?.querySelector('h2')?.textContent).toBe('航廈');
  expect(rows()).toEqual(['全部', 'Bay', 'Bar', 'Bab']);
  expect(all('.app-dropdown-group').map((group) => group.textContent)).toEqual(['桃園']);

  // Row 3 is Bab, whose click must leave the sheet open. Row 0 is already selected, so its click
  // only closes the sheet and returns the focus.
  all('.app-dropdown-option')[3]!.click(); // disabled
  all('.app-dropdown-option')[0]!.click();
  expect([openDialog(), events, document.activeElement]).toEqual([null, [], trigger()]);
  trigger().click();
  all('.app-dropdown-option')[2]!.click();
  expect(events).toEqual(['input 2', 'change 2']);
  expect([trigger().textContent, openDialog()]).toEqual(['Bar', null]);
});

test('arrow keys wrap around the list, and typed letters find an option', () => {
  vi.useFakeTimers();
  start(TERMINALS);
  trigger().focus();
  // End opens the closed select at its last selectable option, which is Bar, because Bab is
  // disabled.
  press('End');
  const focused = () => document.activeElement?.textContent;
  expect(focused()).toBe('Bar');
  const walk = (...keys: string[]) => {
    keys.forEach(press);
    return focused();
  };
  // The keys move among 全部, Bay and Bar. Down from Bar wraps to 全部, then Up wraps back to Bar and
  // a second Up reaches Bay.
  expect(walk('ArrowDown')).toBe('全部');
  expect(walk('ArrowUp', 'ArrowUp')).toBe('Bay');
  expect(walk('Home', 'b')).toBe('Bay');
  // The search starts after the focused row: "ba" goes on from Bay to Bar, and "bar" comes round
  // to Bar itself.
  expect(walk('a', 'r')).toBe('Bar');
  // One millisecond more than the type-ahead limit clears the typed letters. Without that, "barb"
  // would match nothing and the focus would stay on Bar.
  vi.advanceTimersByTime(701);
  expect(walk('b')).toBe('Bay');
  walk('Tab');
  expect([openDialog(), document.activeElement]).toEqual([null, trigger()]);
});

test('follows changes by scripts without sending events', async () => {
  const select = start(TERMINALS);
  const onChange = vi.fn();
  select.addEventListener('change', onChange);
  select.value = '2';
  expect(trigger().textContent).toBe('Bar');
  // Together with the assignment to `value` above, this covers the three ways in which a script
  // can select an option.
  select.selectedIndex = 0;
  select.options[1]!.selected = true;
  expect(trigger().textContent).toBe('Bay');
  expect(onChange).not.toHaveBeenCalled();

  select.insertAdjacentHTML('beforeend', '<option value="4">T3</option>');
  // The new option is watched only after the observer has seen it. It has index 5, after the five
  // options of the markup.
  await settled();
  select.options[5]!.selected = true;
  expect(trigger().textContent).toBe('T3');

  select.disabled = true;
  await settled();
  trigger().click();
  expect([trigger().disabled, openDialog()]).toEqual([true, null]);

  select.disabled = false;
  // The attribute changes on an ancestor, not on the select, and still has to reach the wrapper.
  document.querySelector('form')!.hidden = true;
  await settled();
  expect(document.querySelector<HTMLElement>('.app-select-control')?.hidden).toBe(true);

  select.multiple = true;
  await settled();
  // A multiple select gets its own look back: no trigger, no class, no attributes, no wrapper, and
  // no own `value` property left from watching assignments.
  expect([trigger(), select.className, select.getAttribute('tabindex')]).toEqual([null, '', null]);
  expect([select.parentElement?.tagName, Object.hasOwn(select, 'value'), openDialog()]).toEqual(['LABEL', false, null]);
});

test('enhances added selects, and removes the sheet of a removed one', async () => {
  start(TERMINALS);
  document.body.insertAdjacentHTML('beforeend', `<div>${STATIONS}</div>`);
  await settled();
  expect(all('dialog').length).toBe(2);
  const [hall, station] = all('.app-select-trigger') as [HTMLElement, HTMLElement];
  hall.click();
  station.click(); // closes the first one immediately
  expect(all('dialog[open] h2').map((title) => title.textContent)).toEqual(['車站']);
  // The dialog hangs on the body and not in the removed element, so it disappears only if its
  // sheet is removed too.
  station.closest('div')!.remove();
  await settled();
  expect([openDialog(), all('dialog').length]).toEqual([null, 1]);
  sheets.dispose();
  expect([all('dialog, .app-select-control').length, all('select').length]).toEqual([0, 1]);
});

test('lists the suggested stations first, and searches all stations', () => {
  const select = start(STATIONS);
  // A18 is not a suggested station and is listed only because it is selected.
  select.value = 'A18';
  trigger().click();
  const curated = ['任一站', '機場第一航廈', '高鐵桃園站', '查看所有車站'];
  expect(rows()).toEqual(curated);
  const field = document.querySelector<HTMLInputElement>('.app-dropdown-search')!;
  const search = (text: string) => {
    field.focus();
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    return rows();
  };
  // The space is ignored, and 臺北車站 is found by the 台 in its search text.
  expect(search(' 台')).toEqual(['臺北車站', '台大醫院']);
  // No text contains the whole query, so it matches without its final 站; 臺 and 台 count as equal.
  expect(search('臺大醫院站')).toEqual(['台大醫院']);
  expect(search('沒有')).toEqual([]);
  expect(document.querySelector('.app-dropdown-options')?.textContent).toBe('目前沒有可選項目');
  document.querySelector<HTMLElement>('[aria-label="清除搜尋"]')!.click();
  expect([rows(), document.activeElement]).toEqual([curated, field]);
  // The last row is the button for all stations. It chooses nothing, so the sheet stays open and
  // now lists all five options.
  all('.app-dropdown-option').at(-1)!.click();
  expect(rows().length).toBe(5);
  expect(openDialog()).not.toBeNull();
});

test('the back button closes the sheet, and its listener is removed', async () => {
  start(TERMINALS);
  trigger().click();
  await settled();
  pressBack!();
  expect([openDialog(), removeListener.mock.calls.length]).toEqual([null, 1]);
  trigger().click();
  // The listener's handle arrives when the sheet is already closed, so closeSheet() could not
  // remove it and closeOnBackButton() has to.
  document.querySelector<HTMLElement>('.app-dropdown-dismiss')!.click(); // while addListener() is pending
  await settled();
  expect(removeListener).toHaveBeenCalledTimes(2);
});
