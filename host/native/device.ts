/** The device that the desktop plays: what a person sets in the host's panel, and what the panel shows of it. */
export type DeviceState = {
  /** What pages are told when they load. As "android" the transport page is drawn natively. */
  platform: 'desktop' | 'android';
  /** 0 (cool and idle) to 3 (about to be throttled), as somebody has chosen it; null leaves it to the device. */
  chosenLoad: number | null;
  /** The same as the device tells it by itself. */
  ownLoad: number;
  lowPower: boolean;
  /** Another app is in front. */
  background: boolean;
  network: 'online' | 'metered' | 'offline';
  /** "browser", "off" (the device's location service is switched off), or the id of a track or a replay. */
  locationSource: string;
  locationPermission: 'ask' | 'precise' | 'approximate' | 'denied';
  notificationPermission: 'ask' | 'granted' | 'denied';
  /** The latest notification of trips, until it is tapped. `pending` is what it asks the app to open. */
  notification: { title: string; body: string; owner: string; pending: string } | null;
  /** Whose trips a page of this device showed last: a member's e-mail, or "" for the guest. */
  tripsOwner: string;
  /** The running location session, as the system notice shows it; survives changes of page. */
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

/** One device for the page and the panel beside it: they share it through local storage. */
export function createDevice({ storage, events }: { storage: Storage; events: EventTarget }) {
  const listeners = new Set<(state: DeviceState) => void>();

  function read(): DeviceState {
    try {
      return { ...INITIAL, ...JSON.parse(storage.getItem(KEY) ?? '{}') };
    } catch {
      return INITIAL; // a broken record is a new device
    }
  }
  let state = read();

  function changed(next: DeviceState): void {
    state = next;
    for (const listener of [...listeners]) listener(state);
  }

  const onStorage = (event: Event) => {
    const { key } = event as StorageEvent;
    if (key === KEY || key === null) changed(read());
  };
  events.addEventListener('storage', onStorage);

  return {
    get state(): Readonly<DeviceState> {
      return state;
    },
    set(patch: Partial<DeviceState>): void {
      const next = { ...read(), ...patch };
      storage.setItem(KEY, JSON.stringify(next));
      changed(next);
    },
    /** Called on every change, not at once. */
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
