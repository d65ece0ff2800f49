import { expect, test } from 'vitest';
import { type CityLightingInput, computeCityLighting, weekdayTowerColours } from './city-lighting';

const at = (time: string) => new Date(`2026-03-02T${time}+08:00`);

test.each<[string, CityLightingInput, Partial<Record<'darkness' | 'street' | 'decorative' | 'hour', number>>]>([
  [
    'a night preview shows eight in the evening',
    { date: at('12:00:00'), altitude: -18, preview: true },
    { hour: 20, darkness: 1, street: 1, decorative: 1 },
  ],
  ['the sun low in a clear sky', { altitude: 2.5 }, { darkness: 0.5 }],
  [
    'full cloud and rain darken earlier',
    { altitude: 5, weather: { status: 'live', cloud_cover: 1, rain: 1 } },
    { darkness: 0.474 },
  ],
  [
    'weather that is not known changes nothing',
    { altitude: 5, weather: { status: 'unavailable', cloud_cover: 1, rain: 1 } },
    { darkness: 0.226 },
  ],
  ['street lamps are dimmed after one', { date: at('03:00:00'), altitude: -30 }, { street: 0.82 }],
  ['decorative light ends at eleven', { date: at('23:00:00'), altitude: -30 }, { decorative: 0 }],
  [
    'lighting switched off leaves the dark',
    { date: at('20:00:00'), altitude: -30, enabled: false },
    { darkness: 1, street: 0, decorative: 0 },
  ],
  ['no input is a day', {}, { darkness: 0, street: 0 }],
])('%s', (_, input, expected) => {
  const state = computeCityLighting(input);
  for (const [key, value] of Object.entries(expected)) expect(state[key as 'street']).toBeCloseTo(value, 3);
});

test('about one home window in seven is lit in the evening, and the weekday is that of Taipei', () => {
  expect(computeCityLighting({ date: at('20:00:00'), altitude: -20 }).windows[0]).toBeCloseTo(0.14);
  const sundayNightInLondon = computeCityLighting({ date: new Date('2026-03-01T20:00:00Z') });
  expect(sundayNightInLondon.towerColor).toBe(weekdayTowerColours[0]);
});
