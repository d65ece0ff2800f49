/** The simulated device: the settings in the host's panel, and what the panel shows. */
export type DeviceState = {
  /** Reported to pages when they load. On "android", the transport page is drawn natively. */
  platform: 'desktop' | 'android';
  /** Load level from the panel, 0 (cool and idle) to 3 (about to be throttled). Null if the measured level counts. */
  chosenLoad: number | null;
  /** Measured load level. */
  ownLoad: number;
  lowPower: boolean;
  /** Whether another app is in front. */
  background: boolean;
  network: 'online' | 'metered' | 'offline';
  /** "browser", "off" (location services are switched off), or the id of a track or a replay. */
  locationSource: string;
  locationPermission: 'ask' | 'precise' | 'approximate' | 'denied';
  notificationPermission: 'ask' | 'granted' | 'denied';
  /** Latest notification of the journeys, until it is tapped. `pending` says what a tap opens in the app. */
  notification: { title: string; body: string; owner: string; pending: string } | null;
  /** Owner of the journeys that the device's latest page has shown: a member's e-mail address, or "" for the guest. */
  tripsOwner: string;
  /**
   * The location session, which continues when the page changes. `told` is true once the user has answered whether to
   * allow it.
   */
  locationSession: { told: boolean; enabled: boolean; startedAt: number };
  statusBar: 'DARK' | 'LIGHT' | 'DEFAULT';
  navigationBar: 'DARK' | 'LIGHT' | 'DEFAULT';
  haptics: number;
};

const KEY = 'host:device';

const INITIAL: DeviceState = {
  platform: 'desktop',
  chosenLoad: null,
  ownLoad: 0,
  lowPower: false,
  background: false,
  network: 'online',
  locationSource: 'browser',
  locationPermission: 'ask',
  notificationPermission: 'ask',
  notification: null,
  tripsOwner: '',
  locationSession: { told: false, enabled: false, startedAt: 0 },
  statusBar: 'DEFAULT',
  navigationBar: 'DEFAULT',
  haptics: 0,
};

export type Device = ReturnType<typeof createDevice>;

export const loadLevelOf = ({ chosenLoad, ownLoad }: DeviceState): number => chosenLoad ?? ownLoad;

export const isInBackground = (page: Window, device: Device): boolean =>
  page.document.hidden || device.state.background;

/** Creates the state that a page shares with the panel through local storage. */
export function createDevice({ storage, events }: { storage: Storage; events: EventTarget }) {
  const listeners = new Set<(state: DeviceState) => void>();

  function read(): DeviceState {
    try {
      return { ...INITIAL, ...JSON.parse(storage.getItem(KEY) ?? '{}') };
    } catch {
      return INITIAL; // a broken record is replaced by a new device
    }
  }
  let state = read();

  function update(next: DeviceState): void {
    state = next;
    for (const listener of [...listeners]) listener(state);
  }

  const onStorage = (event: Event) => {
    const { key } = event as StorageEvent;
    if (key === KEY || key === null) update(read());
  };
  events.addEventListener('storage', onStorage);

  return {
    get state(): Readonly<DeviceState> {
      return state;
    },
    set(patch: Partial<DeviceState>): void {
      const next = { ...read(), ...patch };
      storage.setItem(KEY, JSON.stringify(next));
      update(next);
    },
    /** Calls `listener` after every change. Returns a function that removes it. */
    subscribe(listener: (state: DeviceState) => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose(): void {
      events.removeEventListener('storage', onStorage);
      listeners.clear();
    },
  };
}
