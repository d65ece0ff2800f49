import { Group, PerspectiveCamera } from 'three';
import { expect, test } from 'vitest';
import { buildAircraftModel } from '../../aircraft/aircraft-model';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { createAircraftLighting } from './lighting';

test.each([
  ['waits at the runway', { departurePlan: {}, groundPlan: { speed: 0, holding: true } }, true],
  ['stands without a plan to leave', {}, false],
])('whether the propellers turn of a parked aircraft that %s', (_, plans, turns) => {
  const lighting = createAircraftLighting({
    camera: new PerspectiveCamera(),
    nightLights: new Group(),
    hasTraffic: false,
    isOnApron: () => false,
    isNight: () => false,
    isLightingEnabled: () => true,
  });
  const object = buildAircraftModel('AT76');
  const parked = { object, flight: {}, syncedAt: 0, groundHold: false, ...plans } as unknown as ParkedAircraft;
  for (let i = 0; i < 100; i++) lighting.updateParked(parked, 0, { dt: 0.1, monotonicS: 0 });
  expect(object.userData.propellerState!.running).toBe(turns);
});
