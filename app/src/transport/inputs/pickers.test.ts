// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { withoutMotion } from '../../journeys/transit/transit.fixture';
import { attachCalendarPicker } from './calendar-picker';
import { attachTimePicker } from './time-picker';

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
/**
 * The event has to bubble, because the time picker listens for keys on its panel, not on the wheel
 * that receives them here.
 */
const press = (target: Element, key: string) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));

/**
 * Replaces the whole body, so nothing from an earlier test remains. `changes` records the field's
 * value at the moment of each change event.
 */
function field(value: string) {
  document.body.innerHTML = `<input value="${value}">`;
  const input = document.querySelector('input')!;
  const changes: string[] = [];
  input.addEventListener('change', () => changes.push(input.value));
  return { input, changes };
}

withoutMotion();
afterEach(() => void vi.useRealTimers());

test('moves through the calendar by keys and buttons, and sends a change event only for a new date', () => {
  vi.useFakeTimers({ now: Date.parse('2026-01-27T23:30:00Z') }); // the 28th in Taipei
  const { input, changes } = field('');
  const picker = attachCalendarPicker(input);
  const focused = () => (document.activeElement as HTMLElement).dataset.calendarDate;
  find('.app-date-trigger').click();
  expect(focused()).toBe('2026-01-28');
  press(document.activeElement!, 'ArrowDown');
  const days = [...document.querySelectorAll<HTMLElement>('[data-calendar-date]')];
  // One week after 28 January is 4 February. The grid has six weeks of seven days and starts on
  // Sunday, 1 February.
  expect([focused(), days.length, days[0]!.dataset.calendarDate]).toEqual(['2026-02-04', 42, '2026-02-01']);
  // From February, one step forward and three back lead to December.
  for (const arrow of ['next', 'previous', 'previous', 'previous']) find(`[data-calendar-action="${arrow}"]`).click();
  expect(find('.app-calendar-month strong').textContent).toBe('2025 年 12 月');

  // The second round picks the date that the field already has, so `changes` must still hold one
  // entry.
  for (const _twice of [1, 2]) {
    find('[data-calendar-date="2025-12-31"]').click();
    find('.app-date-trigger').click();
  }
  expect([changes, find('.app-date-trigger').textContent]).toEqual([['2025-12-31'], '2025/12/31']);
  picker.dispose();
});

test('sets the time only when it is confirmed', () => {
  // No valid clock time, so the trigger shows its prompt and the wheels start at 00:00.
  const { input, changes } = field('24:00');
  const picker = attachTimePicker(input);
  expect(find('.app-date-trigger').textContent).toBe('選擇時間');
  // The first round closes without confirming. The field keeps its old value, so the second round
  // starts at 00:00 again.
  for (const end of ['close', 'confirm']) {
    find('.app-date-trigger').click();
    press(find('[data-time-wheel="hour"]'), 'ArrowUp');
    expect(find('output').textContent).toBe('00:00');
    find('[data-time-hour="07"]').click();
    // 23 rows of 44 px, so minute 23. The picker reads the position only when a scroll event
    // arrives.
    find('[data-time-wheel="minute"]').scrollTop = 1012;
    find('[data-time-wheel="minute"]').dispatchEvent(new Event('scroll'));
    find(`[data-time-action="${end}"]`).click();
  }
  expect(changes).toEqual(['07:23']);
  picker.dispose();
});
