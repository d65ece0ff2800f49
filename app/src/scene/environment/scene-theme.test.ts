// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyFirstTheme, cachedEnvironment, lightingState, rememberEnvironment, setNight } from './scene-theme';
import { solarPosition } from './solar-position';

const TAOYUAN = { airport: 'RCTP', lat: '25.077', lon: '121.232' };
const isNight = () => document.documentElement.classList.contains('night');

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-20T12:00:00+08:00') });
  sessionStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  setNight(false);
});

test("the sun's position matches published values", () => {
  // Meeus, Astronomical Algorithms, examples 25.a and 28.b: declination -7.785, equation of time 13 min 42.6 s
  const overhead = solarPosition(new Date('1992-10-13T00:00:00Z'), -7.785, 180 - 13.71 / 4);
  expect(overhead.altitude).toBeGreaterThan(89.97);

  // Taipei's longest day: the sun's upper edge touches the horizon at 05:04 and 18:47, in the north-east and north-west
  const rise = solarPosition(new Date('2024-06-21T05:04:00+08:00'), 25.04, 121.51);
  const set = solarPosition(new Date('2024-06-21T18:47:00+08:00'), 25.04, 121.51);
  for (const { altitude } of [rise, set]) expect(Math.abs(altitude + 0.83)).toBeLessThan(0.2);
  expect(rise.azimuth).toBeCloseTo(63.5, 0);
  expect(set.azimuth).toBeCloseTo(296.5, 0);
});

const WORST = { cloud_cover: 1, rain: 1, visibility_m: 2500 };
test.each([
  ['clear sky', { status: 'live', cloud_cover: 0.3, rain: 0, visibility_m: 10_000 }, 6, 0.036],
  ['heavy rain', { ...WORST, status: 'stale', visibility_m: 10_000 }, 18, 0.26],
  ['heavy rain and mist', { ...WORST, status: 'live' }, 21, 0.26],
  ['a report that is too old', { ...WORST, status: 'unavailable' }, 6, 0],
])('the lamps are switched on earlier in bad weather: %s', (_, weather, switchAltitude, weatherDimming) => {
  const state = lightingState(switchAltitude, weather);
  expect(state.switchAltitude).toBeCloseTo(switchAltitude);
  expect(state.weatherDimming).toBeCloseTo(weatherDimming);
  expect(state.night).toBe(true);
  expect(lightingState(switchAltitude + 0.01, weather).night).toBe(false);
});

test('a page opens in the light of the stored weather, unless that is too old', () => {
  applyFirstTheme(TAOYUAN);
  expect(isNight()).toBe(false);

  // The device's clock is ten hours behind the server's. By the device's time it would be night.
  rememberEnvironment('RCTP', { server_time: '2026-03-20T22:00:00+08:00' });
  vi.advanceTimersByTime(299_000);
  applyFirstTheme(TAOYUAN);
  expect(isNight()).toBe(true);

  vi.advanceTimersByTime(2000);
  expect(cachedEnvironment('RCTP')).toBeNull();
  applyFirstTheme(TAOYUAN);
  expect(isNight()).toBe(false);

  rememberEnvironment('RCTP', { server_time: 'soon' });
  expect(cachedEnvironment('RCTP')).toBeNull();
  sessionStorage.setItem('airport-environment:RCTP', '{broken');
  expect(cachedEnvironment('RCTP')).toBeNull();
});

test("the app's appearance setting overrides the sun", () => {
  vi.stubGlobal('airportAppAppearance', { resolveNight: () => false });
  setNight(true);
  expect(isNight()).toBe(false);
});
