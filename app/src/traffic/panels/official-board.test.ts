// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { readSchedulePayload } from '../../flights/schedule-reader';
import { boardOf, boardRow, findElement, openTaichungPage, unixTimeAt } from '../../simulation/taichung-page.fixture';
import { bindFlightBoard } from './official-board';

afterEach(() => void vi.useRealTimers());

/**
 * Sets the fake clock before the page is opened, so that the first request and its timer count
 * from `clock`. Tests replace `server.answer` to change the next response, and `server.asked`
 * counts the requests.
 */
async function openBoard(clock: string, first: object) {
  vi.useFakeTimers({ now: unixTimeAt(clock) * 1000 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  openTaichungPage();
  const server = { answer: first, asked: 0 };
  const panel = findElement('#flight-list');
  panel.hidden = false;
  // The comparison is always true. It is there to count the request while setting `ok`.
  const fetcher = async () => ({ ok: ++server.asked > 0, json: async () => server.answer }) as Response;
  const board = bindFlightBoard({ panel, fetcher, events: new EventTarget() });
  findElement('[data-traffic-tab="schedule"]').click();
  // Lets the pending promises finish without moving the clock.
  await vi.advanceTimersByTimeAsync(0);
  return { server, board };
}

test('the board escapes its rows, ignores an invalid response, and opens a card', async () => {
  const good = boardOf([boardRow({ status_display: '<img src=x>', baggage_claim: '3' })], unixTimeAt('11:59:30'));
  const { server, board } = await openBoard('12:00:00', good);
  expect(findElement('.board-content').textContent).toMatch(/1 筆航班更新於 11:59:30.*AE761.*<img src=x>/s);

  // Stands for the panel's own handler on the button. It must not run while the board is active,
  // and must run again on another tab.
  const panelsOwn = vi.fn();
  findElement('#traffic-refresh').addEventListener('click', panelsOwn);
  // Has no rows either, so the list would become empty if this response were accepted by mistake.
  server.answer = { ...good, display_only: false, rows: [] };
  findElement('#traffic-refresh').click();
  await vi.advanceTimersByTimeAsync(0);
  expect(findElement('.board-content').textContent).toMatch(/班表更新延遲，保留上次公告。.*AE761.* · 更新延遲/s);
  expect([board.snapshot(), panelsOwn.mock.calls.length]).toEqual([readSchedulePayload(good), 0]);

  findElement('.board-row').click();
  expect(findElement('#detail').textContent).toMatch(/行李轉盤3.*國際線 · 抵達/s);
  findElement('[data-traffic-tab="positions"]').click();
  findElement('#traffic-refresh').click();
  expect([server.asked, panelsOwn.mock.calls.length]).toEqual([2, 1]);
});

test('the board is requested again after the interval that it states, within limits, and on a new day', async () => {
  // The stated 900 seconds are cut to 300, so the second request comes at 23:55:00. At 23:59:51
  // `load` makes the third, which puts the next one at 00:04:51. At 00:00:11 `open` makes the
  // fourth early, because the date has changed.
  const { server, board } = await openBoard(
    '23:50:00',
    boardOf([], unixTimeAt('23:50:00'), { refresh_after_seconds: 900 }),
  );
  await vi.advanceTimersByTimeAsync(301_000);
  expect(server.asked).toBe(2);
  await vi.advanceTimersByTimeAsync(290_000);
  await board.load();
  await vi.advanceTimersByTimeAsync(20_000);
  board.open();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(server.asked).toBe(4); // only once, although the response still has yesterday's date
});
