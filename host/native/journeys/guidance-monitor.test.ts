// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { createDevice } from '../device';
import { openStorage } from '../storage';
import { createGuidanceMonitor } from './guidance-monitor';

test('stops watching the position if the location session ends while the watch begins', () => {
  const device = createDevice({ storage: openStorage(() => window.localStorage), events: window });
  const setSession = (enabled: boolean) => device.set({ locationSession: { told: true, enabled, startedAt: 0 } });
  device.set({ background: true });
  setSession(true);
  const stop = vi.fn();
  const watch = vi.fn(() => {
    setSession(false);
    return stop;
  });
  const monitor = createGuidanceMonitor({
    page: window,
    device,
    source: { watch },
    onNotice: () => undefined,
    onBoarding: () => undefined,
  });
  monitor.update({ active: true });
  expect(watch).toHaveBeenCalledOnce();
  expect(stop).toHaveBeenCalledOnce();
});
