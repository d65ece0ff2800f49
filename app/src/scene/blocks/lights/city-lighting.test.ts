/*
 * Checks the computed lighting against fixed times, sun altitudes and weather. Each table row
 * lists only the values that it is about, and two separate checks cover lit windows and the
 * weekday.
 */
import { expect, test } from 'vitest';
import { type CityLightingInput, computeCityLighting, weekdayTowerColours } from './city-lighting';

/**
 * The explicit offset makes these Taipei clock times, whatever the time zone of the machine.
 */
const at = (time: string) => new Date(`2026-03-02T${time}+08:00`);

// At altitude 5, full clouds and rain raise the upper dusk limit from 9° by 0.4 × 6 + 2 = 4.4° to
// 13.4°, so darkness grows from 0.226 to 0.474.
test.each<[string, CityLightingInput, Partial<Record<'darkness' | 'street' | 'decorative' | 'hour', number>>]>([
  [
    'shows 20:00 in the night preview',
    { date: at('12:00:00'), altitude: -18, preview: true },
    { hour: 20, darkness: 1, street: 1, decorative: 1 },
  ],
  ['is half dark when the sun is low in a clear sky', { altitude: 2.5 }, { darkness: 0.5 }],
  [
    'gets dark earlier with clouds and rain',
    { altitude: 5, weather: { status: 'live', cloud_cover: 1, rain: 1 } },
    { darkness: 0.474 },
  ],
  [
    'ignores unavailable weather',
    { altitude: 5, weather: { status: 'unavailable', cloud_cover: 1, rain: 1 } },
    { darkness: 0.226 },
  ],
  ['dims street lamps after 1:00', { date: at('03:00:00'), altitude: -30 }, { street: 0.82 }],
  ['turns decorative lights off at 23:00', { date: at('23:00:00'), altitude: -30 }, { decorative: 0 }],
  [
    'stays dark when the lighting is off',
    { date: at('20:00:00'), altitude: -30, enabled: false },
    { darkness: 1, street: 0, decorative: 0 },
  ],
  ['defaults to daylight', {}, { darkness: 0, street: 0 }],
])('%s', (_, input, expected) => {
  const state = computeCityLighting(input);
  for (const [key, value] of Object.entries(expected)) expect(state[key as 'street']).toBeCloseTo(value, 3);
});

test('lights 14 % of the windows of homes in the evening, and uses the weekday in Taipei', () => {
  expect(computeCityLighting({ date: at('20:00:00'), altitude: -20 }).windows[0]).toBeCloseTo(0.14);
  // This is 04:00 on Monday in Taipei, so the colour must be the first one, not Sunday's.
  const sundayNightInLondon = computeCityLighting({ date: new Date('2026-03-01T20:00:00Z') });
  expect(sundayNightInLondon.towerColor).toBe(weekdayTowerColours[0]);
});
