// @vitest-environment happy-dom
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type AirportAppRuntime, publishRuntime } from '../runtime/runtime-object';
import { airlineBrandFor, loadCachedAirlineBrands, refreshAirlineBrands, tailBadgeMarkup } from './airline-brands';
import { airlineNameDataset, airlineNameOverrides } from './airline-name-tables';
import { airlineTailBadge, chineseAirlineName } from './airline-names';
import { airlineBrands } from './brand-table';

let hidden = false;
Object.defineProperty(document, 'hidden', { configurable: true, get: () => hidden });

const server = vi.fn<typeof fetch>();
const updated = vi.fn();
window.addEventListener('airport-brands-updated', updated);

async function useServerList(airlines: unknown[]) {
  server.mockResolvedValue(Response.json({ airlines }));
  await refreshAirlineBrands();
}

beforeEach(async () => {
  hidden = false;
  publishRuntime({ native: true, foreground: true, fetch: server as typeof fetch } as AirportAppRuntime);
  await useServerList([...airlineBrands]);
  server.mockClear();
  updated.mockClear();
});

test('has complete tables of airlines and their names', () => {
  const count = (table: object) => Object.keys(table).length;
  const artwork = airlineBrands.filter(({ tail }) => tail).length;
  expect([count(airlineNameDataset), count(airlineNameOverrides), airlineBrands.length, artwork]).toEqual([
    145, 20, 79, 43,
  ]);
  for (const { iata, icao, tail_colour, colour } of airlineBrands) {
    expect([iata, icao, tail_colour, colour].join()).toMatch(/^[A-Z\d]{2},[A-Z]{3},#[\da-f]{6},#[\da-f]{6}$/);
    expect(chineseAirlineName({ airline_code: iata })).not.toBe('航空公司未辨識');
  }
});

test.each<[string, object | null, string | undefined, { operator: boolean }?]>([
  ['a callsign', { callsign: 'eva123 ' }, 'BR'],
  ['a registration as callsign, then the flight code', { callsign: 'B18001', code: 'CI100' }, 'CI'],
  ['a designator and a code that disagree', { operator_icao: 'EVA', operator_iata: 'CI' }, undefined],
  ['an unknown designator, whatever the flight code', { callsign: 'XYZ12', code: 'CI100' }, undefined],
  ['a code in lower case', { code: 'br12' }, undefined],
  ['a code with a space', { code: 'BR 12' }, undefined],
  ['an unresolved operator', { operator_status: 'unresolved', operator_iata: 'BR' }, undefined],
  ['no resolved operator where one is asked for', { callsign: 'EVA12', code: 'BR12' }, undefined, { operator: true }],
  ['nothing', null, undefined],
])('finds the airline of %s', (_name, record, iata, options) => {
  expect(airlineBrandFor(record, options)?.iata).toBe(iata);
});

test('names no airline if two share the ICAO code, but finds it by the flight code', async () => {
  await useServerList([
    { iata: 'TR', icao: 'TGW' },
    { iata: 'TT', icao: 'TGW' },
  ]);
  expect(airlineBrandFor({ callsign: 'TGW123' })).toBeNull();
  expect(airlineBrandFor({ flight_code: 'TR123' })?.iata).toBe('TR');
});

test.each<[string, object | null | undefined]>([
  ['長榮航空', { code: 'BR12', airline: 'EVA Air' }],
  ['長榮航空', { callsign: 'EVA12' }],
  ['漢莎航空', { code: 'LH711' }],
  ['欣丰虎航空', { flight_code: 'TT123' }],
  ['中華航空', { code: 'CI 100' }],
  ['中華航空', { airline_zh: ' 中華航空 ' }],
  ['航空公司未辨識', { operator_status: 'unresolved', airline_zh: '中華航空' }],
  ['航空公司未辨識', { code: 'QQ1', airline: 'ピーチ' }],
  ['航空公司未辨識', { airline_code: 'constructor' }],
  ['航空公司未辨識', undefined],
])('returns the name %s for %j', (name, record) => {
  expect(chineseAirlineName(record)).toBe(name);
});

test("prefers the server's name to those of the row", async () => {
  await useServerList([{ iata: 'BR', name_zh: '長榮' }]);
  expect(chineseAirlineName({ code: 'BR1', airline_zh: '立榮' })).toBe('長榮');
});

describe('the tail badge', () => {
  const badge = (markup: string) => {
    document.body.innerHTML = markup;
    return document.querySelector<HTMLElement>('.airline-tail-badge')!;
  };

  test('shows the fin and names the airline, in Chinese if asked', () => {
    const plain = badge(tailBadgeMarkup({ code: 'BR12' }));
    expect([plain.title, plain.querySelector('img')!.alt]).toEqual(['EVA Air · 機尾標誌', 'EVA Air 機尾標誌']);
    const chinese = badge(airlineTailBadge({ code: 'BR12' }));
    expect([chinese.title, chinese.querySelector('img')!.alt]).toEqual(['長榮航空 機尾標誌', '長榮航空 機尾標誌']);
    expect(chinese.className).toBe('airline-tail-badge app-airline-tail');
  });

  test('is a neutral plane without artwork or airline', () => {
    for (const record of [{ code: 'IT200' }, { code: 'QQ1' }, null])
      expect(badge(tailBadgeMarkup(record)).outerHTML).toMatch(/neutral.*aria-hidden="true".*<svg/);
  });

  test("escapes all markup in the server's list", async () => {
    const evil = '"><script>';
    await useServerList([{ iata: 'BR', name: evil, tail: evil, tail_colour: 'red;position:fixed' }]);
    const markup = tailBadgeMarkup({ code: 'BR1' });
    expect(markup).not.toContain('<script');
    expect(markup).not.toContain('position');
  });
});

describe("the server's list of airlines", () => {
  test('replaces all airlines, even if it is empty', async () => {
    await useServerList([{ iata: 'CI' }, { iata: 'BR', enabled: false }]);
    expect([airlineBrandFor({ code: 'CI1' })?.iata, airlineBrandFor({ code: 'BR1' })]).toEqual(['CI', null]);
    await useServerList([]);
    await useServerList([]);
    expect(airlineBrandFor({ code: 'CI1' })).toBeNull();
    expect(updated).toHaveBeenCalledTimes(2);
  });

  test.each<[string, () => Promise<Response>]>([
    ['fails', async () => Response.json({ airlines: [] }, { status: 503 })],
    ['has no list', async () => Response.json({ airlines: {} })],
    ['is null', async () => Response.json(null)],
    ['is no JSON', async () => new Response('<html>')],
    ['never comes', async () => Promise.reject(new Error('offline'))],
  ])('is ignored after %s, and the next one is used', async (_name, answer) => {
    server.mockImplementationOnce(answer);
    await refreshAirlineBrands();
    expect(airlineBrandFor({ code: 'BR1' })?.iata).toBe('BR');
    expect(updated).not.toHaveBeenCalled();
    await useServerList([{ iata: 'CI' }]);
    expect(airlineBrandFor({ code: 'BR1' })).toBeNull();
  });

  test('is first loaded from the device, even if it is empty there', async () => {
    globalThis.airportAppRuntime!.cachedAirlineBrands = () => [];
    await loadCachedAirlineBrands();
    expect(airlineBrandFor({ code: 'BR1' })).toBeNull();
  });

  test('is requested once a minute and when the page becomes visible, but not while the page is hidden', async () => {
    vi.useFakeTimers();
    server.mockImplementation(async () => Response.json({ airlines: [] }));
    const asked = async (ms: number) => {
      await vi.advanceTimersByTimeAsync(ms);
      return server.mock.calls.length;
    };
    void refreshAirlineBrands();
    expect(await asked(179_000)).toBe(3);
    hidden = true;
    document.dispatchEvent(new Event('visibilitychange'));
    expect(await asked(180_000)).toBe(3);
    hidden = false;
    document.dispatchEvent(new Event('visibilitychange'));
    expect(await asked(0)).toBe(4);
    globalThis.airportAppRuntime!.foreground = false;
    expect(await asked(120_000)).toBe(4);
    globalThis.airportAppRuntime!.foreground = true;
    window.dispatchEvent(new Event('pagehide'));
    expect(await asked(120_000)).toBe(4);
    vi.useRealTimers();
  });
});
