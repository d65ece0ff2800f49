import { type PluginEvents, registerPlugin } from '../native/native-bridge';
import { MapPackages, type MapPackagesPlugin } from '../packages/map-packages';
import { isAppForeground, onVisibilityChange } from '../page/page-visibility';
import { readStored, writeStored } from '../settings/storage';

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
  /** The listener is called at once and on every change. */
  subscribe(listener: (state: LocationSwitchState) => void): () => void;
  /** Asks the user first unless tracking is already on. */
  requestTracking(): Promise<{ confirmed: boolean; enabled: boolean }>;
  /** For recognising stations, which needs the precise position. */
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

/** A fix, a failure, or the news that the user ended the session from the system's notice. */
type PositionEvent = Partial<PositionFix> & { error?: number; session_enabled?: boolean };

/** The native location session, which goes on while pages change and the screen is locked. */
export type AppLocationPlugin = PluginEvents<{ position: PositionEvent }> & {
  setEnabled(options: { enabled: boolean }): Promise<{ error?: number } | undefined>;
  status(): Promise<{
    initialized: boolean;
    enabled: boolean;
    background: boolean;
    position?: PositionFix;
    error?: number;
  }>;
};

type Permissions = { location: string; coarseLocation: string };
export type LocationPermissionPlugin = {
  checkPermissions(): Promise<Permissions>;
  requestPermissions(options: { permissions: ['location'] }): Promise<Permissions>;
};

const appLocation = registerPlugin<AppLocationPlugin>('AppLocation');
const permissionService = registerPlugin<LocationPermissionPlugin>('Geolocation');

const ENABLED_KEY = 'airport-app-location-enabled-v1';
const PERMISSION_DENIED = 1;
const DENIED = '未允許位置存取，請在 Android 的 App 權限設定中允許定位。';
const SESSION_FAILED = '無法開始持續定位，請回到 App 檢查位置權限。';
const NOT_PRECISE = '自動辨識車站需要精確位置，請開啟精確定位或使用手動修正。';
const NOT_ENABLED = '無法開啟定位，請確認裝置定位服務及 App 權限。';
const ERROR_TEXTS: Readonly<Record<string, string>> = {
  'OS-PLUG-GLOC-0003': DENIED,
  'OS-PLUG-GLOC-0007': '裝置定位服務已關閉，請開啟 Android 定位服務後重試。',
};

export type LocationSettingsOptions = {
  plugin?: AppLocationPlugin;
  permissions?: LocationPermissionPlugin;
  maps?: Pick<MapPackagesPlugin, 'confirmLocationTracking' | 'confirmRailGuidanceTracking'>;
};

/** The device's location switch: what the user chose, kept in step with the native session. */
export function createLocationSettings({
  plugin = appLocation,
  permissions = permissionService,
  maps = MapPackages,
}: LocationSettingsOptions = {}): LocationSettings {
  const listeners = new Set<(state: LocationSwitchState) => void>();
  let state: LocationSwitchState = { enabled: readStored(ENABLED_KEY) === 'true', busy: false, error: '' };
  let generation = 0; // an answer that belongs to an older one changes nothing
  let enabling: Promise<boolean> | undefined;
  let asking: Promise<{ confirmed: boolean; enabled: boolean }> | undefined;

  function change(next: Partial<LocationSwitchState>): void {
    const { enabled } = state;
    state = { ...state, ...next };
    if (state.enabled !== enabled) writeStored(ENABLED_KEY, String(state.enabled));
    for (const listener of [...listeners]) listener({ ...state });
  }

  function supersede(): void {
    generation += 1;
    enabling = undefined;
    asking = undefined;
  }

  function switchOff(error = ''): void {
    supersede();
    change({ enabled: false, busy: false, error });
  }

  async function tellPlugin(): Promise<void> {
    const current = generation;
    const { enabled } = state;
    try {
      const answer = await plugin.setEnabled({ enabled });
      if (current === generation && enabled && answer?.error === PERMISSION_DENIED) permissionDenied();
    } catch (cause) {
      console.warn('The location session did not follow the switch', cause);
      if (current === generation && enabled) switchOff(SESSION_FAILED);
    }
  }

  async function isPermitted(): Promise<boolean> {
    const isGranted = (answer: Permissions) => answer.location === 'granted' || answer.coarseLocation === 'granted';
    return (
      isGranted(await permissions.checkPermissions()) ||
      isGranted(await permissions.requestPermissions({ permissions: ['location'] }))
    );
  }

  async function requestPermission(): Promise<boolean> {
    const current = ++generation;
    change({ busy: true, error: '' });
    try {
      const permitted = await isPermitted();
      if (current !== generation) return state.enabled;
      if (permitted) {
        change({ enabled: true });
        await tellPlugin();
      } else switchOff(DENIED);
    } catch (cause) {
      console.warn('Location could not be switched on', cause);
      if (current === generation) switchOff(errorText(cause));
    }
    if (current === generation) {
      enabling = undefined;
      change({ busy: false });
    }
    return state.enabled;
  }

  async function enable(): Promise<boolean> {
    if (enabling) return enabling;
    if (!state.enabled) return (enabling = requestPermission());
    await tellPlugin();
    return state.enabled;
  }

  async function askAndEnable(): Promise<{ confirmed: boolean; enabled: boolean }> {
    const current = generation;
    try {
      const { confirmed } = await maps.confirmLocationTracking();
      if (!confirmed) return { confirmed: false, enabled: false };
      return { confirmed: true, enabled: current === generation ? await enable() : state.enabled };
    } catch (cause) {
      console.warn('The question about location could not be asked', cause);
      if (current === generation) change({ error: NOT_ENABLED });
      return { confirmed: false, enabled: false };
    }
  }

  async function requestTracking(): Promise<{ confirmed: boolean; enabled: boolean }> {
    if (state.enabled) return { confirmed: true, enabled: await enable() };
    if (asking) return asking;
    const request = askAndEnable();
    asking = request;
    const answer = await request;
    if (asking === request) asking = undefined;
    return answer;
  }

  async function requestGuidanceTracking(): Promise<boolean> {
    try {
      const { confirmed } = await maps.confirmRailGuidanceTracking();
      if (!confirmed || !(await enable())) return false;
      if ((await permissions.checkPermissions()).location === 'granted') return state.enabled;
      change({ error: NOT_PRECISE });
    } catch (cause) {
      console.warn('Stations cannot be recognised', cause);
      change({ error: errorText(cause) });
    }
    return false;
  }

  async function setEnabled(on: boolean): Promise<boolean> {
    if (on) return (await requestTracking()).enabled;
    switchOff();
    await tellPlugin();
    return state.enabled;
  }

  function permissionDenied(): void {
    switchOff(DENIED);
    void tellPlugin();
  }

  /** The session may have ended while no page listened. */
  async function readSession(isStart: boolean): Promise<void> {
    const current = generation;
    const session = await plugin.status().catch((cause) => console.warn('No location session', cause));
    if (current !== generation) return;
    const ended = session?.initialized === true && !session.enabled;
    if (ended && state.enabled) switchOff();
    else if (!ended && (isStart || (state.enabled && session?.background === false))) await tellPlugin();
  }

  const leaving = new AbortController();
  onVisibilityChange((seen) => seen && state.enabled && void readSession(false), leaving.signal);
  const listening = plugin.addListener('position', (event) => {
    if (state.enabled && event.session_enabled === false) switchOff();
  });
  listening.catch((cause) => console.warn('The end of a location session will not be noticed', cause));
  window.addEventListener(
    'pagehide',
    () => {
      leaving.abort();
      listening.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );
  void readSession(true);

  return {
    get state() {
      return { ...state };
    },
    subscribe(listener) {
      listeners.add(listener);
      listener({ ...state });
      return () => listeners.delete(listener);
    },
    requestTracking,
    requestGuidanceTracking,
    setEnabled,
    permissionDenied,
  };
}

const errorText = (cause: unknown): string =>
  ERROR_TEXTS[(cause as { code?: string } | null)?.code ?? ''] ?? NOT_ENABLED;

let pageSettings: LocationSettings | undefined;

/** The page's one switch. */
export const getLocationSettings = (): LocationSettings => (pageSettings ??= createLocationSettings());

type Watch = {
  success: (fix: PositionFix) => void;
  failure: ((failure: PositionFailure) => void) | undefined;
  timeoutMs: number;
  timer: ReturnType<typeof setTimeout> | undefined;
};

export type GeolocationOptions = {
  settings?: LocationSettings;
  plugin?: AppLocationPlugin;
  isForeground?: () => boolean;
};

const WATCH_TIMEOUT_MS = 10_000;

/** The app's positions in the form of the platform's geolocation. */
export function createGeolocation({
  settings = getLocationSettings(),
  plugin = appLocation,
  isForeground = isAppForeground,
}: GeolocationOptions = {}): AppGeolocation {
  const watches = new Map<number, Watch>();
  let lastId = 0;
  let hasLeft = false;
  let listening: ReturnType<AppLocationPlugin['addListener']> | undefined;

  function arm(watch: Watch): void {
    watch.timer = setTimeout(() => {
      if (isForeground()) watch.failure?.({ code: 3 });
    }, watch.timeoutMs);
  }

  function clearWatch(id: number): void {
    clearTimeout(watches.get(id)?.timer);
    watches.delete(id);
  }

  function deliver({ coords, timestamp, error }: PositionEvent): void {
    if (hasLeft || !settings.state.enabled || !isForeground() || (!error && !coords)) return;
    for (const [id, watch] of [...watches]) {
      if (!watches.has(id)) continue; // ended by the answer to another watch
      clearTimeout(watch.timer);
      if (error) watch.failure?.({ code: error });
      else {
        arm(watch);
        watch.success({ coords: coords!, timestamp: timestamp! });
      }
    }
    if (error === PERMISSION_DENIED) settings.permissionDenied();
  }

  function listen(): ReturnType<AppLocationPlugin['addListener']> {
    listening ??= plugin.addListener('position', deliver).catch((cause) => {
      listening = undefined; // the next watch tries again
      throw cause;
    });
    return listening;
  }

  async function begin(id: number): Promise<void> {
    try {
      await listen();
      const { position, error } = await plugin.status();
      if (watches.has(id)) deliver(position ?? { error });
    } catch (cause) {
      console.warn('Positions are not available', cause);
      watches.get(id)?.failure?.({ code: 2 });
    }
  }

  function watchPosition(
    success: Watch['success'],
    failure?: Watch['failure'],
    { timeout = WATCH_TIMEOUT_MS }: { timeout?: number } = {},
  ): number {
    const id = ++lastId;
    const watch: Watch = { success, failure, timeoutMs: timeout, timer: undefined };
    watches.set(id, watch);
    if (settings.state.enabled && !hasLeft) {
      arm(watch);
      void begin(id);
    } else
      queueMicrotask(() => {
        if (watches.delete(id)) failure?.({ code: PERMISSION_DENIED });
      });
    return id;
  }

  const endAll = () => {
    for (const id of [...watches.keys()]) clearWatch(id);
  };
  const unsubscribe = settings.subscribe(({ enabled }) => {
    if (!enabled) endAll();
  });
  window.addEventListener(
    'pagehide',
    () => {
      hasLeft = true;
      endAll();
      unsubscribe();
      listening?.then((handle) => handle.remove()).catch(() => undefined);
    },
    { once: true },
  );

  return { watchPosition, clearWatch };
}
