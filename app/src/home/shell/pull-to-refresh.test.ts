// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { RefreshOutcome } from '../flights/board';
import { byId, leavePage, openFlightsPage, passTime, respondAfter } from '../flights/flights-page.fixture';
import { bindFlightPullRefresh } from './pull-to-refresh';

afterEach(leavePage);

/**
 * The board's refresh ends with `status`, the search's always with 'partial', so the message also
 * tells which of the two ran.
 */
async function open(status: RefreshOutcome['status'] = 'updated') {
  await openFlightsPage(() => null);
  // This row is itself a button, yet a pull that starts inside it must count, unlike one on the
  // page's controls.
  byId('home-flights').innerHTML = '<button class="home-flight"><b>CI1</b></button>';
  const refreshBoard = vi.fn(async () => ({ status }));
  const refreshSearch = vi.fn(async () => ({ status: 'partial' as const }));
  bindFlightPullRefresh({ refreshBoard, refreshSearch });
  const strip = document.querySelector<HTMLElement>('.app-flight-refresh')!;
  const button = document.querySelector<HTMLButtonElement>('.app-flight-refresh-action')!;
  return { refreshBoard, refreshSearch, strip, button };
}

/** Touches the target, moves by each of these offsets from there, and lifts the finger. */
function drag(target: Element, ...offsets: [number, number][]): void {
  const fire = (name: string, touches: object[]) =>
    target.dispatchEvent(Object.assign(new Event(name, { bubbles: true, cancelable: true }), { touches }));
  // Offsets count from the starting point (100, 200), not from the previous move: [0, 12] and then
  // [0, 134] end at y = 334, not 346.
  const touch = ([x, y]: [number, number]) => [{ identifier: 1, clientX: 100 + x, clientY: 200 + y }];
  fire('touchstart', touch([0, 0]));
  for (const offset of offsets) fire('touchmove', touch(offset));
  if (offsets.length) fire('touchend', []);
}
const row = () => document.querySelector('.home-flight b')!;

// The pull needs more than 120 px, and 134 px is enough. The position at release decides, so
// returning to 40 px cancels it. A first move sideways or upwards rules out a refresh, even if the
// finger then goes 200 px down.
test.each<[string, [number, number][], number]>([
  [
    '120 px',
    [
      [0, 12],
      [0, 120],
    ],
    0,
  ],
  [
    '134 px',
    [
      [0, 12],
      [0, 134],
    ],
    1,
  ],
  [
    '134 px and back',
    [
      [0, 12],
      [0, 134],
      [0, 40],
    ],
    0,
  ],
  [
    'sideways first',
    [
      [20, 5],
      [20, 200],
    ],
    0,
  ],
  [
    'upwards first',
    [
      [0, -9],
      [0, 200],
    ],
    0,
  ],
])('refreshes $2 times after a movement of $0', async (_what, offsets, times) => {
  const { refreshBoard } = await open();
  drag(row(), ...offsets);
  await passTime(0);
  expect(refreshBoard).toHaveBeenCalledTimes(times);
});

test('ignores a pull that starts on a control or below the top of the page', async () => {
  const { refreshBoard, strip, button } = await open();
  // 200 px would be enough on a row, so only the starting element can prevent the refresh here.
  for (const target of [button, byId('national-flight-search'), byId('board-airport')]) drag(target, [0, 12], [0, 200]);
  byId('app-flights-page').scrollTop = 40;
  drag(row(), [0, 12], [0, 200]);
  expect([refreshBoard.mock.calls.length, strip.style.height]).toEqual([0, '0px']);
});

test.each<[RefreshOutcome['status'], string]>([
  ['updated', '航班已更新'],
  ['stale', '來源更新延遲，顯示最近成功班表'],
  ['unavailable', '來源暫無可用班表，稍後自動重試'],
  ['failed', '更新失敗，請確認連線後重試'],
  ['cancelled', '已取消更新'],
])('shows for 1.4 s that the refresh was %s', async (status, words) => {
  const { strip, button, refreshBoard } = await open(status);
  // The delayed answer leaves time to see the busy state before the result.
  refreshBoard.mockImplementation(() => respondAfter(3, () => ({ status })) as Promise<{ status: typeof status }>);
  button.click();
  // This second click comes while the first refresh is still running. The final count of 1 shows
  // that it starts no other.
  button.click();
  expect([strip.textContent, button.disabled]).toEqual(['正在更新航班…', true]);
  await passTime(3);
  expect([strip.textContent, strip.style.height, button.disabled]).toEqual([words, '64px', false]);
  // Slightly longer than the 1.4 s for which the result stays, so the strip has closed again.
  await passTime(1.5);
  expect([strip.style.height, refreshBoard.mock.calls.length]).toEqual(['0px', 1]);
});

test('refreshes the search if there is one, but the board while it shows the full schedule', async () => {
  const { button, strip, refreshBoard, refreshSearch } = await open();
  (byId('national-flight-search') as HTMLInputElement).value = ' CI ';
  button.click();
  await passTime(0);
  expect([strip.textContent, refreshBoard.mock.calls.length]).toEqual(['已更新，部分機場暫時無法連線', 0]);
  // The test leaves the search text in place, so the full schedule must take precedence over it.
  // The search's count stays at 1 from the first click, and the board's rises from 0 to 1.
  byId('app-open-full-schedule').click();
  button.click();
  await passTime(0);
  expect([refreshSearch.mock.calls.length, refreshBoard.mock.calls.length]).toEqual([1, 1]);
});
