// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AirportInfo } from '../../runtime/app-config';
import { setPageVisible } from '../../runtime/page/page-visibility.fixture';
import { renderFlightBoard } from '../page/flight-board-markup';
import { bindFlightAirportDirectory, restoreBoardAirport } from './directory';

const REMEMBERED = 'airport-app-flight-airport-v1';
const tainan = { icao: 'RCNN', iata: 'TNN', short_name: 'Tainan', available: true };
let answers: unknown[];
let asked: number;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.useFakeTimers();
  localStorage.clear();
  document.body.innerHTML = renderFlightBoard();
  answers = [];
  asked = 0;
});
afterEach(() => {
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
});

const select = () => document.getElementById('board-airport') as HTMLSelectElement;
const groups = () => [...select().querySelectorAll('optgroup')].map((group) => group.children.length);

function bind() {
  const taoyuan = { icao: 'RCTP', iata: 'TPE', short_name: '桃園機場' };
  const registry: Record<string, Partial<AirportInfo>> = { RCTP: taoyuan };
  const airports: Partial<AirportInfo>[] = [taoyuan];
  const codes = ['RCTP'];
  const fetcher = async () => {
    asked += 1;
    return Response.json(answers.shift());
  };
  bindFlightAirportDirectory({ registry, codes, airports, select: select(), fetcher });
  return { registry, airports, codes };
}

test.each<[string, unknown]>([
  ['an airport that is never opened', { ...tainan, icao: 'RCWA' }],
  ['an airport abroad', { ...tainan, icao: 'RJTT' }],
  ['"true" in words', { ...tainan, available: 'true' }],
  ['a code in small letters', { ...tainan, iata: 'tnn' }],
  ['no name', { ...tainan, short_name: ' ' }],
  ['a name of 31 characters', { ...tainan, short_name: 'x'.repeat(31) }],
  ['nothing at all', null],
])('skips only an entry with %s', async (_fault, entry) => {
  answers = [{ airports: [entry] }, { airports: [entry, { ...tainan, icao: 'RCYU', iata: 'HUN' }] }];
  const { codes } = bind();
  await vi.advanceTimersByTimeAsync(0);
  expect([codes, groups()]).toEqual([['RCTP'], [4, 13]]);
  await vi.advanceTimersByTimeAsync(120_000);
  expect([codes, groups()]).toEqual([
    ['RCTP', 'RCYU'],
    [5, 12],
  ]);
});

test('adds an opened airport to all lists, then stops asking', async () => {
  answers = [{ airports: [] }, { airports: [] }, { airports: [tainan] }];
  const { registry, airports, codes } = bind();
  const changes = vi.fn();
  document.addEventListener('airport-flight-directory-change', changes);
  await vi.advanceTimersByTimeAsync(30_000);
  setPageVisible(false);
  await vi.advanceTimersByTimeAsync(240_000);
  expect(asked).toBe(1);
  setPageVisible(true);
  await vi.advanceTimersByTimeAsync(600_000);
  expect([asked, changes.mock.calls.length]).toEqual([3, 1]);
  const opened = { icao: 'RCNN', iata: 'TNN', short_name: '臺南機場' };
  expect([registry['RCNN'], airports[1], codes]).toEqual([opened, opened, ['RCTP', 'RCNN']]);
  const option = select().querySelector<HTMLOptionElement>('[value="RCNN"]')!;
  expect([option.disabled, option.textContent, option.dataset['name']]).toEqual([false, '臺南機場 · TNN', '臺南機場']);
});

test('opens airports soon after the server is available again', async () => {
  const { codes } = bind(); // all requests fail
  await vi.advanceTimersByTimeAsync(245_000);
  answers = [{ airports: [tainan] }];
  await vi.advanceTimersByTimeAsync(75_000);
  expect(codes).toEqual(['RCTP', 'RCNN']);
});

test.each([
  [null, 'RCTP'],
  ['RCKH', 'RCKH'],
  ['RCNN', 'RCTP'],
  ['RJTT', 'RCTP'],
])('starts the board, with %j stored, on %s', (remembered, shown) => {
  if (remembered) localStorage.setItem(REMEMBERED, remembered);
  restoreBoardAirport(select());
  expect(select().value).toBe(shown);
});

test('selects the stored airport when it opens, unless the user has chosen another one', async () => {
  localStorage.setItem(REMEMBERED, 'RCNN');
  answers = [{ airports: [tainan] }];
  restoreBoardAirport(select());
  const chosen = vi.fn();
  document.addEventListener('change', chosen);
  bind();
  await vi.advanceTimersByTimeAsync(0);
  expect([select().value, chosen.mock.calls.length]).toEqual(['RCNN', 1]);

  select().value = 'RCSS';
  select().dispatchEvent(new Event('change', { bubbles: true }));
  expect(localStorage.getItem(REMEMBERED)).toBe('RCSS');
  document.dispatchEvent(new Event('airport-flight-directory-change'));
  expect(select().value).toBe('RCSS');
});
