import { vi } from 'vitest';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import type { AirportInfo } from '../../runtime/app-config';
import type { AirportAppRuntime } from '../../runtime/runtime-object';
import { insertPackageMarkup } from '../packages/wiring';
import { renderHomePage } from '../page/home-page';
import { createHomeNavigation } from '../shell/navigation';

const NOON = Date.parse('2026-03-09T12:00:00+08:00');
export const BEFORE_MIDNIGHT = Date.parse('2026-03-09T23:59:40+08:00');
const DAY = '2026-03-09';

const airport = (icao: string, iata: string, short_name: string) => ({ icao, iata, short_name }) as AirportInfo;
export const AIRPORTS = [
  airport('RCTP', 'TPE', '桃園機場'),
  airport('RCSS', 'TSA', '松山機場'),
  airport('RCKH', 'KHH', '高雄機場'),
  airport('RCMQ', 'RMQ', '臺中機場'),
];

export const flight = (code: string, clock: string, fields: ScheduleRow = {}): ScheduleRow => ({
  service_id: code,
  code,
  kind: 'departure',
  date: DAY,
  scheduled: `${DAY}T${clock}:00`,
  other: 'NRT',
  other_name: '東京成田',
  remark: '準時ON TIME',
  ...fields,
});

export const board = (icao: string, services: ScheduleRow[], fields: Partial<SchedulePayload> = {}) => ({
  airport: icao,
  status: 'live',
  fetched_at: new Date(Date.now()).toISOString(),
  service_date: DAY,
  services,
  ...fields,
});

/** Resolves with the answer after a delay. */
export const respondAfter = (seconds: number, answer: () => unknown) =>
  new Promise((resolve) => setTimeout(() => resolve(answer()), seconds * 1000));

export type Answer = (icao: string) => unknown;

/** Opens the app with its shell but without features, with fake timers. */
export async function openFlightsPage(answer: Answer, { hash = '#flights', now = NOON } = {}) {
  vi.useFakeTimers({ now });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  for (const name of document.documentElement.getAttributeNames()) document.documentElement.removeAttribute(name);
  localStorage.clear();
  document.body.innerHTML = /<body[^>]*>([\s\S]*)<script type="module"/.exec(renderHomePage())![1]!;
  insertPackageMarkup();

  /** Each request, as seconds since the page was opened and the code of the airport. */
  const asked: [number, string][] = [];
  const server = { answer };
  const fetcher = async (address: string, { signal }: RequestInit = {}) => {
    const icao = new URL(address, 'https://app.invalid').searchParams.get('airport')!;
    asked.push([(Date.now() - now) / 1000, icao]);
    const aborted = new Promise((_, reject) => {
      signal?.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')));
    });
    return Response.json(await Promise.race([server.answer(icao), aborted]));
  };
  globalThis.airportAppRuntime = {
    native: true,
    foreground: true,
    flightAirportCodes: AIRPORTS.map(({ icao }) => icao),
    fetch: fetcher as typeof fetch,
  } as AirportAppRuntime;
  const navigation = await createHomeNavigation({
    airports: Object.fromEntries(AIRPORTS.map((one) => [one.icao, one])),
    codes: AIRPORTS.map(({ icao }) => icao),
    location: { hash, pathname: '/' },
    history: { replaceState() {} },
    app: { addListener: (async () => ({ remove: async () => {} })) as never },
  });
  return { navigation, asked, server };
}

export const passTime = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
export const byId = (id: string) => document.getElementById(id)!;
export const texts = (selector: string) => [...document.querySelectorAll(selector)].map((one) => one.textContent);

export function choose(id: string, value: string): void {
  const select = byId(id) as HTMLSelectElement;
  select.value = value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

export function leavePage(): void {
  window.dispatchEvent(new Event('pagehide'));
  vi.useRealTimers();
  vi.restoreAllMocks();
}
