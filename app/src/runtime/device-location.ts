// Not built yet: the device's position. Location stays off, and a watch says so.

export type PositionFix = {
  coords: {
    latitude: number;
    longitude: number;
    accuracy: number;
    speed?: number | null;
    heading?: number | null;
    accuracyAuthorization?: string;
  };
  timestamp: number;
};

export type LocationSwitchState = { enabled: boolean; busy: boolean; error: string };

export type LocationSettings = {
  readonly state: LocationSwitchState;
  subscribe(listener: (state: LocationSwitchState) => void): () => void;
  requestTracking(): Promise<{ confirmed: boolean; enabled: boolean }>;
  requestGuidanceTracking(): Promise<boolean>;
  setEnabled(on: boolean): Promise<boolean>;
  permissionDenied(): void;
};

/** 1: denied or switched off, 2: position unavailable, 3: time-out. */
export type PositionFailure = { code: number };

export type AppGeolocation = {
  watchPosition(
    success: (fix: PositionFix) => void,
    failure?: (failure: PositionFailure) => void,
    options?: { timeout?: number; enableHighAccuracy?: boolean; maximumAge?: number },
  ): number;
  clearWatch(id: number): void;
};

const OFF: LocationSwitchState = { enabled: false, busy: false, error: '' };

const settings: LocationSettings = {
  state: OFF,
  subscribe(listener) {
    listener(OFF);
    return () => {};
  },
  requestTracking: async () => ({ confirmed: false, enabled: false }),
  requestGuidanceTracking: async () => false,
  setEnabled: async () => false,
  permissionDenied() {},
};

export const getLocationSettings = (): LocationSettings => settings;

export function createGeolocation(): AppGeolocation {
  return {
    watchPosition(_success, failure) {
      queueMicrotask(() => failure?.({ code: 1 }));
      return 0;
    },
    clearWatch() {},
  };
}

/** Puts the switch for the device's position into the settings of the home page. */
export function mountLocationSetting(): void {}
