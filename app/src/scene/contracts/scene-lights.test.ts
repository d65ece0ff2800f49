import { expect, test } from 'vitest';
import { createSceneLights } from './scene-lights';

test('a function that is added late gets the present light at once, and then every change', () => {
  const { lights, setCityLightingState, night } = createSceneLights();
  setCityLightingState({ altitude: 2, night: true });
  const told: [night: boolean, street: number][] = [];
  lights.add((light) => told.push([light.night, Math.round(light.street)]));
  night(false);
  setCityLightingState({ altitude: -18, enabled: false });
  night(true);
  const [first, ...later] = told;
  expect(first![0]).toBe(true);
  expect(later).toEqual([[false, 0], [false, 0], [true, 1]]); // biome-ignore format: short
});
