// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { readSchedulePayload } from '../../flights/schedule-reader';
import { at, boardOf, boardRow, openTaichungPage, part } from '../../simulation/taichung-page.fixture';
import { bindFlightBoard } from './official-board';

afterEach(() => void vi.useRealTimers());

async function openBoard(clock: string, first: object) {
  vi.useFakeTimers({ now: at(clock) * 1000 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  openTaichungPage();
  const server = { answer: first, asked: 0 };
  const panel = part('#flight-list');
  panel.hidden = false;
  const fetcher = async () => ({ ok: ++server.asked > 0, json: async () => server.answer }) as Response;
  const board = bindFlightBoard({ panel, fetcher, events: new EventTarget() });
  part('[data-traffic-tab="schedule"]').click();
  await vi.advanceTimersByTimeAsync(0);
  return { server, board };
}

test('the board lists its rows as text, stays when an answer is foreign, and opens a card', async () => {
  const good = boardOf([boardRow({ status_display: '<img src=x>', baggage_claim: '3' })], at('11:59:30'));
  const { server, board } = await openBoard('12:00:00', good);
  expect(part('.board-content').textContent).toMatch(/1 筆航班更新於 11:59:30.*AE761.*<img src=x>/s);

  const panelsOwn = vi.fn();
  part('#traffic-refresh').addEventListener('click', panelsOwn);
  server.answer = { ...good, display_only: false, rows: [] };
  part('#traffic-refresh').click();
  await vi.advanceTimersByTimeAsync(0);
  expect(part('.board-content').textContent).toMatch(/班表更新延遲，保留上次公告。.*AE761.* · 更新延遲/s);
  expect([board.snapshot(), panelsOwn.mock.calls.length]).toEqual([readSchedulePayload(good), 0]);

  part('.board-row').click();
  expect(part('#detail').textContent).toMatch(/行李轉盤3.*國際線 · 抵達/s);
  part('[data-traffic-tab="positions"]').click();
  part('#traffic-refresh').click();
  expect([server.asked, panelsOwn.mock.calls.length]).toEqual([2, 1]);
});

test('it refreshes as the board says but within limits, and when it is opened on a new day', async () => {
  const { server, board } = await openBoard('23:50:00', boardOf([], at('23:50:00'), { refresh_after_seconds: 900 }));
  await vi.advanceTimersByTimeAsync(301_000);
  expect(server.asked).toBe(2);
  await vi.advanceTimersByTimeAsync(290_000);
  await board.load();
  await vi.advanceTimersByTimeAsync(20_000);
  board.open();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(server.asked).toBe(4); // once, although the answer is still yesterday's
});
