// @vitest-environment happy-dom
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { JourneyFlight } from '../journey-state';
import { createFlightRouteCard, type FlightRouteCard } from './flight-route-card';
import { loadWorld } from './world';

const NOW = Date.parse('2027-03-10T10:00:00+08:00');
const config = { airports: { RCTP: { iata: 'TPE', lat: 25.0777, lon: 121.233 } as never } };
const arrival = { kind: 'arrival', other: 'LAX', code: 'CI 0007', scheduled: '2027-03-10T10:20:00' } as const;
const aircraft = (more = {}) => ({
  id: 'a1',
  callsign: 'CI7',
  latitude: 25.5,
  longitude: 123,
  heading: 250,
  altitude_m: 3210.4,
  observed_at: NOW / 1000 - 5,
  source: '<b>net</b>',
  ...more,
});

let card: FlightRouteCard;
const slot = document.body;
const status = () => slot.querySelector('.app-route-observation')!.textContent;
const plane = () => slot.querySelector('[data-route-plane]')?.getAttribute('transform');

async function open(flight: Partial<JourneyFlight>, answer: () => unknown) {
  const fetcher = vi.fn(async () => Response.json({ aircraft: await answer() }));
  const fetchedAt = new Date(NOW).toISOString();
  card = createFlightRouteCard(slot, {
    flight: { airport: 'RCTP', ...flight },
    verified: true,
    fetchedAt,
    config,
    fetcher,
  });
  await vi.dynamicImportSettled();
  await vi.advanceTimersByTimeAsync(0);
  return fetcher;
}

beforeAll(loadWorld);
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  Object.assign(document.documentElement.dataset, { homePage: 'flights', flightDetail: 'true', contextPage: '' });
});
afterEach(() => {
  card.dispose();
  vi.useRealTimers();
});

const departure = { kind: 'departure', other: 'KNH', code: 'CI7' } as const;
test.each([
  ['a departure ahead', { ...departure, scheduled: '2027-03-10T10:10:00' }, [aircraft()], '航線演示 · 非實際位置', 0],
  [
    'one that has left',
    { ...departure, scheduled: '2027-03-10T10:05:00', remark: '已起飛' },
    [],
    '等待可確認的航機位置',
    1,
  ],
  ['two with one call sign', arrival, [aircraft(), aircraft({ id: 'a2' })], '等待可確認的航機位置', 1],
  ['a report of 60 s ago', arrival, [null, aircraft({ observed_at: NOW / 1000 - 60 })], '等待可確認的航機位置', 1],
  ['an answer that is none', arrival, 'x', '位置暫時無法更新 · 等待實際觀測', 1],
  ['a landed flight', { ...arrival, completed: true }, [aircraft()], '已抵達 · 不再配對飛行位置', 0],
  ['tomorrow', { ...arrival, scheduled: '2027-03-11T01:00:00' }, [aircraft()], '目前沒有可配對的位置資訊', 0],
])('%s', async (_, flight, answer, text, requests) => {
  const fetcher = await open(flight, () => answer);
  expect([status(), fetcher.mock.calls.length]).toEqual([text, requests]);
});

test('moves the aircraft to each report, keeps the last one after a failure and removes it after a minute', async () => {
  const samples = [-110, -64, -19, -5].map((s) => aircraft({ observed_at: NOW / 1000 + s, longitude: 123 - s / 400 }));
  let answer: unknown = [aircraft({ samples })];
  await open(arrival, () => answer);
  expect(status()).toBe('位置觀測 09:59:55 · <b>net</b>');
  expect(slot.textContent).toContain('25.5000° N · 123.0000° E · 高度 3,210 m');
  expect(slot.querySelectorAll('.app-route-observed')).toHaveLength(2); // A gap of 46 s is not bridged.
  const atStart = plane();
  await vi.advanceTimersByTimeAsync(2_000);
  const ring = slot.querySelector('.app-route-observed-target')!;
  expect(plane()).not.toBe(atStart);
  expect(Number.parseFloat(plane()!.slice('translate('.length))).toBeCloseTo(Number(ring.getAttribute('cx')), 1);
  expect(plane()).toContain('rotate(250.0)');

  answer = 'broken';
  await vi.advanceTimersByTimeAsync(43_000);
  expect(status()).toMatch(/^最近觀測 09:59:55/);
  await vi.advanceTimersByTimeAsync(15_000);
  expect([status(), plane()]).toEqual(['位置暫時無法更新 · 等待實際觀測', undefined]);
});

test('keeps the map while it waits for the first response', async () => {
  let arrive: (list: unknown) => void = () => {};
  const awaited = new Promise((resolve) => {
    arrive = resolve;
  });
  const isLoading = () => slot.querySelector('[aria-busy]') !== null;
  const fetcher = await open({ ...departure, scheduled: '2027-03-10T10:10:10' }, () => awaited);
  expect([isLoading(), fetcher.mock.calls.length]).toEqual([false, 0]);
  await vi.advanceTimersByTimeAsync(15_000); // The search for the flight begins now.
  expect([isLoading(), status(), fetcher.mock.calls.length]).toEqual([false, '航線演示 · 非實際位置', 1]);
  arrive([aircraft({ observed_at: NOW / 1000 + 10 })]);
  await vi.advanceTimersByTimeAsync(0);
  expect(status()).toBe('位置觀測 10:00:10 · <b>net</b>');
});

test('draws no line across the map over the Pacific, and requests nothing below another page', async () => {
  const fetcher = await open(arrival, () => []);
  for (const path of slot.querySelectorAll('.app-route-planned, .app-route-land path')) {
    for (const line of path.getAttribute('d')!.split('M').slice(1)) {
      const xs = line.split('L').map(Number.parseFloat);
      expect(
        Math.max(...xs.map((x, index) => Math.abs(x - xs.at(line.endsWith('Z') || index ? index - 1 : 0)!))),
      ).toBeLessThan(40);
    }
  }
  document.documentElement.dataset['contextPage'] = 'transport';
  await vi.advanceTimersByTimeAsync(60_000);
  expect(fetcher).toHaveBeenCalledOnce();
});

test('demonstrates a flight to Europe without spinning, with a pause at the end', async () => {
  const animate = vi.spyOn(Element.prototype, 'animate');
  await open({ ...departure, other: 'LHR', scheduled: '2027-03-10T10:10:00' }, () => []);
  const lap = animate.mock.lastCall![0] as Keyframe[];
  const headings = lap.map(({ transform }) => Number(/rotate\((.+?)deg/.exec(String(transform))![1]));
  const turns = headings.slice(1).map((heading, index) => Math.abs(heading - headings[index]));
  expect(Math.max(...turns)).toBeLessThan(20);
  expect(lap.slice(-2)).toEqual([
    { offset: expect.closeTo(0.8), transform: lap.at(-1)!.transform },
    { offset: 1, transform: lap.at(-1)!.transform },
  ]);
  animate.mockRestore();
});
