// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createDevice } from '../device';
import { createHostClient } from '../host-client';
import { createGuidanceReplay } from './guidance-replay';
import { createLocationSource } from './source';

test("a browser's position is as old on the host's clock as on its own", () => {
  const storage = localStorage;
  const coords = { latitude: 25, longitude: 121, accuracy: 10, speed: null, heading: null };
  const page = Object.assign(Object.create(window), {
    __hostClock: { real: 1000, host: 900_000, speed: 2 },
    navigator: {
      geolocation: { watchPosition: (done: PositionCallback) => done({ coords, timestamp: 1500 } as never) },
    },
  });
  const device = createDevice({ storage, events: window });
  device.set({ locationPermission: 'precise' });
  const guidance = createGuidanceReplay({ host: createHostClient(fetch), storage });
  const report = vi.fn();
  createLocationSource({ page, device, storage, guidance }).watch(report);
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ timestamp: 901_000 }));
});
