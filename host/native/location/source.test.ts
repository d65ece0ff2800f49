// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createDevice } from '../device';
import { createHostClient } from '../host-client';
import { createGuidanceReplay } from './guidance-replay';
import { createLocationSource } from './source';

test("repeats a browser's position like a phone, with the host's time, until it is lost", () => {
  // Fake timers must come first: `page` below copies the current `setInterval`, and the source
  // takes `Date.now` as its clock when it is created.
  vi.useFakeTimers({ now: 900_000 });
  const storage = localStorage;
  const watchPosition = vi.fn<Geolocation['watchPosition']>();
  const page = Object.assign(Object.create(window), {
    setInterval,
    clearInterval,
    navigator: { geolocation: { watchPosition, clearWatch: vi.fn() } },
  });
  const device = createDevice({ storage, events: window });
  device.set({ locationPermission: 'precise' });
  const guidanceReplay = createGuidanceReplay({ host: createHostClient(fetch), storage });
  const report = vi.fn();
  const stop = createLocationSource({ page, device, storage, guidanceReplay }).watch(report);
  const [onPlace, onError] = watchPosition.mock.calls[0];

  onPlace({ coords: { latitude: 25, longitude: 121, accuracy: 10 }, timestamp: 1500 } as never);
  vi.advanceTimersByTime(30_000);
  // The source repeats the fix every 1000 ms and stamps it with its own clock, so 900,000 + 30,000
  // gives 930,000, not the browser's 1500.
  expect(report).toHaveBeenLastCalledWith({
    timestamp: 930_000,
    coords: expect.objectContaining({ latitude: 25, longitude: 121 }),
  });
  // An error clears the stored coordinates. The ticks of the next 30 seconds then report nothing,
  // which leaves the error as the last call.
  onError?.({ code: 2 } as never);
  vi.advanceTimersByTime(30_000);
  expect(report).toHaveBeenLastCalledWith({ error: 2 });
  stop();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
