import type { GeoPoint } from '../../core/geo-frame';
import { METRES_PER_DEGREE } from '../../flights/geo-helpers';
import type { PositionFix } from '../../runtime/location/device-location';

export const NOW = Date.parse('2026-03-09T10:05:00+08:00');
export const HOSTILE = '<img src=x onerror="alert(1)">站\'&';

const CENTRE = { latitude: 25, longitude: 121.5 };

/** A place so many metres east and north of another. */
export const shifted = (east: number, north: number, from: GeoPoint = CENTRE): GeoPoint => ({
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

/** The runtime's location members, with a switch and a receiver in the test's hand. */
export function createTestLocation(enabled = true) {
  const watches = new Map<number, { success(fix: PositionFix): void; failure?(failure: { code: number }): void }>();
  const listeners = new Set<(state: { enabled: boolean; busy: boolean; error: string }) => void>();
  const state = { enabled, busy: false, error: '' };
  let lastId = 0;
  async function setEnabled(on: boolean): Promise<boolean> {
    if (state.enabled !== on) {
      state.enabled = on;
      for (const listener of [...listeners]) listener(state);
    }
    return on;
  }
  return {
    watches,
    send(fix: PositionFix): void {
      for (const { success } of [...watches.values()]) success(fix);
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
      watchPosition(success: (fix: PositionFix) => void, failure?: (failure: { code: number }) => void): number {
        watches.set(++lastId, { success, failure });
        return lastId;
      },
      clearWatch: (id: number) => void watches.delete(id),
    },
  };
}

/** Sheets then open and close at once. Drawings still move: other tests share this document's classes. */
export const withoutMotion = (): void => void Object.assign(HTMLElement.prototype, { animate: undefined });

export function parsed(markup: string): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = markup;
  return element;
}
