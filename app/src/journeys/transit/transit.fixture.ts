import type { GeoPoint } from '../../core/geo-frame';
import { METRES_PER_DEGREE } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';
import { isAppForeground } from '../../runtime/page/page-visibility';

export const NOW = Date.parse('2026-03-09T10:05:00+08:00');
export const HOSTILE = '<img src=x onerror="alert(1)">站\'&';

const CENTRE = { latitude: 25, longitude: 121.5 };

/** A position at a distance in metres east and north of another. */
export const offsetGeoPoint = (east: number, north: number, from: GeoPoint = CENTRE): GeoPoint => ({
  latitude: from.latitude + north / METRES_PER_DEGREE,
  longitude: from.longitude + east / (METRES_PER_DEGREE * Math.cos((from.latitude * Math.PI) / 180)),
});

export const fixAt = (
  { latitude, longitude }: GeoPoint,
  more: Partial<PositionFix['coords']> = {},
  timestamp = Date.now(),
): PositionFix => ({
  coords: { latitude, longitude, accuracy: 10, ...more },
  timestamp,
});

/** A fake location service with a switch and positions that the test sends. */
export function createTestLocation(enabled = true) {
  type Watch = { success(fix: PositionFix): void; failure?(failure: { code: number }): void; timeoutMs: number };
  const watches = new Map<number, Watch>();
  const timers = new Map<number, ReturnType<typeof setTimeout>>();
  const listeners = new Set<(state: { enabled: boolean; busy: boolean; error: string }) => void>();
  const state = { enabled, busy: false, error: '' };
  let lastId = 0;
  function arm(id: number): void {
    clearTimeout(timers.get(id));
    const { timeoutMs, failure } = watches.get(id)!;
    timers.set(
      id,
      setTimeout(() => device.timesOut && isAppForeground() && failure?.({ code: 3 }), timeoutMs),
    );
  }
  async function setEnabled(on: boolean): Promise<boolean> {
    if (state.enabled !== on) {
      state.enabled = on;
      for (const listener of [...listeners]) listener(state);
    }
    return on;
  }
  const device = {
    watches,
    /** Whether a watch fails after a while without a position, as in a browser. */
    timesOut: false,
    send(fix: PositionFix): void {
      for (const [id, { success }] of [...watches]) {
        if (!watches.has(id)) continue; // Removed while another watch was handled.
        arm(id);
        success(fix);
      }
    },
    location: {
      state,
      setEnabled,
      subscribe(listener: (now: typeof state) => void) {
        listeners.add(listener);
        listener(state);
        return () => void listeners.delete(listener);
      },
      requestTracking: async () => ({ confirmed: true, enabled: await setEnabled(true) }),
      requestGuidanceTracking: () => setEnabled(true),
      permissionDenied() {},
    },
    geolocation: {
      watchPosition(success: Watch['success'], failure?: Watch['failure'], { timeout = 10_000 } = {}): number {
        watches.set(++lastId, { success, failure, timeoutMs: timeout });
        arm(lastId);
        return lastId;
      },
      clearWatch(id: number): void {
        clearTimeout(timers.get(id));
        watches.delete(id);
      },
    },
  };
  return device;
}

/**
 * Makes dialogs open and close at once. Drawings still move, because other tests share the classes of this document.
 */
export const withoutMotion = (): void => void Object.assign(HTMLElement.prototype, { animate: undefined });

export function parsed(markup: string): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = markup;
  return element;
}
