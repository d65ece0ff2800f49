/**
 * A notification on the simulated device. `pending` says what the app opens when the user taps it: "guidance:" for the
 * route guidance, "map:" with an airport for the map packages, or the key of a journey.
 */
export type DeviceNotification = { title: string; body: string; owner: string; pending: string };

/** The simulated device: the settings in the host's panel, and what the panel shows. */
export type DeviceState = {
  /**
   * Platform that is reported to pages when they load. With "android", a native screen shows the transport to the
   * airport, as in the Android app. Otherwise the web page shows it.
   */
  platform: 'desktop' | 'android';
  /**
   * Load level that the user has chosen in the panel, 0 (cool and idle) to 3 (about to be throttled). Null to report
   * the measured level.
   */
  chosenLoad: number | null;
  /** Measured load level. */
  ownLoad: number;
  lowPower: boolean;
  /** Whether another app is in front. */
  background: boolean;
  network: 'online' | 'metered' | 'offline';
  /**
   * Where positions come from: "browser", "off" (location services are switched off), or the id of a simulated track.
   */
  locationSource: string;
  locationPermission: 'ask' | 'precise' | 'approximate' | 'denied';
  notificationPermission: 'ask' | 'granted' | 'denied';
  /** The latest notification, until the user taps it. */
  notification: DeviceNotification | null;
  /** Owner of the journeys that the app showed last: a member's e-mail address, or "" for the guest. */
  tripsOwner: string;
  /**
   * The user's choice whether the app may follow the device's position. It is kept when another page is opened.
   * - `enabled`: the choice.
   * - `told`: false until the page has told the plugin the user's choice for the first time.
   * - `startedAt`: when the simulated traveller starts to move, epoch milliseconds.
   */
  locationSession: { told: boolean; enabled: boolean; startedAt: number };
  statusBar: 'DARK' | 'LIGHT' | 'DEFAULT';
  navigationBar: 'DARK' | 'LIGHT' | 'DEFAULT';
  /** How often the app has made the phone vibrate. */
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

export const isLocationAllowed = ({ locationPermission }: DeviceState): boolean =>
  locationPermission === 'precise' || locationPermission === 'approximate';

export const isInBackground = (page: Window, device: Device): boolean =>
  page.document.hidden || device.state.background;

/** Creates the state of the simulated phone. The app's page and the host's panel share it through local storage. */
export function createDevice({ storage, events }: { storage: Storage; events: EventTarget }) {
  const listeners = new Set<(state: DeviceState) => void>();

  function read(): DeviceState {
    try {
      return { ...INITIAL, ...JSON.parse(storage.getItem(KEY) ?? '{}') };
    } catch {
      return INITIAL; // if the stored state cannot be read, start with a new device
    }
  }
  let state = read();

  function update(next: DeviceState): void {
    state = next;
    for (const listener of [...listeners]) listener(state);
  }

  /** Updates the state after another window has changed it. Without a `key`, that window has cleared the storage. */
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
    /** Calls `listener` after every change of the state. Returns a function that removes the listener. */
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
