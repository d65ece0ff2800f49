// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { normalizeWeather, windText, windVector } from './weather';
import { renderWeatherIcon, weatherIconKind } from './weather-icon';

const NOW = new Date('2026-03-20T04:00:00Z');
const minutesAgo = (minutes: number) => new Date(NOW.getTime() - minutes * 60_000).toISOString();
const REPORT = {
  station: 'RCTP',
  status: 'live',
  observed_at: minutesAgo(10),
  temperature: 21,
  visibility_m: 8000,
  wind_kmh: 18,
  wind_direction: 240,
  cloud_cover: 0.4,
  rain: 0,
  description: '多雲',
};
const read = (change: object) => normalizeWeather({ ...REPORT, ...change }, NOW, 'RCTP');

test.each([
  [-20, 'unavailable'],
  [-10, 'live'],
  [90, 'live'],
  [100, 'stale'],
  [360, 'stale'],
  [400, 'unavailable'],
])('a report that is %i minutes old is %s, whatever status the server sends', (age, status) => {
  expect(read({ observed_at: minutesAgo(age), status: 'stale' }).status).toBe(status);
});

test('invalid values and reports of other stations are ignored', () => {
  const absurd = read({ temperature: 1e308, wind_kmh: 1e308, raw_metar: 'METAR '.repeat(1000) });
  expect(absurd).toMatchObject({ temperature: null, wind_kmh: null, raw_metar: '' });
  const broken = read({ temperature: '21', visibility_m: -1, wind_direction: 400, cloud_cover: Infinity, rain: 2 });
  expect(broken).toMatchObject({
    temperature: null,
    visibility_m: null,
    wind_direction: null,
    rain: 0,
    status: 'live',
  });
  expect(read({ station: 'RCSS' })).toMatchObject({ station: 'RCTP', status: 'unavailable', observed_at: null });
  expect(read({ observed_at: 'today' })).toMatchObject({ status: 'unavailable', observed_at: null });
});

test.each([
  [{ wind_direction_range: [200, 280] }, '240°（200–280°變動） · 18 km/h'],
  [{ wind_direction_range: [200, 999] }, '240° · 18 km/h'],
  [{ wind_direction: 'VRB', wind_kmh: 6 }, '不定風向 · 6 km/h'],
  [{ wind_kmh: 0 }, '靜風 · 0 km/h'],
  [{ wind_direction: null }, '風向未提供 · 18 km/h'],
  [{ wind_kmh: null }, '風速未提供'],
  [{ station: 'RCKH' }, '—'],
])('wind is described in words: %j', (change, text) => {
  expect(windText(read(change))).toBe(text);
});

test('the wind vector points to where the wind comes from, in scene axes', () => {
  const { x, z, speed } = windVector(read({ wind_direction: 90 }), 90); // +x is east, +z south
  expect([x, z, speed]).toEqual([expect.closeTo(1), expect.closeTo(0), 18]);
  expect(windVector(read({ wind_direction: 180 }), 90).z).toBeCloseTo(1);
  expect(windVector(read({ wind_direction: 'VRB' }), 90).speed).toBe(0);
});

test.each([
  [{ description: '雷雨' }, 'storm'],
  [{ description: '短暫陣雨' }, 'rain'],
  [{ description: '陰', rain: 0.2 }, 'rain'],
  [{ description: '霾' }, 'fog'],
  [{ description: '' }, 'partial'],
  [{ description: '', cloud_cover: 0.7 }, 'cloud'],
  [{ description: '晴', cloud_cover: 0 }, 'moon'],
  [{ description: '', cloud_cover: null }, 'unknown'],
  [{ status: 'unavailable' }, 'unknown'],
])('the icon shows the worst part of the weather: %j', (change, kind) => {
  expect(weatherIconKind(read(change), true)).toBe(kind);
});

test("markup in a station's text is escaped", () => {
  const element = document.createElement('span');
  renderWeatherIcon(element, read({ description: '晴"><img src=x>' }), { suffix: ' 21°C' });
  expect(element.querySelector('img')).toBeNull();
  expect(element.querySelector('svg')?.getAttribute('aria-label')).toBe('晴"><img src=x>');
  expect(element.textContent).toMatch(/ 21°C$/);
});

test('the icon for a cloudy night has no sun', () => {
  const [day, night] = [false, true].map((night) => {
    const element = document.createElement('span');
    renderWeatherIcon(element, read({ description: '多雲' }), { night });
    return element.innerHTML;
  });
  expect([day, night].map((icon) => icon.includes('#d9a431'))).toEqual([true, false]);
});
